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
Task<int> saveDrive(QPointer<Drives> drives, Drive drive, JsonObject info) {
  const EditDriveResult result = co_await drives->edits.edit(drive, info);
  if (drives && result.newId) {
    drives->controller.adoptNewDriveId(drive.id, *result.newId);
    co_await drives->controller.refresh();
  }
  co_return result.code;
}

Task<std::optional<QString>> unlessEmpty(Task<QString> question) {
  const QString answer = co_await question;
  co_return answer.isEmpty() ? std::nullopt : std::optional(answer);
}

Task<bool> announcesDownloads(AgentSettingsController* settings) {
  const AgentSettings loaded = co_await settings->loaded();
  co_return loaded.fbFileOpenMsg;
}

void connectToDrives(BrowseHost& host, Drives& drives) {
  drives.controller.follow(&host, [&] { host.drives.set(drives.controller.state()); });
  host.needsTeamSetup = [&](const Drive& drive) {
    const AccountRole& role = drives.links.role.state();
    return !role.maintainer && driveNeedsTeamActionOf(drive, role);
  };
  host.signIn.askTwoFactorCode = [&](Drive drive) {
    return unlessEmpty(drives.dialogs.promptDriveTfaCode(drive.name));
  };
  drives.links.resetBrowser = [&] { return host.browser.resetForSignOut(); };
  drives.links.driveDeleted = [&](QString guid) {
    host.browser.controller.driveDeleted(guid);
    return readyTask();
  };
}

// Whatever ends or changes a sign-in, the next account must find nothing of the last one.
void followAccount(BrowseHost& host, AppLinks& links) {
  links.signIn.follow(&host, [&, account = std::optional<QString>()]() mutable {
    const std::optional<QString> now = links.readToken();
    const std::optional<QString> before = std::exchange(account, now);
    if (before && before != now) spawn(host.browser.resetForSignOut());
  });
}

void connectToApplication(BrowseHost& host, AppLinks& links) {
  links.recentDrives = [&] {
    QStringList guids;
    for (const BrowseRecentEntry& entry : host.browser.recent.state()) guids.append(entry.guid);
    return guids;
  };
  links.openInBrowser = [&](const QString& guid) { host.requestBrowseOpen(guid); };
  links.requestFileLockList = [&](const QString& path) { host.requestFileLockList(path); };
  links.cancelTransfers = [&] { return host.browser.transfers.cancelAll(); };
  links.closeBrowseSessions = [&] { return host.browser.closeAll(); };
}

}  // namespace

// The wizard adds its ways to sign in.
BrowseHost& addBrowse(Foundation& root, Appearance& appearance, Backend& backend, Drives& drives,
                      Settings& settings) {
  Clock& clock = root.outside.clock;
  DriveDirectory directory = agentDriveDirectory(backend.channels.agent(), drives.edits,
                                                 [&] { return backend.links.readToken(); });
  directory.saveDrive = std::bind_front(saveDrive, &drives);
  auto& host =
      root.make<BrowseHost>(clock, root.shell, root.outside.desktop, appearance.l10n, directory);
  root.shell.pages[NavDestination::browse] = browsePage(host, clock, appearance.l10n);
  host.announcesDownloads = std::bind_front(announcesDownloads, &settings.controller);
  connectToDrives(host, drives);
  connectToApplication(host, backend.links);
  followAccount(host, backend.links);
  return host;
}

}  // namespace ui
