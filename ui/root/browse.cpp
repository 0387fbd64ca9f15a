#include "ui/browse/browse_host.h"
#include "ui/drives/drives.h"
#include "ui/helper/app_links.h"
#include "ui/ipc/channels.h"
#include "ui/root/features.h"
#include "ui/screens/browse/browse_page_model.h"
#include "ui/settings/agent_settings_controller.h"

namespace ui {
namespace {

// The server may give the saved drive another id, and the browser's next question needs that.
Task<int> SaveDrive(QPointer<Drives> drives, Drive drive, JsonObject info) {
  const EditDriveResult result = co_await drives->edits.edit(drive, info);
  if (drives && result.newId) {
    drives->controller.adoptNewDriveId(drive.id, *result.newId);
    co_await drives->controller.refresh();
  }
  co_return result.code;
}

Task<std::optional<QString>> UnlessEmpty(Task<QString> question) {
  const QString answer = co_await question;
  co_return answer.isEmpty() ? std::nullopt : std::optional(answer);
}

Task<bool> AnnouncesDownloads(AgentSettingsController* settings) {
  const AgentSettings loaded = co_await settings->loaded();
  co_return loaded.fbFileOpenMsg;
}

void ConnectToDrives(BrowseHost& host, Drives& drives) {
  drives.controller.Follow(&host, [&] { host.drives.Set(drives.controller.state()); });
  host.needsTeamSetup = [&](const Drive& drive) {
    const AccountRole& role = drives.links.role.state();
    return !role.maintainer && driveNeedsTeamActionOf(drive, role);
  };
  host.signIn.askTwoFactorCode = [&](Drive drive) {
    return UnlessEmpty(drives.dialogs.promptDriveTfaCode(drive.name));
  };
  drives.links.reset_browser = [&] { return host.browser.resetForSignOut(); };
  drives.links.drive_deleted = [&](QString guid) {
    host.browser.controller.driveDeleted(guid);
    return Ready();
  };
}

// Whatever ends or changes a sign-in, the next account must find nothing of the last one.
void FollowAccount(BrowseHost& host, AppLinks& links) {
  links.sign_in.Follow(&host, [&, account = std::optional<QString>()]() mutable {
    const std::optional<QString> now = links.read_token();
    const std::optional<QString> before = std::exchange(account, now);
    if (before && before != now) Spawn(host.browser.resetForSignOut());
  });
}

void ConnectToApplication(BrowseHost& host, AppLinks& links) {
  links.recent_drives = [&] {
    QStringList guids;
    for (const BrowseRecentEntry& entry : host.browser.recent.state()) guids.append(entry.guid);
    return guids;
  };
  links.open_in_browser = [&](const QString& guid) { host.requestBrowseOpen(guid); };
  links.request_file_lock_list = [&](const QString& path) { host.requestFileLockList(path); };
  links.cancel_transfers = [&] { return host.browser.transfers.cancelAll(); };
  links.close_browse_sessions = [&] { return host.browser.closeAll(); };
}

}  // namespace

// The wizard adds its ways to sign in.
BrowseHost& AddBrowse(Foundation& root, Appearance& appearance, Backend& backend, Drives& drives,
                      Settings& settings) {
  Clock& clock = root.outside.clock;
  DriveDirectory directory = agentDriveDirectory(backend.channels.agent(), drives.edits,
                                                 [&] { return backend.links.read_token(); });
  directory.saveDrive = std::bind_front(SaveDrive, &drives);
  auto& host =
      root.Make<BrowseHost>(clock, root.shell, root.outside.desktop, appearance.l10n, directory);
  root.shell.pages[NavDestination::browse] = browsePage(host, clock, appearance.l10n);
  host.announcesDownloads = std::bind_front(AnnouncesDownloads, &settings.controller);
  ConnectToDrives(host, drives);
  ConnectToApplication(host, backend.links);
  FollowAccount(host, backend.links);
  return host;
}

}  // namespace ui
