#include "platform/system_values.h"

#include <fcntl.h>

#include <cstdlib>

#include "platform/process.h"
#include "platform/profile.h"
#include "platform/unique_fd.h"

namespace platform {
namespace {

std::string PlatformIniPath() {
  const char* chosen = std::getenv("TS_PLATFORM_INI");
  return chosen ? chosen : "/etc/tessara/platform.ini";
}

}  // namespace

std::string SysctlText(const std::string& name) {
  return ReadProfileValue("sysctl", name, PlatformIniPath()).value_or("");
}

std::optional<bool> IsFuseLoaded() {
  if (ReadProfileValue("fuse", "loaded", PlatformIniPath()) == "0") return false;
  const UniqueFd device(open("/dev/fuse", O_RDWR | O_CLOEXEC));
  return device ? std::optional(true) : std::nullopt;
}

std::string ToolPath(Tool tool) {
  constexpr struct {
    const char* name;
    const char* stand_in;
  } kTools[] = {{"mount", "tsfsext"},
                {"diskutil", "tsdiskutil"},
                {"pluginkit", "tspluginkit"},
                {"lsregister", "tspluginkit"}};
  const auto [name, stand_in] = kTools[static_cast<int>(tool)];
  const std::string program = ExecutablePath();
  return ReadProfileValue("tools", name, PlatformIniPath())
      .value_or(program.substr(0, program.rfind('/') + 1) + stand_in);
}

std::string LiveFsSettingsPath() {
  return ReadProfileValue("livefs", "settings", PlatformIniPath()).value_or("");
}

}  // namespace platform
