// Facts that macOS tells about itself and Linux has no word for. They come from platform.ini, whose
// place is TS_PLATFORM_INI or else /etc/tessara/platform.ini. A usual machine has no such file.
#pragma once

#include <optional>
#include <string>

namespace platform {

// The key `name` of the section [sysctl]; empty when it is missing.
std::string SysctlText(const std::string& name);

// True when /dev/fuse can be opened. Otherwise nothing is known, and a mount's log will tell more.
// [fuse] loaded=0 says that the kernel extension is missing.
std::optional<bool> IsFuseLoaded();

// The system's tools for FSKit volumes. Their stand-ins (standins/) lie beside the running
// program, unless the section [tools] names others: mount, diskutil, pluginkit, lsregister.
enum class Tool { kMount, kDiskutil, kPluginkit, kLsregister };
std::string ToolPath(Tool tool);

// The property list in which the system records its live FSKit mounts: [livefs] settings, or empty.
std::string LiveFsSettingsPath();

}  // namespace platform
