#pragma once

#include <stop_token>
#include <string>

#include "platform/unique_fd.h"

namespace tskeep {

// A program that saves while the drive is off writes into the folder on which it gets mounted, and
// the mount then hides the file. It goes to the keep folder: open the folder before the mount, and
// hand it over afterwards. Only for the mount points in /Volumes; others are the user's own
// folders.
platform::UniqueFd OpenBareFolder(const std::string& mount_point);
// What is left at a stop waits there for the next mount.
void KeepStrays(const platform::UniqueFd& bare_folder, const std::stop_token& stop);

}  // namespace tskeep
