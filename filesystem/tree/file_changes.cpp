// The changes that others make on the server, and the rules that keep them from undoing our own.
#include <algorithm>

#include "common/aside_name.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/tree/echoes.h"
#include "filesystem/tree/file.h"
#include "filesystem/tree/tree_context.h"
#include "platform/unicode.h"

namespace {

bool IsFolderItem(const _FS_FILE_V2& item) { return item.attr & kAttrFolder; }

}  // namespace

std::shared_ptr<File> File::Added(const _FS_FILE_V2* reported) {
  if (!IsFolder()) return nullptr;
  _FS_FILE_V2 item = *reported;
  item.name = unicodeNFC(reported->name);
  if (!IsPlainName(item.name) || IsEchoOrPending(*reported)) return nullptr;
  if (ContradictsOwnChange(item) || !DetachSameIdElsewhere(item)) return nullptr;

  if (const auto holder = GetFileWithNoFetch(item.name)) {
    const std::string holder_id = holder->SnapshotId();
    // Some services let two items have one name. A listing in the background would begin anew with
    // each notice.
    const bool may_be_twin = holder->SnapshotFilename() != item.name ||
                             !(server().ids_are_paths || server().lists_in_background);
    if (!holder_id.empty() && holder_id != item.id && may_be_twin) {
      AskServerInstead();  // Whether it has replaced the holder or stands beside it.
      return nullptr;
    }
    const bool same_item = holder->IsFolder() == IsFolderItem(item) && !holder_id.empty() &&
                           (holder_id == item.id || server().ids_are_paths);
    if (same_item) {
      holder->UpdateFromNotice(item);
      return nullptr;
    }
    if (!holder_id.empty()) RemoveOnNotice(holder, holder_id);
  }
  return AddFromNotice(item);
}

bool File::IsEchoOrPending(const _FS_FILE_V2& item) {
  const std::string mount_point = GetMountPoint();
  PathOpChain& chain = PathOpChain::Instance();
  if (chain.IsPending(mount_point, JoinPath(BuildServerId(), item.name))) return true;
  if (chain.IsPendingDelete(mount_point, item.id)) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "DELTA-ADD SUPPRESSED %s(%s) -- its server DELETE is still pending, not re-adding it "
           "(tessara3#1328)",
           item.name.c_str(), item.id.c_str());
    return true;
  }
  if (IsSelfRenameEcho(mount_point, item.id, item.name) ||
      (IsAsideName(item.name) && IsSelfReplacedId(mount_point, item.id))) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "DELTA-SELF-RENAME-ECHO-IGNORED %s/%s id=%s -- this mount is renaming that item to this "
           "name right now (tessara3#1338)",
           BuildPath('/').c_str(), item.name.c_str(), item.id.c_str());
    return true;
  }
  return false;
}

// If so, the folder is listed again.
bool File::ContradictsOwnChange(const _FS_FILE_V2& item) {
  const auto holder = GetFileWithNoFetch(item.name);
  const bool doubtful = holder ? IsRecentOwnChange(holder->LastOwnChange()) &&
                                     holder->CanUpdateData() && holder->DiffersFrom(item)
                               : listing().WasVacated(item.name);
  if (doubtful) AskServerInstead();
  return doubtful;
}

void File::AskServerInstead() {
  OweRelist();
  RelistIfOwed();
}

// The item was renamed or moved: its old entry goes. False when that may be our own new one, and
// the notice an old listing's; both folders are then listed again.
bool File::DetachSameIdElsewhere(const _FS_FILE_V2& item) {
  const auto known = item.id.empty() ? nullptr : GetFileFromHash(item.id);
  const auto folder = known ? known->GetParent() : nullptr;
  if (!folder || GetRootFile(folder) != GetRootFile(Self())) return true;
  const std::string key = NameKey(known->SnapshotFilename());
  if (folder.get() == this && key == NameKey(item.name)) return true;
  // Asked only now: a rename that is just ending notes its change before it gives the new place.
  if (IsRecentOwnChange(known->LastOwnChange())) {
    if (folder.get() != this) folder->AskServerInstead();
    AskServerInstead();
    return false;
  }
  if (folder.get() != this) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "DELTA-MOVED-OUT id=%s from=%s child=%s -- the same item was announced under %s; "
           "detaching the old entry (tessara3#1336)",
           item.id.c_str(), folder->BuildPath('/').c_str(), key.c_str(), BuildPath('/').c_str());
  }
  folder->RemoveOnNotice(known, item.id);
  return true;
}

void File::UpdateFromNotice(const _FS_FILE_V2& item) {
  SetItemElsewhere(false);
  if (CancelReconcileDetachDeferred()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "RECONCILE-DETACH-CANCELLED path=%s id=%s -- a same-item delta says it is alive "
           "(tessara3#1329)",
           BuildPath('/').c_str(), item.id.c_str());
  }
  if (CanUpdateData()) {
    Update(item, false);
    FoldRecord();
    return;
  }
  MissRemoteUpdate(item);
  if (IsOpenForWriting()) {
    if (!IsRecentOwnChange(LastOwnChange())) ShowTimeOfOtherVersion(item);
    TS_LOG(
        MESSAGE, kLogFileSystem,
        "DELTA-SAME-ITEM-KEPT path=%s id=%s -- open for write; the node stays, the remote update "
        "is re-read when the last write handle closes unmodified (tessara3#1325)",
        BuildPath('/').c_str(), item.id.c_str());
  } else if (const auto parent = GetParent(); parent && !IsModified()) {
    parent->OweRelist();  // No upload will overwrite that change, and no second notice comes.
  }
}

std::shared_ptr<File> File::AddFromNotice(const _FS_FILE_V2& item) {
  std::unique_lock lock(GetChildLock());
  const auto holder = GetFileWithNoFetch(item.name);
  // Our own delete may have taken the name since the notice was looked at.
  const bool vacated = !holder && listing().WasVacated(item.name);
  const auto child = holder || vacated ? nullptr : AddChild(&item);
  lock.unlock();
  if (vacated) AskServerInstead();
  if (child) {
    child->NotifyAppeared();
    // It may be what the first upload of a renamed file has left under its old name.
    if (!child->IsFolder() && listing().IsUploadRunning()) {
      OweRelistForUploadingChild("added-beside-new-upload", child->BuildPath('/'), item.id, "");
    }
  } else if (holder && holder->HoldDeferredReplacement(item)) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "RECONCILE-DETACH-REPLACEMENT-HELD path=%s id=%s -> %s -- the name is held by a node "
           "awaiting its deferred detach; inserted when it closes unmodified (tessara3#1329)",
           holder->BuildPath('/').c_str(), holder->SnapshotId().c_str(), item.id.c_str());
  } else if (holder) {
    OweRelistForUploadingChild("added-name-held", holder->BuildPath('/'), item.id,
                               holder->GetUploadStateStr());
  }
  return child;
}

void File::InsertDeferredReplacement(const _FS_FILE_V2& item) {
  if (const auto parent = GetParent()) parent->Added(&item);
}

AERROR File::Removed(const char* id_text, const char* name_text) {
  const std::string id = OrEmpty(id_text);
  const std::string name = OrEmpty(name_text);
  if (!IsFolder() || (id.empty() && name.empty())) return AERROR::INVALID_PARAMETER;
  if (IsSelfReplacedId(GetMountPoint(), id)) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "REMOVED-ECHO-IGNORED id=%s name=%s -- that item was deleted by a rename-over on this "
           "mount; the name now belongs to the renamed file (tessara3#1331)",
           id.c_str(), name.c_str());
    // Where ids are paths it may as well be somebody's delete of the successor.
    if (FindChildById(id)) AskServerInstead();
    return AERROR::SUCCESS;
  }
  {
    std::lock_guard lock(GetChildLock());
    listing().NoteChange(id);
    listing().NoteChange(NameKey(unicodeNFC(name)));
  }

  auto child = FindChildById(id);
  if (child && name_text && name.empty()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "REMOVED-BY-ID id=%s child=%s -- the delete notice carried no name; found the child by "
           "its id (tessara3#1333)",
           id.c_str(), child->SnapshotFilename().c_str());
  }
  const auto named = name.empty() ? child : GetFileWithNoFetch(unicodeNFC(name));
  if (!child && !named) {
    if (listing().IsUploadRunning()) OweRelistForUploadingChild("removed-unmatched", "", id, "");
    return AERROR::FILE_NOT_FOUND;
  }
  const bool meant = named && !listing().HasHiddenTwin(unicodeNFC(name)) &&
                     (named == child || id.empty() || server().ids_are_paths);
  // An id that lasts is never used again; a path is.
  const bool reused = meant && server().ids_are_paths &&
                      (!named->HasServerId() || IsRecentOwnChange(named->LastOwnChange()));
  if (meant && !reused) return RemoveOnNotice(named, id);
  AskServerInstead();  // Most likely the late notice of our own rename or delete.
  return AERROR::SUCCESS;
}

std::shared_ptr<File> File::FindChildById(const std::string& id) {
  auto node = id.empty() ? nullptr : GetFileFromHash(id);
  return node && node->GetParent().get() == this ? node : nullptr;
}

AERROR File::RemoveOnNotice(const std::shared_ptr<File>& child, const std::string& id) {
  Nodes dropped;
  std::unique_lock lock(GetChildLock());
  const std::string name = child->SnapshotFilename();
  if (GetFileWithNoFetch(name) != child) return AERROR::FILE_NOT_FOUND;
  // Our own rename is taking it from that name.
  if (child->IsMovePending()) return AERROR::SUCCESS;
  child->SetItemElsewhere(true);
  const bool gone = child->Prune(Spare::kUnsent, dropped);
  if (gone) children().Take(NameKey(name));
  lock.unlock();

  for (const auto& node : dropped) node->Retire(false);
  if (gone) {
    child->Retire(true);
  } else if (child->IsOpenForWriting() && child->GetUploadState() == UPLOAD_STATE::NONE) {
    child->SetReconcileDetachDeferred();
    TS_LOG(MESSAGE, kLogFileSystem,
           "RECONCILE-DETACH-DEFERRED path=%s id=%s -- open for write; kept until the last write "
           "handle closes (tessara3#1329)",
           child->BuildPath('/').c_str(), id.c_str());
  } else {
    OweRelistForUploadingChild("removed", child->BuildPath('/'), id, child->GetUploadStateStr());
  }
  return AERROR::SUCCESS;
}

void File::Changed(const _FS_FILE_V2* item) {
  const auto parent = GetParent();
  if (!parent) return UpdateFromNotice(*item);
  _FS_FILE_V2 named = *item;
  if (named.name.empty()) named.name = SnapshotFilename();
  if (named.id.empty()) named.id = SnapshotId();
  named.attr |= Attributes() & (kAttrFile | kAttrFolder);
  parent->Added(&named);
}

void File::Refresh() {
  if (IsFolder()) RefreshFolder();
}

// The end of each upload looks at the debt, and so does a later look into the folder.
void File::OweRelistForUploadingChild(const char* why, const std::string& path,
                                      const std::string& id, const char* state) {
  OweRelist();
  TS_LOG(MESSAGE, kLogFileSystem,
         "REMOTE-CHANGE-DEFERRED-UPLOAD folder=%s why=%s path=%s id=%s state=%s -- held back by an "
         "upload; the folder is re-listed once its uploads finish (tessara3#1332)",
         BuildPath('/').c_str(), why, path.c_str(), id.c_str(), state);
  RelistIfOwed();
}

void File::OweRelistForDeferredDetachUpload() {
  const auto parent = GetParent();
  if (!parent) return;
  const std::string path = BuildPath('/');
  const std::string id = SnapshotId();
  TS_LOG(MESSAGE, kLogFileSystem,
         "RECONCILE-DETACH-DEFERRED-UPLOADED path=%s id=%s state=%s -- the local edit of an item a "
         "remote change renamed or removed goes up from this node; its folder is re-listed after "
         "that upload (tessara3#1339)",
         path.c_str(), id.c_str(), GetUploadStateStr());
  parent->OweRelistForUploadingChild("deferred-detach-uploaded", path, id, GetUploadStateStr());
}
