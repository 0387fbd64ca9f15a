// What programs see of a node, and the times that they set.
#include <unistd.h>

#include "filesystem/operations/file_operation.h"

namespace {

constexpr off_t kFolderSize = 1446;
constexpr mode_t kFolderMode = S_IFDIR | 0755;
constexpr mode_t kFileMode = S_IFREG | 0744;
constexpr off_t kStatBlockSize = 512;

}  // namespace

AERROR FileOperation::getattr(struct stat* attributes) {
  // Under the old number a new version's size would cut the file for those who still read the old.
  do {
    AwaitMerges();
    Describe(attributes);
  } while (attributes->st_ino != GetIno() || IsMerging());
  return AERROR::SUCCESS;
}

void FileOperation::Describe(struct stat* attributes) {
  static const uid_t user = getuid();
  static const gid_t group = getgid();
  const bool true_times = StatTimesAreLocal();
  *attributes = {};
  attributes->st_ino = GetIno();
  attributes->st_rdev = 1U + others_version_;
  attributes->st_nlink = 1;
  attributes->st_uid = user;
  attributes->st_gid = group;
  attributes->st_mode = IsFolder() ? kFolderMode : kFileMode;
  ReadData([&](const _FS_FILE_EXT& data) {
    attributes->st_size = IsFolder() ? kFolderSize : data.size;
    attributes->st_mtime = RFC3339ToStatTime(data.mtime, true_times);
    const auto read = [&](const std::string& text) {
      return text == data.mtime ? attributes->st_mtime : RFC3339ToStatTime(text, true_times);
    };
    attributes->st_atime = read(data.atime);
    attributes->st_ctime = read(data.ctime);
  });
  // Archivers take a file without blocks for one big hole, and store zeros.
  attributes->st_blocks = (attributes->st_size + kStatBlockSize - 1) / kStatBlockSize;
}

AERROR FileOperation::SetFileTime(time_t creation, time_t access, time_t modification) {
  if (!GetProtocol()) return AERROR::FAILED;
  if (server().keeps_own_times) return AERROR::SUCCESS;
  EditData([&](_FS_FILE_EXT& data) {
    if (creation) data.ctime = StatTimeToText(creation);
    if (access) data.atime = StatTimeToText(access);
    if (modification) data.mtime = StatTimeToText(modification);
    SetTimeChanged();
  });
  QueueTimeSync("QueueTimeSync");
  return AERROR::SUCCESS;
}
