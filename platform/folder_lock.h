#pragma once

#include <string>

#include "platform/unique_fd.h"

namespace platform {

// Waits until no other process or thread has the folder's lock, and holds it while the result
// lives. For a file that can't carry its own. Not valid after a failure; errno tells why.
[[nodiscard]] UniqueFd LockFolder(const std::string& path);

}  // namespace platform
