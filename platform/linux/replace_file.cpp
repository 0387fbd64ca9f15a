#include "platform/replace_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "platform/disk.h"
#include "platform/unique_fd.h"

bool ReplaceFile(const std::string& path, std::string_view content, mode_t mode,
                 Durability durability) {
  const bool flush = durability == Durability::kSurvivesPowerLoss;
  std::string temporary = path + ".XXXXXX";
  const platform::UniqueFd file(mkostemp(temporary.data(), O_CLOEXEC));
  if (!file) return false;
  int error = platform::WriteAt(file.get(), content.data(), content.size(), 0);
  if (!error && fchmod(file.get(), mode) != 0) error = errno;
  if (!error && flush) error = platform::FlushToDisk(file.get());
  if (!error && rename(temporary.c_str(), path.c_str()) != 0) error = errno;
  if (error) unlink(temporary.c_str());
  if (!error && flush) {
    const std::string folder = path.substr(0, path.rfind('/') + 1);
    error = platform::FlushFolder(folder.empty() ? "." : folder);
  }
  errno = error;
  return !error;
}
