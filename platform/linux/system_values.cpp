#include "platform/system_values.h"

#include <cstdlib>

#include "platform/profile.h"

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

}  // namespace platform
