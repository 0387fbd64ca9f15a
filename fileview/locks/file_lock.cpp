#include "fileview/locks/file_lock.h"

#include "fileview/locks/locked_file_list_dlg.h"
#include "fileview/tree/file_tree_model.h"
#include "widgets/kit/gui_thread.h"

int clear_locked_file(FileLock* lock, FileTreeItem* item, bool all) {
  if (!lock || !item) return 0;
  int remaining = 0;
  for (const FileTreeItem::Ptr& child : item->Children()) {
    const FILE_LOCK_STATE state = child->GetFileLockState();
    const bool stays = state == FILE_LOCK_FOLDER ? clear_locked_file(lock, child.get(), all) > 0
                                                 : state == FILE_LOCK_OTHER && !all;
    if (!stays) lock->tree_->SetFileLockState(*child, FILE_LOCK_NONE);
    remaining += stays;
  }
  return remaining;
}

FileLock::FileLock(const JsonObject& drive, std::string device_guid, FileTreeModel* tree,
                   QWidget* window)
    : channel_(LockChannel::Of(drive, std::move(device_guid))), tree_(tree), window_(window) {
  session_ = LockSession::Start(channel_, [self = QPointer(this)](const KnownLocks& locks) {
    if (self.isNull()) return;  // The application may be gone too.
    PostTo(self, [locks](FileLock& client) {
      client.locks_ = locks;
      FileTreeItem& root = *client.tree_->GetRootItem();
      if (locks.files.empty()) {
        clear_locked_file(&client, &root, true);
      } else {
        client.ApplyLockedFileList(root);
      }
    });
  });
}

FileLock::~FileLock() {
  delete list_window_;
  session_->End();
}

FILE_LOCK_STATE FileLock::StateOf(const FileTreeItem& item) const {
  if (locks_.files.empty()) return FILE_LOCK_NONE;
  const std::string key = LockKey(item.GetFilePath());
  const auto own = locks_.files.find(key);
  if (!IsFolder(*item.FileData())) {
    if (own == locks_.files.end()) return FILE_LOCK_NONE;
    return own->second ? FILE_LOCK_MINE : FILE_LOCK_OTHER;
  }
  const auto below = locks_.files.lower_bound(key + "/");
  const bool holds_one = below != locks_.files.end() && below->first.starts_with(key + "/");
  return own != locks_.files.end() || holds_one ? FILE_LOCK_FOLDER : FILE_LOCK_NONE;
}

bool FileLock::IsLockedByOther(const std::string& path) const {
  const auto lock = locks_.files.find(LockKey(path));
  return lock != locks_.files.end() && !lock->second;
}

void FileLock::Mark(FileTreeItem& item) {
  const bool was_marked = IsLockedFile(item);
  tree_->SetFileLockState(item, StateOf(item));
  if (was_marked || IsLockedFile(item)) ApplyLockedFileList(item);
}

void FileLock::ApplyLockedFileList(FileTreeItem& folder) {
  for (const FileTreeItem::Ptr& item : folder.Children()) Mark(*item);
}

void FileLock::Request(std::function<int(const LockChannel&)> request,
                       std::function<void()> on_failure) {
  session_->Run([self = QPointer(this), request, on_failure](const LockChannel& channel) {
    if (request(channel) != 0 && !self.isNull()) PostTo(self, [=](FileLock&) { on_failure(); });
  });
}

void FileLock::LockFile(const FileTreeItem& item, std::function<void()> on_failure) {
  Request([path = item.GetFilePath(),
           id = item.FileData()->id](const LockChannel& channel) { return channel.Lock(path, id); },
          std::move(on_failure));
}

void FileLock::UnlockFile(const FileTreeItem& item, bool force, std::function<void()> on_failure) {
  Request([path = item.GetFilePath(),
           force](const LockChannel& channel) { return channel.Unlock(path, force); },
          std::move(on_failure));
}

void FileLock::ShowLockedFilesList(std::string title, std::string type,
                                   FBLockedContext::Exists exists, Workers& workers) {
  delete list_window_;
  const auto context = std::make_shared<FBLockedContext>(channel_, std::move(type),
                                                         std::move(title), std::move(exists));
  list_window_ = new LockedFileListDlg(context, &workers, window_);
  list_window_->show();
}
