// Waiting for a node's jobs, dropping and aborting them, and counting them.
#include <algorithm>

#include "common/log.h"
#include "filesystem/base/export_service.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/dormant/realtime/realtime_buffer.h"
#include "filesystem/uploads/file_upload.h"

using std::chrono::milliseconds;

unsigned long long FileUpload::UploadDrainBudgetMs() {
  return UploadWaitBudget::RemainingMs(GetConfig().upload_drain_timeout);
}

bool FileUpload::WaitUploadDrain(Lock& lock, IExportService* service, unsigned long long ms,
                                 const std::function<bool()>& busy, const char* label) {
  if (!busy()) return true;
  if (ms == 1) return false;  // The request's budget is spent, and that has been logged.

  const _FS_SETTINGS settings = GetConfig();
  const auto deadline = std::chrono::steady_clock::now() + (ms ? milliseconds(ms) : kNoTimeLimit);
  for (auto now = std::chrono::steady_clock::now(); now < deadline;
       now = std::chrono::steady_clock::now()) {
    milliseconds slice = std::chrono::ceil<milliseconds>(deadline - now);
    if (service) {
      service->ResetTimeout(settings.fstimeout);
      if (settings.timeout_reset) slice = std::min(slice, milliseconds(settings.timeout_reset));
    }
    const WaitResult result =
        WaitInterruptibly(jobs_changed_, lock, slice, [&] { return !busy(); });
    if (result != WaitResult::kTimedOut) return result == WaitResult::kDone;
  }
  TS_LOG(
      ERROR, kLogFileSystem,
      "%s: Wait-for-upload TIMED OUT after %llums [%s] - %s(%s); abandoning to avoid mount wedge "
      "(upload left running in background)",
      __func__, ms, label, SnapshotFilename().c_str(), SnapshotId().c_str());
  return false;
}

bool FileUpload::WaitIfUploading(IExportService* service, unsigned long long ms, bool* abandoned) {
  // A move or a save that was dropped would not come again, so those are waited for as well.
  const auto busy = [this] {
    return sync_upload_ || IsJobRunningLocked() || CountJobsLocked(_ASYNCJOB::kMove) > 0 ||
           CountJobsLocked(_ASYNCJOB::kSave) > 0;
  };
  Lock lock(job_lock_);
  const bool drained = WaitUploadDrain(lock, service, ms, busy, "async-jobs");
  if (abandoned) *abandoned = !drained;
  if (!drained || jobs_.empty()) return false;
  lock.unlock();

  if (!DropQueuedJobs({_ASYNCJOB::kUpload})) return false;
  TS_LOG(DEBUG, kLogFileSystem, "%s: %s is in upload queue. We'll cancel and reupload later.",
         __func__, SnapshotFilename().c_str());
  return true;
}

bool FileUpload::WaitAsyncJobs(IExportService* service, unsigned long long ms) {
  Lock lock(job_lock_);
  return WaitUploadDrain(
      lock, service, ms, [this] { return sync_upload_ || !jobs_.empty(); }, "async-jobs");
}

// True when an upload was among them.
bool FileUpload::DropQueuedJobs(std::initializer_list<_ASYNCJOB::Type> types) {
  std::vector<Job> dropped;
  bool upload = false;
  {
    std::lock_guard lock(job_lock_);
    std::erase_if(jobs_, [&](const Job& job) {
      if (job->picked || std::ranges::find(types, job->type) == types.end()) return false;
      dropped.push_back(job);
      return true;
    });
    for (const Job& job : dropped) {
      upload |= job->type == _ASYNCJOB::kUpload;
      if (job->type == _ASYNCJOB::kSetFileTime) --queued_time_jobs_;
      if (job->type == _ASYNCJOB::kMove) deferred_move_ = CountJobsLocked(_ASYNCJOB::kMove) > 0;
    }
    if (upload) SetUploadState(UPLOAD_STATE::WAITING);
    jobs_changed_.notify_all();
  }
  for (const Job& job : dropped) DisposeJob(*job);
  return upload;
}

void FileUpload::DisposeJob(const _ASYNCJOB& job) {
  CloseHandle(job.handle.get());
  if (job.type == _ASYNCJOB::kMove) {
    TS_LOG(WARNING, kLogFileSystem,
           "%s: dropping a queued deferred MOVE (server keeps the OLD name until "
           "re-upload/reconcile): %s",
           __func__, SnapshotFilename().c_str());
  } else if (job.type == _ASYNCJOB::kSetFileTime) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "%s: dropping a queued time-only job (the server keeps the old modification time): %s",
           __func__, SnapshotFilename().c_str());
  } else if (job.type == _ASYNCJOB::kSave) {
    TS_LOG(WARNING, kLogFileSystem, "%s: dropping a queued save-as job: %s -> %s", __func__,
           SnapshotFilename().c_str(), job.target.c_str());
  }
}

void FileUpload::AbortUploads() {
  cancelled_ = true;
  DropQueuedJobs({_ASYNCJOB::kUpload, _ASYNCJOB::kMove, _ASYNCJOB::kSetFileTime, _ASYNCJOB::kSave});

  std::lock_guard lock(job_lock_);
  int aborted = realtime_buffer_ && realtime_buffer_->AbortUpload();
  for (const auto& handle :
       {IsJobRunningLocked() ? jobs_.front()->handle : nullptr, sync_upload_}) {
    if (!handle || !handle->IsOpened()) continue;
    handle->SetClose();
    ++aborted;
  }
  jobs_changed_.notify_all();
  if (aborted > 0) {
    TS_LOG(MESSAGE, kLogFileSystem, "%s: %d in-flight upload(s) aborted - %s", __func__, aborted,
           SnapshotFilename().c_str());
  }
}

bool FileUpload::CancelAsyncJobs(IExportService* service, unsigned long long ms,
                                 bool abort_inflight) {
  Lock lock(job_lock_);
  cancelled_ = true;
  jobs_changed_.notify_all();
  const bool running = IsJobRunningLocked();
  lock.unlock();

  if (abort_inflight) {
    AbortUploads();
  } else if (!running) {
    DropQueuedJobs({_ASYNCJOB::kUpload});
  }
  if ((running || abort_inflight) && !WaitAsyncJobs(service, ms)) {
    TS_LOG(ERROR, kLogFileSystem,
           "%s: the in-flight job did not finish within %llums - abandoning the wait "
           "(abort_inflight=%d) - %s",
           __func__, ms, abort_inflight, SnapshotFilename().c_str());
  }
  return running;
}

void FileUpload::SettleUploadState() {
  std::lock_guard lock(job_lock_);
  if (!sync_upload_ && CountJobsLocked(_ASYNCJOB::kUpload) == 0) SetUploadState(UPLOAD_STATE::NONE);
  jobs_changed_.notify_all();
}

int FileUpload::CountJobsLocked(_ASYNCJOB::Type type, bool only_unpicked) const {
  return std::ranges::count_if(
      jobs_, [&](const Job& job) { return job->type == type && !(only_unpicked && job->picked); });
}

bool FileUpload::IsPutInFlightLocked() const {
  return sync_upload_ || (IsJobRunningLocked() && jobs_.front()->type == _ASYNCJOB::kUpload);
}

FileUpload::Outstanding FileUpload::OutstandingUploadKind() {
  std::lock_guard lock(job_lock_);
  if (IsPutInFlightLocked()) return kUploadRunning;
  return CountJobsLocked(_ASYNCJOB::kUpload) > 0 ? kUploadQueued : kNoUpload;
}

int FileUpload::CountUploadings() {
  std::lock_guard lock(job_lock_);
  return CountJobsLocked(_ASYNCJOB::kUpload);
}

int FileUpload::CountPendingUploads() {
  const int jobs = CountUploadings();
  return jobs > 0 ? jobs : GetUploadState() != UPLOAD_STATE::NONE;
}

bool FileUpload::HasPendingUploadJob() {
  std::lock_guard lock(job_lock_);
  return CountJobsLocked(_ASYNCJOB::kUpload, true) > 0;
}

unsigned long long FileUpload::NewestUploadJobSeq() {
  std::lock_guard lock(job_lock_);
  unsigned long long newest = 0;
  for (const Job& job : jobs_) {
    if (job->type == _ASYNCJOB::kUpload) newest = job->seq;
  }
  return newest;
}

bool FileUpload::HasInflightUploadWithoutJob() {
  std::lock_guard lock(job_lock_);
  return sync_upload_ != nullptr;
}

bool FileUpload::HasOtherJobs() {
  std::lock_guard lock(job_lock_);
  return sync_upload_ || !jobs_.empty();
}

UploadProbe FileUpload::ProbeSafeSaveUpload() {
  std::lock_guard lock(job_lock_);
  if (GetUploadState() != UPLOAD_STATE::NONE || (IsModified() && HasProgramWriter())) {
    return UploadProbe::kUnderWay;
  }
  // One that the user has given up is not modified either.
  return IsModified() || !HasServerId() ? UploadProbe::kFailed : UploadProbe::kLanded;
}
