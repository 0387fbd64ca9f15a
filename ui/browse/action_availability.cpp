#include "ui/browse/action_availability.h"

#include "ui/browse/browser_state.h"
#include "ui/browse/drive_lock_state.h"

namespace ui {
namespace {

void offerLockCommand(const FileEntries& selected, const DriveLockState& locks,
                      ActionAvailability& actions) {
  if (std::ranges::any_of(selected, &FileEntry::isDir)) {
    actions.lockBlock = BrowseLockBlock::folder;
    return;
  }
  if (!locks.remotePath) {
    actions.lockBlock = BrowseLockBlock::unknownPath;
    return;
  }
  int unlocked = 0, mine = 0;
  for (const FileEntryRef& entry : selected) {
    const std::optional<LockedFile> lock = locks.lockOf(entry->path);
    unlocked += !lock;
    mine += lock && locks.isMine(*lock);
  }
  actions.canLock = unlocked == selected.size();
  actions.canUnlock = mine == selected.size();
  actions.canForceUnlock = unlocked + mine == 0;
  if (!actions.canLock && !actions.canUnlock && !actions.canForceUnlock) {
    actions.lockBlock = BrowseLockBlock::mixed;
  }
}

}  // namespace

ActionAvailability ActionAvailability::of(const BrowserState& state, const DriveLockState& locks) {
  ActionAvailability actions;
  const bool own_locks = locks.driveGuid == state.driveGuid;
  actions.showLockActions = own_locks && locks.lockable;
  if (actions.showLockActions && !locks.sessionReady)
    actions.lockBlock = BrowseLockBlock::sessionFailed;
  if (state.driveGuid.isEmpty() || state.isLoading || state.error || state.busy) return actions;

  const FileEntries selected = browseSelectedEntries(state);
  const auto is_locked = [&](const FileEntryRef& entry) { return locks.blocksEdit(*entry); };
  const bool blocked = own_locks && std::ranges::any_of(selected, is_locked);
  actions.folderReady = true;
  actions.canDownload = !selected.isEmpty();
  actions.manySelected = selected.size() > 1;
  actions.canRename = selected.size() == 1 && !blocked;
  actions.canMove = actions.canDelete = !selected.isEmpty() && !blocked;
  actions.renameLockBlocked = selected.size() == 1 && blocked;
  actions.moveLockBlocked = actions.deleteLockBlocked = blocked;
  actions.canShowLockedFiles = actions.showLockActions && locks.sessionReady;
  if (actions.canShowLockedFiles && !selected.isEmpty()) offerLockCommand(selected, locks, actions);
  return actions;
}

}  // namespace ui
