#include "ui/browse/browse_commands.h"

#include "common/scope_exit.h"
#include "ui/browse/browse_dialogs.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/browser.h"
#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/ts_log.h"
#include "ui/shell/notices.h"

namespace ui {
namespace {

QString ownerText(const AppLocalizations& texts, const LockedFile& lock) {
  QStringList parts = {lock.operatedBy, lock.deviceName};
  parts.removeAll("");
  return parts.isEmpty() ? texts.browseLockOwnerUnknown() : parts.join(" · ");
}

Alert forceUnlockQuestion(const AppLocalizations& texts, const DriveLockState& locks,
                          const std::vector<BrowseLockTarget>& targets) {
  const auto lock_of = [&](const BrowseLockTarget& target) {
    return locks.byServerPath.value(normalizeLockServerPath(target.serverPath));
  };
  const bool own = std::ranges::all_of(targets, &LockedFile::lockOwner, lock_of);
  Alert alert("browse.forceUnlock.dialog", texts.browseForceUnlockTitle());
  alert.withText(own ? texts.browseForceUnlockBodyOwnAccount() : texts.browseForceUnlockBody(), {},
                 "browse.forceUnlock.body");
  for (const BrowseLockTarget& target : targets) {
    alert.withText(
        {.text = texts.browseForceUnlockItem(target.name, ownerText(texts, lock_of(target))),
         .tone = tone::kSecondary,
         .key = "browse.forceUnlock.row." + target.serverPath,
         .gap = &target == &targets.front() ? 0 : 4});
  }
  return alert
      .withText({.text = texts.browseForceUnlockWarning(),
                 .key = "browse.forceUnlock.warning",
                 .bold = true})
      .withButton("browse.forceUnlock.cancel", texts.commonCancel())
      .withDanger("browse.forceUnlock.ok", texts.browseForceUnlockConfirm());
}

}  // namespace

BrowseBatch BrowseCommands::shownFolder() const {
  return {browser_.controller.value().driveGuid, browser_.controller.value().path, {}};
}

Task<> BrowseCommands::report(BrowseBatch batch, Task<BrowseFailures> work) {
  BrowseFailures failures;
  try {
    failures = co_await work;
  } catch (...) {
    const std::exception_ptr error = std::current_exception();
    const BrowseBatch shown = shownFolder();
    if (shown.driveGuid == batch.driveGuid &&
        (shown.folder == batch.folder || isReauthRequired(error))) {
      co_return browser_.controller.reportError(error);
    }
    // The user is elsewhere by now, and a banner would blame the wrong folder.
    for (const FileEntryRef& entry : std::as_const(batch.entries)) {
      failures.push_back({entry->name, entry->path, asOpError(error, batch.driveGuid)});
    }
  }
  // After a sign-out, the sign-in screen is not to show the names of files.
  if (failures.empty() || browser_.recent.state().empty()) co_return;
  const auto list = std::make_shared<FailuresDialogModel>(l10n_.texts(), failures);
  co_await whileAlive(this, dialogs_.show("browse/FailuresDialog.qml", list));
}

Task<bool> BrowseCommands::mayChange(BrowseBatch batch) {
  co_await browser_.locks.refreshFor(batch.driveGuid);
  const DriveLockState& locks = browser_.locks.state();
  const auto is_locked = [&](const FileEntryRef& entry) { return locks.blocksEdit(*entry); };
  if (locks.driveGuid != batch.driveGuid || std::ranges::none_of(batch.entries, is_locked)) {
    co_return true;
  }
  notices_.showTsSnackBar(l10n_.texts().browseLockBlocksEdit(), TsNoticeKind::warning);
  co_return false;
}

Task<> BrowseCommands::runDelete() {
  const BrowseBatch batch = browser_.controller.selectedBatch();
  if (batch.entries.isEmpty()) co_return;
  const AppLocalizations texts = l10n_.texts();
  Alert question("browse.delete.dialog", texts.browseDeleteTitle(batch.entries.size()));
  // A filter or the scrolling may hide what was selected earlier.
  QStringList names;
  for (const FileEntryRef& entry : batch.entries) names.append(entry->name);
  question.withText(browseNamesSample(texts, names), tone::kSecondary, "browse.delete.names")
      .withText(texts.browseDeleteBody());
  if (std::ranges::any_of(batch.entries, &FileEntry::isDir)) {
    question.withText(
        {.text = texts.browseDeleteFolderWarning(), .key = "browse.delete.warning", .bold = true});
  }
  question.withButton("browse.delete.cancel", texts.commonCancel())
      .withDanger("browse.delete.ok", texts.browseDeleteConfirm());
  const bool yes = co_await whileAlive(this, dialogs_.confirm(question));
  if (!yes) co_return;
  const bool may_change = co_await mayChange(batch);
  if (may_change) co_await report(batch, browser_.controller.deleteSelected(batch));
}

Task<> BrowseCommands::runMove() {
  const BrowseBatch batch = browser_.controller.selectedBatch();
  if (batch.entries.isEmpty()) co_return;
  const auto model = std::make_shared<MoveDialogModel>(l10n_.texts(), browser_.repository, batch);
  const QVariant chosen = co_await whileAlive(this, dialogs_.show("browse/MoveDialog.qml", model));
  if (!chosen.isValid()) co_return;
  const bool may_change = co_await mayChange(batch);
  if (may_change)
    co_await report(batch, browser_.controller.moveSelected(batch, chosen.toString()));
}

Task<> BrowseCommands::runMoveToUnlocked(QString destination) {
  BrowseBatch batch = browser_.controller.selectedBatch();
  co_await browser_.locks.refreshFor(batch.driveGuid);
  const DriveLockState& locks = browser_.locks.state();
  FileEntries unlocked;
  QSet<QString> locked;
  for (const FileEntryRef& entry : std::as_const(batch.entries)) {
    if (locks.driveGuid == batch.driveGuid && locks.blocksEdit(*entry)) {
      locked.insert(entry->path);
    } else {
      unlocked.append(entry);
    }
  }
  if (!locked.isEmpty()) {
    browser_.controller.deselect(locked);
    notices_.showTsSnackBar(l10n_.texts().browseLockMoveSkipped(locked.size()),
                            TsNoticeKind::warning);
  }
  batch.entries = unlocked;
  co_await report(batch, browser_.controller.moveSelected(batch, destination));
}

Task<> BrowseCommands::runRename() {
  const FileEntries selected = browseSelectedEntries(browser_.controller.value());
  if (selected.size() != 1) return readyTask();
  return promptName(l10n_.texts().browseRenameTitle(), l10n_.texts().browseRenameConfirm(),
                    *selected[0]);
}

Task<> BrowseCommands::runNewFolder() {
  return promptName(l10n_.texts().browseNewFolderTitle(), l10n_.texts().browseNewFolderConfirm(),
                    std::nullopt);
}

Task<> BrowseCommands::promptName(QString title, QString confirmLabel,
                                  std::optional<FileEntry> renamed) {
  const QString initial = renamed ? renamed->name : QString();
  QSet<QString> existing;
  for (const FileEntryRef& entry : browser_.controller.value().entries)
    existing.insert(entry->name);
  existing.remove(initial);
  const auto submit = [this, renamed, place = shownFolder()](QString name) {
    return capture(renamed ? renameUnlocked(place, *renamed, name)
                           : browser_.controller.createFolder(place.driveGuid, place.folder, name));
  };
  const auto model = std::make_shared<NameDialogModel>(l10n_.texts(), initial, existing, submit);
  model->title = title;
  model->confirmLabel = confirmLabel;
  co_await whileAlive(this, dialogs_.show("browse/NameDialog.qml", model));
}

Task<> BrowseCommands::renameUnlocked(BrowseBatch place, FileEntry entry, QString name) {
  co_await browser_.locks.refreshFor(place.driveGuid);
  const DriveLockState& locks = browser_.locks.state();
  if (locks.driveGuid == place.driveGuid && locks.blocksEdit(entry))
    throw BrowseLockedException(false);
  co_await browser_.controller.rename(place.driveGuid, entry, name);
}

Task<Thrown> BrowseCommands::capture(Task<> operation) {
  const Thrown thrown = co_await errorOf(std::move(operation));
  if (isReauthRequired(thrown)) {
    browser_.controller.reportError(thrown);
  } else if (thrown.error) {
    TsLog::w("browse", "파일 작업 다이얼로그 실패", thrown.error);
  }
  co_return thrown;
}

Task<> BrowseCommands::runRefresh() {
  spawn(browser_.controller.refresh());
  co_await browser_.locks.refresh();
  co_await browser_.lockPanel.recheck();
}

Task<> BrowseCommands::runDownload(QString driveLabel) {
  BrowseBatch batch = shownFolder();
  batch.entries = browseSelectedEntries(browser_.controller.value());
  if (batch.entries.isEmpty()) return readyTask();
  return report(batch,
                browser_.transfers.downloadEntries(batch.driveGuid, driveLabel, batch.entries));
}

Task<> BrowseCommands::runUploadFiles(QString driveLabel) {
  const QStringList paths = co_await whileAlive(this, desktop_.chooseFiles(QString()));
  co_await runUploadPaths(driveLabel, paths);
}

Task<> BrowseCommands::runUploadFolder(QString driveLabel) {
  const std::optional<QString> path = co_await whileAlive(this, desktop_.chooseFolder(QString()));
  co_await runUploadPaths(driveLabel, QStringList(path.value_or("")));
}

Task<> BrowseCommands::runUploadPaths(QString driveLabel, QStringList paths) {
  paths.removeAll("");
  BrowseBatch batch = shownFolder();
  if (paths.isEmpty() || batch.driveGuid.isEmpty()) return readyTask();
  Task<BrowseFailures> work = upload(batch, driveLabel, paths);
  for (const QString& path : std::as_const(paths)) {  // For the list, should all of it fail.
    batch.entries.append(std::make_shared<FileEntry>(FileEntry{browseBasename(path), path}));
  }
  return report(batch, std::move(work));
}

Task<BrowseFailures> BrowseCommands::upload(BrowseBatch place, QString driveLabel,
                                            QStringList paths) {
  BrowseUploadPlan plan;
  {
    const auto show_planning = [place, browser = QPointer(&browser_.controller)](bool planning) {
      if (browser) browser->showPlanning(place.driveGuid, place.folder, planning);
    };
    show_planning(true);
    const ScopeExit planned([show_planning] { show_planning(false); });
    QStringList files, folders;
    for (const QString& path : std::as_const(paths)) {
      const bool is_folder = co_await browser_.local.isDirectory(path);
      (is_folder ? folders : files).append(path);
    }
    plan = co_await browser_.transfers.planUploads(place.driveGuid, driveLabel, place.folder, files,
                                                   folders);
  }
  auto choice = BrowseConflictChoice::skip;
  if (plan.hasConflicts()) {
    spawn(browser_.locks.refresh());
    const auto question = [&] {
      return std::make_shared<ConflictDialogModel>(l10n_.texts(), plan, browser_.locks.state());
    };
    do {  // Once more when a file that was to be overwritten turns out to be locked.
      const auto model = question();
      const QVariant answer =
          co_await whileAlive(this, dialogs_.show("browse/ConflictDialog.qml", model));
      if (!answer.isValid()) co_return BrowseFailures();
      choice = static_cast<BrowseConflictChoice>(answer.toInt());
    } while (choice == BrowseConflictChoice::overwrite && !question()->canOverwrite());
  }
  co_return co_await browser_.transfers.startUploads(plan, choice);
}

std::vector<BrowseLockTarget> BrowseCommands::lockTargets() const {
  std::vector<BrowseLockTarget> targets;
  const DriveLockState& locks = browser_.locks.state();
  if (locks.driveGuid != browser_.controller.value().driveGuid) return targets;
  for (const FileEntryRef& entry : browseSelectedEntries(browser_.controller.value())) {
    const std::optional<QString> path = locks.serverPathOf(entry->path);
    if (entry->isDir || !path) continue;
    // A lock is spelled as its holder has it; a new one as the mount service would.
    const std::optional<LockedFile> lock = locks.lockOf(entry->path);
    targets.push_back(
        {entry->remoteId, entry->name, lock ? lock->serverPath : normalizeLockServerPath(*path)});
  }
  return targets;
}

Task<> BrowseCommands::runLock(std::vector<BrowseLockTarget> targets) {
  return apply(std::move(targets), LockOp::lock);
}

Task<> BrowseCommands::runUnlock(std::vector<BrowseLockTarget> targets) {
  return apply(std::move(targets), LockOp::unlock);
}

Task<> BrowseCommands::runForceUnlock(std::vector<BrowseLockTarget> targets) {
  if (targets.empty()) co_return;
  const QString guid = browser_.locks.state().driveGuid;
  const Alert question = forceUnlockQuestion(l10n_.texts(), browser_.locks.state(), targets);
  const bool yes = co_await whileAlive(this, dialogs_.confirm(question));
  if (yes && guid == browser_.locks.state().driveGuid) co_await apply(targets, LockOp::forceUnlock);
}

Task<> BrowseCommands::apply(std::vector<BrowseLockTarget> targets, LockOp op) {
  DriveLockController& locks = browser_.locks;
  const QString guid = locks.state().driveGuid;
  bool failed = false;
  QString reason;
  QStringList refused;
  for (const BrowseLockTarget& target : targets) {
    if (guid != locks.state().driveGuid) {  // The same paths would now be another drive's.
      failed = true;
      break;
    }
    Task<> call = op == LockOp::lock
                      ? locks.lockFile(target.serverPath, target.fileId)
                      : locks.unlockFile(target.serverPath, op == LockOp::forceUnlock);
    const std::exception_ptr error = co_await errorOf(std::move(call));
    if (!error) continue;
    TsLog::w("browse", "잠금 작업 실패", error);
    failed = true;
    refused.append(target.serverPath);
    if (reason.isEmpty()) reason = browseLockErrorText(l10n_.texts(), error);
  }
  if (!failed) co_return;
  if (reason.isEmpty()) reason = co_await lockedBy(guid, refused);
  const AppLocalizations& texts = l10n_.texts();
  QStringList lines = {op == LockOp::lock ? texts.browseLockFailed() : texts.browseUnlockFailed()};
  if (!reason.isEmpty()) lines.append(reason);
  notices_.showTsSnackBar(lines.join('\n'), TsNoticeKind::error);
}

Task<QString> BrowseCommands::lockedBy(QString driveGuid, QStringList serverPaths) {
  co_await browser_.locks.refreshFor(driveGuid);
  const DriveLockState& locks = browser_.locks.state();
  if (locks.driveGuid != driveGuid) co_return QString();
  for (const QString& path : std::as_const(serverPaths)) {
    const auto lock = locks.byServerPath.find(normalizeLockServerPath(path));
    if (lock == locks.byServerPath.end() || locks.isMine(*lock)) continue;
    co_return browseLockedByText(l10n_.texts(), lock->operatedBy, lock->deviceName);
  }
  co_return QString();
}

}  // namespace ui
