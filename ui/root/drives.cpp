#include "ui/drives/drives.h"

#include "ui/helper/helper_channel.h"
#include "ui/ipc/bootstrap.h"
#include "ui/ipc/channels.h"
#include "ui/root/app_root.h"
#include "ui/screens/drives/drives_page_model.h"
#include "ui/window/tray_start.h"

namespace ui {
namespace {

// For the tray, whose user may see no window.
Task<> SignOut(AppRoot& root) {
  const QPointer tray(root.tray);
  const bool signed_out = co_await root.drives->controller.logout();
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

// The features that are added later fill in the rest of `root.drives->links`.
void AddDrives(AppRoot& root) {
  root.drives = root.Make<Drives>(Drives::Needs{.clock = root.outside.clock,
                                                .agent = root.channels->agent(),
                                                .service = root.channels->fs(),
                                                .gate = *root.gate,
                                                .shell = root.shell,
                                                .l10n = *root.l10n,
                                                .desktop = root.outside.desktop,
                                                .mobile_app_site = TESSARA_MOBILE_APP_SITE});
  Drives& drives = *root.drives;
  root.shell.pages[NavDestination::drives] = DrivesScreen(drives);

  AppLinks& app = *root.links;
  drives.links.read_token = [&app] { return app.read_token(); };
  drives.links.open_in_browser = [&app](const QString& guid) { app.open_in_browser(guid); };
  drives.links.reveal_window = [&root](const QString& why) {
    root.tray_start->revealIfHidden(why);
  };
  drives.links.window_visible = [&root] { return root.tray_start->whenVisible(); };

  app.logout = [&root] { return SignOut(root); };
  drives.controller.Follow(&drives, [&] { app.drives.Set(ForTray(drives.controller.state())); });
}

}  // namespace ui
