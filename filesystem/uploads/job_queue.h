// The background jobs of one node, the upload that runs beside them, and all that waits for either.
//
// The rule that everything rests on: a file is never changed while an upload reads it. A change
// takes an UploadHold and waits for the running upload until that has ended, or only waits for the
// server's answer; an upload starts only while there is no hold. So an upload that succeeds has
// sent exactly the node's content, or a former version, and knows which (HasSentFormerContent).
//
// Thread-safe. Under the job lock only the update lock and that of the node's handles are taken; it
// is never held across a connector call, an event or QueueFile.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>

#include "filesystem/item/file_state.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/uploads/async_job.h"

class FileUpload;

enum Outstanding { kNoUpload = 0, kUploadQueued = 1, kUploadRunning = 2 };

class JobQueue {
 public:
  using Job = std::shared_ptr<_ASYNCJOB>;
  using Lock = std::unique_lock<std::mutex>;

  explicit JobQueue(FileUpload& node) : node_(node) {}

  // ---- Adding. False when a job that is queued already serves as well. ----

  bool AddUpload(UPLOAD_STATE state);
  bool Add(const Job& job);
  // Set before the local rename that a move job will follow; cleared by the job.
  void PinDeferredMove(bool pinned) { deferred_move_ = pinned; }

  // ---- Running ----

  // For the one worker that serves the node. Waits while it is held; null when no job is left.
  Job Pick();
  void RemoveFinished(const _ASYNCJOB& job);
  // After a second rename the item is no longer where that one's job expects it.
  void RetargetQueuedMoves(const std::string& old_id, const std::string& new_id);
  // Between two attempts of the running upload.
  void SetUploadPauses(bool pauses);
  // False when the upload was cancelled, or its file deleted, meanwhile.
  bool WaitUploadRetryBackoff(unsigned long long ms);

  // An upload on the caller's thread, which closing `handle` aborts. FAILED when there is nothing
  // to send; PENDING when other jobs are in the way for longer than `ms`.
  AERROR BeginUploadNow(const std::shared_ptr<_FS_HANDLE_EXT>& handle, unsigned long long ms);
  void EndUploadNow();
  // The same for one that an observer's sender carries out. Refused while the node has another job.
  // `abort` is called under the job lock.
  bool BeginForeignUpload(std::shared_ptr<_FS_HANDLE_EXT> handle, std::function<void()> abort);
  void EndForeignUpload();

  // For an upload of either kind, once it has its place in the PathOpChain.
  void NoteUploadPlace(const std::string& place);

  // For PutLeftovers, whose marks must change in step with the running upload.
  Lock TakeLock() { return Lock(lock_); }
  // The place on the server to which the running upload writes, once that is known; empty when none
  // runs.
  std::string AwaitUploadPlace(Lock& lock);

  // The name that the file had before its last rename, which may be that of a document whose backup
  // it is.
  void SetFormerName(const std::string& name);
  std::string FormerName();

  // For UploadHold.
  void Hold() { ++holds_; }
  void Release();

  // ---- Waits and cancellation ----
  // All are interruptible. A time of 0 means no limit.

  // For a change, under an UploadHold. A running upload has the request's grace to land
  // (UploadWaitBudget), or less; one that has failed and pauses has none. False when it still runs.
  bool AwaitUpload(unsigned long long most_ms = 0);
  // Ends it then, and queues it again. But the server carries out what has all left this computer:
  // that is heard out, and what comes next for the file or its name stands in line behind the
  // answer. No wait.
  void EndUploadForChange();
  // The same, also if it would be heard out: a program waits to rename a folder above.
  void CutUpload();
  // Both, and waits for its end, unless it is heard out, for another running job and for queued
  // moves; then drops queued uploads and answers whether there were any: the caller must see to a
  // new one. When the wait gives up, `abandoned` is set and nothing is dropped.
  // kContent: what needs none of the content, such as telling the server a time, isn't waited for.
  enum class Changes { kPlace, kContent };
  bool WaitIfUploading(bool* abandoned, Changes changes = Changes::kPlace);
  // For the upload, around each call of the connector. The second answers whether the content has
  // been let go of meanwhile, so that it has sent a former version. If not, changes wait for its
  // end from then on, as it is about to take the content for the server's. As the upload begins, it
  // answers whether a program has emptied the file since it was queued.
  void BeginSending();
  bool HasSentFormerContent();
  // Whether an upload that is queued or runs brings the server the present content.
  bool IsContentUnderWay();
  // Whether the running upload was ended for a change.
  bool GivesWay();
  // Whether the server has got all of it, and only its answer is to come. Then it may store the
  // file, whatever becomes of the transfer.
  bool AwaitsOnlyAnswer();
  // The file is deleted, and its upload's end deletes what that leaves. No wait.
  void EndUploadOfDeleted();
  // Until no job is queued or running, nor an UploadNow. False when it gave up.
  bool WaitAsyncJobs(unsigned long long ms);
  // True when an upload was among them.
  bool DropQueuedJobs(std::initializer_list<_ASYNCJOB::Type> types);
  // Ends retries until the next upload begins, drops what is queued and aborts what runs; no wait.
  void AbortUploads();
  // The same when `abort_inflight`; else running jobs and those behind them go on. Then waits.
  // True when a job was running.
  bool CancelAsyncJobs(unsigned long long ms, bool abort_inflight);
  // That wait alone. It logs what outlasts it.
  void AwaitCancelled(unsigned long long ms, bool aborted);
  // The last upload has failed for want of an answer, and none has begun since.
  void SetAwaitsServer(bool awaits) { awaits_server_ = awaits; }
  // The user gives up what has not been sent.
  void NoteGivenUp() { given_up_at_ = std::chrono::steady_clock::now(); }
  // Back to NONE, unless an upload is queued or running.
  void SettleUploadState();

  // ---- Questions. The first five take no lock. ----

  bool IsCancelled() const { return cancelled_; }
  // Then the content of that time never lands, whatever is saved later.
  bool IsGivenUpSince(std::chrono::steady_clock::time_point time) const {
    return given_up_at_.load() >= time;
  }
  bool AwaitsServer() const { return awaits_server_; }
  bool HasDeferredMove() const { return deferred_move_; }
  int QueuedTimeJobs() const { return queued_time_jobs_; }
  Outstanding OutstandingUploadKind() const;
  size_t CountJobs();
  int CountUploadings();       // Upload jobs, queued or running.
  int CountPendingUploads();   // Without any: 1 while the upload state says that one is due.
  bool HasPendingUploadJob();  // One that no worker has taken.
  unsigned long long NewestUploadJobSeq();  // 0 without an upload job.
  bool HasInflightUploadWithoutJob();
  bool HasOtherJobs();  // Any job, or an UploadNow.
  bool IsHeldBack();    // No upload runs, nor can one start before another thread's hold ends.
  // kUnderWay while the file is being written or uploaded, or the server's copy is to get its name.
  UploadProbe ProbeSafeSaveUpload();

 private:
  // `busy` is asked under the lock.
  bool WaitUnheld(Lock& lock, unsigned long long ms, const std::function<bool()>& busy);
  bool AwaitUploadLocked(Lock& lock, unsigned long long ms);
  void EndUploadForChangeLocked();
  bool IsUploadHeardOutLocked() const;
  bool HasLetContentGoLocked() const;
  bool AwaitsOnlyAnswerLocked(long long size) const;
  bool WaitUploadDrain(Lock& lock, unsigned long long ms, const std::function<bool()>& busy,
                       const char* label);
  bool IsHeldByOthers() const;
  std::shared_ptr<FileUpload> FindHolderLocked();
  int AbortInflightUploads();
  void EndUploadLocked();
  void DisposeJob(const _ASYNCJOB& job);
  int CountJobsLocked(_ASYNCJOB::Type type, bool only_unpicked = false) const;
  bool IsJobRunningLocked() const { return !jobs_.empty() && jobs_.front()->picked; }
  bool IsPutInFlightLocked() const;

  FileUpload& node_;
  mutable std::mutex lock_;
  std::condition_variable changed_;  // Anything under the lock has.
  std::list<Job> jobs_;
  std::shared_ptr<_FS_HANDLE_EXT> sync_upload_;  // The handle of the running UploadNow.
  std::function<void()> abort_foreign_upload_;
  // That of a dropped or ended upload, whose successor takes it over.
  std::optional<Moment> dropped_asked_;
  std::string upload_place_;  // Empty until the running upload stands in the PathOpChain.
  bool upload_pauses_ = false;
  bool gives_way_ = false;
  bool is_answered_ = false;
  bool has_sent_former_ = false;
  std::string former_name_;

  std::atomic<int> holds_ = 0;  // Read without the lock by the files below.
  std::atomic<int> queued_time_jobs_ = 0;
  std::atomic<bool> deferred_move_ = false;
  std::atomic<bool> cancelled_ = false;
  std::atomic<bool> awaits_server_ = false;
  std::atomic<std::chrono::steady_clock::time_point> given_up_at_ =
      std::chrono::steady_clock::time_point::min();
};
