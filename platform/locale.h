// What the system knows about languages.
#pragma once

#include <string>

namespace platform {

// The script in which the language is written in that region ("zh", "TW": "Hant"); empty when
// unknown. The locales of macOS name their script, those of Debian don't.
std::string LikelyScript(const std::string& language, const std::string& region);

}  // namespace platform
