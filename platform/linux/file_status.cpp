#include "platform/file_status.h"

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <vector>

namespace platform {

int GetFileStatus(const std::string& path, FileStatus* status) {
  struct statx found;
  if (statx(AT_FDCWD, path.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &found) != 0) return errno;
  *status = {.mode = found.stx_mode,
             .size = static_cast<long long>(found.stx_size),
             .created = (found.stx_mask & STATX_BTIME ? found.stx_btime : found.stx_mtime).tv_sec,
             .accessed = found.stx_atime.tv_sec,
             .modified = found.stx_mtime.tv_sec};
  return 0;
}

int CopyFileMetadata(int from, int to) {
  struct stat status;
  if (fstat(from, &status) != 0 || fchown(to, status.st_uid, status.st_gid) != 0) return errno;
  std::vector<char> names(XATTR_LIST_MAX), value(XATTR_SIZE_MAX);
  const ssize_t length = flistxattr(from, names.data(), names.size());
  if (length < 0 && errno != ENOTSUP) return errno;
  for (ssize_t at = 0; at < length; at += strlen(&names[at]) + 1) {
    const ssize_t size = fgetxattr(from, &names[at], value.data(), value.size());
    const bool copied = size >= 0 && fsetxattr(to, &names[at], value.data(), size, 0) == 0;
    if (!copied && errno != EPERM) return errno;
  }
  return fchmod(to, status.st_mode & ALLPERMS) == 0 ? 0 : errno;
}

bool HasExtendedAcl(int folder) {
  return fgetxattr(folder, "system.posix_acl_access", nullptr, 0) >= 0 ||
         (errno != ENODATA && errno != ENOTSUP);
}

}  // namespace platform
