// A node's queue of jobs, and the worker's way through it.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "common/crypto.h"
#include "common/log.h"
#include "common/path.h"
#include "common/scope_exit.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/uploads/retry_rules.h"
#include "filesystem/uploads/transfer.h"
#include "platform/disk.h"

namespace {

// A future can't be woken, so a wait for one looks up this often.
constexpr std::chrono::milliseconds kGiveUpCheck{50};

}  // namespace

std::shared_ptr<_FS_HANDLE_EXT> FileUpload::OpenJobHandle() {
  const auto handle = OpenHandleWrite(GetSelf());
  handle->context = GetContext();
  return handle;
}

void FileUpload::QueueUploadJob(const char* from) { QueueUploadJob(from, UPLOAD_STATE::WAITING); }

void FileUpload::QueueUploadJob(const char* from, UPLOAD_STATE state) {
  HoldContentForUpload();
  ReportUploadBegin(UPLOAD_TYPE::kAsync);
  const auto job = std::make_shared<_ASYNCJOB>(_ASYNCJOB::kUpload);
  {
    std::lock_guard lock(job_lock_);
    SetUploadState(state);
    if (CountJobsLocked(_ASYNCJOB::kUpload, true) > 0) return;
    job->handle = OpenJobHandle();
    jobs_.push_back(job);
  }
  GetFileSystem()->QueueFile(GetSelf(), from);
}

void FileUpload::QueueSaveJob(const std::string& target, bool replaces_upload) {
  const auto job = std::make_shared<_ASYNCJOB>(_ASYNCJOB::kSave);
  job->handle = OpenJobHandle();
  job->target = target;
  job->replaces_upload = replaces_upload;
  Append(job, "UploadCacheSave");
}

void FileUpload::Append(const Job& job, const char* from) {
  {
    std::lock_guard lock(job_lock_);
    auto place = jobs_.end();
    if (job->type == _ASYNCJOB::kSetFileTime) {
      if (CountJobsLocked(_ASYNCJOB::kSetFileTime, true) > 0) return;
      ++queued_time_jobs_;
    } else if (job->type == _ASYNCJOB::kMove) {
      // The jobs that have not started will address the file by its new name.
      place = std::ranges::find_if(jobs_, [](const Job& other) {
        return !other->picked && other->type != _ASYNCJOB::kMove;
      });
      deferred_move_ = true;
    }
    jobs_.insert(place, job);
    jobs_changed_.notify_all();
  }
  GetFileSystem()->QueueFile(GetSelf(), from);
}

void FileUpload::SetRecreateWait(std::shared_future<void> gate) {
  std::lock_guard lock(job_lock_);
  recreate_wait_ = std::move(gate);
}

bool FileUpload::IsDriveGoingAway() { return GetFileSystem()->IsGoingAway(); }

void FileUpload::ProcessJobs() {
  if (LogEnabled(LOGLEVEL::DEBUG)) {
    Lock lock(job_lock_);
    const size_t count = jobs_.size();
    lock.unlock();
    TS_LOG(DEBUG, kLogFileSystem, "QSTARVE-PROCJOBS-START path=%s jobs=%zu", BuildPath('/').c_str(),
           count);
  }
  while (const Job job = PickJob()) {
    RunJob(job);
    RemoveFinishedJob(*job);
  }
  TS_LOG(DEBUG, kLogFileSystem, "QSTARVE-PROCJOBS-END path=%s", BuildPath('/').c_str());
}

FileUpload::Job FileUpload::PickJob() {
  // Whoever holds the node waits for moves and saves, so these must not wait for the hold.
  const auto must_wait = [this] {
    return !jobs_.empty() && (jobs_.front()->type == _ASYNCJOB::kUpload ||
                              jobs_.front()->type == _ASYNCJOB::kSetFileTime);
  };
  Lock lock(job_lock_);
  while (must_wait() &&
         !WaitUnheld(lock, kGiveUpCheck.count(), [this] { return !!sync_upload_; })) {
  }
  if (jobs_.empty()) return nullptr;
  jobs_.front()->picked = true;
  return jobs_.front();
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
    if (job->type == _ASYNCJOB::kUpload) {
      ReportUploadEnd(UPLOAD_TYPE::kAsync, EndUploadResultOf(AERROR::FAILED));
    }
  }
}

void FileUpload::RemoveFinishedJob(const _ASYNCJOB& job) {
  CloseHandle(job.handle.get());
  {
    std::lock_guard lock(job_lock_);
    jobs_.pop_front();
    if (job.type == _ASYNCJOB::kSetFileTime) --queued_time_jobs_;
    if (job.type == _ASYNCJOB::kMove) deferred_move_ = CountJobsLocked(_ASYNCJOB::kMove) > 0;
    if (job.type == _ASYNCJOB::kUpload) {
      settled_put_.reset();
      upload_has_place_ = false;
      if (CountJobsLocked(_ASYNCJOB::kUpload) == 0) SetUploadState(UPLOAD_STATE::NONE);
    }
    jobs_changed_.notify_all();
  }
  AfterJobEnded();
}

void FileUpload::RunUploadJob(const _ASYNCJOB& job) {
  HoldContentForUpload();  // An upload that landed since this one was queued has let go of it.
  Transfer transfer(*this, job.handle, nullptr);
  AERROR result = AERROR::UPLOAD_CANCELED;
  const SpoolBridge::Pick pick = spool_.SpoolAtPick(job.seq);
  if (!pick.cancelled_replay && WaitForRecreateGate(transfer)) {
    result = SendWithRetries(transfer);
  } else {
    SettlePut(transfer, transfer.item, result);
  }
  ReportTransferEnd(transfer, UPLOAD_TYPE::kAsync, result);
  spool_.SettleUpload(pick, result);
}

AERROR FileUpload::SendWithRetries(Transfer& transfer) {
  const _FS_SETTINGS settings = GetConfig();
  unsigned long long transient = 0;
  unsigned long long rewinds = 0;
  for (int attempt = 1;; ++attempt) {
    const AERROR result = SendOnce(transfer);
    const bool rewind = result == AERROR::RETRY_UPLOAD;
    unsigned long long& made = rewind ? rewinds : transient;
    const unsigned long long allowed =
        rewind ? UploadRewindCount(settings) : UploadRetryCount(settings);
    const bool retry = result != AERROR::SUCCESS && !IsHardUploadFailure(result) &&
                       made < allowed && !transfer.hopeless && !cancelled_ &&
                       !IsGivenUp(*transfer.handle);
    TS_LOG(DEBUG, kLogFileSystem, "UPLOAD-FAILNOTI-ATTEMPT path=%s attempt=%d result=%d retry=%d",
           transfer.path.c_str(), attempt, result, retry);
    if (!retry) return result;

    ++made;
    const unsigned long long pause =
        rewind ? kRewindPauseMs : UploadRetryBackoffMs(GetConfig(), made);
    TS_LOG(WARNING, kLogFileSystem,
           "UPLOAD-RETRY path=%s result=%d kind=%s retry=%llu/%llu backoff=%llums",
           transfer.path.c_str(), result, rewind ? "rewind" : "transient", made, allowed, pause);
    if (!WaitUploadRetryBackoff(pause)) {
      TS_LOG(WARNING, kLogFileSystem,
             "UPLOAD-RETRY path=%s aborted during backoff - giving up (result=%d)",
             transfer.path.c_str(), result);
      return result;
    }
  }
}

// False when the upload was cancelled, or its file deleted, meanwhile.
bool FileUpload::WaitUploadRetryBackoff(unsigned long long ms) {
  Lock lock(job_lock_);
  return !jobs_changed_.wait_for(lock, std::chrono::milliseconds(ms),
                                 [this] { return cancelled_ || unlinked_; });
}

bool FileUpload::WaitForRecreateGate(const Transfer& transfer) {
  if (!transfer.gate.valid()) return true;
  TS_LOG(DEBUG, kLogFileSystem, "D3-PUT-GATE-WAIT path=%s", transfer.path.c_str());
  while (transfer.gate.wait_for(kGiveUpCheck) != std::future_status::ready) {
    if (IsGivenUp(*transfer.handle)) return false;
  }
  return true;
}

void FileUpload::RunSaveJob(const _ASYNCJOB& job) {
  const std::string path = BuildPath('/');
  const std::string origin = BuildOriginPath();
  BeginSave(path.c_str(), origin.c_str(), job.target.c_str());
  const _FS_FILE_V2 item = SnapshotData();
  AERROR result = item.id.empty() ? AERROR::SUCCESS : FillEmptySectors(job.handle);
  if (result == AERROR::SUCCESS) result = SaveOver(job, item);
  EndSave(result, path.c_str(), origin.c_str(), job.target.c_str(), nullptr);
  if (result != AERROR::SUCCESS && job.replaces_upload && !IsGivenUp(*job.handle)) {
    RequeuePendingUpload();
  }
}

// What has the target's name stays whole until the copy is.
AERROR FileUpload::SaveOver(const _ASYNCJOB& job, const _FS_FILE_V2& item) {
  struct stat old;
  const bool replaces = stat(job.target.c_str(), &old) == 0;
  if (replaces && (!S_ISREG(old.st_mode) || access(job.target.c_str(), W_OK) != 0)) {
    return AERROR::FAILED;
  }
  std::error_code error;
  const std::string target = std::filesystem::weakly_canonical(job.target, error);
  if (error) return AERROR::FAILED;
  const std::string partial = JoinPath(ParentPath(target), ".tessara-save-" + NewUUID());
  AERROR result = SaveCacheToFile(job.handle, &item, partial);
  if (result == AERROR::SUCCESS &&
      (platform::FlushFile(partial) != 0 ||
       (replaces && chmod(partial.c_str(), old.st_mode & ACCESSPERMS) != 0 && errno != EPERM) ||
       rename(partial.c_str(), target.c_str()) != 0)) {
    result = AERROR::CACHE_WRITE_FAILED;
  }
  if (result != AERROR::SUCCESS) ::unlink(partial.c_str());
  return result;
}
