// When a folder is listed, and who waits for that.
#include <utility>

#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "filesystem/base/bindings.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/tree/file.h"
#include "filesystem/tree/find_files.h"
#include "filesystem/tree/folder_listing.h"
#include "filesystem/tree/tree_context.h"

namespace {

using Reason = FindFiles::Reason;
using std::chrono::milliseconds;

// How long a program waits for news of a folder whose children are known.
constexpr milliseconds kRelistPatience{3000};
constexpr milliseconds kGoingAwayCheck{100};

}  // namespace

// The listing lock is released while the job is handed to the queue, which may run it at once.
std::shared_ptr<FindFiles> File::StartListing(std::unique_lock<std::mutex>& lock,
                                              ListingReason reason) {
  const bool complete = reason != Reason::kBackground || !listing_->listed || listing_->owed;
  auto job = std::make_shared<FindFiles>(Self(), reason, complete);
  listing_->job = job;
  listing_->changed_meanwhile.clear();
  listing_->owed = listing_->again = false;
  lock.unlock();
  if (reason == Reason::kOwed) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "REMOTE-CHANGE-RELIST path=%s -- a remote change was held back by an upload; re-listing "
           "(tessara3#1332)",
           BuildPath('/').c_str());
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
bool File::AwaitListing(std::unique_lock<std::mutex>& lock, std::shared_ptr<FindFiles> job,
                        milliseconds limit) {
  return WaitInterruptibly(listing_->changed, lock, limit, [&] { return job->done; }) ==
         WaitResult::kDone;
}

void File::EndListing(AERROR result) {
  // What is left of a folder that has gone from the server is all there is to show.
  const bool only_here = IsNotFound(result) && !SnapshotChildren().empty();
  std::unique_lock lock(listing_->lock);
  const std::shared_ptr<FindFiles> job = std::move(listing_->job);  // Keeps this node alive too.
  job->done = true;
  job->result = result;
  listing_->changed_meanwhile.clear();
  if (!job->obsolete) {
    listing_->time = platform::Now();
    listing_->failed = result != AERROR::SUCCESS;
    if (!listing_->failed || only_here) listing_->listed = listing_->ever_listed = true;
    if (listing_->listed && GetState() == FILE_STATE::NEW) SetState(FILE_STATE::NORMAL);
  }
  listing_->changed.notify_all();
  if (listing_->again && !listing_->closing && result != AERROR::CANCEL)
    StartListing(lock, Reason::kBackground);
  lock.unlock();
  if (job->reason == Reason::kAhead)
    tree_->list_ahead.ListingEnded(*this, result == AERROR::SUCCESS);
}

AERROR File::FetchList(bool force) {
  if (!listing_) return AERROR::INVALID_DIRECTORY;
  const auto self = Self();
  std::unique_lock lock(listing_->lock);
  if (listing_->listed && !force) {
    RelistIfDue(lock);
    return AERROR::SUCCESS;
  }
  // A listing that is under way may be older than the caller's reason to ask.
  if (force && listing_->job && !AwaitListing(lock, listing_->job, kNoTimeLimit))
    return AERROR::CANCEL;
  while (!listing_->closing) {
    const auto job = listing_->job ? listing_->job : StartListing(lock, Reason::kWanted);
    job->awaited = true;
    if (!AwaitListing(lock, job, kNoTimeLimit)) return AERROR::CANCEL;
    if (job->obsolete || !job->complete) continue;
    if (job->result == AERROR::SUCCESS || (listing_->listed && !force)) return AERROR::SUCCESS;
    lock.unlock();
    TS_LOG(ERROR, kLogFileSystem, "%s: fetch failed => %s : %s", __func__, GetAERRORA(job->result),
           BuildPath('/').c_str());
    return job->result;
  }
  return AERROR::CANCEL;
}

void File::RelistIfDue(std::unique_lock<std::mutex>& lock) {
  if (listing_->closing || listing_->job || listing_->uploads > 0) return;
  const _FS_SETTINGS settings = GetConfig();
  const auto age = platform::Now() - listing_->time;
  const bool aged = age >= milliseconds(settings.fetchsync);
  if (aged && (listing_->failed || listing_->owed)) {
    StartListing(lock, listing_->owed ? Reason::kOwed : Reason::kBackground);
  } else if (HearsOfChanges()) {
    return;
  } else if (!HasDriveFeature(FF_NO_DELAYED_LISTING)) {
    if (age >= milliseconds(settings.fetchasync)) StartListing(lock, Reason::kBackground);
  } else if (aged && server().ids_follow_names) {
    StartListing(lock, Reason::kBackground);
  } else if (aged) {
    AwaitListing(lock, StartListing(lock, Reason::kWanted), kRelistPatience);
  }
}

AERROR File::RefreshFolder() {
  TS_LOG(DEBUG, kLogFileSystem, "%s", __func__);
  if (!listing_) return AERROR::INVALID_DIRECTORY;
  std::unique_lock lock(listing_->lock);
  if (listing_->job) {
    listing_->again = true;
  } else if (!listing_->closing) {
    StartListing(lock, Reason::kBackground);
  }
  return AERROR::SUCCESS;
}

bool File::ListAheadOfWalk() {
  const bool follows_closely = HasDriveFeature(FF_NO_DELAYED_LISTING) && !HearsOfChanges();
  const milliseconds max_age(GetConfig().fetchsync);
  std::unique_lock lock(listing_->lock);
  if (listing_->closing || listing_->job) return false;
  if (listing_->listed && !(follows_closely && platform::Now() - listing_->time >= max_age))
    return false;
  StartListing(lock, Reason::kAhead);
  return true;
}

void File::ForgetListing() {
  std::lock_guard lock(listing_->lock);
  listing_->listed = false;
  if (listing_->job) listing_->job->obsolete = true;
}

void File::OweRelist() {
  std::lock_guard lock(listing_->lock);
  listing_->owed = true;
}

void File::RelistIfOwed() {
  for (auto folder = Self(); folder; folder = folder->GetParent()) {
    Listing& listing = *folder->listing_;
    std::unique_lock lock(listing.lock);
    if (!listing.owed || listing.closing || listing.uploads > 0) continue;
    if (listing.job) {
      listing.again = true;
    } else {
      folder->StartListing(lock, Reason::kOwed);
    }
  }
}

void File::BeginChildUpload() {
  std::unique_lock lock(listing_->lock);
  const std::shared_ptr<FindFiles> job = listing_->job;
  ++listing_->uploads;
  while (job && !AwaitListing(lock, job, kGoingAwayCheck)) {
    if (IsRequestInterrupted() || GetFileSystem()->IsGoingAway()) break;
  }
}

void File::EndChildUpload() {
  {
    std::lock_guard lock(listing_->lock);
    --listing_->uploads;
    listing_->changed.notify_all();
  }
  RelistIfOwed();
}

AERROR File::ConfirmEmpty() {
  if (!listing_) return AERROR::INVALID_DIRECTORY;
  if (SnapshotChildren().empty()) {
    // Uploads of deleted files are followed by their deletes. What outlasts the budget stays
    // pending, and the listing passes over it.
    std::unique_lock lock(listing_->lock);
    WaitInterruptibly(listing_->changed, lock, milliseconds(UploadDrainBudgetMs()),
                      [this] { return listing_->uploads == 0; });
    lock.unlock();
    PathOpChain::Instance().WaitUnder(GetMountPoint(), BuildServerId(), UploadDrainBudgetMs());
  }
  if (const AERROR result = FetchList(true); result != AERROR::SUCCESS) return result;
  std::lock_guard children_lock(children_lock_);
  std::lock_guard lock(listing_->lock);
  return children_.empty() && !listing_->has_nameless_items ? AERROR::SUCCESS
                                                            : AERROR::DIR_NOT_EMPTY;
}

// The look-up of a name starts the listing of an overdue folder, but is answered from the old one,
// which may be hours old. Where ids are paths, the server would overwrite what it has got since.
void File::AwaitRunningListing() {
  if (!server().ids_are_paths) return;
  std::unique_lock lock(listing_->lock);
  const std::shared_ptr<FindFiles> job = listing_->job;
  if (!job) return;
  const auto left = ceil<milliseconds>(job->asked_at() + kRelistPatience - platform::Now());
  if (left.count() > 0) AwaitListing(lock, job, left);
}

AERROR File::CheckUnlistedName(const std::string& name) {
  const auto connector = GetProtocol();
  if (!name.starts_with('.') || tree_->has_listed_dot_name || !connector ||
      !server().may_hide_dot_names) {
    return AERROR::SUCCESS;
  }
  const std::string id = JoinPath(BuildServerId(), name);
  // What the server still has there is being deleted or moved away by this drive.
  if (PathOpChain::Instance().IsPending(GetMountPoint(), id)) return AERROR::SUCCESS;
  const auto found = std::make_shared<_FS_FILE_V2>();
  const AERROR result = RunInterruptibly([connector, id, found] {
                          return LookUpItem(*connector, id, {}, found.get());
                        }).value_or(AERROR::CANCEL);
  if (result != AERROR::SUCCESS) return IsNotFound(result) ? AERROR::SUCCESS : result;
  found->name = name;
  if (!found->id.empty()) AddChild(found.get());
  return AERROR::ALREADY_EXISTS;
}

bool File::HasHiddenTwin(const std::string& name) const {
  std::lock_guard lock(listing_->lock);
  return std::ranges::count(listing_->hidden_twins, name) > 0;
}

void File::BeginQueuedRename(const std::string& old_key) {
  std::lock_guard lock(listing_->lock);
  listing_->being_vacated.insert(old_key);
}

void File::EndQueuedRename(const std::string& old_key, bool file_stayed) {
  std::lock_guard lock(listing_->lock);
  listing_->being_vacated.erase(listing_->being_vacated.find(old_key));
  if (file_stayed) listing_->not_vacated.insert(old_key);
  listing_->changed.notify_all();
}

void File::ForgetRefusedRename(const std::string& old_key) {
  std::lock_guard lock(listing_->lock);
  listing_->not_vacated.erase(old_key);
}

AERROR File::AwaitRenamesFrom(const std::string& name) {
  const std::string key = NameKey(name);
  const milliseconds budget(UploadDrainBudgetMs());
  const auto settled = [&] { return !listing_->being_vacated.contains(key); };
  std::unique_lock lock(listing_->lock);
  if (!settled() &&
      WaitInterruptibly(listing_->changed, lock, budget, settled) != WaitResult::kDone) {
    return AERROR::TIMEDOUT;
  }
  return listing_->not_vacated.contains(key) ? AERROR::ACCESS_DENIED : AERROR::SUCCESS;
}

AERROR File::readdir(void* buffer, DirFiller filler) {
  if (!listing_) return AERROR::INVALID_DIRECTORY;
  if (!GetProtocol()) return AERROR::FAILED;
  tree_->list_ahead.BeginRead(*this);
  const AERROR listed = FetchList(false);
  tree_->list_ahead.EndRead(*this);
  if (listed != AERROR::SUCCESS) return listed;
  // A refused rename makes the folder forget its listing, so this one shows the old name.
  if (std::lock_guard lock(listing_->lock); listing_->listed) listing_->not_vacated.clear();

  const auto fill = [&](File& node, const std::string& name) {
    struct stat attributes {};
    if (node.getattr(&attributes) == AERROR::SUCCESS)
      return filler(buffer, name.c_str(), &attributes, 0) == 0;
    TS_LOG(CRITICAL, kLogFileSystem, "%s: getattr failed for %s", "readdir", name.c_str());
    return true;
  };
  const auto parent = GetParent();
  if (!fill(*this, ".") || !fill(parent ? *parent : *this, "..")) return AERROR::SUCCESS;
  for (const auto& child : SnapshotChildren()) {
    const std::string name = child->SnapshotFilename();
    if (!parent && IsHiddenMountPath(NameKey(name))) continue;
    if (!fill(*child, name)) break;
  }
  return AERROR::SUCCESS;
}

bool File::IsUploadRunningInside() const {
  std::lock_guard lock(listing_->lock);
  return listing_->uploads > 0;
}
