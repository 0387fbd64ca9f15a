// The calls to the server that a rename or move makes at once.
#include <future>

#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "common/scope_exit.h"
#include "filesystem/nodes/echoes.h"
#include "filesystem/nodes/node_move.h"
#include "filesystem/serverops/path_op_ticket.h"

std::string NodeMove::TargetPath() const {
  const std::string folder_id = folder_->BuildServerId();
  return folder_id + (folder_id.ends_with('/') ? "" : "/") + server_name_;
}

_FS_FILE_V2 NodeMove::ItemUnderNewName() const {
  _FS_FILE_V2 item = node_->ReadData(AsLastReported);
  item.id = node_->BuildServerId();
  item.parent = old_folder_->BuildServerId();
  item.name = server_name_;
  return item;
}

// Also changes the tree, while listings and notices still keep away from both names.
AERROR NodeMove::MoveOnServer() {
  _FS_FILE_V2 item = ItemUnderNewName();
  const std::string old_id = item.id;
  PathOpChain::Instance().WaitUnlinkedUploadDeleteBeforeMove(mount_point_, TargetPath(),
                                                             node_->UploadDrainBudgetMs());
  const PathOpTicket ticket(mount_point_, old_id, TargetPath(), node_->UploadDrainBudgetMs());
  if (!ticket.ready()) return AERROR::TIMEDOUT;
  const SelfRenameInFlight echo(mount_point_, old_id, name_);

  std::promise<void> moved;
  const ScopeExit release_downloads([&] { moved.set_value(); });
  File::Nodes affected{node_};
  if (IdsArePaths()) node_->CollectFiles(affected);
  const std::shared_future<void> moving = moved.get_future().share();
  for (const auto& node : affected) node->SetPendingMove(moving);

  std::string message;
  const bool must_make_room =
      ReplacesServerItem() && !node_->IsFolder() && !HasFeature(kFeaturePathIds);
  const AERROR result = must_make_room ? ReplaceOnServer(item, &message) : CallMove(item, &message);
  const bool upload_mends_it = IsNotFound(result) && HasFeature(kFeaturePathIds) &&
                               !ChangesFolder() && node_->IsModified() && node_->IsContentCached();
  if (result == AERROR::SUCCESS) {
    RestoreTimes(item);
    node_->UpdateAfterMove(item);
  } else if (upload_mends_it) {
    TS_LOG(DEBUG, kLogFileSystem,
           "%s: server MOVE failed (result=%d); source not on server and content re-uploads under "
           "the new name -- completing rename locally: %s -> %s",
           Operation(), result, node_->BuildPath('/').c_str(), name_.c_str());
  } else {
    node_->ReportError(ChangesFolder() ? FS_EVENT::kMove : FS_EVENT::kRename, result, message);
    return result;
  }
  Relink();
  node_->AdoptServerId(HasFeature(kFeaturePathIds) ? TargetPath()
                       : item.id.empty()           ? old_id
                                                   : item.id);
  return AERROR::SUCCESS;
}

AERROR NodeMove::CallMove(_FS_FILE_V2& item, std::string* message) {
  const auto call = !ChangesFolder()    ? &IProtocol_V2::Rename
                    : node_->IsFolder() ? &IProtocol_V2::MoveDir
                                        : &IProtocol_V2::Move;
  const std::string id = item.id;
  const std::string folder_id = folder_->BuildServerId();
  return CallProtocol(*connector_, message, [&](char** msg) {
    return (*connector_.*call)(id.c_str(), folder_id.c_str(), &item, msg);
  });
}

// These servers don't rename onto a name that is taken. The old file steps aside and is deleted
// only when the new one is in its place.
AERROR NodeMove::ReplaceOnServer(_FS_FILE_V2& item, std::string* message) {
  const _FS_FILE_EXT target = replaced_->SnapshotData();
  const std::string path = replaced_->BuildPath('/');
  const std::string folder_id = folder_->BuildServerId();
  const std::string aside_name = MakeAsideName(target.name);
  const PathOpTicket hides_aside(mount_point_, JoinPath(folder_id, aside_name),
                                 node_->UploadDrainBudgetMs());
  const SelfRenameInFlight aside_echo(mount_point_, target.id, aside_name);
  const ScopeExit tell_listing([&] {
    std::lock_guard lock(folder_->children_lock_);
    folder_->NoteChangeLocked(NameKey(aside_name));
  });

  _FS_FILE_V2 old = target;
  old.size = target.server_size;
  const auto rename_old = [&](const std::string& name, std::string* text) {
    _FS_FILE_V2 renamed = old;
    renamed.name = name;
    renamed.parent = folder_id;
    const AERROR result = CallProtocol(*connector_, text, [&](char** msg) {
      return connector_->Rename(old.id.c_str(), folder_id.c_str(), &renamed, msg);
    });
    if (result == AERROR::SUCCESS) old = std::move(renamed);
    return result;
  };

  TS_LOG(
      MESSAGE, kLogFileSystem,
      "RENAME-REPLACE-DELETE path=%s target=%s id=%s -- freeing the name for a rename-over; this "
      "backend's MOVE does not replace (tessara3#1331)",
      node_->BuildPath('/').c_str(), target.name.c_str(), target.id.c_str());
  NoteSelfReplacedId(mount_point_, target.id);
  AERROR result = rename_old(aside_name, message);
  if (IsNotFound(result)) return CallMove(item, message);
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

  result = CallMove(item, message);
  if (result == AERROR::SUCCESS) {
    old.parent = folder_id;
    RunServerDelete(*connector_, old, {});
    return result;
  }
  if (rename_old(ServerName(target), nullptr) == AERROR::SUCCESS) {
    TS_LOG(
        MESSAGE, kLogFileSystem,
        "RENAME-REPLACE-RESTORED path=%s id=%s restored=%d -- the rename failed and the target is "
        "still on the server; its node is put back (tessara3#1331)",
        path.c_str(), old.id.c_str(), 1);
    ForgetSelfReplacedId(mount_point_, target.id);
    replaced_->SetServerId(old.id);
  } else {
    TS_LOG(ERROR, kLogFileSystem,
           "%s: the rename onto %s failed, and that file stays on the server as %s", Operation(),
           path.c_str(), aside_name.c_str());
    folder_->ForgetListing();
  }
  return result;
}

// Some servers rename by copying, which makes the item look new.
void NodeMove::RestoreTimes(_FS_FILE_V2& moved) {
  if (HasFeature(kFeatureServerTimes) || node_->IsModified()) return;
  const _FS_FILE_EXT before = node_->SnapshotData();
  if (node_->IsFolder() && moved.mtime == before.server_mtime) return;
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
