// The server's side of a rename that could not wait for the file's running upload.
#include "common/log.h"
#include "common/path.h"
#include "filesystem/uploads/file_upload.h"
#include "filesystem/uploads/retry_rules.h"

void FileUpload::QueueDeferredMove(const _FS_FILE_V2& source, const std::string& target_folder_id,
                                   const std::string& name) {
  const auto job = std::make_shared<_ASYNCJOB>(_ASYNCJOB::kMove);
  job->item = source;
  job->item.name = name;
  if (job->item.id.empty() && server().ids_are_paths)
    job->item.id = JoinPath(source.parent, source.name);
  job->target = target_folder_id;
  job->ticket.emplace(PathOpChain::Instance().QueueCallerMove(
      GetMountPoint(), source.parent + "/" + source.name, target_folder_id + "/" + name));
  TS_LOG(DEBUG, kLogFileSystem, "D3-DEFERRED-MOVE-QUEUE src=%s dstdir=%s name=%s",
         source.id.c_str(), target_folder_id.c_str(), name.c_str());
  Append(job, __func__);
}

void FileUpload::RunMoveJob(_ASYNCJOB& job) {
  const bool its_turn = WaitForMoveTurn(job);
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol || IsDriveGoingAway()) return;
  // Of a new file the upload's answer has told it, or that has failed.
  if (job.item.id.empty()) job.item.id = BuildServerId();
  if (job.item.id.empty()) return;
  if (!its_turn) {
    TS_LOG(ERROR, kLogFileSystem,
           "ProcessJobs: an earlier operation is still in flight past the drain budget - skipping "
           "the deferred MOVE (%s -> %s/%s) and re-uploading under the live name",
           job.item.id.c_str(), job.target.c_str(), job.item.name.c_str());
    LeaveCopy(job.item.id);
    RequeuePendingUpload();
    return;
  }

  ServerMove move{.source_id = job.item.id,
                  .target_dir = job.target,
                  .item = job.item,
                  .changes_folder = job.item.parent != job.target};
  MoveOutcome outcome;
  outcome.result = CheckMoveSource(job, &outcome.message);
  const bool is_others = outcome.result != AERROR::SUCCESS;  // Or may be.
  if (!is_others) outcome.result = CheckMoveTarget(job, &move.replaced, &outcome.message);
  if (outcome.result == AERROR::SUCCESS)
    outcome = RunServerMove(protocol, move, "D3-DEFERRED-MOVE",
                            ForPromise([this] { return IsDriveGoingAway(); }));
  if (outcome.result == AERROR::SUCCESS) {
    AdoptMovedItem(job, outcome.item);
  } else if (!outcome.source_lost || !IsModified()) {  // Else the upload's failure has said it all.
    LeaveCopy(job.item.id);
    const bool arrives_anew = server().ids_are_paths && SendUnderNewName();
    if (arrives_anew && (is_others || IsNoWord(outcome.result))) return;
    ReportError(move.changes_folder ? FS_EVENT::kLateMove : FS_EVENT::kLateRename, outcome.result,
                outcome.message);
  }
}

// Somebody may have saved a file there since the upload has landed or failed. Where ids last that
// is the same file. A folder may wait to be moved, so what the end leaves open is left to the next
// upload, as in NodeMove::CheckOthersWork.
AERROR FileUpload::CheckMoveSource(const _ASYNCJOB& job, std::string* message) {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol) return AERROR::CANCEL;
  if (!server().ids_are_paths) return AERROR::SUCCESS;
  const auto look = [&] {
    FoundCopy found;
    const bool may_stay_open = IsModified() && MovesKeepTimes(job.item.parent != job.target);
    return CheckServerVersion(job.item.id, NewHandle(), &found, message,
                              may_stay_open ? ReadBack::kEnd : ReadBack::kAll);
  };
  const AERROR result = ServerReturn::Instance().Ask(
      *protocol, look, ForPromise([this] { return IsDriveGoingAway(); }));
  // Nor is there anything left to delete.
  if (result == AERROR::ALREADY_EXISTS) leftovers().ForgetAbandonedPut(job.item.id);
  return result;
}

// Where a move replaces what has the name, that may be what somebody has saved since the rename.
// `replaced`: what the move may go over.
AERROR FileUpload::CheckMoveTarget(const _ASYNCJOB& job, _FS_FILE_V2* replaced,
                                   std::string* message) {
  if (!server().rename_replaces) return AERROR::SUCCESS;
  const std::string target = JoinPath(job.target, job.item.name);
  FoundCopy found;
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol) return AERROR::CANCEL;
  const AERROR result = ServerReturn::Instance().Ask(
      *protocol, [&] { return CheckServerVersion(target, NewHandle(), &found, message); },
      ForPromise([this] { return IsDriveGoingAway(); }));
  if (job.item.attr & kAttrMustBeNew) return result;
  *replaced = std::move(found.item);
  replaced->id = target;
  return result;
}

// The server's copy has stayed under a name that the next file may have taken, and will overwrite.
bool FileUpload::SendUnderNewName() {
  if (IsUnlinked() || !IsContentCached()) return false;
  jobs().DropQueuedJobs({_ASYNCJOB::kMove});  // They would move that next file.
  SetServerId("");
  RequeuePendingUpload();
  unsent().RecordUnsent();
  leftovers().AbandonFailedPut();
  return true;
}

// The job's ticket also stands behind that of an UploadNow of this file.
bool FileUpload::WaitForMoveTurn(_ASYNCJOB& job) {
  const _FS_SETTINGS settings = GetConfig();
  const auto given_up = [this] { return IsDriveGoingAway(); };
  for (unsigned long long failures = 1; !job.ticket->Wait(UploadDrainBudgetMs(), given_up);
       ++failures) {
    if (failures > UploadRetryCount(settings) || given_up() ||
        !jobs().WaitUploadRetryBackoff(UploadRetryBackoffMs(settings, failures))) {
      return false;
    }
  }
  return true;
}

void FileUpload::AdoptMovedItem(const _ASYNCJOB& job, const _FS_FILE_V2& moved) {
  leftovers().ForgetAbandonedPut(job.item.id);  // There is nothing any more.
  if (moved.id.empty()) return;
  jobs().RetargetQueuedMoves(job.item.id, moved.id);
  if (const std::string name = ReadData(ServerName); name != job.item.name) {
    TS_LOG(WARNING, kLogFileSystem,
           "D3-DEFERRED-MOVE: renamed again during the deferred MOVE (%s != %s) - keeping the live "
           "identity",
           name.c_str(), job.item.name.c_str());
  }
  // Also when the file was renamed again: until then its content is found under this id.
  EditData([&](KnownVersion& known) {
    if (IsUnlinked()) return;
    SetServerId(moved.id);
    if (!moved.ctx.empty()) known.TakeContext(moved);
  });
  if (!MovesKeepTimes(job.item.parent != job.target)) ExpectNewTime();
  QueueTimeSync("RequeueTimeSync");
}
