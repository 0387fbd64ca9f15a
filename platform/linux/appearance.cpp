#include "platform/appearance.h"

#include "platform/process.h"

namespace platform {

std::optional<bool> AskDarkAppearance() {
  const ToolResult answer =
      RunTool("dbus-send",
              {"--session", "--print-reply=literal", "--dest=org.freedesktop.portal.Desktop",
               "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings.Read",
               "string:org.freedesktop.appearance", "string:color-scheme"},
              std::chrono::seconds(2));
  if (answer.status == -1) return std::nullopt;
  // 0 is no preference, 1 dark, 2 light.
  return answer.status == 0 && answer.output.find("uint32 1") != std::string::npos;
}

}  // namespace platform
