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
Task<> signOut(Drives& drives, HelperChannel& channel) {
  const QPointer tray(&channel);
  const bool signed_out = co_await drives.controller.logout();
  if (tray && !signed_out) tray->showCriticalToast(tray->texts().logoutFailed());
}

std::optional<std::vector<TrayDrive>> forTray(const AsyncValue<DriveList>& list) {
  if (!list.value || list.error) return std::nullopt;
  std::vector<TrayDrive> drives;
  for (const Drive& drive : *list.value) {
    drives.push_back({drive.guid, drive.name, drive.state == DriveState::connected});
  }
  return drives;
}

}  // namespace

// The features that are added later fill in the rest of `drives.links`.
Drives& addDrives(Foundation& root, Appearance& appearance, Backend& backend) {
  auto& drives = root.make<Drives>(Drives::Needs{.clock = root.outside.clock,
                                                 .agent = backend.channels.agent(),
                                                 .service = backend.channels.fs(),
                                                 .gate = backend.gate,
                                                 .shell = root.shell,
                                                 .l10n = appearance.l10n,
                                                 .desktop = root.outside.desktop,
                                                 .mobileAppSite = TESSARA_MOBILE_APP_SITE});
  root.shell.pages[NavDestination::drives] = drivesScreen(drives);

  AppLinks& app = backend.links;
  drives.links.readToken = [&] { return app.readToken(); };
  drives.links.openInBrowser = [&](const QString& guid) { app.openInBrowser(guid); };
  drives.links.revealWindow = [&](const QString& why) { backend.trayStart.revealIfHidden(why); };
  drives.links.windowVisible = [&] { return backend.trayStart.whenVisible(); };

  app.logout = [&] { return signOut(drives, backend.tray); };
  QObject::connect(&drives.refusedSignIns, &RefusedSignIns::refused, &drives,
                   [&tray = backend.tray](const QString& name) {
                     tray.showCriticalToast(name + ": " + tray.texts().uploadsReasonAuth());
                   });
  drives.controller.follow(&drives, [&] { app.drives.set(forTray(drives.controller.state())); });
  return drives;
}

}  // namespace ui
