// The two context menus, the double click, and the entries that concern locks.
#include "common/protocol_call.h"
#include "fileview/browser/file_browser_dlg.h"
#include "fileview/browser/manager.h"
#include "fileview/locks/file_lock.h"
#include "fileview/parts/file_looks.h"
#include "fileview/tree/file_tree_model.h"

void FileBrowserManager::InitContextMenu(bool has_links) {
  const auto entry = [this](const QString& text, const char* image, auto act, auto... more) {
    auto* action = new QAction(QIcon(BrowserImage(image)), text, this);
    item_actions_[action] = [=, this](const Item& item) { (this->*act)(item, more...); };
    return action;
  };
  using Self = FileBrowserManager;
  const QList<QAction*> of_any_item = {entry(tr("Rename"), "file_rename.png", &Self::Rename),
                                       entry(tr("Move"), "file_move.png", &Self::Move),
                                       entry(tr("Delete"), "file_delete.png", &Self::Delete)};

  folder_menu_.addActions({entry(tr("New folder"), "file_create.png", &Self::NewFolder),
                           entry(tr("Upload file"), "file_upload.png", &Self::Upload),
                           entry(tr("Reload"), "file_reload.png", &Self::ReloadFolder)});
  folder_menu_.addActions(of_any_item);

  file_menu_.addActions(
      {entry(tr("Save to Downloads Folder"), "file_download.png", &Self::SaveToDownloads),
       entry(tr("Download to..."), "file_download_to.png", &Self::DownloadTo),
       entry(tr("Open"), "file_open.png", &Self::DoOpenFile)});
  file_menu_.addActions(of_any_item);
  if (has_links)
    file_menu_.addAction(
        entry(tr("Get Shareable Link"), "file_share.png", &Self::GetShareableLink));
  action_lock_ = entry(tr("Lock"), "file_lock_16x16.png", &Self::Lock);
  action_unlock_ = entry(tr("Unlock"), "file_unlock_16x16.png", &Self::Unlock, false);
  action_force_unlock_ =
      entry(tr("Force unlock"), "file_force_unlock_16x16.png", &Self::Unlock, true);
  file_menu_.addSeparator();
  file_menu_.addActions({action_lock_, action_unlock_, action_force_unlock_});

  action_locked_list_ =
      new QAction(QIcon(BrowserImage("file_list_16x16.png")), tr("Locked files list"), this);
  for (QMenu* menu : {&folder_menu_, &file_menu_}) {
    menu->addSeparator();
    menu->addAction(action_locked_list_);
  }
}

void FileBrowserManager::onCustomContextMenu(const QPoint& point) {
  if (item_actions_.empty()) return;
  FBTreeView* view = browser_dlg_->GetTreeView();
  const Item item = tree_model_->GetFileTreeItem(view->indexAt(point));
  const FileRecord record = item->FileData();

  const bool connected = file_lock_ && file_lock_->IsConnected();
  const bool locked = FileLock::IsLockedFile(*item);
  action_lock_->setEnabled(connected && !locked);
  action_unlock_->setEnabled(connected && locked);
  action_force_unlock_->setEnabled(connected && locked);
  if (file_lock_) file_lock_->CheckConnection();

  const QPointer self(this);
  QMenu& menu = record && IsFolder(*record) ? folder_menu_ : file_menu_;
  QAction* chosen = menu.exec(view->viewport()->mapToGlobal(point));
  if (!self || !chosen) return;
  if (chosen == action_locked_list_) return ShowLockedFilesList();
  // A copy, since the controller may go while the entry's dialog is open.
  const auto act = item_actions_.at(chosen);
  if (const Item present = record ? Current(item) : nullptr) act(present);
}

void FileBrowserManager::OnDoubleClickedTreeview(QMouseEvent* event) {
  const Item item =
      tree_model_->GetFileTreeItem(browser_dlg_->GetTreeView()->indexAt(event->pos()));
  if (item->FileData() && !IsFolder(*item->FileData())) DoOpenFile(item);
}

void FileBrowserManager::Lock(const Item& item) {
  file_lock_->LockFile(*item,
                       [this] { PostError(tr("Lock File"), tr("Failed to lock the file.")); });
}

void FileBrowserManager::Unlock(const Item& item, bool force) {
  file_lock_->UnlockFile(
      *item, force, [this] { PostError(tr("Unlock File"), tr("Failed to unlock the file.")); });
}

void FileBrowserManager::ShowLockedFilesList() {
  if (!file_lock_) return;
  const auto exists = [this](const std::string& id) {
    const std::shared_ptr<IProtocol_V2> connector = protocol();
    _FS_FILE_V2 file;
    file.attr = kAttrFile;
    const AERROR result = CallProtocol(*connector, nullptr, [&](char** msg) {
      return connector->GetFileInfo(id.c_str(), &file, msg);
    });
    // Without an answer it may well be there.
    return result != AERROR::FILE_NOT_FOUND && result != AERROR::PATH_NOT_FOUND;
  };
  file_lock_->ShowLockedFilesList(drive_name_, drive_type_, exists, request_threads_);
}
