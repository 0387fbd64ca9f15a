#pragma once

#include <stop_token>

#include "platform/unique_fd.h"

namespace tskeep {

// A program that saves while the drive is off, or being mounted, writes into the folder below the
// volume, which hides the file. It goes to the keep folder. What is left at a stop waits there for
// the next mount. False while a program has yet to finish a file: call it again.
[[nodiscard]] bool KeepStrays(const platform::UniqueFd& bare_folder, const std::stop_token& stop);

}  // namespace tskeep
