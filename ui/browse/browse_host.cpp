#include "ui/browse/browse_host.h"

#include "ui/desktop/desktop.h"
#include "ui/drives/drive_lookup.h"
#include "ui/drives/provider_icons.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/ts_log.h"
#include "ui/shell/shell.h"
#include "ui/shell/unopened_place.h"

namespace ui {
namespace {

constexpr Duration kPauseBetweenLooks = std::chrono::seconds(30);

}  // namespace

std::vector<Drive> browsableDrives(const std::vector<Drive>& drives, const QString& query) {
  const QString wanted = query.trimmed().toLower();
  std::vector<Drive> found;
  std::ranges::copy_if(drives, std::back_inserter(found), [&](const Drive& drive) {
    return !drive.isLocal && (drive.name.toLower().contains(wanted) ||
                              providerLabel(drive.type).toLower().contains(wanted));
  });
  std::ranges::sort(found, {},
                    [](const Drive& drive) { return std::pair(drive.name.toLower(), drive.id); });
  return found;
}

BrowseHost::BrowseHost(Clock& clock, Shell& shell, const Desktop& desktop,
                       const LocalizationScope& l10n, DriveDirectory directory)
    : clock_(clock),
      shell_(shell),
      desktop_(desktop),
      l10n_(l10n),
      browser(clock, l10n, withDrivesList(std::move(directory))),
      commands(browser, shell.dialogs, shell.notices, desktop, l10n),
      reauth(
          {clock, browser, current_drive_, pageShown, signIn, shell.dialogs, shell.notices, l10n}) {
  browser.controller.watch(this, [this] {
    findCurrentDrive();
    if (!browser.controller.value().error) {
      look_for_server_.cancel();
    } else if (!look_for_server_.active()) {
      look_for_server_ = clock_.every(kPauseBetweenLooks, [this] { lookForServer(); });
    }
  });
  drives.watch(this, [this] {
    const bool was_listed = current_drive_.state().has_value();
    findCurrentDrive();
    if (was_listed && !current_drive_.state() && drives.state().value) leaveLostDrive();
    consumeFileLockListRequest();
  });
  current_drive_.watch(this, [this] { spawn(syncLocks()); });
  pageShown.watch(this, [this] {
    spawn(consumeOpenRequest());
    spawn(syncLocks());
  });
  shell.windowActive.watch(this, [this] { lookForServer(); });
  const StateHolder<int>& active = browser.transfers.activeCount();
  active.watch(this, [this, &active] { shell_.activeTransfers.set(active.state()); });
  connect(&browser.transfers, &BrowseTransferController::downloadCompleted, this,
          [this](const QString& path) { spawn(errorOf(announceDownload(path))); });
  connect(&browser.transfers, &BrowseTransferController::downloadFailed, this, [this] {
    if (!pageShown.state()) return;
    shell_.notices.showTsSnackBar({.text = l10n_.texts().uploadsReasonUnknownDownload(),
                                   .kind = TsNoticeKind::error,
                                   .key = "browse.downloadFailed"});
  });
}

DriveDirectory BrowseHost::withDrivesList(DriveDirectory directory) {
  directory.driveOf = [this](QString guid) { return driveOf(std::move(guid)); };
  directory.needsTeamSetup = [this](const Drive& drive) { return needsTeamSetup(drive); };
  return directory;
}

Task<std::optional<Drive>> BrowseHost::driveOf(QString guid) {
  while (!drives.state().value) {
    if (drives.state().error) std::rethrow_exception(drives.state().error);
    const Completer<> changed;
    const QObject waiting;
    drives.watch(&waiting, [changed] { changed.complete(); });
    co_await whileAlive(this, changed.wait());
  }
  co_return driveWithGuid(*drives.state().value, guid);
}

void BrowseHost::findCurrentDrive() {
  const auto& list = drives.state().value;
  current_drive_.set(list ? driveWithGuid(*list, browser.controller.value().driveGuid)
                          : std::nullopt);
}

// Only while somebody looks at the error.
void BrowseHost::lookForServer() {
  if (pageShown.state() && shell_.windowActive.state()) {
    spawn(browser.controller.reconnectOnceBack());
  }
}

// A drive that isn't the user's any more has no locks here, and nothing would keep a colleague's
// locked file from being changed.
void BrowseHost::leaveLostDrive() {
  browser.controller.goHome();
  if (!pageShown.state()) return;
  shell_.notices.showTsSnackBar(l10n_.texts().browseErrorDriveNotFound(), TsNoticeKind::warning);
}

Task<> BrowseHost::syncLocks() {
  if (!pageShown.state()) co_return;
  co_await browser.locks.syncTo(current_drive_.state());
  if (pageShown.state()) co_await browser.lockPanel.recheck();
}

void BrowseHost::requestBrowseOpen(const QString& driveGuid, bool lockPanel) {
  open_request_ = {driveGuid, lockPanel};
  shell_.navigation.set(NavDestination::browse);
  spawn(consumeOpenRequest());
}

Task<> BrowseHost::consumeOpenRequest() {
  if (!pageShown.state() || open_request_.driveGuid.isEmpty()) co_return;
  const OpenRequest request = std::exchange(open_request_, OpenRequest());
  if (browser.controller.value().driveGuid == request.driveGuid) {
    co_await browser.controller.refresh();  // Much may have been saved there since.
  } else {
    co_await browser.controller.openDrive(request.driveGuid);
  }
  if (request.lockPanel && pageShown.state()) co_await browser.lockPanel.open();
}

void BrowseHost::requestFileLockList(const QString& path) {
  lock_list_path_ = path;
  consumeFileLockListRequest();
}

void BrowseHost::consumeFileLockListRequest() {
  if (lock_list_path_.isEmpty() || drives.state().loading || !drives.state().value) return;
  const QString path = std::exchange(lock_list_path_, QString());
  if (const std::optional<Drive> drive = driveForLocalPath(*drives.state().value, path)) {
    TsLog::m("app", "잠긴 파일 목록을 연다 drive_guid=" + drive->guid);
    return requestBrowseOpen(drive->guid, true);
  }
  TsLog::w("app", "마운트된 드라이브의 경로가 아니다 — 창만 앞으로 가져왔다");
  TsLog::v("app", "path=" + path);
}

Task<> BrowseHost::announceDownload(QString localPath) {
  constexpr Duration kLimit = std::chrono::seconds(5);
  if (!pageShown.state()) co_return;
  const bool wanted = co_await whileAlive(this, withTimeout(clock_, kLimit, announcesDownloads()));
  if (!wanted || !pageShown.state()) co_return;
  shell_.notices.showTsSnackBar(
      {.text = l10n_.texts().browseDownloadDone(localPath),
       .kind = TsNoticeKind::success,
       .key = "browse.downloadDone",
       .showCloseIcon = true,
       .actionLabel = l10n_.texts().browseShowInFolder(),
       .action =
           [this, localPath] {
             const AppLocalizations& texts = l10n_.texts();
             spawn(tellPlaceUnlessOpened(desktop_.revealFile(localPath), localPath,
                                         texts.browseShowInFolder(), shell_.dialogs, texts));
           },
       .actionKey = "browse.downloadDone.show"});
}

}  // namespace ui
