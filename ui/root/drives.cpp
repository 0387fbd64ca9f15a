#include "ui/drives/drives.h"

#include "ui/helper/helper_channel.h"
#include "ui/ipc/bootstrap.h"
#include "ui/ipc/channels.h"
#include "ui/root/features.h"
#include "ui/screens/drives/drives_page_model.h"
#include "ui/window/tray_start.h"

namespace ui {
namespace {

// For the tray, whose user may see no window.
Task<> SignOut(Drives& drives, HelperChannel& channel) {
  const QPointer tray(&channel);
  const bool signed_out = co_await drives.controller.logout();
  if (tray && !signed_out) tray->showCriticalToast(tray->texts().logoutFailed());
}

std::optional<std::vector<TrayDrive>> ForTray(const AsyncValue<DriveList>& list) {
  if (!list.value || list.error) return std::nullopt;
  std::vector<TrayDrive> drives;
  for (const Drive& drive : *list.value) {
    drives.push_back({drive.guid, drive.name, drive.state == DriveState::connected});
  }
  return drives;
}

}  // namespace

// The features that are added later fill in the rest of `drives.links`.
Drives& AddDrives(Foundation& root, Appearance& appearance, Backend& backend) {
  auto& drives = root.Make<Drives>(Drives::Needs{.clock = root.outside.clock,
                                                 .agent = backend.channels.agent(),
                                                 .service = backend.channels.fs(),
                                                 .gate = backend.gate,
                                                 .shell = root.shell,
                                                 .l10n = appearance.l10n,
                                                 .desktop = root.outside.desktop,
                                                 .mobile_app_site = TESSARA_MOBILE_APP_SITE});
  root.shell.pages[NavDestination::drives] = DrivesScreen(drives);

  AppLinks& app = backend.links;
  drives.links.read_token = [&] { return app.read_token(); };
  drives.links.open_in_browser = [&](const QString& guid) { app.open_in_browser(guid); };
  drives.links.reveal_window = [&](const QString& why) { backend.tray_start.revealIfHidden(why); };
  drives.links.window_visible = [&] { return backend.tray_start.whenVisible(); };

  app.logout = [&] { return SignOut(drives, backend.tray); };
  drives.controller.Follow(&drives, [&] { app.drives.Set(ForTray(drives.controller.state())); });
  return drives;
}

}  // namespace ui
