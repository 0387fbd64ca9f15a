#include "filesystem/tree/list_ahead.h"

#include <algorithm>

#include "filesystem/tree/file.h"

namespace {

constexpr std::chrono::seconds kLongestPause{1};  // Between two reads of one walk.
constexpr size_t kStepsThatMakeAWalk = 3;
constexpr size_t kMaxUnread = 128;
// Leaves threads of the meta queue to the uploads and to the listings that programs wait for.
constexpr int kMaxRunning = 6;
// Sorts before every letter, so that a folder's content comes before its next sibling.
constexpr char kOrderSeparator = '\1';

size_t DepthOf(const File& folder) {
  size_t depth = 0;
  for (auto above = folder.GetParent(); above; above = above->GetParent()) ++depth;
  return depth;
}

}  // namespace

bool ListAhead::IsWalkingLocked() const { return steps_ >= kStepsThatMakeAWalk; }

bool ListAhead::MayStartLocked() const {
  const size_t folders = steps_ + 1;  // With the one where the walk began.
  return IsWalkingLocked() && running_ < kMaxRunning &&
         unread_.size() < std::min(folders, kMaxUnread);
}

void ListAhead::BeginRead(File& folder) {
  const auto parent = folder.GetParent();
  const size_t depth = DepthOf(folder);
  {
    std::lock_guard lock(mutex_);
    if (readers_++ == 0 && platform::Now() - last_read_ > kLongestPause) {
      steps_ = deepest_ = 0;
      unread_.clear();
      read_.clear();
      expanded_.clear();
      wanted_.clear();
    }
    if (unread_.erase(folder.GetIno()) > 0) folder.listing().ReachedByWalk();
    const bool first_read = read_.insert(folder.GetIno()).second;
    if (!first_read || !parent || !read_.contains(parent->GetIno())) return;
    ++steps_;
    deepest_ = std::max(deepest_, depth);
  }
  // The steps that showed the walk to be one have left their siblings out.
  for (auto above = parent; above; above = above->GetParent()) {
    if (std::lock_guard lock(mutex_); !read_.contains(above->GetIno())) break;
    WantSubfolders(*above);
  }
  StartListings();
}

void ListAhead::EndRead(File& folder) {
  WantSubfolders(folder);
  StartListings();
  std::lock_guard lock(mutex_);
  --readers_;
  last_read_ = platform::Now();
}

void ListAhead::ListRoot(File& root) {
  {
    std::lock_guard lock(mutex_);
    ++running_;
  }
  if (root.listing().ListAhead()) return;
  std::lock_guard lock(mutex_);
  --running_;
}

void ListAhead::ListingEnded(File& folder, bool listed) {
  if (listed) WantSubfolders(folder);
  {
    std::lock_guard lock(mutex_);
    --running_;
    if (!listed) steps_ = 0;  // A server in trouble gets no more than it is asked for.
  }
  StartListings();
}

void ListAhead::WantSubfolders(File& folder) {
  const size_t depth = DepthOf(folder);
  if (std::lock_guard lock(mutex_);
      !IsWalkingLocked() || depth >= deepest_ || !expanded_.insert(folder.GetIno()).second) {
    return;
  }
  const std::string prefix =
      folder.IsRoot() ? "" : folder.BuildPath(kOrderSeparator) + kOrderSeparator;
  std::map<std::string, std::weak_ptr<File>> subfolders;
  for (const auto& child : folder.SnapshotChildren()) {
    if (child->IsFolder()) subfolders.emplace(prefix + child->SnapshotFilename(), child);
  }
  std::lock_guard lock(mutex_);
  wanted_.merge(subfolders);
}

void ListAhead::StartListings() {
  for (;;) {
    std::shared_ptr<File> folder;  // Let go of outside the lock.
    std::unique_lock lock(mutex_);
    if (wanted_.empty() || !MayStartLocked()) return;
    folder = wanted_.extract(wanted_.begin()).mapped().lock();
    if (!folder || read_.contains(folder->GetIno())) continue;
    unread_.insert(folder->GetIno());
    ++running_;
    lock.unlock();
    if (folder->listing().ListAhead()) continue;
    lock.lock();
    unread_.erase(folder->GetIno());
    --running_;
  }
}
