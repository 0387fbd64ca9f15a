/*
 * Carries out the queued work of a file node and sends its content to the server. QueueUploadJob
 * and Append put jobs in the node's queue, and ProcessJobs picks them one after the other and
 * hands each to the method for its type. An upload job builds a Transfer, sends it with retries,
 * settles what a failure has left behind and reports the end. UploadOnThisThread does the same on
 * the caller's thread with a single attempt, after BeginUploadNow has let it in. Both ways end in
 * AfterJobEnded, and where the server is to be awaited, AwaitServer queues a fresh upload later.
 */
#include "filesystem/uploads/file_upload.h"

#include <algorithm>

#include "common/log.h"
#include "common/scope_exit.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/uploads/retry_rules.h"
#include "filesystem/uploads/transfer.h"

UploadObserver& FileUpload::observer() {
  // Shared by all nodes while no maker is set, so callers need no null check.
  static UploadObserver nobody;
  UploadObserver::Maker make = UploadObserver::maker;
  return make ? *observer_.Get(*this, make).it : nobody;
}

unsigned long long FileUpload::UploadDrainBudgetMs() {
  return UploadWaitBudget::RemainingMs(GetConfig().upload_drain_timeout);
}

// The grace never exceeds what is left of the drain budget: 5000 ms of grace with 2000 ms left
// gives 2000.
unsigned long long FileUpload::UploadGraceMs() {
  return std::min(UploadWaitBudget::GraceMs(), UploadDrainBudgetMs());
}

void FileUpload::MarkUnlinked() {
  leftovers().MarkUnlinked();  // First, so that no new record is written.
  unsent().DropRecord();
  observer().OnDelete();
  // Moves and saves are not in this list, so the call leaves them queued.
  jobs().DropQueuedJobs({_ASYNCJOB::kUpload, _ASYNCJOB::kSetFileTime});
  SettleUploadState();
  if (!IsPutInFlight()) EndUploadRow();  // A running upload ends the row itself.
}

void FileUpload::AbortUploads() {
  observer().OnAbort();
  jobs().AbortUploads();
}

// A wanted folder cuts the upload in any case. Otherwise only the upload of an unlinked file is
// ended; for a file that still has its place nothing happens here.
void FileUpload::GiveWay(const GuardQuestion& question) {
  if (question.folder_wanted) {
    jobs().CutUpload();
  } else if (IsUnlinked()) {
    jobs().EndUploadForChange();
  }
}

void FileUpload::SettleUploadState() {
  jobs().SettleUploadState();
  observer().OnIdle();
}

void FileUpload::HoldContentForUpload() {
  SetModified();
  // Without an object the upload fails and reports that.
  static_cast<void>(OpenCache(kCacheWrite));
}

// Whoever opens this handle must see that it is closed with CloseHandle, as UploadOnThisThread
// does on each of its ways out.
std::shared_ptr<_FS_HANDLE_EXT> FileUpload::OpenJobHandle() {
  const auto handle = OpenHandle(_FS_HANDLE::kWrite, GetSelf());
  handle->context = GetContext();
  return handle;
}

// The content is held and the begin reported before the job is added, because a worker already in
// ProcessJobs may pick it at once and would otherwise report the end first. The node goes to the
// file system's queue only if AddUpload asks for it.
void FileUpload::QueueUploadJob(const char* from, UPLOAD_STATE state) {
  HoldContentForUpload();
  ReportUploadBegin(UPLOAD_TYPE::kAsync);
  observer().OnQueue();
  if (jobs().AddUpload(state)) GetFileSystem()->QueueFile(GetSelf(), from);
}

void FileUpload::Append(const Job& job, const char* from) {
  if (jobs().Add(job)) GetFileSystem()->QueueFile(GetSelf(), from);
}

bool FileUpload::IsDriveGoingAway() { return GetFileSystem()->IsGoingAway(); }

// A job stays in the queue while it runs and is removed afterwards. RunJob lets no exception out,
// so a job that throws is removed too and the next one gets its turn.
void FileUpload::ProcessJobs() {
  TS_LOG(DEBUG, kLogFileSystem, "QSTARVE-PROCJOBS-START path=%s jobs=%zu", BuildPath('/').c_str(),
         jobs().CountJobs());
  while (const Job job = jobs().Pick()) {
    RunJob(job);
    jobs().RemoveFinished(*job);
    AfterJobEnded();
  }
  TS_LOG(DEBUG, kLogFileSystem, "QSTARVE-PROCJOBS-END path=%s", BuildPath('/').c_str());
}

void FileUpload::RunJob(const Job& job) {
  try {
    switch (job->type) {
      case _ASYNCJOB::kUpload:
        return RunUploadJob(*job);
      case _ASYNCJOB::kMove:
        return RunMoveJob(*job);
      case _ASYNCJOB::kSetFileTime:
        return RunSetFileTimeJob();
      case _ASYNCJOB::kSave:
        return RunSaveJob(*job);
    }
  } catch (...) {
    TS_LOG(ERROR, kLogFileSystem, "ProcessJobs: a job of type %d threw - %s", job->type,
           SnapshotFilename().c_str());
    // QueueUploadJob has reported a begin for an upload, which needs its end even after a throw.
    // For the other types the log entry is all.
    if (job->type == _ASYNCJOB::kUpload) {
      ReportUploadEnd(UPLOAD_TYPE::kAsync, leftovers().EndUploadResultOf(AERROR::FAILED));
    }
  }
}

void FileUpload::RunUploadJob(const _ASYNCJOB& job) {
  // Leaves before the row, the observer or a report is touched.
  if (jobs().HasSentFormerContent()) return;
  HoldContentForUpload();  // An upload that landed since this one was queued has let go of it.
  jobs().SetAwaitsServer(false);
  ShowRowUnderPresentName();
  Transfer transfer(*this, job.handle, job.asked);
  // Stands when the observer refuses the job: nothing is sent then, but the steps below still
  // settle and report it as cancelled.
  AERROR result = AERROR::UPLOAD_CANCELED;
  if (observer().OnPick(job.seq)) {
    result = transfer.LookAfterwards(SendWithRetries(transfer));
  } else {
    leftovers().SettlePut(transfer, transfer.item, result);
  }
  // What it has left there may have been unknown until now, also to the rename.
  if (result != AERROR::SUCCESS && !IsUnlinked() && !HasDeferredMove() && !HasNameOf(transfer))
    leftovers().AbandonFailedPut();
  // Must precede the report, since SendAfterChange marks the transfer as superseded and
  // ReportTransferEnd then stays silent.
  if (result != AERROR::SUCCESS && jobs().GivesWay()) SendAfterChange(transfer);
  ReportTransferEnd(transfer, UPLOAD_TYPE::kAsync, result);
  if (transfer.awaits_server) AwaitServer();
  observer().OnEnd(job.seq, result);
}

// Whether the file still has it, perhaps in other capitals.
bool FileUpload::HasNameOf(const Transfer& transfer) {
  // Folder and name must both match, so a file moved elsewhere under the same name no longer has
  // it.
  return transfer.folder.lock() == GetParentNode() &&
         NameKey(transfer.snapshot.name) == NameKey(SnapshotFilename());
}

// It was ended for a change, which waits for this and drops what is queued here.
void FileUpload::SendAfterChange(Transfer& transfer) {
  if (IsUnlinked()) return;
  transfer.superseded = true;
  // The move would put a part of a new file there, perhaps over a whole one. But only it frees a
  // name that differs in capitals.
  const bool may_move_part =
      transfer.snapshot.id.empty() && server().ids_are_paths && !HasNameOf(transfer);
  // A new file renamed from a.txt to A.txt still counts as having its name, so its move stays
  // queued. Renamed to b.txt, where ids are paths, it drops the move and is queued again by
  // SendUnderNewName. If that declines, the requeue below remains.
  if (HasDeferredMove() && may_move_part && SendUnderNewName()) return;
  if (jobs().HasSentFormerContent() && HasProgramWriter()) return;  // Whose close sees to it.
  RequeuePendingUpload();
}

// Rewinds and other failures are counted apart, so neither uses up the other's allowance. With two
// retries allowed, the results transient, rewind, transient, transient make four sends: the last
// finds 2 of 2 used and is returned.
AERROR FileUpload::SendWithRetries(Transfer& transfer) {
  const _FS_SETTINGS settings = GetConfig();
  unsigned long long transient = 0;
  unsigned long long rewinds = 0;
  for (int attempt = 1;; ++attempt) {
    const AERROR result = transfer.Send();
    const bool rewind = result == AERROR::RETRY_UPLOAD;
    unsigned long long& made = rewind ? rewinds : transient;
    const unsigned long long allowed =
        rewind ? UploadRewindCount(settings) : UploadRetryCount(settings);
    // A hard failure is retried only if the transfer says that it may pass. The conditions after
    // the count end the loop however many retries are left.
    const bool retry = result != AERROR::SUCCESS &&
                       (transfer.may_pass || !IsHardUploadFailure(result)) && made < allowed &&
                       !transfer.hopeless && !transfer.is_held_up && !jobs().IsCancelled() &&
                       !transfer.IsGivenUp();
    TS_LOG(DEBUG, kLogFileSystem, "UPLOAD-FAILNOTI-ATTEMPT path=%s attempt=%d result=%d retry=%d",
           transfer.path.c_str(), attempt, result, retry);
    if (!retry) return result;

    ++made;
    // The settings are read afresh, so a changed backoff applies to the next pause, while the
    // limits remain those read at the start.
    const unsigned long long pause =
        rewind ? kRewindPauseMs : UploadRetryBackoffMs(GetConfig(), made);
    TS_LOG(WARNING, kLogFileSystem,
           "UPLOAD-RETRY path=%s result=%d kind=%s retry=%llu/%llu backoff=%llums",
           transfer.path.c_str(), result, rewind ? "rewind" : "transient", made, allowed, pause);
    // A pause cut short returns the last attempt's failure, not a cancellation.
    if (!jobs().WaitUploadRetryBackoff(pause)) {
      TS_LOG(WARNING, kLogFileSystem,
             "UPLOAD-RETRY path=%s aborted during backoff - giving up (result=%d)",
             transfer.path.c_str(), result);
      return result;
    }
  }
}

void FileUpload::NoteTransferred(long long total, long long done, double speed) {
  // Only a changed count is noted as movement; this is not held back by the interval below.
  if (transferred_.exchange(done) != done) GetFileSystem()->NoteUploadMoves();
  const auto now = std::chrono::steady_clock::now();
  const std::chrono::milliseconds interval(GetConfig().callback_interval);
  // With an interval of 500 ms and the last report at 1000, a call at 1400 is dropped and one at
  // 1500 goes through. The last count of an upload may therefore go untold.
  if (now - progress_told_at_.load() < interval) return;
  if (const std::shared_ptr<IFSEvent> sink = GetFSEvent()) {
    sink->Uploading(BuildLocalPath('/').c_str(), BuildOriginPath().c_str(), total, done, speed,
                    GetMountPoint().c_str(), BuildPath('/').c_str());
  }
  progress_told_at_ = now;
}

AERROR FileUpload::UploadOnThisThread(bool announce, std::string* message) {
  const std::shared_ptr<_FS_HANDLE_EXT> handle = OpenJobHandle();
  // A refusal comes before the guard below exists: the handle is closed by hand, and EndUploadNow
  // must not run for an upload that never began. On PENDING the content is left to a queued
  // upload, and the caller still gets PENDING.
  if (const AERROR refusal = jobs().BeginUploadNow(handle, UploadDrainBudgetMs())) {
    CloseHandle(handle.get());
    if (refusal == AERROR::PENDING) QueueUploadJob("UploadNow");
    return refusal;
  }
  const ScopeExit finish([&] {
    CloseHandle(handle.get());
    jobs().EndUploadNow();
    AfterJobEnded();
  });
  HoldContentForUpload();
  jobs().SetAwaitsServer(false);
  Transfer transfer(*this, handle);
  // An empty file is not worth a row in the list of uploads, unless it fails or has one.
  const bool shown = announce && (transfer.item.size > 0 || HasUploadRow());
  if (shown) ReportUploadBegin(UPLOAD_TYPE::kSync);
  const AERROR result = transfer.LookAfterwards(transfer.Send());
  if (result == AERROR::SUCCESS) observer().OnUploadedNow();
  if (result != AERROR::SUCCESS && jobs().GivesWay()) {
    SendAfterChange(transfer);
    return AERROR::SUCCESS;  // What the program has saved is replaced, or goes up later.
  }
  if (transfer.awaits_server) AwaitServer();
  if (shown || (announce && result != AERROR::SUCCESS)) {
    // An empty file without a row gets begin and end together here once it has failed; its success
    // leaves no row.
    if (!shown) ReportUploadBegin(UPLOAD_TYPE::kSync);
    ReportTransferEnd(transfer, UPLOAD_TYPE::kSync, result);
  }
  if (message) *message = transfer.message;
  return result;
}

// It is sent once when the server answers again, as the user would do it.
void FileUpload::AwaitServer() {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol) return;
  DoubtPlace();
  // Set before Await, because both callbacks check it and an early answer would otherwise be
  // ignored. The next upload to start clears it, so a late answer queues nothing.
  jobs().SetAwaitsServer(true);
  // The weak pointer keeps a waiting node from being held alive. The conditions are tested anew in
  // each callback, as the file may be sent or deleted between the look and the upload.
  const auto waiting = [weak = weak_from_this()] {
    const std::shared_ptr<FileUpload> node = weak.lock();
    const bool waits = node && node->jobs().AwaitsServer() && node->IsModified() &&
                       !node->IsUnlinked() && !node->IsDriveGoingAway();
    return waits ? node : nullptr;
  };
  const auto look = [waiting] {
    const std::shared_ptr<FileUpload> node = waiting();
    return node ? node->AskServer() : AERROR::CANCEL;
  };
  const auto go_on = [waiting] {
    if (const std::shared_ptr<FileUpload> node = waiting()) node->QueueUploadJob("AwaitServer");
  };
  ServerReturn::Instance().Await(*protocol, {look, go_on});
}

AERROR FileUpload::AskServer() {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  const std::shared_ptr<FileUpload> folder = GetParentNode();
  if (!protocol || !folder) return AERROR::CANCEL;
  // Without an id there is nothing of the file to ask for where ids last, so its folder is asked
  // about instead.
  if (!server().ids_are_paths && !HasServerId()) return AskAbout(*protocol, folder->ItemToAskFor());
  _FS_FILE_V2 item;
  item.id = PlaceOnServer();
  return AskAbout(*protocol, item);
}

void FileUpload::ReportTransferEnd(const Transfer& transfer, UPLOAD_TYPE type, AERROR result) {
  if (!transfer.superseded)
    ReportUploadEnd(type, {leftovers().EndUploadResultOf(result), transfer.cause},
                    transfer.message);
}

// Both callers first take the job out, by RemoveFinished or EndUploadNow, so the guards asked
// again here no longer find it in their way.
void FileUpload::AfterJobEnded() {
  // Without an object there is nothing to release; with unsent content this changes nothing.
  static_cast<void>(SetCacheMode(kCacheRead));
  if (const std::shared_ptr<FileUpload> folder = GetParentNode()) folder->RelistIfOwed();
  PathOpChain::Instance().AskGuardsAgain();
  UpdateFreeSpace();
}
