// Facts that macOS tells about itself and Linux has no word for. They come from platform.ini, whose
// place is TS_PLATFORM_INI or else /etc/tessara/platform.ini. A usual machine has no such file.
#pragma once

#include <string>

namespace platform {

// The key `name` of the section [sysctl]; empty when it is missing.
std::string SysctlText(const std::string& name);

}  // namespace platform
