// The calls to the server that a rename or move makes at once.
#include <algorithm>
#include <chrono>
#include <future>

#include "common/aside_name.h"
#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "common/rfc3339.h"
#include "common/scope_exit.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/operations/backup_guard.h"
#include "filesystem/serverops/path_op_ticket.h"
#include "filesystem/tree/echoes.h"
#include "filesystem/tree/node_move.h"

std::string NodeMove::TargetPath() const {
  const std::string folder_id = folder_->BuildServerId();
  return folder_id + (folder_id.ends_with('/') ? "" : "/") + server_name_;
}

// With the times as the server writes them, so that an answer that leaves them alone changes
// nothing.
_FS_FILE_V2 NodeMove::ItemUnderNewName() const {
  const _FS_FILE_EXT data = node_->SnapshotData();
  _FS_FILE_V2 item = AsLastReported(data);
  item.id = node_->BuildServerId();
  item.parent = old_folder_->BuildServerId();
  item.name = server_name_;
  if (server_.rename_replaces && !MayReplaceOnServer()) item.attr |= kAttrMustBeNew;
  const bool has_own_times = server_.keeps_own_times || node_->IsModified();
  const auto for_server = [&](const std::string& local, const std::string& server) {
    if (has_own_times) return server;
    if (local.empty() || !server_.has_wall_clock_times) return local;
    return server_.ToServerTime(RFC3339ToLocalTM(local));
  };
  item.ctime = for_server(data.ctime, data.server_ctime);
  item.atime = for_server(data.atime, data.server_atime);
  item.mtime = for_server(data.mtime, data.server_mtime);
  return item;
}

// Changes the tree as well, while listings, notices and downloads still keep away from both names.
AERROR NodeMove::MoveOnServer(const MovePlan& plan) {
  const std::string old_id = node_->BuildServerId();
  const bool name_is_free = PathOpChain::Instance().WaitUnlinkedUploadDeleteBeforeMove(
      mount_point_, TargetPath(), node_->UploadDrainBudgetMs());
  const PathOpTicket ticket(mount_point_, old_id, TargetPath(), node_->UploadDrainBudgetMs());
  if (!ticket.ready()) return AERROR::TIMEDOUT;
  // Only now: somebody may have saved the file while this has waited.
  if (const AERROR result = node_->IsFolder() ? AERROR::SUCCESS : CheckOthersWork(Route::kDirect))
    return result;
  const SelfRenameInFlight echo(mount_point_, old_id, name_);

  std::promise<void> moved;
  const ScopeExit release_downloads([&] { moved.set_value(); });
  File::Nodes affected{node_};
  if (server_.ids_are_paths) {
    node_->CollectFiles(affected);
    if (replaced_) affected.push_back(replaced_);  // Its path is about to mean the other file.
  }
  const std::shared_future<void> moving = moved.get_future().share();
  for (const auto& node : affected) node->SetPendingMove(moving);

  _FS_FILE_V2 item = ItemUnderNewName();
  // It goes over what a deleted file has left, and over what no listing shows.
  if (!name_is_free || plan.replaces_unlisted) item.attr &= ~kAttrMustBeNew;
  std::string message;
  const AERROR result =
      MustMakeRoom() ? ReplaceOnServer(item, &message) : CallMove(item, ChangesFolder(), &message);
  const bool upload_mends_it = IsNotFound(result) && server_.ids_follow_names && !ChangesFolder() &&
                               node_->IsModified() && node_->IsContentCached();
  if (result == AERROR::SUCCESS) {
    RestoreTimes(item);
    const _FS_FILE_V2 told = item;
    const bool is_time_due = node_->IsTimeChanged();
    if (is_time_due) item.atime = item.mtime = "";  // Those set here are still to go up.
    node_->UpdateAfterMove(item, ChangesFolder());
    // The move may have given the server's copy another, which must not pass for somebody's save.
    if (is_time_due)
      node_->EditData([&](KnownVersion& known) { known.TakeTimes(told, /*modified=*/true); });
  } else if (upload_mends_it) {
    TS_LOG(DEBUG, kLogFileSystem,
           "%s: server MOVE failed (result=%d); source not on server and content re-uploads under "
           "the new name -- completing rename locally: %s -> %s",
           Operation(), result, node_->BuildPath('/').c_str(), name_.c_str());
  } else {
    // Of what the server can't move, the caller makes a copy.
    return result == AERROR::NOT_SUPPORTED ? result : Refuse(*node_, result, message);
  }
  Relink();
  if (replaced_) replaced_->SetServerId("");  // Before those who have waited ask about it.
  node_->AdoptServerId(server_.ids_follow_names ? TargetPath()
                       : item.id.empty()        ? old_id
                                                : item.id);
  return AERROR::SUCCESS;
}

AERROR NodeMove::Refuse(File& file, AERROR result, const std::string& why) {
  if (result != AERROR::CANCEL)
    file.ReportError(ChangesFolder() ? FS_EVENT::kMove : FS_EVENT::kRename, result, why);
  why_ = why;
  return result;
}

// `item` carries the old id and the new name; after a success it is the moved item.
AERROR NodeMove::CallMove(_FS_FILE_V2& item, bool changes_folder, std::string* message,
                          const Patience& patience) {
  _FS_FILE_V2 replaced;
  if (replaced_) {
    replaced = replaced_->ReadData(AsLastReported);
    replaced.id = replaced_->BuildServerId();  // Also where its first upload has failed.
  }
  ServerMove move{.source_id = item.id,
                  .target_dir = folder_->BuildServerId(),
                  .item = item,
                  .replaced = replaced,
                  .changes_folder = changes_folder};
  if (!FolderRequest::BeginSending(&move.in_doubt)) return AERROR::TIMEDOUT;
  MoveOutcome outcome = RunServerMove(connector_, move, Operation(), patience);
  if (outcome.result == AERROR::SUCCESS) item = std::move(outcome.item);
  if (outcome.source_lost) outcome.result = AERROR::FILE_NOT_FOUND;  // Whatever the server's word.
  if (message) *message = std::move(outcome.message);
  return outcome.result;
}

// Where the server doesn't rename onto a name that is taken, or what has it may be somebody else's,
// the old file steps aside and is deleted only when the new one is in its place.
AERROR NodeMove::ReplaceOnServer(_FS_FILE_V2& item, std::string* message) {
  if (server_.rename_replaces) item.attr |= kAttrMustBeNew;
  _FS_FILE_EXT target = replaced_->SnapshotData();
  target.id = replaced_->PlaceOnServer();
  const std::string path = replaced_->BuildPath('/');
  const std::string folder_id = folder_->BuildServerId();
  const std::string aside_name = MakeAsideName(target.name);
  const PathOpTicket hides_aside(mount_point_, JoinPath(folder_id, aside_name),
                                 node_->UploadDrainBudgetMs());
  const SelfRenameInFlight aside_echo(mount_point_, target.id, aside_name);
  const ScopeExit tell_listing([&] {
    std::lock_guard lock(folder_->GetChildLock());
    folder_->listing().NoteChange(NameKey(aside_name));
  });

  _FS_FILE_V2 old = AsLastReported(target);
  // Once the old file has stepped aside, an outage must not leave it open which of the two has the
  // name.
  const std::chrono::milliseconds budget(node_->UploadDrainBudgetMs());
  const Patience halfway{.away = ceil<std::chrono::seconds>(budget),
                         .busy = ceil<std::chrono::seconds>(budget),
                         .give_up = [this] { return node_->GetFileSystem()->IsGoingAway(); }};
  const auto rename_old = [&](const std::string& name, std::string* text) {
    old.name = name;
    old.parent = folder_id;
    return CallMove(old, false, text, name == aside_name ? Patience() : halfway);
  };

  TS_LOG(
      MESSAGE, kLogFileSystem,
      "RENAME-REPLACE-DELETE path=%s target=%s id=%s -- freeing the name for a rename-over; this "
      "backend's MOVE does not replace (tessara3#1331)",
      node_->BuildPath('/').c_str(), target.name.c_str(), target.id.c_str());
  NoteSelfReplacedId(mount_point_, target.id);
  replaced_->LeaveCopy(target.id);
  AERROR result = rename_old(aside_name, message);
  if (IsNotFound(result)) return CallMove(item, ChangesFolder(), message);
  if (result != AERROR::SUCCESS) {
    TS_LOG(
        ERROR, kLogFileSystem,
        "RENAME-REPLACE-DELETE-FAILED path=%s target=%s id=%s result=%d -- not moving; the target "
        "stays (tessara3#1331)",
        node_->BuildPath('/').c_str(), target.name.c_str(), target.id.c_str(), result);
    ForgetSelfReplacedId(mount_point_, target.id);
    return result;
  }
  if (old.id != target.id) NoteSelfReplacedId(mount_point_, old.id);

  result = CallMove(item, ChangesFolder(), message, halfway);
  if (result == AERROR::SUCCESS) {
    old.parent = folder_id;
    // Somebody may have saved it after the look. Then it is that version which has stepped aside,
    // and the connector may have told of it.
    const _FS_FILE_V2 known = AsLastReported(target);
    old.size = known.size;
    old.mtime = server_.MovesKeepTimes() ? known.mtime : "";
    if (is_replaced_in_doubt_) {  // All of it is to be read first.
      folder_->QueueDeleteForUnlinkedUpload({.item = old,
                                             .name = aside_name,
                                             .parent = folder_id,
                                             .from_rename = true,
                                             .folder = folder_});
      return result;
    }
    DeleteOutcome left = RunServerDelete(connector_, old, kOnce, /*in_doubt=*/true);
    if (left.result == AERROR::ALREADY_EXISTS && !old.mtime.empty() && HasMoveChangedTime()) {
      old.mtime = "";  // As this one's.
      left = RunServerDelete(connector_, old, kOnce, /*in_doubt=*/true);
    }
    if (left.is_unanswered) {  // It goes when the server answers.
      PathOpChain::Instance().QueueDelete(mount_point_, old.id, connector_, old, OnlyIfKnown({}),
                                          folder_->ReportOfLateRefusal(aside_name));
    } else if (left.result != AERROR::SUCCESS && !IsNotFound(left.result)) {
      folder_->ReportOfLateRefusal(aside_name)(left);
      folder_->listing().Forget();
    }
    return result;
  }
  // Only the answer may have been lost, and some of these servers do rename over what they find.
  _FS_FILE_V2 there;
  const AERROR found = ServerReturn::Instance().Ask(
      *connector_, [&] { return LookUpItem(*connector_, target.id, target, &there); }, halfway);
  const bool name_is_free = !server_.ids_are_paths || IsNotFound(found);
  if (name_is_free && rename_old(ServerName(target), nullptr) == AERROR::SUCCESS) {
    TS_LOG(
        MESSAGE, kLogFileSystem,
        "RENAME-REPLACE-RESTORED path=%s id=%s restored=%d -- the rename failed and the target is "
        "still on the server; its node is put back (tessara3#1331)",
        path.c_str(), old.id.c_str(), 1);
    ForgetSelfReplacedId(mount_point_, target.id);
    if (replaced_->HasServerId()) replaced_->SetServerId(old.id);
  } else {
    TS_LOG(ERROR, kLogFileSystem,
           "RENAME-REPLACE-TARGET-GONE path=%s id=%s -- the target was deleted on the server but "
           "the MOVE failed; the source keeps its old name (tessara3#1331)",
           path.c_str(), target.id.c_str());
    TS_LOG(ERROR, kLogFileSystem,
           "%s: the rename onto %s failed, and that file stays on the server as %s", Operation(),
           path.c_str(), aside_name.c_str());
    folder_->ReportError(FS_EVENT::kRename, result, "", aside_name);
    folder_->listing().Forget();
  }
  return result;
}

// Of the moved file: SFTP in front of an object store does that, for example.
bool NodeMove::HasMoveChangedTime() {
  _FS_FILE_V2 now;
  return LookUpItem(*connector_, TargetPath(), {}, &now) == AERROR::SUCCESS &&
         !node_->KnownCopy().IsKnown(now);
}

// Some servers rename by copying, which makes the item look new.
void NodeMove::RestoreTimes(_FS_FILE_V2& moved) {
  if (server_.keeps_own_times || node_->IsModified()) return;
  const _FS_FILE_V2 before = ItemUnderNewName();
  if (node_->IsFolder() && moved.mtime == before.mtime) return;
  _FS_FILE_V2 restored = moved;
  const AERROR result = CallProtocol(*connector_, nullptr, [&](char** msg) {
    return connector_->SetFileTime(moved.id.c_str(), "", before.atime.c_str(), before.mtime.c_str(),
                                   &restored, msg);
  });
  if (result != AERROR::SUCCESS) return;  // The item keeps the times that the server gave it.
  moved.ctime = restored.ctime;
  moved.atime = restored.atime;
  moved.mtime = restored.mtime;
}
