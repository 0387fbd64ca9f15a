#include "cache/fetcher.h"

#include <algorithm>
#include <chrono>

#include "cache/data_queue.h"
#include "cache/short_wait.h"
#include "common/log.h"
#include "common/scope_exit.h"

namespace cache {
namespace {

using std::chrono::milliseconds;

constexpr int kMostReadAheadJobs = 2;
constexpr size_t kMostLongDownloads = 4;  // Each takes a connection, and servers limit those.

// Of the kernel, for a program that reads on. With less the rest would cost it a second wait.
constexpr long long kFirstRead = 128 * kKiB;

// Closing a handle wakes nobody, so a waiter has to look.
constexpr milliseconds kHandleCheckPeriod{10};

long long SectorStart(long long offset) { return offset / kSectorSize * kSectorSize; }
long long SectorEnd(long long offset) { return SectorStart(offset + kSectorSize - 1); }

}  // namespace

class Fetcher::ReadAheadJob final : public IAsyncObj {
 public:
  explicit ReadAheadJob(std::weak_ptr<Fetcher> fetcher) : fetcher_(std::move(fetcher)) {}

  void Process(void*) override { End(&Fetcher::ReadAhead); }
  void Canceled(void*) override { End(&Fetcher::DropReadAhead); }

 private:
  void End(void (Fetcher::*action)()) {
    const std::shared_ptr<Fetcher> fetcher = fetcher_.lock();
    delete this;
    if (fetcher) ((*fetcher).*action)();
  }

  const std::weak_ptr<Fetcher> fetcher_;
};

Fetcher::Fetcher(std::shared_ptr<Resources> resources, std::shared_ptr<Content> content)
    : resources_(std::move(resources)),
      content_(std::move(content)),
      pattern_(resources_->link, resources_->space) {}

AERROR Fetcher::Obtain(Range range, const Client& client) {
  Lock lock(mutex_);
  if (const AERROR refusal = Check(client)) return refusal;
  const bool missed = !content_->FirstMissing(range).empty();
  if (!client.source) return missed ? AERROR::FILE_READ_FAILED : AERROR::SUCCESS;
  if (range.empty()) return AERROR::SUCCESS;

  source_ = client.source;
  const long long reach = pattern_.NoteRead(range, client.handle, missed);
  if (!missed) {
    QueueReadAhead();
    return AERROR::SUCCESS;
  }
  return Wait(lock, range, client, [&] {
    RequestForRead(range, reach, *client.source);
    QueueReadAhead();
  });
}

AERROR Fetcher::ObtainAll(Range range, const Client& client) {
  Lock lock(mutex_);
  return Wait(lock, range, client, [&] {
    const size_t most = resources_->link.IsSlow() ? 1 : kMostLongDownloads;
    while (CountRunning() < most) {
      const Range next =
          RangeFrom(FirstUnclaimed(range), resources_->link.LongRange()).Within(range);
      if (next.empty() || !Start(next, *client.source)) return;
    }
  });
}

void Fetcher::FetchHead(IFetch& source) {
  Lock lock(mutex_);
  if (!content_->is_open() || FirstUnclaimed({0, kFirstRead}) != 0) return;
  const Range head = RangeFrom(0, HeadLength());
  if (!head.empty()) Start(head, source);
}

// Who reads the beginning of a file mostly goes on to its end. So where further requests would take
// longer than the rest of a small file, that comes with the first one.
long long Fetcher::HeadLength() const {
  constexpr long long kSmall = kMiB;
  constexpr double kUnmeasuredRate = kMiB;
  constexpr Seconds kNear{0.01};
  const long long size = content_->size();
  const double rate = resources_->link.bytes_per_second().value_or(kUnmeasuredRate);
  const Seconds rest(static_cast<double>(size - kFirstRead) / rate);
  const Seconds latency = resources_->link.latency();
  const bool is_distant = latency == Seconds::zero() || (latency > kNear && rest < 2 * latency);
  return size <= kSmall && is_distant ? size : kFirstRead;
}

void Fetcher::EndReadAhead() {
  Lock lock(mutex_);
  source_ = nullptr;
}

void Fetcher::Cancel() {
  Lock lock(mutex_);
  CancelLocked();
}

void Fetcher::CancelAndWait() {
  Lock lock(mutex_);
  CancelLocked();
  // A source may drop the last reference to itself in a fetch, and so close the object from there.
  std::vector<DownloadPtr> canceled = downloads_;
  std::erase_if(canceled, [](const DownloadPtr& download) { return download->RunsOnThisThread(); });
  progress_.wait(
      lock, [&] { return std::ranges::find_first_of(downloads_, canceled) == downloads_.end(); });
}

AERROR Fetcher::Check(const Client& client) const {
  if (client.handle && !client.handle->IsOpened()) return AERROR::INVALID_HANDLE;
  if (client.give_up && client.give_up()) return AERROR::CANCEL;
  return content_->is_open() ? AERROR::SUCCESS : AERROR::CACHE_NOT_OPENED;
}

// As long as anything comes, the line is only slow, or other files have their turn. A request that
// hangs beside them is its connector's to end: only that knows when the server has got it.
bool Fetcher::IsSilent(const Client& client, Clock::time_point since) const {
  const Clock::time_point heard = std::max(since, resources_->link.last_arrival());
  return client.longest_silence.count() > 0 && Clock::now() - heard >= client.longest_silence;
}

// `request` starts the downloads that the range lacks; it is called anew after every change.
AERROR Fetcher::Wait(Lock& lock, Range range, const Client& client,
                     const std::function<void()>& request) {
  Waiter waiter = {range};
  waiters_.push_back(&waiter);
  const ScopeExit leave([&] { std::erase(waiters_, &waiter); });
  const Clock::time_point began = Clock::now();

  for (;;) {
    if (const AERROR refusal = Check(client)) {
      Abandon(waiter);
      return refusal;
    }
    if (content_->FirstMissing(range).empty()) return AERROR::SUCCESS;
    if (!client.source) return AERROR::FILE_READ_FAILED;
    if (waiter.failure != AERROR::SUCCESS) return waiter.failure;
    if (IsSilent(client, began)) {
      Abandon(waiter);
      return AERROR::TIMEDOUT;
    }
    request();
    WaitForProgress(lock);
  }
}

void Fetcher::WaitForProgress(Lock& lock) {
  const auto arrived = [this, seen = progress_count_.load()] { return progress_count_ != seen; };
  const bool small_request = std::ranges::all_of(downloads_, [](const DownloadPtr& download) {
    return download->Outstanding().length() < kFetchPieceSize;
  });
  if (small_request && resources_->link.latency() < kShortWait) WaitAwake(lock, arrived);
  progress_.wait_for(lock, kHandleCheckPeriod, arrived);
}

void Fetcher::NoteProgress() {
  ++progress_count_;
  progress_.notify_all();
}

void Fetcher::RequestForRead(Range range, long long reach, IFetch& source) {
  const Range sectors = {SectorStart(range.begin), SectorEnd(range.end)};
  if (resources_->link.IsSlow() && ComesInTurn(range)) return;
  TakeFromSlowDownloads(content_->FirstMissing(sectors).begin);
  while (FirstUnclaimed(range) < range.end) {
    const long long begin = FirstUnclaimed(sectors);
    long long length = std::max(sectors.end - begin, reach);
    if (CountRunning() < kMostLongDownloads && pattern_.WantsSweep(content_->missing_bytes())) {
      length = std::max(length, pattern_.LongRange());
    }
    const Range next = RangeFrom(begin, length);
    if (next.empty() || !Start(next, source)) return;
  }
}

// Whether the range continues what another reader waits for, or what is on its way.
bool Fetcher::ComesInTurn(Range range) const {
  const long long unclaimed = FirstUnclaimed(range);
  return std::ranges::any_of(waiters_,
                             [&](const Waiter* one) { return one->range.end == range.begin; }) ||
         std::ranges::any_of(downloads_, [&](const DownloadPtr& download) {
           const Range outstanding = download->Outstanding();
           return !outstanding.empty() && outstanding.end == unclaimed;
         });
}

// What a download will be long in coming to is left to a request of its own.
void Fetcher::TakeFromSlowDownloads(long long offset) {
  for (const DownloadPtr& download : downloads_) {
    if (download->IsFarFrom(offset)) download->EndAt(offset);
  }
}

// A download that was waited for in vain may be stuck; left alone it would hold up the next reader.
void Fetcher::Abandon(const Waiter& waiter) {
  for (const DownloadPtr& download : downloads_) {
    const Range outstanding = download->Outstanding();
    const auto needs_it = [&](const Waiter* other) {
      return other != &waiter && other->range.Overlaps(outstanding);
    };
    if (waiter.range.Overlaps(outstanding) && std::ranges::none_of(waiters_, needs_it)) {
      download->Cancel();
    }
  }
  pattern_.Reset();
}

void Fetcher::CancelLocked() {
  source_ = nullptr;
  pattern_.Reset();
  for (const DownloadPtr& download : downloads_) download->Cancel();
  NoteProgress();
}

size_t Fetcher::CountRunning() const {
  return std::ranges::count_if(
      downloads_, [](const DownloadPtr& download) { return !download->Outstanding().empty(); });
}

// The first byte of the area that is neither present nor on its way; kAnyFile.end without one.
long long Fetcher::FirstUnclaimed(Range area) const {
  // Claims first: a download stores a piece before it gives up its claim to it.
  RangeSet claimed;
  for (const DownloadPtr& download : downloads_) claimed.Add(download->Outstanding());
  for (const Range unclaimed : claimed.Gaps(area)) {
    const Range missing = content_->FirstMissing(unclaimed);
    if (!missing.empty()) return missing.begin;
  }
  return kAnyFile.end;
}

Range Fetcher::RangeFrom(long long begin, long long length) const {
  Range range = {begin, SectorEnd(begin + length)};
  for (const DownloadPtr& download : downloads_) {
    const Range claimed = download->Outstanding();
    if (claimed.Overlaps(range)) range.end = claimed.begin;
  }
  return content_->WorthFetching(range);
}

Range Fetcher::NextWish() const {
  const long long missing_bytes = content_->missing_bytes();
  if (!source_ || missing_bytes == 0) return {};
  if (resources_->link.IsSlow() && (CountRunning() > 0 || !waiters_.empty())) return {};
  for (const ReadPattern::Wish& wish : pattern_.Wishes(missing_bytes)) {
    const Range range = RangeFrom(FirstUnclaimed(wish.area), wish.length);
    if (!range.empty()) return range;
  }
  return {};
}

Fetcher::DownloadPtr Fetcher::Claim(Range range, IFetch& source) {
  const auto wake_waiters = [this] {
    Lock lock(mutex_);
    NoteProgress();
  };
  return downloads_.emplace_back(
      std::make_shared<Download>(source, range, *content_, resources_->link, wake_waiters));
}

bool Fetcher::Start(Range range, IFetch& source) {
  const DownloadPtr download = Claim(range, source);
  if (resources_->threads.Start([self = shared_from_this(), download] { self->Run(download); })) {
    return true;
  }
  Finish(download, AERROR::FILE_READ_FAILED);
  return false;
}

void Fetcher::Finish(const DownloadPtr& download, AERROR result) {
  const Range lost = download->Outstanding();
  std::erase(downloads_, download);
  if (result != AERROR::SUCCESS && !lost.empty()) {
    TS_LOG(WARNING, kLogCache, "Fetching %lld bytes at %lld failed: %s", lost.length(), lost.begin,
           GetAERRORA(result));
    pattern_.Reset();  // Or read-ahead would ask for the same range again and again.
    for (Waiter* waiter : waiters_) {
      if (!content_->FirstMissing(lost.Within(waiter->range)).empty()) waiter->failure = result;
    }
  }
  NoteProgress();
}

void Fetcher::QueueReadAhead() {
  if (read_ahead_jobs_ == kMostReadAheadJobs || NextWish().empty()) return;
  auto* job = new ReadAheadJob(weak_from_this());
  if (QueueDataJob(job)) {
    ++read_ahead_jobs_;
  } else {
    delete job;
  }
}

void Fetcher::Run(const DownloadPtr& download) {
  const AERROR result = download->Run();
  Lock lock(mutex_);
  Finish(download, result);
}

// One range for each turn in the queue, so that the files share it fairly.
void Fetcher::ReadAhead() {
  Lock lock(mutex_);
  if (const Range range = NextWish(); !range.empty()) {
    const DownloadPtr download = Claim(range, *source_);
    QueueReadAhead();
    lock.unlock();
    Run(download);
    lock.lock();
  }
  --read_ahead_jobs_;
  QueueReadAhead();
}

void Fetcher::DropReadAhead() {
  Lock lock(mutex_);
  --read_ahead_jobs_;
}

}  // namespace cache
