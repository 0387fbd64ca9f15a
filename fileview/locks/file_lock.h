#pragma once

#include <QObject>
#include <QPointer>

#include "fileview/locks/lock_session.h"
#include "fileview/locks/locked_context.h"
#include "fileview/tree/file_tree_item.h"
#include "platform/export.h"

class FileLock;
class FileTreeModel;
class LockedFileListDlg;
class Workers;

// Takes the marks from the rows below `item`: all of them, or only those of this user's locks from
// this device. Returns how many of its own rows are still marked. The locks themselves stay.
TS_VISIBLE int clear_locked_file(FileLock* lock, FileTreeItem* item, bool all);

// One browser's view of its drive's locks: it marks the tree's items, locks and unlocks them, and
// opens the locked-files window. Nothing here waits for the service. GUI thread only.
class FileLock : public QObject {
 public:
  // `tree` must outlive it; the locked-files window becomes a child of `window`.
  FileLock(const JsonObject& drive, std::string device_guid, FileTreeModel* tree, QWidget* window);
  ~FileLock() override;

  bool IsConnected() const { return locks_.connected; }  // As last known.
  void CheckConnection() { session_->Check(); }

  // For new rows: one, or all of a folder. Changes of the locks mark the tree by themselves.
  void Mark(FileTreeItem& item);
  void ApplyLockedFileList(FileTreeItem& folder);
  // Also for a folder that holds a locked file.
  static bool IsLockedFile(const FileTreeItem& item) {
    return item.GetFileLockState() != FILE_LOCK_NONE;
  }

  // By its path on the storage, for a file that may have no row.
  bool IsLockedByOther(const std::string& path) const;

  // The service's event brings the new mark; `on_failure` is called from the event loop.
  void LockFile(const FileTreeItem& item, std::function<void()> on_failure);
  void UnlockFile(const FileTreeItem& item, bool force, std::function<void()> on_failure);

  // In place of the window that is open. `exists` is called on `workers`, also when
  // this object has gone.
  void ShowLockedFilesList(std::string title, std::string type, FBLockedContext::Exists exists,
                           Workers& workers);

 private:
  friend int clear_locked_file(FileLock* lock, FileTreeItem* item, bool all);

  FILE_LOCK_STATE StateOf(const FileTreeItem& item) const;
  void Request(std::function<int(const LockChannel&)> request, std::function<void()> on_failure);

  const LockChannel channel_;
  FileTreeModel* const tree_;
  QWidget* const window_;
  KnownLocks locks_;
  std::shared_ptr<LockSession> session_;
  QPointer<LockedFileListDlg> list_window_;
};
