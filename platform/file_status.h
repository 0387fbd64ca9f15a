#pragma once

#include <sys/types.h>

#include <ctime>
#include <string>

namespace platform {

// What stat tells, and the time of creation, which it doesn't.
struct FileStatus {
  mode_t mode = 0;
  long long size = 0;
  time_t created = 0;  // The modification time where the disk keeps none.
  time_t accessed = 0;
  time_t modified = 0;
};

// Follows links. 0 or an errno.
[[nodiscard]] int GetFileStatus(const std::string& path, FileStatus* status);

// Gives the file `to` the owner, mode and extended attributes of `from`. 0 or an errno; attributes
// that only the system may set are passed over.
[[nodiscard]] int CopyFileMetadata(int from, int to);

// Whether the open folder carries an access-control list beyond its mode bits, or may do so.
bool HasExtendedAcl(int folder);

}  // namespace platform
