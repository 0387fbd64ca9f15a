// How rows come and go: by listing a folder, and by the changes that a connector reports.
#include "browse/placement.h"
#include "fileview/browser/manager.h"
#include "fileview/locks/file_lock.h"
#include "fileview/tree/file_tree_model.h"

void FileBrowserManager::OnExpand(const QModelIndex& index) {
  const Item folder = tree_model_->GetFileTreeItem(index);
  if (index.isValid() && IsFolder(*folder->FileData()) && !folder->listing.asked)
    List(folder, tr("Get File List"), tr("Failed to get file list."));
}

void FileBrowserManager::ReloadFolder(const WeakFolder& folder) {
  if (const Item present = tree_model_->IfPresent(folder))
    List(present, tr("Reload Folder"), tr("Failed to reload folder."));
}

void FileBrowserManager::List(const Item& folder, const QString& title, const QString& failure) {
  const int number = folder->listing.number + 1;
  folder->listing = {.asked = true, .running = true, .number = number};
  run([=, this, id = IdOf(*folder), folder = WeakFolder(folder)] {
    std::optional<FileRecords> files;
    if (!closing_.IsStopped()) {
      tsbr::PutLeftoversRight(*storage(), id);
      files = ListFolder(*protocol(), id);
    }
    if (!files) return Post<FBEVENT_LISTING_FAILED>(this, {folder, number, title, failure});
    SortFileList(*files);
    Post<FBEVENT_INSERT_ROWS>(this, {folder, number, std::move(*files)});
  });
}

// Null unless it was the newest: the rows stay until that is there, and also when it fails.
FileBrowserManager::Item FileBrowserManager::EndOfListing(const WeakFolder& listed, int number) {
  const Item folder = tree_model_->IfPresent(listed);
  if (!folder || folder->listing.number != number) return nullptr;
  folder->listing.running = false;
  return folder;
}

void FileBrowserManager::OnListingFailed(const FBPayload<FBEVENT_LISTING_FAILED>& listing) {
  const Item folder = EndOfListing(listing.folder, listing.listing);
  if (!folder) return;
  tree_model_->Redraw(*folder);
  PostError(listing.title, listing.text);
}

void FileBrowserManager::OnListing(const FBPayload<FBEVENT_INSERT_ROWS>& listing) {
  const Item folder = EndOfListing(listing.folder, listing.listing);
  if (!folder) return;
  tree_model_->ReplaceRows(*folder, listing.records);
  if (file_lock_) {
    file_lock_->ApplyLockedFileList(*folder);
    file_lock_->CheckConnection();
  }
  if (folder->listing.outdated) ReloadFolder(folder);
}

FileBrowserManager::Item FileBrowserManager::FindFolder(const std::string& id) const {
  const Item& root = tree_model_->GetRootItem();
  return id == root_id() ? root : root->FindItemFromID(id);
}

// The results tell the connector what the tree holds now. The change is passed on in any case: the
// item that it concerns may be on its way there.

AERROR FileBrowserManager::Added(const char* parent_id, const _FS_FILE_V2* file) {
  if (!parent_id || !file) return AERROR::INVALID_PARAMETER;
  const Item folder = FindFolder(parent_id);
  const Item shown = folder && IsFolder(*file) ? folder->FindItemFromID(file->id) : nullptr;
  const bool news = folder && !(shown && shown->FileData()->name == file->name);
  Post<FBEVENT_ITEM_REPORTED>(this, {parent_id, std::make_shared<_FS_FILE_V2>(*file)});
  return news ? AERROR::SUCCESS : AERROR::FAILED;
}

AERROR FileBrowserManager::Removed(const char* parent_id, const char*, char, const char* id,
                                   const char*) {
  if (!parent_id || !id) return AERROR::INVALID_PARAMETER;
  const Item folder = FindFolder(parent_id);
  const bool shown = folder && folder->FindItemFromID(id);
  Post<FBEVENT_REMOVE_ROWS>(this, {parent_id, id});
  return shown ? AERROR::SUCCESS : AERROR::FAILED;
}

// Null for a folder that was never listed: that will show the change when it is.
FileBrowserManager::Item FileBrowserManager::FolderToChange(const std::string& id) {
  const Item folder = FindFolder(id);
  if (!folder || !folder->listing.asked) return nullptr;
  // The listing that is on its way may be older than the change.
  if (folder->listing.running) folder->listing.outdated = true;
  return folder;
}

void FileBrowserManager::OnItemReported(const std::string& folder_id, const FileRecord& file) {
  const Item folder = FolderToChange(folder_id);
  if (!folder) return;
  int row = folder->ChildCount();
  if (const Item shown = folder->FindItemFromID(file->id)) {
    const Item holder = shown->Parent();
    const _FS_FILE_V2& former = *shown->FileData();
    if (holder == folder && IsFolder(*file) && IsFolder(former) && former.name == file->name)
      return;
    if (holder == folder) row = shown->ChildNumber();
    tree_model_->RemoveRows(*holder, shown->ChildNumber(), 1);
  }
  tree_model_->InsertRows(*folder, row, {file});
  if (file_lock_) file_lock_->Mark(*folder->Child(row));
}

void FileBrowserManager::OnItemRemoved(const std::string& folder_id, const std::string& item_id) {
  const Item folder = FolderToChange(folder_id);
  if (const Item item = folder ? folder->FindItemFromID(item_id) : nullptr)
    tree_model_->RemoveRows(*item->Parent(), item->ChildNumber(), 1);
}
