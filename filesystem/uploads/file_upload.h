// The upload layer of a node: it queues the node's jobs and carries them out.
//
// Its state lies in members that are made when they are first needed, each with a lock of its own.
// Every operation may be called from any thread.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <string>

#include "filesystem/base/lazy.h"
#include "filesystem/item/file_cache.h"
#include "filesystem/item/file_handles.h"
#include "filesystem/item/file_state.h"
#include "filesystem/serverops/server_places.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/uploads/job_queue.h"
#include "filesystem/uploads/put_leftovers.h"
#include "filesystem/uploads/unsent_content.h"
#include "filesystem/uploads/upload_observer.h"

class FileOperation;
class Transfer;

class FileUpload : public FileCache,
                   public FileState,
                   public FileHandles,
                   public std::enable_shared_from_this<FileUpload> {
 public:
  using FileCache::FileCache;

  JobQueue& jobs() { return jobs_.Get(*this); }
  PutLeftovers& leftovers() { return leftovers_.Get(*this); }
  UnsentContent& unsent() { return unsent_.Get(*this); }
  UploadObserver& observer();

  // ---- What every node is asked; these make none of the members ----

  JobQueue* FindJobs() const { return jobs_.Find(); }
  Outstanding OutstandingUploadKind() const { return Ask(jobs_, &JobQueue::OutstandingUploadKind); }
  bool IsPutInFlight() const { return OutstandingUploadKind() == kUploadRunning; }
  bool HasDeferredMove() const { return Ask(jobs_, &JobQueue::HasDeferredMove); }
  int QueuedTimeJobs() const { return Ask(jobs_, &JobQueue::QueuedTimeJobs); }
  // No upload starts for an unlinked node, and no failure of it is reported.
  bool IsUnlinked() const { return Ask(leftovers_, &PutLeftovers::IsUnlinked); }
  // Whether the server may hold something that this node sent, although it has no id.
  bool HasEverBegunPut() const { return Ask(leftovers_, &PutLeftovers::HasEverBegunPut); }
  // Whether an upload may have left something under its name: its own, or that of a file which had
  // the name before.
  bool MayHaveLeftCopy();
  // Whether it has left nothing on the server, nor is it to replace anything there.
  bool IsNewToServer();
  bool IsModified() override { return FileState::IsModified(); }
  // What is left of the thread's UploadWaitBudget, else upload_drain_timeout.
  unsigned long long UploadDrainBudgetMs();
  // How long an upload may still go on that is in the way of this thread's request.
  unsigned long long UploadGraceMs();

  // ---- Queueing and running jobs (file_upload.cpp, deferred_move.cpp) ----

  // Marks the file modified and WAITING, announces the upload and has a worker send the file as it
  // is then; one that is queued already serves. `from` names the caller in the log. While a program
  // replaces the content, it is left to that program's close.
  void QueueUploadJob(const char* from, UPLOAD_STATE state = UPLOAD_STATE::WAITING);
  void RequeuePendingUpload() { QueueUploadJob("RequeuePendingUpload"); }
  // Has the server's item follow a local rename or move once the running upload has ended. Call it
  // when the node has its new name; `source` has the id, parent id and name that the server knows.
  void QueueDeferredMove(const _FS_FILE_V2& source, const std::string& target_folder_id,
                         const std::string& name);
  // Runs the jobs until none is left. For a worker of the file system, one at a time; never throws.
  void ProcessJobs();
  // The write handle that a job keeps open.
  std::shared_ptr<_FS_HANDLE_EXT> OpenJobHandle();
  // For the unmount: drops what is queued and aborts what runs; no wait.
  void AbortUploads();
  // Something else needs the place on the server to which the running upload writes. Of a file that
  // lives on only a folder above is worth its end.
  void GiveWay(const GuardQuestion& question);
  // After jobs were dropped for good, or a close that has left nothing to send.
  void SettleUploadState();
  // Before the server moves, replaces or deletes its copy. ALREADY_EXISTS: somebody else has saved
  // the file; any other failure means "don't know". With `in_doubt` little is read of the copy
  // (ReadBack::kEnd): it tells whether that has left it open whose it is.
  AERROR CheckOthersWorkThere(std::string* message, bool* in_doubt, const Patience& patience = {});
  // Where the server has the file, or is to get it: its key in ServerPlaces.
  std::string PlaceOnServer();
  // What the server may have there without it being anybody else's work: the record's version, and
  // what is known of the place.
  ServerCopy KnownCopy() { return KnownCopy(PlaceOnServer()); }
  ServerCopy KnownCopy(const std::string& place);
  // Somebody else may have saved a file there, unseen.
  void DoubtPlace();
  // The file leaves that place, and the server's copy to whoever has the name next, or deletes it.
  void LeaveCopy(const std::string& place);

  // Also removes the record of unsent content.
  void SetUnmodified() { unsent().Settle(); }
  // Drops queued uploads, that record and the row that the user is shown.
  void MarkUnlinked();

  // ---- Transfers (file_upload.cpp, time_push.cpp) ----

  // Sends a modified file now; FAILED when there is nothing to send. When other jobs of the node
  // are in the way for longer than the budget, the upload is queued behind them: PENDING.
  AERROR UploadNow() { return UploadOnThisThread(true, nullptr); }
  // How far a transfer has come; the same number may come again and again. The user is told once in
  // each `callback_interval`.
  void NoteTransferred(long long total, long long done, double speed);
  std::string TimeTextForServer(const std::string& text) const;

  // ---- What the layers above do for this one ----

  virtual std::shared_ptr<FileOperation> GetSelf() = 0;
  virtual std::shared_ptr<FileUpload> GetParentNode() = 0;
  std::string BuildPath(char separator) override = 0;
  // A program has the file open for writing. The handles of jobs do not count.
  virtual bool HasProgramWriter() const = 0;
  virtual void QueueDeleteForUnlinkedUpload(const UnlinkedPutTarget& target) = 0;
  // What the upload of a file has left whose place this one has taken. False when that is to go.
  virtual bool TakeOverPut(const UnlinkedPutTarget& former) = 0;
  // What the server has under a name that the file has left. It goes once the content has gone up
  // under the new one; if it can't, it stays. So does what somebody has saved there meanwhile.
  virtual void DeleteOldCopy(const UnlinkedPutTarget& copy) = 0;

 protected:
  virtual void WatchForLateWrites() = 0;
  // These are called on the folder: around each transfer of a child, and after each job.
  virtual void BeginChildUpload() = 0;
  virtual void EndChildUpload() = 0;
  virtual void RelistIfOwed() = 0;
  // And this, to learn whether the server is there: what to look up.
  virtual _FS_FILE_V2 ItemToAskFor() = 0;

  void QueueSaveJob(const std::string& target, bool replaces_upload);
  // For times that no upload will carry.
  void QueueTimeSync(const char* from);
  // UploadNow without its events. `message` gets the connector's word on a failure.
  AERROR UploadUnannounced(std::string* message) { return UploadOnThisThread(false, message); }
  // The cached content has become the only copy.
  void HoldContentForUpload();
  // The server has told of its present version. That doesn't help changes to an earlier one.
  void NoteConfirmedVersion(platform::TimePoint asked);
  // Of the server's copy up to `size`: ours when it is just what is cached.
  Whose CompareWithCache(IProtocol_V2& protocol, const std::string& id, long long size,
                         const std::shared_ptr<_FS_HANDLE>& handle,
                         ReadBack extent = ReadBack::kAll);
  // The text that the record keeps for a time that a program names.
  std::string StatTimeToText(time_t time) const;

 private:
  friend Transfer;  // It sends the node, and is the only one that does.
  using Job = JobQueue::Job;
  struct Observer {
    Observer(FileUpload& node, UploadObserver::Maker make) : it(make(node)) {}
    const std::unique_ptr<UploadObserver> it;
  };

  template <class Member, class Answer>
  static Answer Ask(const Lazy<Member>& member, Answer (Member::*question)() const) {
    const Member* const made = member.Find();
    return made ? (made->*question)() : Answer();
  }

  // file_upload.cpp
  void Append(const Job& job, const char* from);
  void RunJob(const Job& job);
  void RunUploadJob(const _ASYNCJOB& job);
  AERROR SendWithRetries(Transfer& transfer);
  bool HasNameOf(const Transfer& transfer);
  void SendAfterChange(Transfer& transfer);
  bool IsDriveGoingAway();
  void AwaitServer();
  AERROR AskServer();  // Any answer tells that it is there.
  AERROR UploadOnThisThread(bool announce, std::string* message);
  void ReportTransferEnd(const Transfer& transfer, UPLOAD_TYPE type, AERROR result);
  void AfterJobEnded();

  // save_as.cpp
  void RunSaveJob(const _ASYNCJOB& job);
  AERROR SaveOver(const _ASYNCJOB& job, const _FS_FILE_V2& item);

  // deferred_move.cpp
  void RunMoveJob(_ASYNCJOB& job);
  bool WaitForMoveTurn(_ASYNCJOB& job);
  AERROR CheckMoveSource(const _ASYNCJOB& job, std::string* message);
  AERROR CheckMoveTarget(const _ASYNCJOB& job, _FS_FILE_V2* replaced, std::string* message);
  bool SendUnderNewName();  // False when it can't.
  void AdoptMovedItem(const _ASYNCJOB& job, const _FS_FILE_V2& moved);

  // lost_folder.cpp, on a folder
  // When an upload into it has failed. SUCCESS: the server has it, and `is_back` tells whether it
  // was made again since then. That is done here where folders are real, also with those above it,
  // unless the nearest one that is left is empty. A "not found" means that it stays gone.
  AERROR BringBackFolder(platform::TimePoint since, bool* is_back);
  AERROR FindFolder(IProtocol_V2& protocol, platform::TimePoint since, bool* is_back);
  AERROR MakeFolderAgain(IProtocol_V2& protocol, platform::TimePoint since, bool* is_back);

  // others_work.cpp
  struct FoundCopy {
    _FS_FILE_V2 item;
    unsigned long long content =
        0;                  // The version that it is as a whole, if that was sent from here.
    bool in_doubt = false;  // Whose it is, as not all of it was read.
  };
  AERROR CheckServerVersion(const std::string& id, const std::shared_ptr<_FS_HANDLE>& handle,
                            FoundCopy* found, std::string* message,
                            ReadBack extent = ReadBack::kAll);
  // `place`: what is known there counts. `id`: what the server has there.
  Whose WhoseIs(IProtocol_V2& protocol, const std::string& place, const std::string& id,
                const std::shared_ptr<_FS_HANDLE>& handle, FoundCopy* copy,
                ReadBack extent = ReadBack::kAll);

  // time_push.cpp
  AERROR PushTimes(IProtocol_V2& protocol, const _FS_FILE_V2& node, _FS_FILE_V2& item,
                   const char* consequence);
  bool MergeUploadedItem(const Transfer& transfer, IProtocol_V2& protocol, _FS_FILE_V2& item);
  std::optional<SentContent> NoteCachedContent(long long size);
  void RunSetFileTimeJob();

  Lazy<JobQueue> jobs_;
  Lazy<PutLeftovers> leftovers_;
  Lazy<UnsentContent> unsent_;
  Lazy<Observer> observer_;
  std::atomic<long long> transferred_ = 0;
  std::atomic<std::chrono::steady_clock::time_point> progress_told_at_ =
      std::chrono::steady_clock::now();
};
