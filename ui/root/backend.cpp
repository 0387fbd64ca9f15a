#include "ui/helper/helper_channel.h"
#include "ui/ipc/channels.h"
#include "ui/ipc/log_settings.h"
#include "ui/net/proxy_route.h"
#include "ui/prefs/locale_controller.h"
#include "ui/root/features.h"
#include "ui/window/tray_start.h"
#include "ui/window/window_control.h"

namespace ui {

Backend& AddBackend(Foundation& root, Appearance& appearance) {
  Clock& clock = root.outside.clock;
  auto& channels = root.Make<Channels>();
  auto& gate = root.Make<Bootstrap>(channels, clock);
  followLogSettings(gate, channels.agent());
  auto& proxy_route = root.Make<ProxyRouteHolder>();

  auto& links = root.Make<AppLinks>();
  auto& window = root.Make<WindowControl>(clock);
  auto& tray_start = root.Make<TrayStartWindow>(window);
  auto& tray = root.Make<HelperChannel>(HelperChannel::Needs{
      .display_name = root.outside.flavor.displayName,
      .clock = clock,
      .agent = channels.agent(),
      .gate = gate,
      .locale = appearance.locale,
      .links = links,
      .bring_to_front = [&] { tray_start.show(); },
      .show_about_page = [&] { root.shell.navigation.Set(NavDestination::about); }});
  return root.Make<Backend>(channels, gate, proxy_route, links, window, tray_start, tray);
}

}  // namespace ui
