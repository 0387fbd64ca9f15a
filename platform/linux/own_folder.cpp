#include "platform/own_folder.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <climits>
#include <cstdlib>

namespace platform {
namespace {

// Whether a new file of this user's, beside that of the path, is shown as root's.
bool IsOnDiskWithoutOwners(const std::string& path) {
  std::string trial = path.substr(0, path.rfind('/') + 1) + ".owner-XXXXXX";
  const UniqueFd file(mkostemp(trial.data(), O_CLOEXEC));
  if (!file) return false;
  unlink(trial.c_str());
  struct stat status;
  return fstat(file.get(), &status) == 0 && status.st_uid == 0;
}

// `item` is what the path leads to. Where another user may have mounted a disk of his own, that
// shows whatever owners he likes.
bool IsOwn(const std::string& path, const UniqueFd& item) {
  struct statx status;
  return statx(item.get(), "", AT_EMPTY_PATH, STATX_UID, &status) == 0 &&
         !(status.stx_attributes & STATX_ATTR_MOUNT_ROOT) &&
         (status.stx_uid == geteuid() || (status.stx_uid == 0 && IsOnDiskWithoutOwners(path)));
}

UniqueFd OpenFolder(const std::string& path, bool may_be_roots) {
  UniqueFd folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (!folder || fstat(folder.get(), &status) != 0) return {};
  if ((may_be_roots && status.st_uid == 0) || IsOwn(path, folder)) return folder;
  errno = EACCES;
  return {};
}

}  // namespace

UniqueFd OpenOwnFolder(const std::string& path) { return OpenFolder(path, false); }

UniqueFd OpenOwnOrRootsFolder(const std::string& path) { return OpenFolder(path, true); }

UniqueFd OpenBelow(const std::string& root, const std::string& below) {
  constexpr int kMostLinks = 40;
  UniqueFd folder(open(root.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  std::string way = below;
  for (int links = 0; folder;) {
    way.erase(0, way.find_first_not_of('/'));
    if (way.empty()) return folder;
    const std::string name = way.substr(0, way.find('/'));
    way.erase(0, name.size());
    constexpr int kItem = O_PATH | O_NOFOLLOW | O_CLOEXEC;
    // What is mounted at its first use is mounted only for who asks for a folder.
    UniqueFd next(openat(folder.get(), name.c_str(), kItem | O_DIRECTORY));
    if (!next && errno == ENOTDIR) next.reset(openat(folder.get(), name.c_str(), kItem));
    struct stat status;
    if (!next || fstat(next.get(), &status) != 0) return {};
    if (!S_ISLNK(status.st_mode)) {
      folder = std::move(next);
      continue;
    }
    char target[PATH_MAX];
    const ssize_t length = readlinkat(next.get(), "", target, sizeof target);
    const bool is_anothers = status.st_uid != geteuid() && status.st_uid != 0;
    if (length < 0 || is_anothers || ++links > kMostLinks) {
      errno = is_anothers ? EACCES : ELOOP;
      return {};
    }
    way.insert(0, target, length);
    if (way.starts_with('/')) folder.reset(open("/", O_PATH | O_DIRECTORY | O_CLOEXEC));
  }
  return {};
}

std::string PathOf(const UniqueFd& folder) {
  return "/proc/self/fd/" + std::to_string(folder.get());
}

bool IsOwnFile(const std::string& path) {
  const UniqueFd file(open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  return file && fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode) && IsOwn(path, file);
}

}  // namespace platform
