// The look that the user chose for the desktop.
#pragma once

#include <optional>

namespace platform {

// Whether it is dark. A desktop that doesn't say counts as light; nothing when the question could
// not be put, so that it is worth asking again. Waits for the answer, two seconds at most.
std::optional<bool> AskDarkAppearance();

}  // namespace platform
