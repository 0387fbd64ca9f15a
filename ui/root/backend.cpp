#include "ui/helper/helper_channel.h"
#include "ui/ipc/channels.h"
#include "ui/ipc/log_settings.h"
#include "ui/net/proxy_route.h"
#include "ui/prefs/locale_controller.h"
#include "ui/root/features.h"
#include "ui/window/tray_start.h"
#include "ui/window/window_control.h"

namespace ui {

Backend& addBackend(Foundation& root, Appearance& appearance) {
  Clock& clock = root.outside.clock;
  auto& channels = root.make<Channels>();
  auto& gate = root.make<Bootstrap>(channels, clock);
  followLogSettings(gate, channels.agent());
  auto& proxy_route = root.make<ProxyRouteHolder>();

  auto& links = root.make<AppLinks>();
  auto& window = root.make<WindowControl>(clock);
  auto& tray_start = root.make<TrayStartWindow>(window);
  auto& tray = root.make<HelperChannel>(HelperChannel::Needs{
      .displayName = root.outside.flavor.displayName,
      .clock = clock,
      .agent = channels.agent(),
      .gate = gate,
      .locale = appearance.locale,
      .links = links,
      .bringToFront = [&] { tray_start.show(); },
      .showAboutPage = [&] { root.shell.navigation.set(NavDestination::about); }});
  return root.make<Backend>(channels, gate, proxy_route, links, window, tray_start, tray);
}

}  // namespace ui
