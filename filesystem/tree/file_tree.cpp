// A node's place in the tree: its paths and ids, and how children come and go.
#include <algorithm>
#include <utility>

#include "common/log.h"
#include "common/path.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/tree/echoes.h"
#include "filesystem/tree/file.h"
#include "filesystem/tree/node_registry.h"
#include "filesystem/tree/tree_context.h"

std::shared_ptr<File> File::CreateFile(const std::shared_ptr<IProtocol_V2>& connector,
                                       IFileSystemInternal* file_system, IFSConfig* config,
                                       const _FS_FILE_V2* item, std::weak_ptr<File> parent) {
  const auto folder = parent.lock();
  auto node = std::make_shared<File>(Passkey(), connector, file_system, config, item, folder);
  if (folder) node->EditData([id = folder->SnapshotId()](_FS_FILE_EXT& data) { data.parent = id; });
  node->FoldRecord();
  if (!folder || node->HasServerId()) node->Register();  // Only a root can have the empty id.
  return node;
}

File::File(Passkey, const std::shared_ptr<IProtocol_V2>& connector,
           IFileSystemInternal* file_system, IFSConfig* config, const _FS_FILE_V2* item,
           const std::shared_ptr<File>& parent)
    : FileOperation(file_system, config, connector,
                    parent ? parent->server() : ServerTraits::Of(*connector), item),
      tree_(parent ? parent->tree_ : std::make_shared<TreeContext>()),
      parent_(parent) {}

File::~File() {
  CloseCache();  // Its downloads call this node.
  Unregister();
}

std::shared_ptr<File> File::CreateNewFile(_FS_FILE_V2 item) {
  if (item.name.starts_with('.') && HasDriveFeature(FF_HIDE_DOT_FILES)) item.attr |= kAttrHidden;
  return CreateFile(GetProtocol(), GetFileSystem(), GetConfigSource(), &item, Self());
}

std::shared_ptr<File> File::GetParent() const {
  std::lock_guard lock(GetUpdateLock());
  return parent_.lock();
}

std::shared_ptr<File> File::GetRootFile(std::shared_ptr<File> node) {
  while (auto parent = node ? node->GetParent() : nullptr) node = std::move(parent);
  return node;
}

void File::SetPlace(const std::shared_ptr<File>& folder, const std::string& name) {
  EditData([&, folder_id = folder->SnapshotId()](_FS_FILE_EXT& data) {
    data.name = name;
    data.parent = folder_id;
    data.attr &= ~kAttrHidden;
    if (name.starts_with('.') && HasDriveFeature(FF_HIDE_DOT_FILES)) data.attr |= kAttrHidden;
    parent_ = folder;
  });
}

std::string File::BuildPath(char separator) {
  const auto parent = GetParent();
  std::string path = parent ? parent->BuildPath(separator) : std::string();
  if (!path.empty()) path += separator;
  return path += SnapshotFilename();
}

std::string File::BuildServerId() {
  const auto parent = server().ids_follow_names ? GetParent() : nullptr;
  if (!parent) return SnapshotId();
  std::string id = parent->BuildServerId();
  if (!id.ends_with('/')) id += '/';
  return id + ReadData(ServerName);
}

std::string File::BuildParentServerId() {
  const auto parent = server().ids_follow_names ? GetParent() : nullptr;
  return parent ? parent->BuildServerId() : SnapshotParentId();
}

void File::AdoptServerId(const std::string& id) {
  const bool path_like = server().ids_are_paths;
  const std::string old_id = SnapshotId();
  id_is_stale_ = false;
  SetItemElsewhere(false);
  SetServerId(id);
  if (!IsFolder() || id == old_id) return;
  listing().OutdateRunning();
  const std::string old_prefix = JoinPath(old_id, "");
  for (const auto& child : SnapshotChildren()) {
    child->EditData([&](_FS_FILE_EXT& data) { data.parent = id; });
    const std::string child_id = child->SnapshotId();
    if (path_like && child_id.starts_with(old_prefix)) {
      child->AdoptServerId(JoinPath(id, child_id.substr(old_prefix.size())));
    } else if (path_like && !child_id.empty()) {
      child->id_is_stale_ = true;
    }
    child->ReinitializeCache(true);
    child->FoldRecord();
  }
}

bool File::IsIdChanging() {
  auto node = server().ids_are_paths ? Self() : nullptr;
  while (node && !node->IsMovePending()) node = node->GetParent();
  return node != nullptr;
}

void File::SetItemElsewhere(bool elsewhere) {
  // What the drive has just made or moved may only be missing in a listing that lags.
  if (elsewhere && IsRecentOwnChange(LastOwnChange())) return;
  if (server().ids_are_paths || item_is_elsewhere_.exchange(elsewhere) == elsewhere) return;
  if (IsFolder()) listing().Forget();
}

bool File::IsItemElsewhere() {
  for (auto node = Self(); node; node = node->GetParent()) {
    if (node->item_is_elsewhere_) return true;
  }
  return false;
}

void File::ServerIdChanged(const std::string& old_id, const std::string& new_id) {
  item_is_elsewhere_ = false;
  if (!server().sends_notices) return;
  node_registry::Remove(old_id, this);
  if (!new_id.empty() && GetState() != FILE_STATE::DELETE_PENDING) {
    node_registry::Add(new_id, Self(), this);
  }
}

void File::Register() {
  if (server().sends_notices) node_registry::Add(SnapshotId(), Self(), this);
}

void File::Unregister() {
  if (server().sends_notices) node_registry::Remove(SnapshotId(), this);
}

std::shared_ptr<File> File::GetFileFromHash(const std::string& id) {
  return node_registry::Find(id);
}

void File::ClearHashForChanges() { node_registry::Clear(); }

std::shared_ptr<File> File::GetFileWithNoFetch(const std::string& name) const {
  const FolderChildren* const all = children_.Find();
  return all ? all->Find(NameKey(name)) : nullptr;
}

File::Nodes File::SnapshotChildren() const {
  const FolderChildren* const all = children_.Find();
  return all ? all->Snapshot() : Nodes();
}

std::shared_ptr<FileOperation> File::FindSiblingByName(const std::string& name) {
  const auto parent = GetParent();
  return parent ? parent->GetFileWithNoFetch(name) : nullptr;
}

void File::CollectFiles(Nodes& files) {
  for (auto& child : SnapshotChildren()) {
    if (child->IsFolder()) {
      child->CollectFiles(files);
    } else {
      files.push_back(std::move(child));
    }
  }
}

void File::CollectModifiedFiles(Nodes& files) {
  Nodes all;
  CollectFiles(all);
  std::ranges::copy_if(all, std::back_inserter(files),
                       [](auto& file) { return file->IsModified(); });
}

void File::FollowRename(const std::string& old_path) {
  observer().OnRename(old_path);
  unsent().RefreshUnsentRecord();
  Nodes below;
  CollectModifiedFiles(below);
  for (const auto& file : below) file->unsent().RefreshUnsentRecord();
}

bool File::HasAnyOpened() {
  return FileHandles::HasAnyOpened() ||
         std::ranges::any_of(SnapshotChildren(), &File::HasAnyOpened);
}

bool File::HasPendingUpload() { return OutstandingUploadKind() != kNoUpload || HasDeferredMove(); }

bool File::HasPendingDescendantUpload() {
  Nodes files;
  CollectFiles(files);
  return std::ranges::any_of(files, &File::HasPendingUpload);
}

std::shared_ptr<File> File::AddChild(const _FS_FILE_V2* item) {
  if (item->name.empty()) {
    TS_LOG(ERROR, kLogFileSystem, "%s: No filename in data - %s/%u/%lld", __func__,
           item->id.c_str(), item->attr, item->size);
    return nullptr;
  }
  const std::string key = NameKey(item->name);
  std::lock_guard lock(GetChildLock());
  if (!IsFolder() || GetState() == FILE_STATE::DELETE_PENDING) return nullptr;
  if (!children().Find(key)) children().Put(key, CreateNewFile(*item));
  return children().Find(key);
}

std::shared_ptr<File> File::RemoveChild(const std::string& name, bool notify,
                                        const File* expected) {
  std::unique_lock lock(GetChildLock());
  const auto child = GetFileWithNoFetch(name);
  if (!child) return nullptr;
  if (expected && child.get() != expected) {
    TS_LOG(DEBUG, kLogFileSystem, "%s: %s now names a different node - stale self-removal skipped",
           __func__, name.c_str());
    return nullptr;
  }
  children().Take(NameKey(name));
  // What the server has under a name that ours has never had there is somebody else's.
  if (child->IsUnlinked() && !child->IsNewToServer()) listing().NoteVacated(name);
  child->SetState(FILE_STATE::DELETE_PENDING);
  lock.unlock();
  child->Retire(notify);
  return child;
}

void File::RemoveSelf() {
  // The kernel knows of an unlink; a late notice would hit the next file of that name.
  const bool notify = !IsUnlinked();
  const auto parent = GetParent();
  if (!parent || !parent->RemoveChild(SnapshotFilename(), notify, this)) Retire(false);
}

bool File::HoldsUnsentWork() {
  return IsModified() || IsOfflineOnly() || IsOpenForWriting() || !HasServerId() ||
         GetUploadState() != UPLOAD_STATE::NONE || HasPendingUpload();
}

bool File::Prune(Spare spare, Nodes& dropped) {
  if (IsFolder()) {
    std::lock_guard lock(GetChildLock());
    children().Prune(spare, dropped);
    const bool goes = children().IsEmpty() && !IsWatchedInPlace();
    if (goes) SetState(FILE_STATE::DELETE_PENDING);
    return goes;
  }
  if (HoldsUnsentWork()) return false;
  const bool in_use = HasAnyOpened() || QueuedTimeJobs() > 0 || IsWatchedInPlace();
  if (spare == Spare::kUnsentAndOpen && in_use) return false;
  // An open that has found the node and not yet counted itself either is seen here or sees the
  // state.
  const FILE_STATE before = GetState();
  SetState(FILE_STATE::DELETE_PENDING);
  if (!(spare == Spare::kUnsentAndOpen ? HasProgramHandle() : IsOpenForWriting())) return true;
  SetState(before);
  return false;
}

void File::Retire(bool notify) {
  SetState(FILE_STATE::DELETE_PENDING);
  Unregister();
  const bool cached = IsCacheOpened();
  if (cached && SetCacheMode(kCacheDetached) != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogFileSystem, "%s: the cache may evict parts of %s", __func__,
           SnapshotFilename().c_str());
  }
  // The kernel would show the next file of this name with this one's pages.
  if (cached && !IsUnlinked()) DO_NOTIFY(NE_UPDATECONTENT, BuildPath('/'));
  if (notify) NotifyGone(BuildPath('/'));
}

void File::NotifyGone(const std::string& path) {
  DO_NOTIFY(IsFolder() ? NE_RMDIR : NE_DELETE, path);
  if (const auto parent = GetParent()) DO_NOTIFY(NE_UPDATEDIR, parent->BuildPath('/'));
}

void File::NotifyAppeared() { DO_NOTIFY(IsFolder() ? NE_MKDIR : NE_CREATE, BuildPath('/')); }

void File::Clear() {
  if (IsFolder()) listing().Close();
  CloseAllHandles();
  CloseCache();
  Unregister();
  if (!IsFolder()) return;
  for (const auto& [key, child] : children().TakeAll()) child->Clear();
}

bool File::CanUpdateData() {
  // A program that opens the file is counted as a writer before it has its handle.
  return IsAtRest() && !ExistWriteHandle() && !HasProgramWriter();
}

bool File::IsAtRest() { return IsContentAtRest() && QueuedTimeJobs() == 0; }

bool File::IsContentAtRest() {
  return GetUploadState() == UPLOAD_STATE::NONE && !IsModified() && !IsWatchedInPlace() &&
         !HasDeferredMove();
}
