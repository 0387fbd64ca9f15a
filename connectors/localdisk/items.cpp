#include "connectors/localdisk/items.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <vector>

#include "common/path.h"
#include "common/rfc3339.h"
#include "platform/file_status.h"
#include "platform/own_folder.h"
#include "platform/system.h"

namespace LOCALDISK {

std::string GetPath(const std::string& id) {
  std::string path = std::filesystem::path(id).lexically_normal();
  if (path.size() > 1 && path.ends_with('/')) path.pop_back();
  return path;
}

AERROR LookUpError(int error) {
  switch (error) {
    case EACCES:
    case EPERM:
      return AERROR::ACCESS_DENIED;
    case ENOENT:
    case ENOTDIR:
    case ELOOP:
    case ENAMETOOLONG:
      return AERROR::FILE_NOT_FOUND;
    default:
      return AERROR::FAILED;
  }
}

AERROR FillData(const std::string& parent, _FS_FILE_V2* record) {
  const std::string id = JoinPath(parent, record->name);
  platform::FileStatus status;
  if (const int error = platform::GetFileStatus(GetPath(id), &status)) return LookUpError(error);
  record->id = id;
  record->attr = S_ISDIR(status.mode) ? kAttrFolder : kAttrFile;
  record->size = status.size;
  record->ctime = TimeToRFC3339(status.created);
  record->atime = TimeToRFC3339(status.accessed);
  record->mtime = TimeToRFC3339(status.modified);
  return AERROR::SUCCESS;
}

AERROR CheckItem(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return LookUpError(errno);
  return S_ISREG(status.st_mode) || S_ISDIR(status.st_mode) ? AERROR::SUCCESS
                                                            : AERROR::FILE_NOT_FOUND;
}

bool IsAnothers(const std::string& link) {
  struct stat status;
  return lstat(link.c_str(), &status) != 0 || (status.st_uid != geteuid() && status.st_uid != 0);
}

bool IsOpenToItsMaker(const std::string& link, const platform::UniqueFd& folder,
                      const platform::UniqueFd& file) {
  struct stat made, shared, status;
  if (lstat(link.c_str(), &made) != 0 || fstat(folder.get(), &shared) != 0) return false;
  if (fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
  // Behind one's own link lies another's, and nobody knows whose.
  const uid_t maker = geteuid() != 0 && IsAnothers(link) ? made.st_uid : -1;
  const std::vector<gid_t> groups = platform::GroupsOf(maker);
  const auto he_may = [&](mode_t by_all, mode_t by_group) {
    return status.st_uid == maker || (status.st_mode & by_all) ||
           ((status.st_mode & by_group) && std::ranges::count(groups, status.st_gid));
  };
  if (!he_may(S_IROTH, S_IRGRP)) return false;
  std::error_code error;
  std::filesystem::path passed = read_symlink(std::filesystem::path(platform::PathOf(file)), error);
  while (passed != "/") {
    passed = passed.parent_path();
    if (stat(passed.c_str(), &status) != 0) return false;
    if (status.st_dev == shared.st_dev && status.st_ino == shared.st_ino) return true;
    if (!he_may(S_IXOTH, S_IXGRP)) return false;
  }
  return true;
}

}  // namespace LOCALDISK
