#pragma once

namespace ui {

struct BrowserState;
struct DriveLockState;

// Why the lock commands are off.
enum class BrowseLockBlock { none, sessionFailed, folder, mixed, unknownPath };

// What the browser's controls may do now, and why not.
struct ActionAvailability {
  // The locks count only when they are the open drive's.
  static ActionAvailability of(const BrowserState& state, const DriveLockState& locks);
  bool operator==(const ActionAvailability&) const = default;

  bool canDownload = false;
  bool canRename = false;
  bool canMove = false;
  bool canDelete = false;
  bool folderReady = false;  // Listed and idle: for new folder, upload, refresh, filter and drops.
  bool manySelected = false;
  bool showLockActions = false;
  bool canLock = false;
  bool canUnlock = false;
  bool canForceUnlock = false;
  bool canShowLockedFiles = false;
  BrowseLockBlock lockBlock = BrowseLockBlock::none;
  bool renameLockBlocked = false;
  bool moveLockBlocked = false;
  bool deleteLockBlocked = false;
};

}  // namespace ui
