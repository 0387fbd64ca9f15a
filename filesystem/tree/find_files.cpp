#include "filesystem/tree/find_files.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/tree/foreground_listing.h"
#include "filesystem/tree/tree_context.h"
#include "filesystem/uploads/upload_hold.h"
#include "platform/unicode.h"

// What is left to do when the children lock has been released.
struct FindFiles::Changes {
  std::vector<std::pair<std::shared_ptr<File>, _FS_FILE_V2>> updated;
  File::Nodes added;
  std::vector<std::pair<std::shared_ptr<File>, std::string>> renamed;  // Folders; the old path.
  File::Nodes removed;
  File::Nodes dropped_below;
};

FindFiles::FindFiles(std::shared_ptr<File> folder, Reason reason, bool complete)
    : reason(reason), complete(complete), folder_(std::move(folder)) {}

AERROR FindFiles::AddFile(const _FS_FILE_V2* item) {
  if (!item || item->name == "." || item->name == "..") return AERROR::SUCCESS;
  if (item->name.starts_with('.')) folder_->tree().has_listed_dot_name = true;
  _FS_FILE_V2 record = *item;
  record.name = unicodeNFC(item->name);
  if (!IsPlainName(record.name)) {
    TS_LOG(WARNING, kLogFileSystem, "No filename in data - %s/%u/%lld", item->id.c_str(),
           item->attr, item->size);
    has_nameless_items_ = true;
    return AERROR::SUCCESS;
  }
  const auto [place, is_first] = records_.try_emplace(NameKey(record.name));
  if (!is_first) twins_.push_back(std::move(place->second));
  place->second = std::move(record);
  return AERROR::SUCCESS;
}

void FindFiles::Process(void*) {
  std::string message;
  AERROR outcome = AERROR::FAILED;
  try {
    outcome = AskServer(&message);
    answered_at_ = platform::Now();
    // The server may have renamed the folder, or half of what is in it, before it was asked.
    if (folder_->IsIdChanging()) folder_->listing().OutdateRunning();
    if (outcome == AERROR::SUCCESS) Apply();
  } catch (...) {
    outcome = AERROR::FAILED;  // Those who wait must hear of it.
  }
  if (outcome != AERROR::SUCCESS && !folder_->IsItemElsewhere() &&
      folder_->listing().IsFailureWorthTelling(outcome) &&
      folder_->GetState() != FILE_STATE::DELETE_PENDING) {
    folder_->ReportError(FS_EVENT::kReadDir, outcome, message);
  }
  if (reason == Reason::kOwed) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "REMOTE-CHANGE-RELIST-DONE path=%s rc=%s kept_for_upload=%d (tessara3#1332)",
           folder_->BuildPath('/').c_str(), GetAERRORA(outcome), kept_for_upload_);
  }
  folder_->listing().End(outcome);
}

void FindFiles::Canceled(void*) { folder_->listing().End(AERROR::CANCEL); }

AERROR FindFiles::AskServer(std::string* message) {
  if (folder_->IsItemElsewhere()) return AERROR::PATH_NOT_FOUND;
  const auto connector = folder_->GetProtocol();
  if (!connector) {
    TS_LOG(ERROR, kLogFileSystem, "Protocol is null");
    return AERROR::FAILED;
  }
  mount_point_ = folder_->GetMountPoint();
  folder_id_ = folder_->SnapshotId();
  NotePendingOperations();
  std::optional<ForegroundListing> foreground;
  if (complete && folder_->server().lists_in_background)
    foreground.emplace(folder_->tree(), *connector);
  const AERROR result = CallProtocol(*connector, message, [&](char** msg) {
    return connector->GetFileList(folder_id_.c_str(), this, msg);
  });
  if (result == AERROR::SUCCESS) ServerReturn::Instance().NoteOutcome(*connector, result);
  return result;
}

void FindFiles::NotePendingOperations() {
  pending_.merge(PathOpChain::Instance().PendingKeys(mount_point_));
}

bool FindFiles::IsUnsettled(const std::string& key, const std::string& id,
                            const std::string& name) const {
  if (changed_meanwhile_.contains(key) || changed_meanwhile_.contains(id)) return true;
  return !pending_.empty() &&
         (pending_.contains(PathOpChain::MakeKey(mount_point_, id)) ||
          pending_.contains(PathOpChain::MakeKey(mount_point_, JoinPath(folder_id_, name))));
}

void FindFiles::Apply() {
  Changes changes;
  bool announce = false;
  {
    std::lock_guard children_lock(folder_->GetChildLock());
    auto applying = folder_->listing().BeginApplying(has_nameless_items_);
    if (!applying) return;
    changed_meanwhile_ = std::move(applying->changed_meanwhile);
    announce = applying->announce;
    if (folder_->GetState() == FILE_STATE::DELETE_PENDING || folder_->IsItemElsewhere()) return;
    NotePendingOperations();
    ChooseAmongTwinsLocked();
    ReconcileLocked(changes);
  }

  for (const auto& [child, record] : changes.updated) {
    child->UpdateUnlessChangedSince(record, asked_at_, /*is_listed=*/true);
    if (!child->CanUpdateData()) {
      child->MissRemoteUpdate(record);
      if (!child->ChangedSince(asked_at_)) child->ShowTimeOfOtherVersion(record);
    }
    if (!child->IsOpenForWriting() && child->IsListedAsOther(record)) MissRemoteChange();
    child->FoldRecord();
  }
  for (const auto& [folder, old_path] : changes.renamed) {
    const UploadHold hold(*folder);  // No upload may file its content under the old path.
    folder->FollowRename(old_path);
  }
  for (const auto& node : changes.dropped_below) node->Retire(false);
  for (const auto& child : changes.removed) child->Retire(true);
  if (announce) {
    for (const auto& child : changes.added) child->NotifyAppeared();
  }
  if (kept_for_upload_) folder_->listing().Owe();
}

// Where changes are reported no later listing is due, which would bring it.
void FindFiles::MissRemoteChange() { kept_for_upload_ |= folder_->server().reports_changes; }

// Only one item can show under a key. It stays the one that programs have read, or their next save
// would go over the other. A file and a folder can even have one path.
void FindFiles::ChooseAmongTwinsLocked() {
  std::vector<std::string> hidden;
  for (_FS_FILE_V2& twin : twins_) {
    _FS_FILE_V2& shown = records_.at(NameKey(twin.name));
    const auto child = folder_->GetFileWithNoFetch(twin.name);
    const bool is_folder = twin.attr & kAttrFolder;
    if (child && child->SnapshotId() == twin.id && child->IsFolder() == is_folder)
      std::swap(shown, twin);
    if (twin.name != shown.name) hidden.push_back(twin.name);
  }
  if (complete || !folder_->server().lists_in_background)
    folder_->listing().SetHiddenTwins(std::move(hidden));
}

void FindFiles::ReconcileLocked(Changes& changes) {
  const auto children = folder_->children().SnapshotByKey();
  notes_gone_versions_ =
      folder_->server().ids_are_paths && std::ranges::any_of(children, [](const auto& entry) {
        return entry.second->IsCacheOpened();
      });
  for (const auto& [key, child] : children) MatchLocked(key, child, changes);
  SuspectLookalikesLocked(changes);
  // Each record is let go at once: a large folder is not held in memory twice.
  while (!records_.empty()) {
    const auto entry = records_.extract(records_.begin());
    const _FS_FILE_V2& record = entry.mapped();
    if (IsUnsettled(entry.key(), record.id, record.name)) {
      MissRemoteChange();
      continue;
    }
    AddLocked(entry.key(), record, changes);
  }
}

std::shared_ptr<File> FindFiles::AddLocked(const std::string& key, const _FS_FILE_V2& record,
                                           Changes& changes) {
  const std::shared_ptr<File> child = folder_->CreateNewFile(record);
  folder_->children().Put(key, child);
  changes.added.push_back(child);
  return child;
}

// Where ids are paths, a version that has gone from its name may have been renamed over one of
// equal size and time, as with scanned pages that somebody numbers anew. No listing and no look-up
// tells the two apart.
void FindFiles::SuspectLookalikesLocked(Changes& changes) {
  if (gone_versions_.empty()) return;
  std::erase_if(changes.updated, [&](auto& update) {
    auto& [child, record] = update;
    if (!child->IsCacheOpened() || !gone_versions_.contains(child->ServerVersion())) return false;
    if (child->IsListedAsOther(record) || child->ChangedSince(asked_at_)) return false;
    // Whoever has it open goes on with it: most likely the other was only deleted. All others are
    // to read the server's.
    const std::string key = NameKey(record.name);
    if (child->HasAnyOpened() && child->CanUpdateData() && RemoveLocked(key, child, changes)) {
      AddLocked(key, record, changes)->TakeOverReaders(*child);
      return true;
    }
    child->SuspectContent();
    return false;
  });
}

void FindFiles::NoteGoneVersion(const File& child) {
  if (!notes_gone_versions_ || child.IsFolder()) return;
  // Empty files can't be mistaken for each other.
  if (auto version = child.ServerVersion(); version.first > 0)
    gone_versions_.insert(std::move(version));
}

// Leaves the child's record among the others only when it is to become a new node.
void FindFiles::MatchLocked(const std::string& key, const std::shared_ptr<File>& child,
                            Changes& changes) {
  const auto found = records_.find(key);
  if (found == records_.end()) {
    const bool is_whole = complete || !folder_->server().lists_in_background;
    // What the server may leave out stays if it was made here, or may hold what was. Others may
    // have deleted their files.
    const bool is_ours = child->IsFolder() || child->LastOwnChange() != platform::TimePoint::min();
    const bool may_be_there = is_ours && folder_->MayBeUnlisted(child->SnapshotFilename());
    if (is_whole && !may_be_there) RemoveLocked(key, child, changes);
    return;
  }
  const _FS_FILE_V2& record = found->second;
  const bool same_kind = child->IsFolder() == static_cast<bool>(record.attr & kAttrFolder);
  const bool other_folder =
      child->IsFolder() && child->SnapshotId() != record.id && !child->server().ids_are_paths;
  if (!same_kind || other_folder) {
    if (RemoveLocked(key, child, changes)) return;
    MissRemoteChange();
  }
  if (same_kind && (child->IsIdStale() ||
                    (!child->IsOfflineOnly() && !IsUnsettled(key, record.id, record.name)))) {
    // Not later: once the lock is free a rename may give the child a newer id.
    const bool stale = child->IsIdStale();
    if (stale || (child->IsFolder() && child->SnapshotId() != record.id)) {
      child->AdoptServerId(record.id);
      // Somebody has changed its capitals, which paths to what is in it must follow.
      if (!stale) {
        changes.renamed.emplace_back(child, child->BuildPath('/'));
        child->EditData([&](_FS_FILE_EXT& data) { data.name = record.name; });
      }
    }
    if (child->SnapshotId() == record.id) child->SetItemElsewhere(false);
    if (notes_gone_versions_ && child->IsListedAsOther(record)) NoteGoneVersion(*child);
    changes.updated.emplace_back(child, std::move(found->second));
  }
  records_.erase(found);
}

bool FindFiles::RemoveLocked(const std::string& key, const std::shared_ptr<File>& child,
                             Changes& changes) {
  const std::string id = child->SnapshotId();
  if (id.empty() || child->ChangedSince(asked_at_) || child->IsWatchedInPlace() ||
      IsUnsettled(key, id, child->SnapshotFilename())) {
    if (!id.empty()) MissRemoteChange();
    return false;
  }
  child->SetItemElsewhere(true);
  NoteGoneVersion(*child);
  if (!child->Prune(Spare::kUnsent, changes.dropped_below)) {
    if (child->IsOpenForWriting()) {
      TS_LOG(MESSAGE, kLogFileSystem,
             "RECONCILE-DETACH-SKIPPED path=%s -- open for write; the node stays (tessara3#1329)",
             child->BuildPath('/').c_str());
    }
    kept_for_upload_ |= child->IsFolder() || child->IsOpenForWriting() ||
                        child->GetUploadState() != UPLOAD_STATE::NONE;
    return false;
  }
  TS_LOG(DEBUG, kLogFileSystem, "%s: %s will be removed.", "Process", key.c_str());
  changes.removed.push_back(folder_->children().Take(key));
  return true;
}
