#include "ui/screens/browse/browse_views.h"

#include "browse/tsbrowse.h"
#include "ui/browse/browse_host.h"
#include "ui/drives/drive_lookup.h"
#include "ui/l10n/app_localizations.h"
#include "ui/shell/tone.h"

namespace ui {
namespace {

QString lockBlockText(const AppLocalizations& texts, BrowseLockBlock block) {
  switch (block) {
    case BrowseLockBlock::sessionFailed:
      return texts.browseLockSessionFailed();
    case BrowseLockBlock::folder:
      return texts.browseLockFolderNotSupported();
    case BrowseLockBlock::mixed:
      return texts.browseLockMixedSelection();
    case BrowseLockBlock::unknownPath:
      return texts.browseLockUnknownPath();
    case BrowseLockBlock::none:
      break;
  }
  return {};
}

void fillToolbar(BrowsePageView& view, const AppLocalizations& texts,
                 const ActionAvailability& actions) {
  view.folderReady = actions.folderReady;
  view.canDownload = actions.canDownload;
  view.canRename = actions.canRename;
  view.canMove = actions.canMove;
  view.canDelete = actions.canDelete;
  const auto tooltip = [&](bool locked, const QString& usual) {
    return locked ? texts.browseLockBlocksEdit() : browseTooltipLabel(usual);
  };
  view.renameTooltip =
      tooltip(actions.renameLockBlocked,
              actions.manySelected ? texts.browseRenameSingleOnly() : texts.browseRename());
  view.moveTooltip = tooltip(actions.moveLockBlocked, texts.browseMove());
  view.deleteTooltip = tooltip(actions.deleteLockBlocked, texts.browseDelete());
}

void fillLocks(BrowsePageView& view, const AppLocalizations& texts, const BrowseHost& host) {
  constexpr int kLargestBadge = 99;
  const std::optional<Drive>& drive = host.currentDrive().state();
  const DriveLockState& locks = host.browser.locks.state();
  view.showLockButton = drive && !drive->isLocal;
  view.locksReady = drive && locks.driveGuid == drive->guid && locks.sessionReady;
  view.locksLoading = locks.isLoading;
  view.showLockPanel = view.locksReady && host.browser.lockPanel.state().open;
  const int count = view.locksReady ? locks.lockedCount() : 0;
  if (count == 0) return;
  view.lockBadge = count > kLargestBadge ? "99+" : QString::number(count);
  view.locked = texts.browseLockStatus(count, locks.mineCount());
}

void fillTable(BrowsePageView& view, const AppLocalizations& texts, const BrowserState& state,
               const FileEntries& visible) {
  constexpr const char* kSortFields[] = {"name", "modified", "size"};
  view.sortField = kSortFields[static_cast<int>(state.sortField)];
  view.ascending = state.sortDirection == SortDirection::ascending;
  view.empty = visible.isEmpty();
  view.busy = state.busy;
  if (state.truncated) view.truncated = texts.browseTruncated(kTsbrMaxListed);
  const int folders = std::ranges::partition_point(visible, &FileEntry::isDir) - visible.begin();
  view.status = state.isLoading    ? texts.browseLoadingCount(state.loaded)
                : state.isPlanning ? texts.browseLoadingCount(0)
                                   : texts.browseStatusCounts(folders, visible.size() - folders);
  if (state.selectedPaths.isEmpty()) return;
  const auto is_selected = [&](const FileEntryRef& entry) {
    return state.selectedPaths.contains(entry->path);
  };
  view.allSelected = !visible.isEmpty() && std::ranges::all_of(visible, is_selected);
  view.someSelected = !view.allSelected && std::ranges::any_of(visible, is_selected);
  view.selected = texts.browseStatusSelected(state.selectedPaths.size());
}

}  // namespace

QString browseTooltipLabel(QString text) {
  text.chop(text.endsWith("…") ? 1 : text.endsWith("...") ? 3 : 0);
  return text;
}

DriveCardView driveCardOf(const AppLocalizations& texts, const Drive& drive) {
  const QString state = driveStateLabel(texts, drive.state);
  return {.guid = drive.guid,
          .name = drive.name,
          .subtitle = state,
          .stateLabel = state,
          .stateTone = drive.state == DriveState::connected      ? tone::kSuccess
                       : drive.state == DriveState::disconnected ? tone::kMuted
                                                                 : tone::kWarning,
          .avatar = avatarOf(drive)};
}

std::vector<CrumbView> browseCrumbsOf(const QString& rootLabel, const QString& path) {
  constexpr int kMostShown = 3;
  const QStringList segments = browseSegmentsOf(path);
  const int deepest = segments.size();
  std::vector<CrumbView> crumbs = {{"browse.breadcrumb.root", rootLabel, "", 0, deepest == 0}};
  if (deepest > kMostShown) crumbs.push_back({"browse.breadcrumb.ellipsis", "…", "", -1, false});
  for (int depth = qMax(1, deepest - kMostShown + 1); depth <= deepest; ++depth) {
    crumbs.push_back({"browse.breadcrumb." + QString::number(depth), segments[depth - 1],
                      browsePathAt(path, depth), depth, depth == deepest});
  }
  return crumbs;
}

std::vector<LockRowView> buildLockedFileRows(const AppLocalizations& texts,
                                             const DriveLockState& locks,
                                             const QSet<QString>& missing) {
  std::vector<LockRowView> rows;
  for (const QString& path : locks.byServerPath.keys()) {
    const LockedFile lock = locks.byServerPath[path];
    const bool mine = locks.isMine(lock);
    const QString name = browseBasename(path);
    rows.push_back({.key = path,
                    .name = name.isEmpty() ? path : name,
                    .owner = lock.lockOwner              ? texts.browseLockPanelMine()
                             : lock.operatedBy.isEmpty() ? texts.browseLockOwnerUnknown()
                                                         : lock.operatedBy,
                    .device = mine ? texts.browseLockPanelThisDevice() : lock.deviceName,
                    .ownAccount = lock.lockOwner,
                    .mine = mine,
                    .missing = missing.contains(path),
                    .canGoTo = !missing.contains(path) &&
                               lockEntryPathOf(locks.remotePath.value_or(""), path).has_value()});
  }
  return rows;
}

BrowsePageView browsePageViewOf(const AppLocalizations& texts, const BrowseHost& host,
                                const FileEntries& visible) {
  const Browser& browser = host.browser;
  const BrowserState& state = browser.controller.value();
  BrowsePageView view;
  view.launcher = state.driveGuid.isEmpty();
  view.body = host.reauth.state() && browser.controller.state().error ? "signIn"
              : !state.entries.isEmpty()                              ? "table"
              : state.error                                           ? "failed"
              : state.isLoading                                       ? "connecting"
                                                                      : "table";
  if (state.error) view.error = browseErrorText(texts, state.error);
  QStringList location = browseSegmentsOf(state.path);
  if (const auto& drive = host.currentDrive().state()) location.prepend(drive->name);
  view.dropLocation = location.join(" › ");
  fillToolbar(view, texts, browser.actions().state());
  fillLocks(view, texts, host);
  fillTable(view, texts, state, visible);
  const int transfers = browser.transfers.activeCount().state();
  if (transfers > 0) view.transfers = texts.browseStatusTransfers(transfers);
  return view;
}

std::vector<MenuEntry> browseMenuOf(const AppLocalizations& texts, const BrowserState& state,
                                    const ActionAvailability& actions, bool background) {
  std::vector<MenuEntry> menu;
  bool group_begins = false;
  const auto add = [&](const QString& command, const char* icon, const QString& label, bool visible,
                       bool enabled = true, const QString& reason = {}) {
    if (!visible) return;
    menu.push_back({.key = "browse.menu." + command,
                    .label = label,
                    .value = command,
                    .icon = icon,
                    .danger = command == "delete" || command == "forceUnlock",
                    .disabled = !enabled,
                    .tooltip = enabled ? QString() : reason,
                    .startsGroup = std::exchange(group_begins, false)});
  };
  const int count = background ? 0 : state.selectedPaths.size();
  const bool many = count > 1;
  if (count > 0) {
    const QString& locked = texts.browseLockBlocksEdit();
    add("download", "download", many ? texts.browseDownloadCount(count) : texts.browseDownload(),
        actions.canDownload);
    add("rename", "drive_file_rename_outline", texts.browseRename(),
        actions.canRename || actions.renameLockBlocked, actions.canRename, locked);
    add("move", "drive_file_move", many ? texts.browseMoveCount(count) : texts.browseMove(),
        actions.canMove || actions.moveLockBlocked, actions.canMove, locked);
    add("delete", "delete_outline", many ? texts.browseDeleteCount(count) : texts.browseDelete(),
        actions.canDelete || actions.deleteLockBlocked, actions.canDelete, locked);
  }
  if (!many) {
    group_begins = true;
    add("newFolder", "create_new_folder", texts.browseNewFolder(), actions.folderReady);
    add("uploadFiles", "upload_file", texts.browseUploadFiles(), actions.folderReady);
    add("uploadFolder", "drive_folder_upload", texts.browseUploadFolder(), actions.folderReady);
    add("refresh", "refresh", texts.browseRefresh(), actions.folderReady);
  }
  if (count > 0 && actions.showLockActions) {
    const QString why = lockBlockText(texts, actions.lockBlock);
    group_begins = true;
    add("lock", "lock_outline", many ? texts.browseLockCount(count) : texts.browseLock(), true,
        actions.canLock, why);
    add("unlock", "lock_open", many ? texts.browseUnlockCount(count) : texts.browseUnlock(), true,
        actions.canUnlock, why);
    add("forceUnlock", "warning_amber",
        many ? texts.browseForceUnlockCount(count) : texts.browseForceUnlock(), true,
        actions.canForceUnlock, why);
    group_begins = true;
    add("lockedFiles", "format_list_bulleted", texts.browseLockedFiles(), true,
        actions.canShowLockedFiles,
        actions.lockBlock == BrowseLockBlock::sessionFailed ? why : QString());
  }
  return menu;
}

}  // namespace ui
