// The user's file manager, browser and other programs. Both calls wait.
#pragma once

#include <chrono>
#include <string>

namespace platform {

// Opens an absolute path or an address. The opener may run as long as the program that it starts,
// so it has succeeded unless it fails within `time_to_fail`. Throws std::system_error when it can't
// be started.
bool OpenWithDefaultProgram(const std::string& target, std::chrono::seconds time_to_fail);

// Opens the folder of an absolute path with that file selected. False where no file manager can.
bool SelectInFileManager(const std::string& path);

}  // namespace platform
