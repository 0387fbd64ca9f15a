#include "common/files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "common/log.h"
#include "common/path.h"
#include "platform/unique_fd.h"

namespace {

bool MakeFolder(const std::string& path, mode_t mode) {
  if (mkdir(path.c_str(), mode) == 0) return true;
  const int error = errno;
  struct stat status;
  if (stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode)) return true;
  errno = error == EEXIST ? ENOTDIR : error;
  return false;
}

bool MakeFolders(const std::string& path, mode_t mode) {
  if (MakeFolder(path, mode)) return true;
  const std::string parent = ParentPath(remove_tail_slashes(path));
  return errno == ENOENT && !parent.empty() && MakeFolders(parent, mode) && MakeFolder(path, mode);
}

}  // namespace

bool CreateDirectoryRecursively(const std::string& path, mode_t mode) {
  if (MakeFolders(path, mode)) return true;
  const int error = errno;
  TS_LOG(ERROR, kLogService, "Failed to create [%s]", path.c_str());
  errno = error;
  return false;
}

std::optional<std::string> ReadWholeFile(const std::string& path) {
  const platform::UniqueFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) return std::nullopt;
  std::string content;
  char block[65536];
  while (const ssize_t count = read(file.get(), block, sizeof block)) {
    if (count > 0) {
      content.append(block, count);
    } else if (errno != EINTR) {
      return std::nullopt;
    }
  }
  return content;
}
