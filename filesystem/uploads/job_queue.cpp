/*
 * Keeps the jobs of one node in order and settles when an upload may start, how long others wait
 * for it and how it is ended. AddUpload and Add put jobs in; a worker takes the front one with
 * Pick, which marks it `picked` but leaves it in the queue, and gives it back through
 * RemoveFinished. An upload without a job sits in sync_upload_ between a Begin and an End call
 * instead. Methods whose names end in Locked, and those that take a Lock, need lock_ to be held;
 * waiters sleep on changed_.
 */
#include "filesystem/uploads/job_queue.h"

#include <algorithm>
#include <cctype>
#include <string_view>
#include <utility>
#include <vector>

#include "common/log.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/uploads/file_upload.h"
#include "filesystem/uploads/upload_hold.h"

namespace {

using std::chrono::milliseconds;

// A worker that waits for a folder's hold looks this often whether its job is still there.
constexpr milliseconds kQueueCheck{50};

// SQLite deletes its journal right after it has closed it. One that an outage then left on the
// server would undo the transaction at the next look into the database.
// And programs give what they have just written under a passing name the right one.
constexpr std::chrono::seconds kPassingLife{2};

// ".goutputstream-Ab12Cd", ".photo.jpg.Ab12Cd": six letters and digits, as mkstemp chooses them.
bool HasRandomEnd(std::string_view name) {
  constexpr size_t kLength = 6;
  // At least one character must stand before the separator, so eight are the least: "a.Ab12Cd" is
  // long enough, ".Ab12Cd" is not.
  if (name.size() <= kLength + 1) return false;
  const std::string_view end = name.substr(name.size() - kLength);
  const char separator = name[name.size() - kLength - 1];
  const auto is_lower = [](unsigned char letter) { return std::islower(letter); };
  // "notes.backup" has six letters after its dot too, but all are lower case, so it isn't taken
  // for a random name. A single digit or capital among the six is enough to make it one.
  return (separator == '.' || separator == '-') &&
         std::ranges::all_of(end, [](unsigned char letter) { return std::isalnum(letter); }) &&
         !std::ranges::all_of(end, is_lower);  // Which is a word.
}

bool IsPassingName(std::string_view name) {
  return name.ends_with("-journal") || name.ends_with("-wal") || HasRandomEnd(name);
}

}  // namespace

// Returns false when an upload is queued that has not started: that one will send the file as it
// is then. A picked one doesn't count, since it may already have read the old content, so a second
// job goes behind it. The state is set in both cases.
bool JobQueue::AddUpload(UPLOAD_STATE state) {
  const auto job = std::make_shared<_ASYNCJOB>(_ASYNCJOB::kUpload);
  std::lock_guard lock(lock_);
  cancelled_ = false;  // Whoever has cancelled one meant what was saved before.
  node_.SetUploadState(state);
  if (CountJobsLocked(_ASYNCJOB::kUpload, true) > 0) return false;
  job->handle = node_.OpenJobHandle();
  // An upload that was dropped or cut short for a change hands its time on to the one that
  // replaces it, and only to that one, as the exchange empties the member. Otherwise each change
  // would start the wait in Pick anew.
  job->asked = std::exchange(dropped_asked_, {}).value_or(job->asked);
  jobs_.push_back(job);
  return true;
}

// Returns false only for a second time job while one is still waiting; that job is then not
// stored. Uploads go through AddUpload, which also sets the state and opens the handle.
bool JobQueue::Add(const Job& job) {
  std::lock_guard lock(lock_);
  auto place = jobs_.end();
  if (job->type == _ASYNCJOB::kSetFileTime) {
    if (CountJobsLocked(_ASYNCJOB::kSetFileTime, true) > 0) return false;
    ++queued_time_jobs_;
  } else if (job->type == _ASYNCJOB::kMove) {
    // The jobs that have not started will address the file by its new name.
    place = std::ranges::find_if(
        jobs_, [](const Job& other) { return !other->picked && other->type != _ASYNCJOB::kMove; });
    // With a running upload, a waiting move and a waiting upload in the queue, a new move lands
    // between the last two: moves keep their order among themselves, and the picked job stays at
    // the front, where RemoveFinished expects it.
    deferred_move_ = true;
  }
  jobs_.insert(place, job);
  changed_.notify_all();
  return true;
}

// Blocks until the front job may run and returns it, or null when the queue has been emptied
// meanwhile. The job stays in the queue, so that others see it as running until RemoveFinished is
// called.
JobQueue::Job JobQueue::Pick() {
  // Whoever holds the node waits for moves and saves, so these must not wait for the hold.
  const auto must_wait = [this] {
    return !jobs_.empty() && (jobs_.front()->type == _ASYNCJOB::kUpload ||
                              jobs_.front()->type == _ASYNCJOB::kSetFileTime);
  };
  // Only a file that the server doesn't have yet is delayed for its name.
  const bool is_passing = !node_.HasServerId() && IsPassingName(node_.SnapshotFilename());
  Lock lock(lock_);
  if (is_passing && !jobs_.empty() && jobs_.front()->type == _ASYNCJOB::kUpload) {
    // Copied ones wait together, or each would hold up a worker.
    const auto left = jobs_.front()->asked.time + kPassingLife - platform::Now();
    // A job asked for 0.5 s ago waits another 1.5 s; for one of 3 s ago the time left is negative
    // and the wait ends at once. It also ends early when the job is dropped.
    changed_.wait_for(lock, left, [this] { return jobs_.empty(); });
  }
  // WaitUnheld may let go of the lock, so the queue is looked at again after each 50 ms: the job
  // may have been dropped, or a move may have come in front of it. Once it returns true the lock
  // has been kept, and the job can be picked before anybody takes a hold.
  while (must_wait() && !WaitUnheld(lock, kQueueCheck.count(), [this] { return !!sync_upload_; })) {
  }
  if (jobs_.empty()) return nullptr;
  // From here on DropQueuedJobs leaves the job alone, and AddUpload no longer counts on it.
  jobs_.front()->picked = true;
  // When a program has emptied the file since, its close sends what takes the place of that.
  if (jobs_.front()->type == _ASYNCJOB::kUpload) has_sent_former_ = node_.HasFormerContent();
  return jobs_.front();
}

// Takes the front job out, so `job` must be the one that Pick returned last. The caller needs a
// reference of its own to it, because pop_front gives up that of the queue.
void JobQueue::RemoveFinished(const _ASYNCJOB& job) {
  node_.CloseHandle(job.handle.get());
  std::lock_guard lock(lock_);
  jobs_.pop_front();
  if (job.type == _ASYNCJOB::kSetFileTime) --queued_time_jobs_;
  // Counted after the pop, so the flag stays set only if another move is waiting.
  if (job.type == _ASYNCJOB::kMove) deferred_move_ = CountJobsLocked(_ASYNCJOB::kMove) > 0;
  if (job.type == _ASYNCJOB::kUpload) EndUploadLocked();
  changed_.notify_all();
}

// Clears what belonged to one upload, so that the next starts without its flags. A job must have
// left the queue before this is called, or it would be counted as one still to come and the state
// would not be reset.
void JobQueue::EndUploadLocked() {
  node_.leftovers().ForgetSettledPutLocked();
  upload_place_.clear();
  dropped_asked_.reset();
  // What went up was the content from before a program emptied the file, so the new content is
  // still owed and the state becomes WAITING rather than NONE. It has to be worked out before the
  // flag is cleared below.
  const bool is_due = has_sent_former_ && !node_.IsUnlinked();  // At the writer's close.
  gives_way_ = is_answered_ = has_sent_former_ = false;
  if (CountJobsLocked(_ASYNCJOB::kUpload) == 0)
    node_.SetUploadState(is_due ? UPLOAD_STATE::WAITING : UPLOAD_STATE::NONE);
}

void JobQueue::RetargetQueuedMoves(const std::string& old_id, const std::string& new_id) {
  std::lock_guard lock(lock_);
  for (const Job& job : jobs_) {
    // A picked move is left as it is, since a worker is using its item without this lock.
    if (!job->picked && job->type == _ASYNCJOB::kMove && job->item.id == old_id) {
      job->item.id = new_id;
    }
  }
}

void JobQueue::SetUploadPauses(bool pauses) {
  std::lock_guard lock(lock_);
  // A pause counts only while an upload is in flight. Those who wait in AwaitUploadLocked stop
  // waiting when it begins, as nothing is being sent that would be worth the time.
  upload_pauses_ = pauses && IsPutInFlightLocked();
  changed_.notify_all();
}

// True when the whole time has passed and the upload may be tried again; false when it was
// cancelled, has to give way or the node was unlinked. The pause is announced before the lock is
// taken, because SetUploadPauses takes it itself.
bool JobQueue::WaitUploadRetryBackoff(unsigned long long ms) {
  SetUploadPauses(true);
  Lock lock(lock_);
  const bool ends = changed_.wait_for(lock, std::chrono::milliseconds(ms), [this] {
    return cancelled_ || gives_way_ || node_.IsUnlinked();
  });
  upload_pauses_ = false;
  return !ends;
}

// On SUCCESS the node is taken and EndUploadNow must follow; on any other result nothing has been
// changed. Queued uploads don't stand in the way, but a queued move does, as does any running job.
AERROR JobQueue::BeginUploadNow(const std::shared_ptr<_FS_HANDLE_EXT>& handle,
                                unsigned long long ms) {
  Lock lock(lock_);
  const bool may_start = WaitUnheld(lock, ms, [this] {
    return sync_upload_ || IsJobRunningLocked() || CountJobsLocked(_ASYNCJOB::kMove) > 0;
  });
  // Asked after the wait, since the upload that was waited for may have sent the content. This
  // comes before the timeout: with nothing to send the answer is FAILED even if the time has run
  // out, and the caller queues nothing.
  if (node_.IsFolder() || !node_.IsModified() || node_.IsUnlinked()) return AERROR::FAILED;
  if (!may_start) return AERROR::PENDING;
  cancelled_ = false;
  sync_upload_ = handle;
  node_.SetUploadState(UPLOAD_STATE::UPLOADING);
  return AERROR::SUCCESS;
}

void JobQueue::EndUploadNow() {
  std::lock_guard lock(lock_);
  sync_upload_.reset();
  EndUploadLocked();
  changed_.notify_all();
}

// Never waits: any job, even one that is only queued, makes it return false. `abort` is kept until
// EndForeignUpload and gets called with lock_ held, so it must not come back into this queue.
bool JobQueue::BeginForeignUpload(std::shared_ptr<_FS_HANDLE_EXT> handle,
                                  std::function<void()> abort) {
  std::string place = node_.PlaceOnServer();
  std::lock_guard lock(lock_);
  if (sync_upload_ || !jobs_.empty()) return false;
  sync_upload_ = std::move(handle);
  abort_foreign_upload_ = std::move(abort);
  upload_place_ = std::move(place);  // Or an unlink would wait for one.
  node_.SetUploadState(UPLOAD_STATE::UPLOADING);
  return true;
}

// Unlike EndUploadNow this leaves the upload state as it is.
void JobQueue::EndForeignUpload() {
  std::lock_guard lock(lock_);
  sync_upload_.reset();
  abort_foreign_upload_ = nullptr;
  upload_place_.clear();
  changed_.notify_all();
}

void JobQueue::NoteUploadPlace(const std::string& place) {
  std::lock_guard lock(lock_);
  upload_place_ = place;
  changed_.notify_all();
}

// Returns an empty string when the upload ended, or none was running. The wait has no time limit,
// so every upload has to name its place or end.
std::string JobQueue::AwaitUploadPlace(Lock& lock) {
  changed_.wait(lock, [this] { return !upload_place_.empty() || !IsPutInFlightLocked(); });
  return IsPutInFlightLocked() ? upload_place_ : "";
}

void JobQueue::SetFormerName(const std::string& name) {
  std::lock_guard lock(lock_);
  former_name_ = name;
}

std::string JobQueue::FormerName() {
  std::lock_guard lock(lock_);
  return former_name_;
}

void JobQueue::Release() {
  std::lock_guard lock(lock_);
  --holds_;
  changed_.notify_all();
}

// A thread's own holds don't stop its own uploads: with holds_ at 2 and one of them its own,
// another thread holds the node too; with 1 and 1, none does.
bool JobQueue::IsHeldByOthers() const { return holds_ > UploadHold::CountOnThisThread(node_); }

// The node itself or a folder above it that another thread holds. A holder looks at our jobs under
// our lock after it has taken its hold: so it either stops the upload or sees it running.
std::shared_ptr<FileUpload> JobQueue::FindHolderLocked() {
  for (auto node = node_.shared_from_this(); node; node = node->GetParentNode()) {
    if (const JobQueue* queue = node->FindJobs(); queue && queue->IsHeldByOthers()) return node;
  }
  return nullptr;
}

// Waits until an upload may start: nothing holds the node and `busy` is false. That stays so for as
// long as `lock` is kept.
bool JobQueue::WaitUnheld(Lock& lock, unsigned long long ms, const std::function<bool()>& busy) {
  // One deadline serves all rounds of the loop, however many holders follow each other. An `ms` of
  // 0 means no limit.
  const auto deadline = std::chrono::steady_clock::now() + (ms ? milliseconds(ms) : kNoTimeLimit);
  const auto wait = [&](JobQueue& queue, Lock& queue_lock, const auto& done) {
    const auto left = std::chrono::ceil<milliseconds>(deadline - std::chrono::steady_clock::now());
    // `done` is asked first, so a condition that is already met counts even after the deadline.
    return done() || WaitInterruptibly(queue.changed_, queue_lock, left, done) == WaitResult::kDone;
  };

  for (;;) {
    if (!wait(*this, lock, [&] { return !busy(); })) return false;
    const std::shared_ptr<FileUpload> holder = FindHolderLocked();
    if (!holder) return true;
    // The holder may be this very node, whose lock_ would then be taken twice. For a folder it
    // means that no thread keeps two queues locked here.
    lock.unlock();
    JobQueue& held = holder->jobs();
    Lock holder_lock(held.lock_);
    const bool released = wait(held, holder_lock, [&] { return !held.IsHeldByOthers(); });
    holder_lock.unlock();
    // The state may have changed while the lock was free, so after a release everything is checked
    // again from the start. The lock is held again on every way out.
    lock.lock();
    if (!released) return false;
  }
}

// True once `busy` is false. Being interrupted gives false as well, but only a timeout is logged.
// An `ms` of 0 waits without limit.
bool JobQueue::WaitUploadDrain(Lock& lock, unsigned long long ms, const std::function<bool()>& busy,
                               const char* label) {
  if (!busy()) return true;
  if (ms == 1) return false;  // The request's budget is spent, and that has been logged.

  const WaitResult result = WaitInterruptibly(changed_, lock, ms ? milliseconds(ms) : kNoTimeLimit,
                                              [&] { return !busy(); });
  if (result != WaitResult::kTimedOut) return result == WaitResult::kDone;
  TS_LOG(
      ERROR, kLogFileSystem,
      "%s: Wait-for-upload TIMED OUT after %llums [%s] - %s(%s); abandoning to avoid mount wedge "
      "(upload left running in background)",
      __func__, ms, label, node_.SnapshotFilename().c_str(), node_.SnapshotId().c_str());
  return false;
}

bool JobQueue::AwaitUpload(unsigned long long most_ms) {
  const unsigned long long grace = node_.UploadGraceMs();
  Lock lock(lock_);
  // `most_ms` can only shorten the grace: 500 against a grace of 2000 gives 500, and 0 leaves the
  // 2000.
  return AwaitUploadLocked(lock, most_ms ? std::min(most_ms, grace) : grace);
}

// True also when the program is being ended, which is no reason to end the upload.
bool JobQueue::AwaitUploadLocked(Lock& lock, unsigned long long ms) {
  const auto rests = [this] {
    return !IsPutInFlightLocked() || upload_pauses_ || IsUploadHeardOutLocked();
  };
  const WaitResult result = WaitInterruptibly(changed_, lock, milliseconds(ms), rests);
  // A pause or an upload that is heard out ends the wait too, but gives false, as the upload is
  // still in flight; the caller then decides whether to end it.
  return result == WaitResult::kInterrupted || !IsPutInFlightLocked();
}

void JobQueue::EndUploadForChange() {
  std::lock_guard lock(lock_);
  EndUploadForChangeLocked();
}

void JobQueue::CutUpload() {
  std::lock_guard lock(lock_);
  EndUploadForChangeLocked();
  // The gentler close spares an upload that has sent everything; this one does not. gives_way_ may
  // also stem from an earlier call whose close came too soon to be repeated above. It stays false
  // for a foreign upload, which is left alone.
  if (gives_way_) (sync_upload_ ? sync_upload_ : jobs_.front()->handle)->SetClose();
}

void JobQueue::EndUploadForChangeLocked() {
  if (!IsPutInFlightLocked() || abort_foreign_upload_) return;
  const auto& handle = sync_upload_ ? sync_upload_ : jobs_.front()->handle;
  if (!handle->IsOpened()) return;  // It was cancelled, and none is to follow it.
  TS_LOG(MESSAGE, kLogFileSystem,
         "UPLOAD-GIVES-WAY name=%s sent=%lld -- a program changes the file",
         node_.SnapshotFilename().c_str(), handle->position.load());
  gives_way_ = true;
  // An upload queued before this one has ended takes this time over; after that EndUploadLocked
  // forgets it.
  if (!sync_upload_) dropped_asked_ = jobs_.front()->asked;
  handle->SetCloseUnlessSent();
  changed_.notify_all();
}

bool JobQueue::IsUploadHeardOutLocked() const {
  if (!IsPutInFlightLocked() || is_answered_) return false;
  return (sync_upload_ ? sync_upload_ : jobs_.front()->handle)->IsHeardOut();
}

// One that only asks reads nothing more once it is closed.
bool JobQueue::HasLetContentGoLocked() const {
  if (IsUploadHeardOutLocked()) return true;
  if (!IsPutInFlightLocked()) return false;
  const auto& handle = sync_upload_ ? sync_upload_ : jobs_.front()->handle;
  return !handle->IsOpened() && handle->only_asks;
}

void JobQueue::BeginSending() {
  std::lock_guard lock(lock_);
  is_answered_ = false;
}

// Not just a question: when the content sent was the present one, the upload counts as answered
// from here on. IsUploadHeardOutLocked is then false, so a change waits for the upload's end
// instead of going on beside it.
bool JobQueue::HasSentFormerContent() {
  std::lock_guard lock(lock_);
  is_answered_ = !has_sent_former_;
  return has_sent_former_;
}

bool JobQueue::IsContentUnderWay() {
  std::lock_guard lock(lock_);
  // A queued upload reads the content when it starts. A running one counts only if the file wasn't
  // emptied or changed beside it since.
  return CountJobsLocked(_ASYNCJOB::kUpload, true) > 0 ||
         (IsPutInFlightLocked() && !has_sent_former_);
}

// The server may still refuse the delete. Where uploads write in place, the file that it had is
// then worth nothing but as a whole.
void JobQueue::EndUploadOfDeleted() {
  if (!node_.server().writes_in_place || !node_.HasServerId()) EndUploadForChange();
}

bool JobQueue::AwaitsOnlyAnswer() {
  const long long size = node_.Size();
  std::lock_guard lock(lock_);
  return AwaitsOnlyAnswerLocked(size);
}

bool JobQueue::AwaitsOnlyAnswerLocked(long long size) const {
  if (!IsPutInFlightLocked()) return false;
  const auto& handle = sync_upload_ ? sync_upload_ : jobs_.front()->handle;
  // With 4096 bytes, a position of 4096 means that all has been read. For an empty file this holds
  // from the start.
  return handle->position >= size;
}

bool JobQueue::GivesWay() {
  std::lock_guard lock(lock_);
  return gives_way_;
}

// Makes room for a change of the node. First the running upload gets its grace, then it is told to
// end, then the rest is waited for, and at last a queued upload is dropped. True means that one
// was dropped, and the caller has to see to it that the file is queued again. `abandoned` tells
// that something was still in the way when the wait ended.
bool JobQueue::WaitIfUploading(bool* abandoned, Changes changes) {
  // Others are waited for as well, unless they themselves wait for the answer to an upload, and the
  // content is no concern of theirs.
  const auto busy = [&] {
    const bool is_content = changes == Changes::kContent;
    const bool goes_beside = is_content ? HasLetContentGoLocked() : IsUploadHeardOutLocked();
    // A save is waited for even while it is only queued; of uploads only a running one matters
    // here, since queued ones are dropped below.
    if (CountJobsLocked(_ASYNCJOB::kSave) > 0) return true;
    if (!(is_content && goes_beside) && CountJobsLocked(_ASYNCJOB::kMove) > 0) return true;
    // Nor does the content matter to who only tells the server a time.
    const bool is_in_the_way =
        IsJobRunningLocked() && !(is_content && jobs_.front()->type == _ASYNCJOB::kSetFileTime);
    return (sync_upload_ || is_in_the_way) && !goes_beside;
  };
  const long long size = node_.Size();
  Lock lock(lock_);
  if (!AwaitUploadLocked(lock, node_.UploadGraceMs())) EndUploadForChangeLocked();
  // An upload that has been told to end gets the cancel timeout; otherwise the thread's remaining
  // budget applies.
  const unsigned long long limit =
      gives_way_ ? node_.GetConfig().upload_cancel_timeout : node_.UploadDrainBudgetMs();
  bool drained = WaitUploadDrain(lock, limit, busy, "async-jobs");
  // While a service files what it has been sent, its connector may not see that it is to end. But
  // nor does it read any more.
  if (!drained && changes == Changes::kContent && gives_way_ && !IsRequestInterrupted() &&
      AwaitsOnlyAnswerLocked(size)) {
    (sync_upload_ ? sync_upload_ : jobs_.front()->handle)->is_heard_out = true;
    drained = !busy();
  }
  if (abandoned) *abandoned = !drained;
  // If an upload is still in flight here, it goes on beside the change, so what it sends is about
  // to become the former content.
  if (drained && changes == Changes::kContent) has_sent_former_ = IsPutInFlightLocked();
  if (!drained || jobs_.empty()) return false;
  const Moment asked = jobs_.front()->asked;
  lock.unlock();

  // The lock had to be freed, as this call takes it. It also clears dropped_asked_, which is why
  // the time is stored only afterwards.
  if (!DropQueuedJobs({_ASYNCJOB::kUpload})) return false;
  lock.lock();
  dropped_asked_ = asked;
  lock.unlock();
  TS_LOG(DEBUG, kLogFileSystem, "%s: %s is in upload queue. We'll cancel and reupload later.",
         __func__, node_.SnapshotFilename().c_str());
  return true;
}

bool JobQueue::WaitAsyncJobs(unsigned long long ms) {
  Lock lock(lock_);
  return WaitUploadDrain(
      lock, ms, [this] { return sync_upload_ || !jobs_.empty(); }, "async-jobs");
}

// Takes out waiting jobs of these types and never the picked one. True if an upload was among
// them: the state is then WAITING, and the caller must queue another or call SettleUploadState.
bool JobQueue::DropQueuedJobs(std::initializer_list<_ASYNCJOB::Type> types) {
  std::vector<Job> dropped;
  bool upload = false;
  {
    std::lock_guard lock(lock_);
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
    if (upload) node_.SetUploadState(UPLOAD_STATE::WAITING);
    if (std::ranges::count(types, _ASYNCJOB::kUpload) > 0) dropped_asked_.reset();
    changed_.notify_all();
  }
  // Handles are closed and losses logged after the lock has been freed.
  for (const Job& job : dropped) DisposeJob(*job);
  return upload;
}

void JobQueue::DisposeJob(const _ASYNCJOB& job) {
  node_.CloseHandle(job.handle.get());
  if (job.type == _ASYNCJOB::kMove) {
    TS_LOG(WARNING, kLogFileSystem,
           "%s: dropping a queued deferred MOVE (server keeps the OLD name until "
           "re-upload/reconcile): %s",
           __func__, node_.SnapshotFilename().c_str());
  } else if (job.type == _ASYNCJOB::kSetFileTime) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "%s: dropping a queued time-only job (the server keeps the old modification time): %s",
           __func__, node_.SnapshotFilename().c_str());
  } else if (job.type == _ASYNCJOB::kSave) {
    TS_LOG(WARNING, kLogFileSystem, "%s: dropping a queued save-as job: %s -> %s", __func__,
           node_.SnapshotFilename().c_str(), job.target.c_str());
  }
}

void JobQueue::AbortUploads() {
  cancelled_ = true;
  // The waiting jobs go first, so that the worker finds nothing to start once the running one has
  // been aborted below.
  DropQueuedJobs({_ASYNCJOB::kUpload, _ASYNCJOB::kMove, _ASYNCJOB::kSetFileTime, _ASYNCJOB::kSave});

  if (const int aborted = AbortInflightUploads()) {
    TS_LOG(MESSAGE, kLogFileSystem, "CancelAsyncJobs: %d in-flight upload(s) aborted - %s", aborted,
           node_.SnapshotFilename().c_str());
  }
}

// Closes the handle of a running job of any type, not only of an upload, and returns how many
// handles it closed. It doesn't wait for their end.
int JobQueue::AbortInflightUploads() {
  int aborted = 0;
  const auto note = [&, name = node_.SnapshotFilename()](const std::string& what) {
    TS_LOG(MESSAGE, kLogFileSystem, "AbortInflightUploads: aborting the in-flight %s - %s",
           what.c_str(), name.c_str());
    ++aborted;
  };
  const auto close = [](const std::shared_ptr<_FS_HANDLE_EXT>& handle) {
    const bool open = handle && (handle->IsOpened() || handle->may_be_heard_out);
    if (open) handle->SetClose();
    return open;
  };
  std::lock_guard lock(lock_);
  // This end is for good and not in favour of newer content, so GivesWay must not say otherwise.
  gives_way_ = false;
  if (IsJobRunningLocked() && close(jobs_.front()->handle)) {
    note("job (type " + std::to_string(jobs_.front()->type) + ")");
  }
  if (close(sync_upload_)) note("sync upload");
  if (abort_foreign_upload_) abort_foreign_upload_();
  changed_.notify_all();
  return aborted;
}

// Returns whether a job was running when it was called, not whether that has ended in time.
// Without `abort_inflight` a running job is only waited for and the queue stays whole; if none
// runs, just the queued uploads are dropped.
bool JobQueue::CancelAsyncJobs(unsigned long long ms, bool abort_inflight) {
  Lock lock(lock_);
  cancelled_ = true;
  changed_.notify_all();
  const bool running = IsJobRunningLocked();
  lock.unlock();

  if (abort_inflight) {
    AbortUploads();
  } else if (!running) {
    DropQueuedJobs({_ASYNCJOB::kUpload});
  }
  if (running || abort_inflight) AwaitCancelled(ms, abort_inflight);
  return running;
}

void JobQueue::AwaitCancelled(unsigned long long ms, bool aborted) {
  if (WaitAsyncJobs(ms)) return;
  const std::string name = node_.SnapshotFilename();
  if (aborted && HasInflightUploadWithoutJob()) {
    TS_LOG(ERROR, kLogFileSystem,
           "CancelAsyncJobs: the aborted realtime/sync upload did not finish within %llums - "
           "abandoning the wait - %s",
           ms, name.c_str());
  } else {
    TS_LOG(ERROR, kLogFileSystem,
           "CancelAsyncJobs: the in-flight job did not finish within %llums - abandoning the wait "
           "(abort_inflight=%d) - %s",
           ms, aborted, name.c_str());
  }
}

void JobQueue::SettleUploadState() {
  std::lock_guard lock(lock_);
  // An upload that still runs or waits keeps its state.
  if (!sync_upload_ && CountJobsLocked(_ASYNCJOB::kUpload) == 0)
    node_.SetUploadState(UPLOAD_STATE::NONE);
  changed_.notify_all();
}

int JobQueue::CountJobsLocked(_ASYNCJOB::Type type, bool only_unpicked) const {
  return std::ranges::count_if(
      jobs_, [&](const Job& job) { return job->type == type && !(only_unpicked && job->picked); });
}

bool JobQueue::IsPutInFlightLocked() const {
  // sync_upload_ also stands for a foreign upload. When it is null, a true result means that the
  // front job is the upload, which the callers rely on when they reach for its handle.
  return sync_upload_ || (IsJobRunningLocked() && jobs_.front()->type == _ASYNCJOB::kUpload);
}

Outstanding JobQueue::OutstandingUploadKind() const {
  std::lock_guard lock(lock_);
  if (IsPutInFlightLocked()) return kUploadRunning;
  return CountJobsLocked(_ASYNCJOB::kUpload) > 0 ? kUploadQueued : kNoUpload;
}

size_t JobQueue::CountJobs() {
  std::lock_guard lock(lock_);
  return jobs_.size();
}

int JobQueue::CountUploadings() {
  std::lock_guard lock(lock_);
  return CountJobsLocked(_ASYNCJOB::kUpload);
}

int JobQueue::CountPendingUploads() {
  const int jobs = CountUploadings();
  // Without a job the state decides: a file that is WAITING for its writer's close counts as 1.
  return jobs > 0 ? jobs : node_.GetUploadState() != UPLOAD_STATE::NONE;
}

bool JobQueue::HasPendingUploadJob() {
  std::lock_guard lock(lock_);
  return CountJobsLocked(_ASYNCJOB::kUpload, true) > 0;
}

unsigned long long JobQueue::NewestUploadJobSeq() {
  std::lock_guard lock(lock_);
  unsigned long long newest = 0;
  for (const Job& job : jobs_) {
    // Uploads are only ever added at the back, so the last one found is the newest. 0 means that
    // there is none.
    if (job->type == _ASYNCJOB::kUpload) newest = job->seq;
  }
  return newest;
}

bool JobQueue::HasInflightUploadWithoutJob() {
  std::lock_guard lock(lock_);
  return sync_upload_ != nullptr;
}

bool JobQueue::HasOtherJobs() {
  std::lock_guard lock(lock_);
  return sync_upload_ || !jobs_.empty();
}

bool JobQueue::IsHeldBack() {
  std::lock_guard lock(lock_);
  return !IsPutInFlightLocked() && FindHolderLocked();
}

UploadProbe JobQueue::ProbeSafeSaveUpload() {
  std::lock_guard lock(lock_);
  // A modified file that a program still writes is under way, because its close is to bring the
  // upload. With no writer and no upload state, a modified file has failed, and so has an
  // unmodified one without a server id; only an unmodified one with an id has landed.
  if (node_.GetUploadState() != UPLOAD_STATE::NONE || deferred_move_ ||
      (node_.IsModified() && node_.HasProgramWriter())) {
    return UploadProbe::kUnderWay;
  }
  // One that the user has given up is not modified either.
  return node_.IsModified() || !node_.HasServerId() ? UploadProbe::kFailed : UploadProbe::kLanded;
}
