// What the tree does for the upload layer: clearing away what an upload has left under a name that
// its file no longer has, and watching a name on which a failed upload may still land.
#include "common/aside_name.h"
#include "common/log.h"
#include "common/path.h"
#include "common/virtual_item.h"
#include "filesystem/serverops/path_op_ticket.h"
#include "filesystem/tree/file.h"
#include "filesystem/tree/inplace_watch.h"
#include "platform/unicode.h"

namespace {

// The name under which an upload has left an object. It keeps no node alive.
struct LeftoverName {
  // The file that has taken the name and whose own content the object is, or may be, by now.
  // Uploads and leftover deletes of one name never overlap, so the answer holds for the delete.
  std::shared_ptr<File> FindClaimant(const File& in) const {
    const std::shared_ptr<File> holder = in.GetFileWithNoFetch(name);
    if (!holder || holder == deleted_file.lock() || holder->IsOfflineOnly()) return nullptr;
    // Its item is still to be moved there, and the name must be free by then.
    if (!lasting_ids && holder->HasDeferredMove()) return nullptr;
    // Of a renamed file's old copy the server may just have told.
    const bool is_in_use = !is_old_copy || holder->HoldsUnsentWork();
    const bool claims = lasting_ids ? holder->SnapshotId() == object_id && is_in_use
                                    : holder->HasServerId() || holder->HasEverBegunPut();
    return claims ? holder : nullptr;
  }

  bool IsUnclaimed() const {
    const std::shared_ptr<File> in = folder.lock();
    return in ? in->BuildServerId() == folder_id && !FindClaimant(*in) : lasting_ids;
  }

  std::weak_ptr<File> folder;
  std::string folder_id;
  std::string name;
  std::string object_id;
  bool lasting_ids = false;
  bool is_old_copy = false;          // The file lives on under another name.
  std::weak_ptr<File> deleted_file;  // Empty when the file lives on under another name.
};

}  // namespace

void File::QueueDeleteForUnlinkedUpload(const UnlinkedPutTarget& left) {
  UnlinkedPutTarget target = left;
  if (target.item.id.empty()) return;
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  const auto folder = std::static_pointer_cast<File>(target.folder.lock());
  if (!protocol || !folder) {
    TS_LOG(WARNING, kLogFileSystem, "UNLINK-DEFERRED-DELETE SKIPPED (detached) key=%s result=%d",
           target.item.id.c_str(), target.result);
    return;
  }
  if (const std::string now = folder->BuildServerId(); now != target.parent) {
    // No upload runs while a folder above moves, so what it has left has moved along.
    const bool is_path = target.item.id == JoinPath(target.parent, target.name);
    if (!is_path) {
      TS_LOG(WARNING, kLogFileSystem,
             "UNLINK-DEFERRED-DELETE SKIPPED (moved) key=%s result=%d parent=%s -> %s",
             target.item.id.c_str(), target.result, target.parent.c_str(), now.c_str());
      return;
    }
    target.item.id = JoinPath(now, target.name);
    target.parent = now;
  }
  const char* const key = target.item.id.c_str();

  const LeftoverName leftover{.folder = folder,
                              .folder_id = target.parent,
                              .name = unicodeNFC(target.name),
                              .object_id = target.item.id,
                              .lasting_ids = !server().ids_are_paths,
                              .is_old_copy = target.from_rename,
                              .deleted_file = target.from_rename ? nullptr : Self()};
  PathOpChain& chain = PathOpChain::Instance();
  const std::string name_path = target.parent + "/" + target.name;
  if (const std::shared_ptr<File> claimant = leftover.FindClaimant(*folder)) {
    TS_LOG(WARNING, kLogFileSystem, "UNLINK-DEFERRED-DELETE SKIPPED (recreated) key=%s result=%d",
           key, target.result);
    // A renamed file's old copy was written long ago, and a queued move has yet to replace ours.
    if (target.result == AERROR::SUCCESS && !target.from_rename && !claimant->IsMovePending()) {
      claimant->ReuploadIfOverwritten(target.item.id);
    }
    return;
  }

  const std::string name_key = NameKey(leftover.name);
  LeftoverChecks checks{
      .still_unclaimed = [leftover] { return leftover.IsUnclaimed(); },
      .may_still_hold =
          [weak = leftover.folder, name_key, epoch = folder->children().WatchNameEpoch(name_key)] {
            const std::shared_ptr<File> in = weak.lock();
            return in && in->children().NameEpoch(name_key) == epoch;
          },
      // A stored path may be another file's by now.
      .retry_only_while_held = server().ids_are_paths && !server().ids_follow_names,
      .spared = target.spared,
      // It was sent a while ago, or may not be there.
      .in_doubt = target.in_doubt || target.from_rename || target.result != AERROR::SUCCESS};
  checks.postpone = [weak = leftover.folder, target] {
    if (const std::shared_ptr<File> in = weak.lock()) in->PostponeLeftoverDelete(target);
  };
  // The delete of the folder itself waits for this one.
  checks.may_postpone = [weak = leftover.folder] {
    const std::shared_ptr<File> in = weak.lock();
    return in && !in->IsUnlinked();
  };
  if (GetFileSystem()->IsGoingAway()) {  // One attempt must do.
    checks.retry_only_while_held = true;
    checks.may_still_hold = nullptr;
  }
  chain.QueueUnlinkedUploadDelete(GetMountPoint(), name_path, protocol, target.item,
                                  std::move(checks), target.place,
                                  folder->ReportOfLateRefusal(leftover.name));
  TS_LOG(MESSAGE, kLogFileSystem, "UNLINK-DEFERRED-DELETE queued key=%s result=%d", key,
         target.result);
}

void File::TakeOverItem(const _FS_FILE_EXT& replaced) {
  EditData([&](KnownVersion& known) { known.TakeOver(replaced); });
  SetServerId(replaced.id);
  TS_LOG(MESSAGE, kLogFileSystem,
         "RENAME-REPLACE-SHADOWED path=%s id=%s -- renamed onto a server item without a server "
         "MOVE; it stays under this name until this node uploads (tessara3#1334)",
         BuildPath('/').c_str(), replaced.id.c_str());
}

// Until this file has gone up, that is all the server has of the user's work: it stays if he gives
// this one up.
bool File::TakeOverPut(const UnlinkedPutTarget& former) {
  const auto folder = std::static_pointer_cast<File>(former.folder.lock());
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!folder || !protocol || former.item.id.empty()) return false;
  // The next save has replaced this one as well.
  if (const std::shared_ptr<FileUpload> next = leftovers().Next()) return next->TakeOverPut(former);
  const bool has_its_name =
      GetParent() == folder && NameKey(SnapshotFilename()) == NameKey(unicodeNFC(former.name));
  if (IsUnlinked() || !has_its_name || HasServerId() || HasDeferredMove() || IsOfflineOnly())
    return false;
  const bool is_given_up = !IsModified();
  if (is_given_up) {  // So another file may have the name by now.
    const std::shared_ptr<File> holder = folder->GetFileWithNoFetch(SnapshotFilename());
    if (holder && holder.get() != this && holder->TakeOverPut(former)) return true;
  }
  if (former.result != AERROR::SUCCESS) {
    auto rest = std::make_unique<UnlinkedPutTarget>(former);
    rest->is_former = true;
    leftovers().TakeOverFailedPut(std::move(rest));
    if (is_given_up) leftovers().DeleteFailedPut(/*only_part=*/true);
    return true;
  }
  if (is_given_up) {
    folder->OweRelist();
    return true;
  }
  ServerPlaces::Instance().NoteLanded(*protocol, former.item.id);
  ServerPlaces::Instance().NoteVersion(*protocol, former.item.id,
                                       {former.item.size, former.item.mtime});
  TakeOverItem(KnownVersion(server(), former.item));
  jobs().EndUploadForChange();  // It would make a new file.
  return true;
}

// A program waits. If it is to move this folder, the leftover goes where that takes it. Else it
// wants the name, and the leftover steps aside.
void File::PostponeLeftoverDelete(UnlinkedPutTarget target) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol) return;
  target.place = nullptr;
  target.in_doubt = true;
  const auto go_on = [this, target](const PathOpChain::Entry& place) mutable {
    target.place = place;
    QueueDeleteForUnlinkedUpload(target);
  };
  if (FollowFolderMove(JoinPath(target.parent, target.name), go_on)) return;

  ServerMove move{.source_id = target.item.id, .target_dir = target.parent, .item = target.item};
  move.item.name = MakeAsideName(target.name);
  move.item.parent = target.parent;
  const std::string aside = JoinPath(target.parent, move.item.name);
  const PathOpTicket hides_aside(GetMountPoint(), aside, UploadDrainBudgetMs());
  Patience once = kOnce;
  once.give_up = [] { return false; };
  const MoveOutcome outcome = RunServerMove(protocol, move, "UNLINK-DEFERRED-DELETE", once);
  if (outcome.result == AERROR::SUCCESS) {
    target.name = move.item.name;
    if (server().ids_are_paths) target.item.id = aside;
  }
  QueueDeleteForUnlinkedUpload(target);
}

// The move of a folder holds the uploads below it back until its end, and so can't wait for a
// delete that waits for one.
DeleteGuard File::FollowingThisFolder(DeleteGuard guard, const _FS_FILE_V2& item,
                                      const std::string& name) {
  return [weak = std::weak_ptr(Self()), guard = std::move(guard), item,
          name](GuardQuestion question) {
    const GuardAnswer answer = guard(question);
    const std::shared_ptr<File> folder = weak.lock();
    if (answer != GuardAnswer::kNotYet || !question.folder_wanted || !folder) return answer;
    if (folder->IsUnlinked()) return GuardAnswer::kKeep;  // It is told no new place.
    const auto go_on = [self = folder.get(), guard, item, name](const PathOpChain::Entry& place) {
      const std::shared_ptr<IProtocol_V2> protocol = self->GetProtocol();
      // The next file of the name goes up over it.
      if (!protocol || self->GetFileWithNoFetch(unicodeNFC(name))) return;
      _FS_FILE_V2 moved = item;
      moved.id = JoinPath(self->BuildServerId(), name);
      PathOpChain::Instance().QueueDelete(self->GetMountPoint(), moved.id, protocol, moved,
                                          self->FollowingThisFolder(guard, item, name),
                                          self->ReportOfLateRefusal(item.name), "", place);
    };
    const std::string path = JoinPath(folder->BuildServerId(), name);
    return folder->FollowFolderMove(path, go_on) ? GuardAnswer::kHandedOn : answer;
  };
}

// While it, or one above, is to move: calls `go_on` after that, with the place that the move gives
// to the path in it. Else false.
bool File::FollowFolderMove(const std::string& path,
                            std::function<void(const PathOpChain::Entry& place)> go_on) {
  const auto is_held = [weak = std::weak_ptr(Self())] {
    const std::shared_ptr<File> folder = weak.lock();
    return folder && folder->jobs().IsHeldBack() && !folder->GetFileSystem()->IsGoingAway();
  };
  if (!is_held()) return false;
  ++inplace_watches_;  // The move may drop all other nodes. This one is told the new id.
  const auto end = [weak = std::weak_ptr(Self()), go_on = std::move(go_on)](const auto& place) {
    const std::shared_ptr<File> folder = weak.lock();
    if (!folder) return;
    go_on(place);
    folder->EndInplaceWatch();
  };
  PathOpChain::Instance().QueueBehindFolderMove(GetMountPoint(), path, is_held, end);
  return true;
}

void File::WatchForLateWrites() {
  const std::string path = BuildPath('/');
  TS_LOG(MESSAGE, kLogFileSystem,
         "INPLACE-WATCH-START path=%s uploaded=%lld -- watching for late writes of the failed PUT "
         "(#1188)",
         path.c_str(), Size());
  ++inplace_watches_;
  InplaceWatch::Start(Self(), path, KnownCopy().late_until);
}

// What the server is asked for by a look-up, where there is such an item: others are listed for it.
_FS_FILE_V2 File::ItemToAskFor() {
  std::shared_ptr<File> item = Self();
  for (const auto& child : SnapshotChildren()) {
    if (!child->HasServerId()) continue;
    item = child;
    if (!item->IsFolder() || IsFolderOnServer(item->Attributes())) break;
  }
  _FS_FILE_V2 record = item->SnapshotData();
  record.id = item->BuildServerId();
  return record;
}
