#include "ui/helper/helper_channel.h"
#include "ui/ipc/channels.h"
#include "ui/ipc/log_settings.h"
#include "ui/net/proxy_route.h"
#include "ui/prefs/locale_controller.h"
#include "ui/root/app_root.h"
#include "ui/window/tray_start.h"
#include "ui/window/window_control.h"

namespace ui {

// The ways to the other processes. Whoever runs the root starts the gate and attaches the tray.
void AddBackend(AppRoot& root) {
  Clock& clock = root.outside.clock;
  root.channels = root.Make<Channels>();
  root.gate = root.Make<Bootstrap>(*root.channels, clock);
  followLogSettings(*root.gate, root.channels->agent());
  root.proxy_route = root.Make<ProxyRouteHolder>();

  root.links = root.Make<AppLinks>();
  root.window = root.Make<WindowControl>(clock);
  root.tray_start = root.Make<TrayStartWindow>(*root.window);
  root.tray = root.Make<HelperChannel>(HelperChannel::Needs{
      .display_name = root.outside.flavor.displayName,
      .clock = clock,
      .agent = root.channels->agent(),
      .gate = *root.gate,
      .locale = *root.locale,
      .links = *root.links,
      .bring_to_front = [&root] { root.tray_start->show(); },
      .show_about_page = [&root] { root.shell.navigation.Set(NavDestination::about); }});
}

}  // namespace ui
