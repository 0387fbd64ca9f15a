#include "platform/own_folder.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace platform {
namespace {

UniqueFd OpenFolder(const std::string& path, bool may_be_roots) {
  UniqueFd folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (!folder || fstat(folder.get(), &status) != 0) return {};
  if (status.st_uid == geteuid() || (may_be_roots && status.st_uid == 0)) return folder;
  errno = EACCES;
  return {};
}

}  // namespace

UniqueFd OpenOwnFolder(const std::string& path) { return OpenFolder(path, false); }

UniqueFd OpenOwnOrRootsFolder(const std::string& path) { return OpenFolder(path, true); }

std::string PathOf(const UniqueFd& folder) {
  return "/proc/self/fd/" + std::to_string(folder.get());
}

bool IsOwnFile(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid();
}

}  // namespace platform
