// A node's place in the tree: its paths and ids, and how children come and go.
#include <algorithm>
#include <utility>

#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "filesystem/serverops/path_op_ticket.h"
#include "filesystem/tree/file.h"
#include "filesystem/tree/find_files.h"
#include "filesystem/tree/folder_listing.h"
#include "filesystem/tree/node_registry.h"
#include "filesystem/tree/tree_context.h"

std::shared_ptr<File> File::CreateFile(const std::shared_ptr<IProtocol_V2>& connector,
                                       IFileSystemInternal* file_system, IFSConfig* config,
                                       const _FS_FILE_V2* item, std::weak_ptr<File> parent) {
  const auto folder = parent.lock();
  auto node = std::make_shared<File>(Passkey(), connector, file_system, config, item, folder);
  if (folder) node->EditData([id = folder->SnapshotId()](_FS_FILE_EXT& data) { data.parent = id; });
  // Only a root can have the empty id.
  if (node->server().sends_notices && (!folder || node->HasServerId())) {
    node_registry::Add(node->SnapshotId(), node, node.get());
  }
  return node;
}

File::File(Passkey, const std::shared_ptr<IProtocol_V2>& connector,
           IFileSystemInternal* file_system, IFSConfig* config, const _FS_FILE_V2* item,
           const std::shared_ptr<File>& parent)
    : FileOperation(file_system, config, connector,
                    parent ? parent->server() : ServerTraits::Of(*connector), item),
      tree_(parent ? parent->tree_ : std::make_shared<TreeContext>()),
      parent_(parent),
      listing_(IsFolder() ? std::make_unique<Listing>() : nullptr) {}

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

std::string File::BuildPath(char separator) {
  const auto parent = GetParent();
  std::string path = parent ? parent->BuildPath(separator) : std::string();
  if (!path.empty()) path += separator;
  return path += SnapshotFilename();
}

std::string File::BuildLocalPath(char separator) {
  return GetMountPoint() + '/' + BuildPath(separator);
}

std::string File::BuildOriginPath() { return GetVolumeLabel() + '/' + BuildPath('/'); }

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
  SetServerId(id);
  if (!IsFolder() || id == old_id) return;
  {
    std::lock_guard lock(listing_->lock);
    if (listing_->job) listing_->job->obsolete = true;
  }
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
  }
}

void File::ServerIdChanged(const std::string& old_id, const std::string& new_id) {
  if (!server().sends_notices) return;
  node_registry::Remove(old_id, this);
  if (!new_id.empty() && GetState() != FILE_STATE::DELETE_PENDING) {
    node_registry::Add(new_id, Self(), this);
  }
}

void File::Unregister() {
  if (server().sends_notices) node_registry::Remove(SnapshotId(), this);
}

std::shared_ptr<File> File::GetFileFromHash(const std::string& id) {
  return node_registry::Find(id);
}

void File::ClearHashForChanges() { node_registry::Clear(); }

AERROR File::GetFile(const std::string& name, bool force_list, std::shared_ptr<File>* child) {
  child->reset();
  // The desktop asks for these in every folder that it shows.
  if (!IsFolder() || name == ".localized" || name == ".Trashes") {
    *child = GetFileWithNoFetch(name);
    return *child ? AERROR::SUCCESS : AERROR::FILE_NOT_FOUND;
  }
  const AERROR listed = FetchList(force_list);
  if (GetState() != FILE_STATE::DELETE_PENDING) *child = GetFileWithNoFetch(name);
  if (*child) return AERROR::SUCCESS;
  if (IsNotFound(listed)) return AERROR::FILE_NOT_FOUND;
  return listed == AERROR::SUCCESS ? AERROR::FILE_NOT_FOUND : listed;
}

std::shared_ptr<File> File::GetFileWithNoFetch(const std::string& name) const {
  const std::string key = NameKey(name);
  std::lock_guard lock(children_lock_);
  const auto found = children_.find(key);
  return found == children_.end() ? nullptr : found->second;
}

std::shared_ptr<FileOperation> File::FindSiblingByName(const std::string& name) {
  const auto parent = GetParent();
  return parent ? parent->GetFileWithNoFetch(name) : nullptr;
}

File::Nodes File::SnapshotChildren() const {
  std::lock_guard lock(children_lock_);
  Nodes children;
  children.reserve(children_.size());
  for (const auto& [key, child] : children_) children.push_back(child);
  return children;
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
  std::lock_guard lock(children_lock_);
  if (!IsFolder() || GetState() == FILE_STATE::DELETE_PENDING) return nullptr;
  if (!children_.contains(key)) PutChildLocked(key, CreateNewFile(*item));
  return children_[key];
}

std::shared_ptr<File> File::CreateChild(const _FS_FILE_V2* item) {
  const auto child = AddChild(item);
  if (child) child->WaitForServerBeforeUpload("B-RECREATE-GATE name", item->name);
  return child;
}

void File::WaitForServerBeforeUpload(const char* tag, const std::string& what) {
  const std::string id = BuildServerId();
  if (id.empty()) return;
  const std::shared_future<void> gate = PathOpChain::Instance().Gate(GetMountPoint(), id);
  if (!gate.valid()) return;
  SetRecreateWait(gate);
  TS_LOG(DEBUG, kLogFileSystem, "%s=%s", tag, what.c_str());
}

AERROR File::CreateDirectory(const std::string& name) {
  const auto connector = GetProtocol();
  if (!connector) return AERROR::FAILED;
  if (GetFileWithNoFetch(name)) return AERROR::ALREADY_EXISTS;
  const std::string id = BuildServerId();
  // A file of this name may still be on its way off the server.
  const PathOpTicket ticket(GetMountPoint(), JoinPath(id, name), UploadDrainBudgetMs());
  if (!ticket.ready()) return AERROR::TIMEDOUT;
  _FS_FILE_V2 item;
  item.name = name;
  item.attr = kAttrFolder;
  std::string message;
  const AERROR result = CallProtocol(*connector, &message, [&](char** msg) {
    return connector->CreateDirectory(id.c_str(), &item, msg);
  });
  if (result != AERROR::SUCCESS) {
    ReportError(FS_EVENT::kCreateDirectory, result, message);
    return result;
  }

  item.name = name;
  item.attr = (item.attr & ~kAttrFile) | kAttrFolder;
  const auto folder = AddChild(&item);
  if (!folder || !folder->IsFolder()) return AERROR::PATH_NOT_FOUND;
  {
    // There is nothing in it to ask the server about.
    std::lock_guard lock(folder->listing_->lock);
    folder->listing_->listed = folder->listing_->ever_listed = true;
    folder->listing_->time = platform::Now();
  }
  folder->SetState(FILE_STATE::NORMAL);
  folder->NoteOwnChange();
  folder->NotifyAppeared();
  return AERROR::SUCCESS;
}

std::shared_ptr<File> File::PutChildLocked(const std::string& key, std::shared_ptr<File> child) {
  if (const auto epoch = name_epochs_.find(key); epoch != name_epochs_.end()) ++epoch->second;
  return std::exchange(children_[key], std::move(child));
}

std::shared_ptr<File> File::TakeChildLocked(const std::string& key) {
  auto entry = children_.extract(key);
  NoteChangeLocked(key);
  return entry ? std::move(entry.mapped()) : nullptr;
}

void File::NoteChangeLocked(const std::string& key_or_id) {
  std::lock_guard lock(listing_->lock);
  if (listing_->job && !key_or_id.empty()) listing_->changed_meanwhile.insert(key_or_id);
}

std::shared_ptr<File> File::RemoveChild(const std::string& name, bool notify,
                                        const File* expected) {
  std::unique_lock lock(children_lock_);
  const auto child = GetFileWithNoFetch(name);
  if (!child) return nullptr;
  if (expected && child.get() != expected) {
    TS_LOG(DEBUG, kLogFileSystem, "%s: %s now names a different node - stale self-removal skipped",
           __func__, name.c_str());
    return nullptr;
  }
  TakeChildLocked(NameKey(name));
  if (child->IsUnlinked()) NoteVacated(name);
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
    std::lock_guard lock(children_lock_);
    PruneChildren(spare, dropped);
    if (children_.empty()) SetState(FILE_STATE::DELETE_PENDING);
    return children_.empty();
  }
  if (HoldsUnsentWork()) return false;
  if (spare == Spare::kUnsentAndOpen && (HasAnyOpened() || QueuedTimeJobs() > 0)) return false;
  // An open that has found the node and not yet counted itself either is seen here or sees the
  // state.
  const FILE_STATE before = GetState();
  SetState(FILE_STATE::DELETE_PENDING);
  if (!IsOpenForWriting()) return true;
  SetState(before);
  return false;
}

void File::PruneChildren(Spare spare, Nodes& dropped) {
  std::lock_guard lock(children_lock_);
  const auto count = std::erase_if(children_, [&](const auto& entry) {
    if (!entry.second->Prune(spare, dropped)) return false;
    dropped.push_back(entry.second);
    return true;
  });
  if (count > 0) ForgetListing();
}

void File::Retire(bool notify) {
  SetState(FILE_STATE::DELETE_PENDING);
  Unregister();
  spool().DropAheadRecord("removed from the volume");
  const bool cached = IsCacheOpened();
  if (cached && SetCacheMode(kCacheDetached) != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogFileSystem, "%s: the cache may evict parts of %s", __func__,
           SnapshotFilename().c_str());
  }
  // The kernel would show the next file of this name with this one's pages.
  if (cached && !IsUnlinked()) DO_NOTIFY(NE_UPDATECONTENT, BuildPath('/'));
  if (!notify) return;
  DO_NOTIFY(IsFolder() ? NE_RMDIR : NE_DELETE, BuildPath('/'));
  if (const auto parent = GetParent()) DO_NOTIFY(NE_UPDATEDIR, parent->BuildPath('/'));
}

void File::NotifyAppeared() { DO_NOTIFY(IsFolder() ? NE_MKDIR : NE_CREATE, BuildPath('/')); }

void File::Clear() {
  if (listing_) {
    std::lock_guard lock(listing_->lock);
    listing_->closing = true;
  }
  CloseAllHandles();
  CloseCache();
  Unregister();
  std::unique_lock lock(children_lock_);
  const Children children = std::exchange(children_, {});
  lock.unlock();
  for (const auto& [key, child] : children) child->Clear();
}

unsigned long long File::WatchNameEpoch(const std::string& key) {
  std::lock_guard lock(children_lock_);
  return name_epochs_[key];
}

unsigned long long File::NameEpoch(const std::string& key) const {
  std::lock_guard lock(children_lock_);
  const auto found = name_epochs_.find(key);
  return found == name_epochs_.end() ? 0 : found->second;
}

bool File::CanUpdateData() { return IsAtRest() && !ExistWriteHandle(); }

bool File::IsAtRest() {
  return GetUploadState() == UPLOAD_STATE::NONE && !IsModified() && !inplace_watch_ &&
         QueuedTimeJobs() == 0 && !HasDeferredMove();
}

AERROR File::ChangeNotify(NOTIFYEVENT event, std::string path) {
  if (INotifier* notifier = GetNotifier()) return notifier->ChangeNotify(event, std::move(path));
  TS_LOG(ERROR, kLogFileSystem, "%s: Failed to get notifier", __func__);
  return AERROR::FAILED;
}
