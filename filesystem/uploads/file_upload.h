// The upload layer of a node: its queue of background jobs, the transfers, and the waits for them.
//
// The rule that everything rests on: a file is never changed and uploaded at the same time. A
// change takes an UploadHold and waits for the running upload; an upload starts only while there is
// no hold. So an upload that succeeds has sent exactly the node's content.
//
// Locks: the job lock guards the queue and the marks below it. Under it only the update lock
// and that of the handle table are taken; it is never held across a connector call, an event or
// QueueFile.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "filesystem/item/file_cache.h"
#include "filesystem/item/file_handles.h"
#include "filesystem/item/file_state.h"
#include "filesystem/keep/unsent_record.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/uploads/async_job.h"
#include "filesystem/uploads/spool_bridge.h"

class FileOperation;
struct IExportService;
struct IRealtimeBuffer;

class FileUpload : public FileCache,
                   public FileState,
                   public FileHandles,
                   public std::enable_shared_from_this<FileUpload> {
 public:
  // What one upload wrote: enough to delete it.
  struct UnlinkedPutTarget {
    _FS_FILE_V2 item;  // Its id is the object to delete.
    std::string name;
    std::string parent;
    AERROR result = AERROR::SUCCESS;
    bool from_rename = false;  // The file lives on under another name; else it was deleted.
    std::weak_ptr<FileUpload> folder;
    PathOpChain::Entry place;  // The upload's place among the server operations, while it has one.
  };

  using FileCache::FileCache;

  virtual std::shared_ptr<FileOperation> GetSelf() = 0;
  virtual std::shared_ptr<FileUpload> GetParentNode() = 0;
  std::string BuildPath(char separator) override = 0;
  // A program has the file open for writing. The handles of jobs do not count.
  virtual bool HasProgramWriter() const = 0;

  bool IsModified() override { return FileState::IsModified(); }
  // Also removes the record of unsent content.
  void SetUnmodified();
  std::chrono::steady_clock::time_point GetTransferCallbackCheckpoint() override;
  void SetTransferCallbackCheckpoint(std::chrono::steady_clock::time_point time) override;

  // ---- Queueing and running jobs (job_queue.cpp, deferred_move.cpp) ----

  // Marks the file modified and WAITING, announces the upload and has a worker send the file as it
  // is then; one that is queued already serves. `from` names the caller in the log.
  void QueueUploadJob(const char* from);
  void RequeuePendingUpload() { QueueUploadJob("RequeuePendingUpload"); }
  // Has the server's item follow a local rename or move once the running upload has ended. Call it
  // when the node has its new name; `source` has the id, parent id and name that the server knows.
  void QueueDeferredMove(const _FS_FILE_V2& source, const std::string& target_folder_id,
                         const std::string& name);
  // Set before the local rename that QueueDeferredMove will follow; cleared by the job, or by the
  // caller when that rename fails.
  void PinDeferredMove(bool pinned) { deferred_move_ = pinned; }
  bool HasDeferredMove() const { return deferred_move_; }
  // The node's next upload first waits for this.
  void SetRecreateWait(std::shared_future<void> gate);
  // Runs the jobs until none is left. For a worker of the file system, one at a time; never throws.
  void ProcessJobs();

  // ---- Uploading on the caller's thread (transfer.cpp) ----

  // Sends a modified file now; FAILED when there is nothing to send. When other jobs of the node
  // are in the way for longer than the budget, the upload is queued behind them: PENDING.
  AERROR UploadNow(const std::shared_ptr<_FS_HANDLE_EXT>& handle, IExportService* service);

  // ---- Waits and cancellation (upload_waits.cpp) ----
  // All are interruptible. `service` may be null; a time of 0 means no limit.

  // What is left of the thread's UploadWaitBudget, else upload_drain_timeout.
  unsigned long long UploadDrainBudgetMs();
  // Waits for the running job, for queued moves and for an UploadNow; then drops queued uploads
  // and answers whether there were any: the caller must see to a new one. When the wait gives up,
  // `abandoned` is set and nothing is dropped.
  bool WaitIfUploading(IExportService* service, unsigned long long ms, bool* abandoned);
  // Until no job is queued or running, nor an UploadNow. False when it gave up.
  bool WaitAsyncJobs(IExportService* service, unsigned long long ms);
  // Ends retries until the user asks for one, drops what is queued and aborts what runs; no wait.
  void AbortUploads();
  // The same when `abort_inflight`; else running jobs and those behind them go on. Then waits.
  // True when a job was running.
  bool CancelAsyncJobs(IExportService* service, unsigned long long ms, bool abort_inflight);
  bool CancelUploadings(unsigned long long ms) { return CancelAsyncJobs(nullptr, ms, true); }

  enum Outstanding { kNoUpload = 0, kUploadQueued = 1, kUploadRunning = 2 };
  Outstanding OutstandingUploadKind();
  int CountUploadings();       // Upload jobs, queued or running.
  int CountPendingUploads();   // Without any: 1 while the upload state says that one is due.
  bool HasPendingUploadJob();  // One that no worker has taken.
  unsigned long long NewestUploadJobSeq();  // 0 without an upload job.
  bool HasInflightUploadWithoutJob();
  bool IsPutInFlight() { return OutstandingUploadKind() == kUploadRunning; }
  int QueuedTimeJobs() const { return queued_time_jobs_; }
  // kUnderWay while the file is being written or uploaded.
  UploadProbe ProbeSafeSaveUpload();

  // ---- Files deleted or renamed while they upload (unlinked_puts.cpp) ----

  // No upload starts for an unlinked node, and no failure of it is reported.
  bool IsUnlinked() const { return unlinked_; }
  void MarkUnlinked();  // Drops queued uploads and the record of unsent content.
  void UnmarkUnlinked();
  // Whether the server may hold something that this node sent, although it has no id.
  bool HasEverBegunPut() const { return ever_begun_put_; }

  // ---- Own writes (own_writes.cpp) ----

  // Whether a reported size is the late echo of this node's upload to a server that writes in
  // place.
  bool IsOwnWriteSettling(long long size) override;
  // The name that the node had before its last rename; it is remembered for three minutes.
  void SetRenamedAwayFromLeaf(const std::string& name);

  // ---- Content that is only here (unsent_content.cpp) ----

  // Writes, for a modified file, the record by which the next start finds its content should this
  // process die. Cheap when the record is current. False when the disk refused.
  bool RecordUnsent();
  // The same, and returns when content and record would survive a power cut.
  bool SyncUnsent() { return RecordUnsent() && unsent_.Sync(); }
  // After a rename or move of the file or of a folder above it.
  void RefreshUnsentRecord();
  // The two passes of an unmount; UnsentRescue calls them.
  bool IsWorthKeeping();
  void KeepOutstandingUploads();
  void KeepUnsavedOnUnmount();
  bool IsContentCached();
  SpoolBridge& spool() { return spool_; }

  // ---- An upload that reads the file while it is written (realtime_upload.cpp) ----
  // Nothing starts one so far. Its sender attaches the buffer, sends from it, sets the state
  // UPLOADED or FAILED, and clears it. For every wait it counts as an UploadNow.

  // Closing `handle` aborts the upload. Refused while the node has another job.
  bool AttachEvCache(std::shared_ptr<IRealtimeBuffer> buffer,
                     std::shared_ptr<_FS_HANDLE_EXT> handle);
  std::shared_ptr<IRealtimeBuffer> GetEvCache();
  void ClearEvCache();
  // Whether the cache has got every byte that the buffer has.
  bool IsRealtimeTeeIntact() const { return realtime_tee_intact_; }
  void SetRealtimeTeeIntact(bool intact) { realtime_tee_intact_ = intact; }
  bool SetBufferedIfRealtimeLive(const std::shared_ptr<IRealtimeBuffer>& buffer);
  // Leaves the content to an ordinary upload; refused when the cache lacks some of it.
  bool DemoteRealtimeUpload();

 protected:
  // What the tree does for the uploads (tree/file_upload_hooks.cpp). The first two are called on
  // the folder, around each transfer of a child.
  virtual void BeginChildUpload() = 0;
  virtual void EndChildUpload() = 0;
  virtual void RelistIfOwed() = 0;
  virtual void QueueDeleteForUnlinkedUpload(const UnlinkedPutTarget& target) = 0;
  virtual void WatchAfterInplaceFailure(const std::string& parent_id, const std::string& name,
                                        long long uploaded_size, long long failed_size) = 0;

  std::shared_ptr<_FS_HANDLE_EXT> OpenJobHandle();
  void QueueUploadJob(const char* from, UPLOAD_STATE state);
  void QueueSaveJob(const std::string& target, bool replaces_upload);
  // For times that no upload will carry.
  void QueueTimeSync(const char* from);
  bool HasOtherJobs();  // Any job, or an UploadNow.
  void AllowRetries() { cancelled_ = false; }
  // Back to NONE, unless an upload is queued or running.
  void SettleUploadState();
  // UploadNow without its events. `message` gets the connector's word on a failure.
  AERROR UploadUnannounced(IExportService* service, std::string* message);
  // The cached content has become the only copy.
  void HoldContentForUpload();

  // Under an UploadHold, after the content was changed.
  void NoteContentChanged() { ++content_version_; }
  unsigned long long ContentVersion() const { return content_version_; }
  // The text that the record keeps for a time that a program names.
  std::string StatTimeToText(time_t time) const;

  // For unlink: true when the running upload takes the server delete upon itself.
  bool TakeServerDeleteDebt();
  // For unlink: deletes what failed uploads, and uploads under earlier names, have left.
  void DeleteLeftovers();
  std::string TakeRenamedAwayFromLeaf();
  void ArmOwnWriteSettling();

 private:
  friend class SpoolBridge;
  friend class UploadHold;
  using Job = std::shared_ptr<_ASYNCJOB>;
  using Lock = std::unique_lock<std::mutex>;
  struct Transfer;

  // job_queue.cpp
  void Append(const Job& job, const char* from);
  Job PickJob();
  void RunJob(const Job& job);
  void RunUploadJob(const _ASYNCJOB& job);
  AERROR SendWithRetries(Transfer& transfer);
  void RunSaveJob(const _ASYNCJOB& job);
  AERROR SaveOver(const _ASYNCJOB& job, const _FS_FILE_V2& item);
  void RemoveFinishedJob(const _ASYNCJOB& job);
  bool WaitForRecreateGate(const Transfer& transfer);
  bool WaitUploadRetryBackoff(unsigned long long ms);
  bool IsDriveGoingAway();

  // upload_hold.cpp
  std::shared_ptr<FileUpload> FindHolderLocked();
  bool WaitUnheld(Lock& lock, unsigned long long ms, const std::function<bool()>& busy);

  // deferred_move.cpp
  void RunMoveJob(_ASYNCJOB& job);
  bool WaitForMoveTurn(_ASYNCJOB& job);
  void SendUnderNewName();
  void AdoptMovedItem(const _ASYNCJOB& job, const _FS_FILE_V2& moved);

  // transfer.cpp
  AERROR UploadOnThisThread(std::shared_ptr<_FS_HANDLE_EXT> handle, IExportService* service,
                            bool announce, std::string* message);
  bool IsGivenUp(const _FS_HANDLE& handle);
  AERROR SendOnce(Transfer& transfer);
  AERROR PrepareToPut(Transfer& transfer);
  AERROR Put(Transfer& transfer, IProtocol_V2& protocol, _FS_FILE_V2& item);
  bool IsStillOldVersion(const Transfer& transfer, const _FS_FILE_V2& stored);
  void ApplySuccess(Transfer& transfer, IProtocol_V2& protocol, _FS_FILE_V2 item);
  void ReportTransferEnd(const Transfer& transfer, UPLOAD_TYPE type, AERROR result);
  void AfterJobEnded();

  // time_push.cpp
  std::string TimeTextForServer(const std::string& text) const;
  AERROR PushTimes(IProtocol_V2& protocol, const _FS_FILE_V2& node, _FS_FILE_V2& item,
                   const char* consequence);
  bool MergeUploadedItem(const Transfer& transfer, IProtocol_V2& protocol, _FS_FILE_V2& item);
  void RunSetFileTimeJob();

  // upload_waits.cpp. `busy` is asked under the job lock.
  bool WaitUploadDrain(Lock& lock, IExportService* service, unsigned long long ms,
                       const std::function<bool()>& busy, const char* label);
  bool DropQueuedJobs(std::initializer_list<_ASYNCJOB::Type> types);
  void DisposeJob(const _ASYNCJOB& job);
  int CountJobsLocked(_ASYNCJOB::Type type, bool only_unpicked = false) const;
  bool IsJobRunningLocked() const { return !jobs_.empty() && jobs_.front()->picked; }
  bool IsPutInFlightLocked() const;

  // unlinked_puts.cpp
  bool BeginPut();
  void SettlePut(const Transfer& transfer, const _FS_FILE_V2& item, AERROR result);
  void KeepAbandonedPut(const Transfer& transfer, const _FS_FILE_V2& item);
  void DeleteAbandonedPuts();
  UnlinkedPutTarget TargetOf(const Transfer& transfer, const _FS_FILE_V2& item, AERROR result);
  AERROR EndUploadResultOf(AERROR result);

  // realtime_upload.cpp
  void DetachEvCacheLocked();

  // own_writes.cpp
  void NoteOwnUpload(long long size);

  // unsent_content.cpp
  std::string CompleteCacheFile();
  void KeepContent(const char* tag, const char* case_reference);
  void SettleCutPut(IProtocol_V2& protocol, const Transfer& transfer, const _FS_FILE_V2& item,
                    time_t start);

  std::mutex job_lock_;
  std::condition_variable jobs_changed_;  // Anything under the job lock has changed.
  std::list<Job> jobs_;
  std::shared_ptr<_FS_HANDLE_EXT> sync_upload_;  // The handle of the running UploadNow.
  std::atomic<int> holds_ = 0;                   // Read without the lock by the files below.
  std::shared_ptr<IRealtimeBuffer> realtime_buffer_;
  std::shared_future<void> recreate_wait_;
  bool upload_has_place_ = false;  // The running upload has its entry in the PathOpChain.
  bool delete_owed_ = false;       // The end of the running PUT must delete what it wrote.
  std::unique_ptr<UnlinkedPutTarget> settled_put_;  // The running upload's PUT has ended.
  std::unique_ptr<UnlinkedPutTarget> failed_put_leftover_;
  std::vector<UnlinkedPutTarget> abandoned_puts_;  // Copies under names that the file has left.
  std::string renamed_away_leaf_;
  std::chrono::steady_clock::time_point renamed_away_at_;

  std::atomic<int> queued_time_jobs_ = 0;
  std::atomic<bool> deferred_move_ = false;
  std::atomic<bool> cancelled_ = false;
  std::atomic<bool> unlinked_ = false;
  std::atomic<bool> ever_begun_put_ = false;
  std::atomic<bool> realtime_tee_intact_ = false;

  // Keeps the record from outliving "modified". Taken before the cache's locks.
  std::mutex content_lock_;
  tskeep::UnsentRecord unsent_;
  std::atomic<unsigned long long> content_version_ = 1;
  std::atomic<unsigned long long> kept_version_ = 0;  // What lies in the keep folder.
  std::atomic<bool> cut_by_unmount_ = false;
  SpoolBridge spool_{*this};

  std::atomic<long long> own_upload_size_ = -1;
  std::atomic<std::chrono::steady_clock::time_point> own_upload_time_{};
  std::atomic<std::chrono::steady_clock::time_point> settle_until_{};
  std::atomic<std::chrono::steady_clock::time_point> transfer_checkpoint_ =
      std::chrono::steady_clock::now();
};
