// The rename of a folder. Where ids are paths it changes the id of all that lies below, so nothing
// may be under way there.
#include <algorithm>
#include <thread>

#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/serverops/path_op_ticket.h"
#include "filesystem/serverops/server_clock.h"
#include "filesystem/tree/node_move.h"
#include "filesystem/uploads/upload_hold.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

constexpr std::chrono::seconds kOldFolderPatience{15};
constexpr milliseconds kOldFolderCheck{300};

}  // namespace

AERROR NodeMove::RenameFolder() {
  node_->SetSkipFileOperTempFile(false);
  if (replaced_) {
    std::string why;
    if (!shown_.Is(replaced_)) return Refuse(*node_, ResultFor(Whose::kOthersName, &why), why);
    if (const AERROR result = replaced_->ConfirmEmpty()) return result;
  }
  if (!AwaitFreeTarget()) return AERROR::TIMEDOUT;
  const std::string old_id = node_->BuildServerId();
  const std::string path = node_->BuildPath('/');
  std::vector<UploadRow> rows;
  AERROR result = AERROR::ACCESS_DENIED;
  {
    const UploadHold hold(*node_);
    rows = EndUploadsBelow();
    if (IsRequestInterrupted()) {
      result = AERROR::CANCEL;
    } else if (server_.ids_are_paths && std::ranges::any_of(rows, &UploadRow::running)) {
      TS_LOG(ERROR, kLogFileSystem,
             "%s: descendant uploads still in flight past the drain budget on a path-id backend - "
             "refusing the directory %s: %s",
             Operation(), ChangesFolder() ? "move" : "rename", path.c_str());
    } else {
      result = MoveDrainedFolder();
    }
    if (result == AERROR::SUCCESS) node_->FollowRename(path);
  }
  for (const UploadRow& row : rows) {
    if (result == AERROR::SUCCESS) ShowUploadUnderNewName(row, row.dropped);
    if (row.dropped) row.file->RequeuePendingUpload();
  }
  if (result == AERROR::SUCCESS && !rows.empty() &&
      NameKey(old_id) != NameKey(node_->SnapshotId())) {
    AwaitOldFolderGone(old_id);
  }
  return result;
}

// What is still to happen there may wait for an upload, which the rename holds back.
bool NodeMove::AwaitFreeTarget() {
  const unsigned long long budget = node_->UploadDrainBudgetMs();
  if (!replaced_) return PathOpTicket(mount_point_, "", TargetPath(), budget).ready();
  return !ReplacesServerItem() ||
         PathOpChain::Instance().WaitUnder(mount_point_, replaced_->BuildServerId(), budget);
}

// A row for each file below that is on its way to the server or should be. Where ids are paths, its
// upload is ended when it outlasts the grace, which all of them share; else it goes on.
std::vector<NodeMove::UploadRow> NodeMove::EndUploadsBelow() {
  const unsigned long long cap = node_->GetConfig().samepar_settle_cap;
  File::Nodes files;
  node_->CollectFiles(files);
  std::vector<UploadRow> rows;
  for (const auto& file : files) {
    if (!file->IsModified() && !file->HasPendingUpload()) continue;
    UploadRow& row = rows.emplace_back(file);
    row.running =
        file->IsPutInFlight() && !(server_.ids_are_paths && file->jobs().AwaitUpload(cap));
  }
  for (const UploadRow& row : rows) {
    if (row.running && server_.ids_are_paths) row.file->jobs().CutUpload();
  }
  for (UploadRow& row : rows) {
    if (row.running && !server_.ids_are_paths) continue;
    EndUpload(row);
    if (row.running) {
      TS_LOG(ERROR, kLogFileSystem,
             "%s: descendant upload still in flight past the drain budget - %s",
             "DrainDescendantUploadsBeforeMove", row.path.c_str());
    }
  }
  return rows;
}

// Deletes and renames that are queued below it name the old path. And an upload may still write
// there whose file has left the folder, or was deleted.
bool NodeMove::AwaitAllBelow(const std::string& id) {
  return PathOpChain::Instance().ClearUnder(mount_point_, id, replaced_ ? "" : TargetPath(),
                                            node_->UploadGraceMs(), node_->UploadDrainBudgetMs());
}

AERROR NodeMove::MoveDrainedFolder() {
  if (server_.ids_are_paths && !AwaitAllBelow(node_->BuildServerId())) {
    TS_LOG(WARNING, kLogFileSystem, "B-PATHOP DIR-WAIT ops under %s still pending after the budget",
           node_->BuildServerId().c_str());
    return AERROR::TIMEDOUT;
  }
  if (replaced_) {
    if (const AERROR result = replaced_->unlink(); result != AERROR::SUCCESS) return result;
  }
  const AERROR result = MoveOnServer();
  if (result == AERROR::SUCCESS) {
    RenewSubtree();
  } else if (replaced_) {
    // A failure is reported there; the folder was empty.
    static_cast<void>(folder_->CreateDirectory(replaced_->SnapshotFilename()));
  }
  return result;
}

// Unless its ids follow from the names alone, the server is asked anew about all that it has.
void NodeMove::RenewSubtree() {
  if (server_.ids_follow_names) return FollowCopies();
  File::Nodes dropped;
  node_->children().Prune(Spare::kUnsentAndOpen, dropped);
  for (const auto& node : dropped) node->Retire(false);
  File::Nodes spared;
  if (server_.ids_are_paths) node_->CollectFiles(spared);
  for (const auto& file : spared) {
    if (!file->MovesKeepTimes()) file->ExpectNewTime();
  }
  ListStaleIds(*node_);
  for (const auto& file : spared) file->LearnTimeAfterMove();
}

// A server that moves by copying has given all files below new times. The oldest one tells.
void NodeMove::FollowCopies() {
  if (!ChangesFolder() || KeepsTimesAcrossFolders(*connector_)) return;
  File::Nodes files;
  node_->CollectFiles(files);
  const auto time = [](const auto& file) {
    return file->ReadData([](const _FS_FILE_EXT& data) { return data.server_mtime; });
  };
  std::erase_if(files, [&](const auto& file) { return file->IsFolder() || time(file).empty(); });
  const auto oldest = std::ranges::min_element(files, {}, time);
  if (oldest == files.end()) return;
  _FS_FILE_V2 found;
  if (LookUpItem(*connector_, (*oldest)->BuildServerId(), {}, &found) != AERROR::SUCCESS) return;
  NoteMoveToFolder(*connector_, time(*oldest), found.mtime);
  if (found.mtime == time(*oldest)) return;
  for (const auto& file : files) {
    file->ExpectNewTime();
    file->FoldRecord();
  }
  for (const auto& file : files) file->LearnTimeAfterMove();
}

// Before an upload goes to an id that names the old place.
void NodeMove::ListStaleIds(File& folder) {
  const File::Nodes children = folder.SnapshotChildren();
  const bool stale =
      std::ranges::any_of(children, [](const auto& child) { return child->IsIdStale(); });
  if (stale && folder.FetchList(true) != AERROR::SUCCESS) return;  // The next listing mends it.
  for (const auto& child : children) ListStaleIds(*child);
}

// Right after uploads into it some servers go on showing the old folder, and a listing would bring
// it back.
void NodeMove::AwaitOldFolderGone(const std::string& old_id) {
  const auto deadline = steady_clock::now() + kOldFolderPatience;
  while (steady_clock::now() < deadline && !IsRequestInterrupted()) {
    _FS_FILE_V2 found;
    if (LookUpItem(*connector_, old_id, node_->SnapshotData(), &found) != AERROR::SUCCESS ||
        !(found.attr & kAttrFolder))
      return;
    std::this_thread::sleep_for(kOldFolderCheck);
  }
  TS_LOG(WARNING, kLogFileSystem, "%s: source collection still on server after settled MOVE: %s",
         Operation(), old_id.c_str());
}
