#include "filesystem/tree/list_ahead.h"

#include <algorithm>

#include "filesystem/tree/file.h"

namespace {

constexpr std::chrono::seconds kLongestPause{1};  // Between two reads of one walk.
constexpr int kStepsThatMakeAWalk = 3;
constexpr int kCreditPerStep = 8;
constexpr int kMaxCredit = 128;
// Leaves threads of the meta queue to the uploads and to the listings that programs wait for.
constexpr int kMaxRunning = 6;
// Sorts before every letter, so that a folder's content comes before its next sibling.
constexpr char kOrderSeparator = '\1';

}  // namespace

bool ListAhead::IsWalkingLocked() const { return steps_ >= kStepsThatMakeAWalk; }

void ListAhead::BeginRead(File& folder) {
  const auto parent = folder.GetParent();
  {
    std::lock_guard lock(mutex_);
    if (readers_++ == 0 && platform::Now() - last_read_ > kLongestPause) {
      steps_ = credit_ = 0;
      read_.clear();
      expanded_.clear();
      wanted_.clear();
    }
    const bool first_read = read_.insert(folder.GetIno()).second;
    if (!first_read || !parent || !read_.contains(parent->GetIno())) return;
    ++steps_;
    credit_ = std::min(credit_ + kCreditPerStep, kMaxCredit);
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

void ListAhead::ListingEnded(File& folder, bool listed) {
  if (listed) WantSubfolders(folder);
  {
    std::lock_guard lock(mutex_);
    --running_;
    if (!listed) credit_ = 0;  // A server in trouble gets no more than it is asked for.
  }
  StartListings();
}

void ListAhead::WantSubfolders(File& folder) {
  if (std::lock_guard lock(mutex_);
      !IsWalkingLocked() || !expanded_.insert(folder.GetIno()).second) {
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
  std::unique_lock lock(mutex_);
  while (credit_ > 0 && running_ < kMaxRunning && !wanted_.empty()) {
    const std::weak_ptr<File> next = wanted_.extract(wanted_.begin()).mapped();
    --credit_;
    ++running_;
    lock.unlock();
    auto folder = next.lock();
    const bool started = folder && folder->listing().ListAheadOfWalk();
    folder.reset();
    lock.lock();
    if (!started) {
      ++credit_;
      --running_;
    }
  }
}
