// What files and folders have in common, and the rename of a file.
#include "filesystem/tree/node_move.h"

#include <future>
#include <utility>

#include "common/closed_folder.h"
#include "common/learned_features.h"
#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/name_filter.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/uploads/upload_hold.h"

NodeMove::NodeMove(std::shared_ptr<File> node, std::shared_ptr<File> folder, std::string name,
                   std::shared_ptr<File> replaced, ShownItem shown, std::string process)
    : node_(std::move(node)),
      old_folder_(node_->GetParent()),
      folder_(std::move(folder)),
      replaced_(std::move(replaced)),
      shown_(std::move(shown)),
      connector_(node_->GetProtocol()),
      server_(node_->server()),
      mount_point_(node_->GetMountPoint()),
      old_name_(node_->SnapshotFilename()),
      name_(std::move(name)),
      server_name_(name_),
      process_(std::move(process)) {}

AERROR NodeMove::Run() {
  if (!connector_ || !old_folder_) return AERROR::FAILED;
  return node_->IsFolder() ? RenameFolder() : RenameFile();
}

bool NodeMove::ReplacesServerItem() const {
  return replaced_ && !replaced_->IsOfflineOnly() && replaced_->HasServerId();
}

bool NodeMove::MustMakeRoom() const {
  if (!replaced_ || node_->IsFolder()) return false;
  const bool may_be_there =
      ReplacesServerItem() || (server_.ids_are_paths && replaced_->MayHaveLeftCopy());
  return may_be_there && (!server_.rename_replaces || is_replaced_in_doubt_);
}

bool NodeMove::MayReplaceOnServer() const {
  if (replaced_) {
    return !replaced_->IsFolder() && (ReplacesServerItem() || replaced_->MayHaveLeftCopy());
  }
  // What the upload of a deleted file leaves there is not deleted once a move is to replace it.
  PathOpChain& chain = PathOpChain::Instance();
  const std::string target = TargetPath();
  return chain.IsPendingUnlinkedUploadDelete(mount_point_, target) ||
         (chain.IsPending(mount_point_, target) && !chain.IsPendingMove(mount_point_, target) &&
          !chain.IsPendingDelete(mount_point_, target));
}

AERROR NodeMove::RenameFile() {
  UploadRow row(node_);
  bool upload_due = false;
  const AERROR result = RenameHeldFile(row, &upload_due);
  if (result == AERROR::SUCCESS) {
    node_->jobs().SetFormerName(old_name_);
    ShowUploadUnderNewName(row, upload_due);
  }
  if (upload_due || row.dropped) StartUpload();
  return result;
}

void NodeMove::EndUpload(UploadRow& row) {
  row.dropped = row.file->jobs().WaitIfUploading(&row.running);
  row.is_heard_out = !row.running && row.file->IsPutInFlight();
}

AERROR NodeMove::RenameHeldFile(UploadRow& row, bool* upload_due) {
  const UploadHold hold(*node_);
  std::optional<UploadHold> target_hold;
  std::optional<UploadRow> target;
  if (replaced_) {
    target_hold.emplace(*replaced_);
    target.emplace(replaced_);
    SettleReplaced(*target);
  }
  row.running = !node_->jobs().AwaitUpload();
  if (!row.running) EndUpload(row);

  MovePlan plan;
  AERROR result = Decide(row, target, &plan);
  if (IsRequestInterrupted()) result = AERROR::CANCEL;
  if (result == AERROR::SUCCESS) result = CarryOut(plan, row);
  if (result == AERROR::SUCCESS) {
    *upload_due = IsUploadDue(plan, row);
  } else if (replaced_) {
    replaced_->ReleaseFetched();
    if (target->dropped) replaced_->RequeuePendingUpload();
  }
  return result;
}

void NodeMove::SettleReplaced(UploadRow& target) {
  if (replaced_->IsPutInFlight()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "RENAME-REPLACE-WAIT-TARGET-UPLOAD path=%s id=%s -- the rename-over target is still "
           "uploading; its server id comes at the end (tessara3#1334)",
           target.path.c_str(), replaced_->SnapshotId().c_str());
  }
  EndUpload(target);
  if (target.running) {
    TS_LOG(ERROR, kLogFileSystem,
           "RENAME-REPLACE-TARGET-STILL-UPLOADING path=%s -- past the op wait budget "
           "(tessara3#1334)",
           target.path.c_str());
  }
  replaced_->FetchForOpenHandles();
}

// Asks the server where it must. Neither file has another name or content when this fails.
AERROR NodeMove::Decide(UploadRow& row, const std::optional<UploadRow>& target, MovePlan* plan) {
  node_->RefreshBeforeMove(ChangesFolder());
  FollowNewSpelling();
  MoveFacts facts = GatherFacts(row, target);
  if (facts.is_uploading && !facts.MayUploadGoOn() && !facts.MustHearUploadOut()) {
    EndUpload(row);
    facts.is_uploading = row.running;
    facts.has_queued_upload = node_->jobs().HasPendingUploadJob();
    facts.is_on_server = IsOnServer();
  }
  if (const AERROR result = LookForUnseen(&facts)) return result;
  const std::optional<MovePlan> decided = PlanMove(facts);
  LogUploadsInTheWay(facts, decided);
  if (!decided) return AERROR::SHARING_VIOLATION;
  *plan = *decided;
  // A direct move looks when its turn has come.
  return plan->route == Route::kDirect ? AERROR::SUCCESS : CheckOthersWork(plan->route);
}

MoveFacts NodeMove::GatherFacts(const UploadRow& row, const std::optional<UploadRow>& target) {
  using Replaced = MoveFacts::Replaced;
  const auto filter = node_->GetFSFilter();
  return {
      .server = server_,
      .is_on_server = IsOnServer(),
      .is_uploading = row.running,
      .awaits_only_answer = row.running && node_->jobs().AwaitsOnlyAnswer(),
      .has_queued_upload = node_->jobs().HasPendingUploadJob(),
      .is_settled = !node_->IsModified() && !node_->IsOpenForWriting(),
      .changes_folder = ChangesFolder(),
      .changes_capitals = !ChangesFolder() && NameKey(old_name_) == NameKey(name_),
      .has_left_copy = node_->HasEverBegunPut(),
      .becomes_local = node_->TakeSkipFileOperTempFile(),
      .was_local = node_->IsOfflineOnly() && filter &&
                   !filter->IsOfflineOnly(process_.c_str(), name_.c_str()),
      .replaced = ReplacesServerItem() ? Replaced::kOnServer
                  : replaced_          ? Replaced::kUnsent
                                       : Replaced::kNone,
      .replaced_is_uploading = target && target->running,
      .replaced_is_to_stay = KeepsReplacedItem(),
  };
}

void NodeMove::LogUploadsInTheWay(const MoveFacts& facts, const std::optional<MovePlan>& plan) {
  if (facts.IsReplacedInTheWay()) {
    TS_LOG(ERROR, kLogFileSystem,
           "RENAME-REPLACE-REFUSED path=%s -- the target's first upload is still running past the "
           "wait budget; nothing was changed, retry after it lands (tessara3#1334)",
           replaced_->BuildPath('/').c_str());
  }
  if (!plan || !facts.is_uploading || plan->route == Route::kNone) return;
  const char* const instead = ChangesFolder() ? "skipped, re-upload at the new location"
                                              : "skipped, re-upload under the new name";
  TS_LOG(WARNING, kLogFileSystem,
         "%s: upload still in flight past the drain budget - server MOVE %s (%s -> %s/%s)",
         Operation(), plan->route == Route::kDeferred ? "DEFERRED" : instead,
         node_->BuildServerId().c_str(), folder_->BuildServerId().c_str(), name_.c_str());
}

// Up to Follow, which alone may fail, nothing is done that a failure would have to undo.
AERROR NodeMove::CarryOut(const MovePlan& plan, const UploadRow& row) {
  _FS_FILE_V2 old_copy = AsLastReported(node_->SnapshotData());
  old_copy.id = node_->BuildServerId();
  if (plan.takes_spelling) {
    name_ = replaced_->SnapshotFilename();
    server_name_ = replaced_->ReadData(ServerName);
  }
  // First, since the delete of a backup looks at the file that has the document's name, and doesn't
  // wait for one that stays local. Follow() then calls no server, so it can't fail.
  if (plan.sends_content) MarkToSend();
  if (replaced_ && (plan.route == Route::kUpload || plan.route == Route::kDeferred))
    replaced_->LeaveCopy(replaced_->PlaceOnServer());
  if (plan.deletes_old_copy) node_->LeaveCopy(old_copy.id);
  // Not before it is sure that no upload of that file runs: the delete would wait for it, and take
  // what has landed. Where ids are paths it steps aside, or this file goes up over it.
  if (plan.frees_name && !server_.ids_are_paths)
    replaced_->leftovers().DeleteFailedPut(/*only_part=*/false);

  // What the upload of a new file, which is heard out, has yet to bring would be nobody's. Unless
  // this file goes up over it, that goes before it comes to the name. Its own content may be only
  // here until then: so it must outlive a power cut.
  const bool is_in_the_way = replaced_ && !ReplacesServerItem() && replaced_->IsPutInFlight() &&
                             (plan.route == Route::kDeferred || plan.route == Route::kNone);
  if (is_in_the_way && node_->unsent().SyncUnsent()) replaced_->leftovers().TakeServerDeleteDebt();

  if (const AERROR result = Follow(plan)) return result;
  // Of earlier renames. It would take away what now has, or gets, the new name.
  if (plan.route == Route::kUpload) node_->jobs().DropQueuedJobs({_ASYNCJOB::kMove});

  // Its upload may have landed under the old name since the decision. If it lands later, its end
  // sees that.
  const bool has_landed =
      plan.route == Route::kUpload && !plan.deletes_old_copy && node_->HasServerId();
  if (has_landed) {
    const std::string name = std::move(old_copy.name);
    old_copy = AsLastReported(node_->SnapshotData());
    old_copy.name = name;
    node_->LeaveCopy(old_copy.id);
    node_->jobs().WaitIfUploading(nullptr);  // It is just ending, and takes the mark away.
    node_->SetServerId("");
    MarkToSend();
  }
  node_->LearnTimeAfterMove();
  if (plan.route == Route::kUpload) node_->leftovers().AbandonFailedPut();
  if (plan.frees_name && plan.route == Route::kUpload)
    node_->leftovers().TakeOverFailedPut(replaced_->leftovers());
  if (replaced_ && plan.route == Route::kUpload) node_->observer().OnReplace(*replaced_);
  // Also when it has landed since the decision, or does so later.
  const bool is_to_land = replaced_ && plan.route == Route::kUpload && !ReplacesServerItem() &&
                          !replaced_->leftovers().TakeServerDeleteDebt(node_).empty();
  if (plan.route == Route::kUpload && !is_to_land && ReplacesServerItem())
    node_->TakeOverItem(replaced_->SnapshotData());
  if (plan.deletes_old_copy || has_landed) {
    node_->DeleteOldCopy({.item = old_copy,
                          .name = old_copy.name,
                          .parent = old_folder_->BuildServerId(),
                          .folder = old_folder_});
  }
  if (plan.sends_content)
    node_->unsent().RecordUnsent();  // Before the record of the replaced file goes.
  if (replaced_) RetireReplaced();
  node_->FollowRename(row.path);
  return AERROR::SUCCESS;
}

bool NodeMove::IsUploadDue(const MovePlan& plan, const UploadRow& row) const {
  if (plan.route == Route::kUpload && row.running) return true;
  // It may be the name that the server has refused.
  const bool is_new = plan.route == Route::kUpload || plan.route == Route::kDeferred;
  const bool was_refused = is_new && !row.running && !row.dropped && node_->IsModified() &&
                           !node_->IsOfflineOnly() && !node_->jobs().AwaitsServer();
  // Where a program still has the file open, its close sends it.
  return (plan.sends_content || was_refused) && !node_->IsOpenForWriting();
}

void NodeMove::MarkToSend() {
  node_->SetModified();
  // Without an object the upload fails and reports that.
  static_cast<void>(node_->OpenCache(kCacheWrite));
  node_->EditData([](_FS_FILE_EXT& data) { data.attr &= ~kAttrOfflineOnly; });
}

// The replaced file shows as its name was read last. Somebody may have changed the capitals since:
// written under the old ones, the new file would stand beside it.
void NodeMove::FollowNewSpelling() {
  if (!ReplacesServerItem() || !server_.ids_follow_names || replaced_->SnapshotFilename() == name_)
    return;
  const AERROR found = RunInterruptibly([connector = connector_, id = replaced_->BuildServerId()] {
                         _FS_FILE_V2 item;
                         return LookUpItem(*connector, id, {}, &item);
                       }).value_or(AERROR::CANCEL);
  if (IsNotFound(found)) replaced_->EditData([&](_FS_FILE_EXT& data) { data.name = name_; });
}

// A server whose ids are paths moves a file over whatever has the name, also over a folder that it
// has got since our listing, with all that is in it.
AERROR NodeMove::LookForUnseen(MoveFacts* facts) {
  using Unseen = MoveFacts::Unseen;
  const std::optional<MovePlan> plan = PlanMove(*facts);  // If nothing is found here.
  if (!plan || !plan->IsServerMove() || !server_.rename_replaces || ReplacesServerItem())
    return AERROR::SUCCESS;
  // A look now would give the delete that is still to come leave to take whatever is there.
  if (!MayReplaceOnServer() &&
      PathOpChain::Instance().IsPendingDelete(mount_point_, TargetPath())) {
    facts->unseen = Unseen::kSomething;
    return AERROR::SUCCESS;
  }
  const auto look = [connector = connector_, id = TargetPath()] {
    _FS_FILE_V2 item;
    const AERROR result = LookUpItem(*connector, id, {}, &item);
    const bool folder = result == AERROR::SUCCESS && item.attr & kAttrFolder;
    return folder ? AERROR::ALREADY_EXISTS : result;
  };
  const AERROR found = ServerReturn::Instance().Ask(*connector_, look);
  if (found == AERROR::ALREADY_EXISTS) {
    folder_->listing().Forget();
    return ResultFor(Whose::kOthersName, &why_);
  }
  if (found == AERROR::SUCCESS)
    facts->unseen = folder_->MayBeUnlisted(name_) ? Unseen::kUnlisted : Unseen::kSomething;
  return IsNotFound(found) ? AERROR::SUCCESS : found;
}

// What a program has been shown and has read is also what its save by rename replaces. And the
// server's copy goes only if it is known here: that is looked up, as before an upload goes over a
// file. What the look leaves open is decided when the move is done: by the upload of the renamed
// file, or before what has stepped aside is deleted. But a move that gives a new time would hide
// another version from them.
AERROR NodeMove::CheckOthersWork(Route route) {
  for (const auto& file : {node_, replaced_}) {
    if (!file) continue;
    std::string why;
    const bool is_replaced = file == replaced_;
    AERROR result = AERROR::SUCCESS;
    if (route == Route::kDirect && (is_replaced || file->IsVersionInDoubt())) {
      const bool may_stay_open = is_replaced
                                     ? file->MovesKeepTimes()  // It steps aside in its folder.
                                     : file->IsModified() && file->MovesKeepTimes(ChangesFolder());
      bool in_doubt = false;
      result = file->CheckOthersWorkThere(&why, may_stay_open ? &in_doubt : nullptr);
      if (is_replaced) is_replaced_in_doubt_ = in_doubt;
    }
    // Last: the look may have waited for long, and a listing have told of others' work meanwhile.
    if (is_replaced && result == AERROR::SUCCESS) {
      const Whose whose = file->CheckVersionRead(process_, /*is_save=*/true);
      result = ResultFor(shown_.Is(file) ? whose : Whose::kOthers, &why);
    }
    if (result == AERROR::SUCCESS) continue;
    has_spared_others_work_ = result == AERROR::ALREADY_EXISTS;
    return Refuse(*file, result, why);
  }
  return AERROR::SUCCESS;
}

AERROR NodeMove::Follow(const MovePlan& plan) {
  switch (plan.route) {
    case Route::kDirect:
      return MoveOnServer(plan);
    case Route::kQueued:
      QueueServerMove();
      break;
    case Route::kDeferred: {
      _FS_FILE_V2 source = ItemUnderNewName();
      source.name = node_->ReadData(ServerName);
      if (plan.replaces_unlisted) source.attr &= ~kAttrMustBeNew;
      node_->jobs().PinDeferredMove(true);
      Relink();
      node_->QueueDeferredMove(source, folder_->BuildServerId(), server_name_);
      break;
    }
    case Route::kNone:
      node_->LeaveCopy(JoinPath(old_folder_->BuildServerId(), node_->ReadData(ServerName)));
      [[fallthrough]];
    case Route::kUpload:
      Relink();
      break;
  }
  return AERROR::SUCCESS;
}

void NodeMove::QueueServerMove() {
  // A listing must meet either the pending move or the old name, and `on_end` the new name.
  std::lock_guard lock(folder_->GetChildLock());
  const QueuedMove move{.old_name = node_->SnapshotFilename(),
                        .name = name_,
                        .source_id = node_->BuildServerId(),
                        .target_id = TargetPath()};
  // Also a move that is cancelled lets go of the promise, and so of those who wait.
  const auto done = std::make_shared<std::promise<void>>();
  const std::string old_key = NameKey(move.old_name);
  const bool vacates = old_key != NameKey(name_);
  const auto on_end = [done, old_key, vacates, move, weak_node = std::weak_ptr(node_),
                       weak_folder = std::weak_ptr(folder_)](const MoveOutcome& outcome) {
    const auto folder = weak_folder.lock();
    const auto node = weak_node.lock();
    if (folder && node) EndQueuedMove(*folder, node, move, outcome);
    const bool failed = outcome.result != AERROR::SUCCESS;
    if (folder && failed) folder->listing().Forget();
    const bool wanted = node && !node->IsUnlinked();
    if (folder && vacates)
      folder->listing().EndQueuedRename(old_key, failed && !outcome.source_lost && wanted);
    done->set_value();
  };

  node_->SetPendingMove(done->get_future().share());
  if (vacates) folder_->listing().BeginQueuedRename(old_key);
  PathOpChain::Instance().QueueMove(mount_point_, move.source_id, folder_->BuildServerId(),
                                    move.target_id, connector_, ItemUnderNewName(), on_end);
  Relink();
  node_->SetServerId(move.target_id);
}

// Whoever reads the folder meanwhile must find the file under one of its names. So after a failure
// it takes the old one back in the same step, and what can't do that stays: only the next listing,
// which brings what the server has instead, takes it away.
void NodeMove::EndQueuedMove(File& folder, const std::shared_ptr<File>& node,
                             const QueuedMove& move, const MoveOutcome& outcome) {
  std::unique_lock lock(folder.GetChildLock());
  const bool still_there = node->SnapshotId() == move.target_id;
  if (outcome.result == AERROR::SUCCESS) {
    if (still_there) node->UpdateAfterMove(outcome.item);
    return;
  }
  if (still_there) node->SetServerId(move.source_id);
  const std::shared_ptr<File> holder = folder.GetFileWithNoFetch(move.old_name);
  const bool goes_back = still_there && !outcome.source_lost && (!holder || holder == node) &&
                         folder.GetFileWithNoFetch(move.name) == node && !node->HoldsUnsentWork();
  const std::string path = node->BuildPath('/');
  if (goes_back) {
    folder.children().Take(NameKey(move.name));
    node->SetPlace(folder.Self(), move.old_name);
    folder.children().Put(NameKey(move.old_name), node);
    folder.listing().NoteChange(NameKey(move.old_name));
  }
  lock.unlock();
  folder.ReportError(FS_EVENT::kLateRename, outcome.result, outcome.message, move.name);
  if (goes_back) {
    node->ReinitializeCache(true);
    // The kernel would show the next file of that name with this one's pages.
    node->DO_NOTIFY(NE_UPDATECONTENT, path);
    node->NotifyGone(path);
  }
  node->GetFileSystem()->InvalidateNegativeCacheChildren(folder.BuildPath('/').c_str());
}

// Some servers delete what a move replaces, and with it the shares and versions that hang on it.
// But of a file that a program has emptied, only they may have the former content.
bool NodeMove::KeepsReplacedItem() const {
  return ReplacesServerItem() && node_->IsContentCached() && !node_->HasFormerContent() &&
         !(replaced_->Attributes() & kAttrTakesNoChanges) &&
         connector_->GetFeature() & kFeatureMoveDropsReplaced;
}

// The new name is never missing: the node takes it from the replaced one in one step.
void NodeMove::Relink() {
  std::shared_ptr<File> displaced;
  {
    std::unique_lock lock(old_folder_->GetChildLock());
    // An earlier rename may have been refused since this one began.
    const std::string old_name = node_->SnapshotFilename();
    const std::string old_key = NameKey(old_name);
    if (old_folder_->GetFileWithNoFetch(old_name) == node_) old_folder_->children().Take(old_key);
    // What the server has under a name that ours has never had there is somebody else's.
    if (!node_->IsNewToServer()) old_folder_->listing().NoteVacated(old_name);
    old_folder_->listing().ForgetRefusedRename(old_key);
    if (ChangesFolder()) {
      lock.unlock();  // Either folder may lie below the other.
      lock = std::unique_lock(folder_->GetChildLock());
    }
    node_->SetPlace(folder_, name_);
    node_->SetState(FILE_STATE::NORMAL);
    displaced = folder_->children().Put(NameKey(name_), node_);
    folder_->listing().NoteChange(NameKey(name_));
  }
  if (displaced && displaced != replaced_) displaced->Retire(false);
  node_->ReinitializeCache(true);
}

// Its item is gone or is the renamed file's now, so there is nothing to delete or fetch.
void NodeMove::RetireReplaced() {
  replaced_->SetServerId("");
  replaced_->SetSkipFileOperTempFile(true);
  if (const AERROR result = replaced_->unlink(); result != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogFileSystem, "%s: dropping the replaced %s => %s", Operation(),
           name_.c_str(), GetAERRORA(result));
    replaced_->MarkUnlinked();
    replaced_->Retire(false);
  }
}

void NodeMove::ShowUploadUnderNewName(const UploadRow& row, bool upload_due) {
  File& file = *row.file;
  if (row.dropped || row.running || (row.is_heard_out && upload_due)) {
    row.End();
    if (row.running && !upload_due) file.ReportUploadBegin(UPLOAD_TYPE::kAsync);
  } else if (const auto failed = file.TakeShownFailedRow()) {
    file.BeginUpload(failed->type, failed->path);
    file.EndUpload(failed->type, AERROR::SUCCESS, failed->path);
    if (file.IsModified() && !upload_due) {
      file.ReportUploadBegin(failed->type);
      file.ReportUploadEnd(failed->type, failed->end, failed->message);
    }
  }
}

void NodeMove::StartUpload() {
  TS_LOG(DEBUG, kLogFileSystem, "%s: upload required, path=%s, id=%s", Operation(),
         node_->BuildPath('/').c_str(), node_->SnapshotId().c_str());
  if (node_->HasDriveFeature(FF_ASYNC_UPLOAD) || ChangesFolder() || node_->IsPutInFlight()) {
    node_->QueueUploadJob(Operation());
    return;
  }
  // The rename stands either way: a failure is shown as that of an upload.
  static_cast<void>(node_->UploadNow());
}
