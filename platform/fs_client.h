#pragma once

#include <chrono>
#include <optional>
#include <string>

namespace platform {

// Whether the user has switched the file-system extension on, in the words of the system's FSKit
// client. Nothing when that doesn't list it in time, or when there is no such client: before macOS
// 15.4, and on Linux.
std::optional<bool> QueryFSClient(const std::string& bundle_id, std::chrono::milliseconds timeout);

}  // namespace platform
