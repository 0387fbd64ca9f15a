#include "filesystem/tree/folder_listing.h"

#include <algorithm>
#include <utility>

#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/base/bindings.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/tree/file.h"
#include "filesystem/tree/find_files.h"
#include "filesystem/tree/tree_context.h"

namespace {

using Reason = FindFiles::Reason;
using std::chrono::milliseconds;

// How long a program waits for news of a folder whose children are known.
constexpr milliseconds kRelistPatience{3000};
// After so many waits in vain the server is taken to be silent, and a walk doesn't stop at each of
// its folders. A single one may be for a large folder.
constexpr int kMaxVainWaits = 2;
constexpr milliseconds kGoingAwayCheck{100};
constexpr std::chrono::seconds kShortestSleep{10};

}  // namespace

// The listing lock is released while the job is handed to the queue, which may run it at once.
std::shared_ptr<FindFiles> FolderListing::StartListing(Lock& lock, ListingReason reason) {
  const bool complete = reason != Reason::kBackground || !listed_ || owed_;
  auto job = std::make_shared<FindFiles>(folder_.Self(), reason, complete);
  job_ = job;
  changed_meanwhile_.clear();
  owed_ = again_ = false;
  lock.unlock();
  if (reason == Reason::kOwed) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "REMOTE-CHANGE-RELIST path=%s -- a remote change was held back by an upload; re-listing "
           "(tessara3#1332)",
           folder_.BuildPath('/').c_str());
  }
  TS_LOG(DEBUG, kLogFileSystem, "%s: Fetch file list %s", "FetchList",
         reason == Reason::kWanted ? "SYNC" : "ASYNC");
  // A job that the queue refuses ends through its Canceled.
  static_cast<void>(QueueAsyncMeta(
      job.get(), nullptr,
      reason == Reason::kWanted ? ASYNCQ_PRIORITY::kHigh : ASYNCQ_PRIORITY::kNormal));
  lock.lock();
  return job;
}

// False when the wait gave up first.
bool FolderListing::AwaitListing(Lock& lock, std::shared_ptr<FindFiles> job, milliseconds limit) {
  return WaitInterruptibly(changed_, lock, limit, [&] { return job->done; }) == WaitResult::kDone;
}

void FolderListing::End(AERROR result) {
  // What is left of a folder that has gone from the server is all there is to show.
  const bool only_here = IsNotFound(result) && !folder_.SnapshotChildren().empty();
  std::unique_lock lock(lock_);
  const std::shared_ptr<FindFiles> job = std::move(job_);  // Keeps this node alive too.
  job->done = true;
  job->result = result;
  folder_.tree().vain_waits = 0;
  changed_meanwhile_.clear();
  if (!job->obsolete) {
    // Not from now on: programs have seen what is new, and may have waited for it to grow old.
    time_ = job->answered_at();
    slept_before_ = job->slept_before();
    failed_ = result != AERROR::SUCCESS;
    slow_ = !failed_ && platform::Now() - job->asked_at() >= kRelistPatience;
    if (!failed_ || only_here) listed_ = true;
    seen_ |= listed_ && (job->awaited || job->reason == Reason::kWanted);
    if (listed_ && folder_.GetState() == FILE_STATE::NEW) folder_.SetState(FILE_STATE::NORMAL);
  }
  changed_.notify_all();
  if (again_ && !closing_ && result != AERROR::CANCEL) StartListing(lock, Reason::kBackground);
  lock.unlock();
  if (job->reason == Reason::kAhead)
    folder_.tree().list_ahead.ListingEnded(folder_, result == AERROR::SUCCESS);
}

AERROR FolderListing::Fetch(bool force) {
  const auto self = folder_.Self();
  std::unique_lock lock(lock_);
  // Nobody is to be surprised by what was listed long before he first looked.
  if (!seen_ && IsOlderThan(milliseconds(folder_.GetConfig().fetchsync))) listed_ = false;
  if (listed_ && !force) {
    seen_ = true;
    RelistIfDue(lock);
    return AERROR::SUCCESS;
  }
  // A listing that is under way may be older than the caller's reason to ask.
  if (force && job_ && !AwaitListing(lock, job_, kNoTimeLimit)) return AERROR::CANCEL;
  const auto id_is_known = [this] { return !folder_.IsIdChanging(); };
  while (!closing_) {
    const auto job = job_ ? job_ : StartListing(lock, Reason::kWanted);
    job->awaited = true;
    if (!AwaitListing(lock, job, kNoTimeLimit)) return AERROR::CANCEL;
    if (job->obsolete &&
        WaitInterruptibly(changed_, lock, kNoTimeLimit, id_is_known) != WaitResult::kDone) {
      return AERROR::CANCEL;
    }
    if (job->obsolete || !job->complete) continue;
    if (job->result == AERROR::SUCCESS || (listed_ && !force)) return AERROR::SUCCESS;
    lock.unlock();
    TS_LOG(ERROR, kLogFileSystem, "%s: fetch failed => %s : %s", "FetchList",
           GetAERRORA(job->result), folder_.BuildPath('/').c_str());
    return job->result;
  }
  return AERROR::CANCEL;
}

void FolderListing::RelistIfDue(Lock& lock) {
  if (closing_ || job_ || uploads_ > 0) return;
  const milliseconds fetch_sync(folder_.GetConfig().fetchsync);
  if (platform::Now() - time_ >= fetch_sync && (failed_ || owed_)) {
    StartListing(lock, owed_ ? Reason::kOwed : Reason::kBackground);
  } else if (IsOlderThan(MaxAge())) {
    const bool follows_closely = folder_.HasDriveFeature(FF_NO_DELAYED_LISTING);
    StartListing(lock, follows_closely ? Reason::kWanted : Reason::kBackground);
  }
}

bool FolderListing::IsOlderThan(milliseconds age) const {
  return platform::Now() - time_ >= age && (!folder_.HearsOfChanges() || HasSleptSince());
}

// Then what the service reports may take minutes to come: its connection has died in the sleep, and
// nobody has noticed yet.
bool FolderListing::HasSleptSince() const {
  return platform::TotalSleep() - slept_before_ >= kShortestSleep;
}

milliseconds FolderListing::MaxAge() const {
  const _FS_SETTINGS settings = folder_.GetConfig();
  return milliseconds(folder_.HasDriveFeature(FF_NO_DELAYED_LISTING) ? settings.fetchsync
                                                                     : settings.fetchasync);
}

// Where the last listing took longer than anybody waits, the next wait would most likely be in
// vain, and that every few seconds. One that is owed brings a change that is known of already.
bool FolderListing::AwaitIfDue() {
  const milliseconds max_age = MaxAge(), max_age_if_slow(folder_.GetConfig().fetchasync);
  std::unique_lock lock(lock_);
  const bool due = failed_ || (job_ && job_->reason == Reason::kOwed) ||
                   platform::Now() - time_ >= (slow_ ? max_age_if_slow : max_age);
  return due && folder_.tree().vain_waits < kMaxVainWaits && AwaitRunning(lock);
}

platform::TimePoint FolderListing::NextDue() {
  const milliseconds max_age = MaxAge();
  std::lock_guard lock(lock_);
  return time_ + max_age;
}

// All who come while a listing runs wait together, or a dead server would hold up each of them.
bool FolderListing::AwaitRunning(Lock& lock) {
  const std::shared_ptr<FindFiles> job = job_;
  if (!job) return false;
  const auto left = ceil<milliseconds>(job->asked_at() + kRelistPatience - platform::Now());
  if (left.count() <= 0) return false;
  if (AwaitListing(lock, job, left)) return true;
  if (!std::exchange(job->outlasted_a_wait, true)) ++folder_.tree().vain_waits;
  return false;
}

void FolderListing::Refresh() {
  std::unique_lock lock(lock_);
  if (job_) {
    again_ = true;
  } else if (!closing_) {
    StartListing(lock, Reason::kBackground);
  }
}

bool FolderListing::ListAhead() {
  const bool follows_closely = folder_.HasDriveFeature(FF_NO_DELAYED_LISTING);
  const milliseconds max_age(folder_.GetConfig().fetchsync);
  std::unique_lock lock(lock_);
  if (closing_ || job_) return false;
  if (listed_ && !((follows_closely || !seen_) && IsOlderThan(max_age))) return false;
  StartListing(lock, Reason::kAhead);
  return true;
}

void FolderListing::ReachedByWalk() {
  std::lock_guard lock(lock_);
  seen_ = true;
}

void FolderListing::Forget() {
  std::lock_guard lock(lock_);
  listed_ = false;
  if (job_) job_->obsolete = true;
}

void FolderListing::Owe() {
  std::lock_guard lock(lock_);
  owed_ = true;
}

void FolderListing::RelistIfOwed() {
  Lock lock(lock_);
  if (!owed_ || closing_ || uploads_ > 0) return;
  if (job_) {
    again_ = true;
  } else {
    StartListing(lock, Reason::kOwed);
  }
}

void FolderListing::MarkNewAndEmpty() {
  std::lock_guard lock(lock_);
  listed_ = seen_ = true;
  time_ = platform::Now();
  slept_before_ = platform::TotalSleep();
}

void FolderListing::OutdateRunning() {
  std::lock_guard lock(lock_);
  if (job_) job_->obsolete = true;
}

void FolderListing::Close() {
  std::lock_guard lock(lock_);
  closing_ = true;
}

void FolderListing::NoteChange(const std::string& key_or_id) {
  std::lock_guard lock(lock_);
  if (job_ && !key_or_id.empty()) changed_meanwhile_.insert(key_or_id);
}

std::optional<FolderListing::Applying> FolderListing::BeginApplying(bool has_nameless_items) {
  std::lock_guard lock(lock_);
  if (job_->obsolete || closing_) return std::nullopt;
  if (job_->complete) has_nameless_items_ = has_nameless_items;
  return Applying{std::exchange(changed_meanwhile_, {}), seen_};
}

void FolderListing::SetHiddenTwins(std::vector<std::string> names) {
  std::lock_guard lock(lock_);
  hidden_twins_.swap(names);
}

// A folder that has gone is no failure to a background listing: its parent's will tell.
bool FolderListing::IsFailureWorthTelling(AERROR result) {
  std::lock_guard lock(lock_);
  // Of an outage only who can't wait for its end tells.
  return !job_->obsolete && !MayBeOutage(result) &&
         (job_->awaited || (job_->reason != Reason::kAhead && !IsNotFound(result)));
}

void FolderListing::BeginUpload() {
  std::unique_lock lock(lock_);
  const std::shared_ptr<FindFiles> job = job_;
  ++uploads_;
  while (job && !AwaitListing(lock, job, kGoingAwayCheck)) {
    if (IsRequestInterrupted() || folder_.GetFileSystem()->IsGoingAway()) break;
  }
}

void FolderListing::EndUpload() {
  std::lock_guard lock(lock_);
  --uploads_;
  changed_.notify_all();
}

void FolderListing::AwaitUploads(milliseconds limit) {
  Lock lock(lock_);
  WaitInterruptibly(changed_, lock, limit, [this] { return uploads_ == 0; });
}

// The look-up of a name starts the listing of an overdue folder, but is answered from the old one,
// which may be hours old. Where ids are paths, the server would overwrite what it has got since.
void FolderListing::AwaitRunningListing() {
  if (!folder_.server().ids_are_paths) return;
  std::unique_lock lock(lock_);
  AwaitRunning(lock);
}

bool FolderListing::HasHiddenTwin(const std::string& name) {
  std::lock_guard lock(lock_);
  return std::ranges::count(hidden_twins_, name) > 0;
}

bool FolderListing::HasNamelessItems() {
  std::lock_guard lock(lock_);
  return has_nameless_items_;
}

void FolderListing::NoteVacated(const std::string& name) {
  std::lock_guard lock(lock_);
  vacated_.Note(NameKey(name));
}

bool FolderListing::WasVacated(const std::string& name) {
  std::lock_guard lock(lock_);
  return vacated_.Contains(NameKey(name));
}

// A refused rename makes the folder forget its listing, so the one that was read shows the name.
void FolderListing::NoteReadByProgram() {
  std::lock_guard lock(lock_);
  if (listed_) not_vacated_.clear();
}

void FolderListing::BeginQueuedRename(const std::string& old_key) {
  std::lock_guard lock(lock_);
  being_vacated_.insert(old_key);
}

void FolderListing::EndQueuedRename(const std::string& old_key, bool file_stayed) {
  std::lock_guard lock(lock_);
  being_vacated_.erase(being_vacated_.find(old_key));
  if (file_stayed) not_vacated_.insert(old_key);
  changed_.notify_all();
}

void FolderListing::ForgetRefusedRename(const std::string& old_key) {
  std::lock_guard lock(lock_);
  not_vacated_.erase(old_key);
}

AERROR FolderListing::AwaitRenamesFrom(const std::string& name) {
  const std::string key = NameKey(name);
  const milliseconds limit = std::min(milliseconds(folder_.UploadDrainBudgetMs()),
                                      ceil<milliseconds>(ServerReturn::Limit(Patience().busy)));
  const auto is_settled = [&] { return !being_vacated_.contains(key); };
  std::unique_lock lock(lock_);
  // Thousands may be queued. But while a busy server takes none, who waits here holds the folder.
  while (!is_settled()) {
    const auto moves_on = [&, queued = being_vacated_.size()] {
      return is_settled() || being_vacated_.size() < queued;
    };
    if (WaitInterruptibly(changed_, lock, limit, moves_on) != WaitResult::kDone)
      return AERROR::TIMEDOUT;
  }
  return not_vacated_.contains(key) ? AERROR::ACCESS_DENIED : AERROR::SUCCESS;
}

bool FolderListing::IsUploadRunning() {
  std::lock_guard lock(lock_);
  return uploads_ > 0;
}
