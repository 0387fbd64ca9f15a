#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "cache/cache.h"
#include "cache/content.h"
#include "cache/download.h"
#include "cache/read_pattern.h"
#include "cache/resources.h"

namespace cache {

// Gets the missing bytes of one file: at once those that somebody waits for, and on the data queue
// those that will be asked for next. No two downloads are for the same missing byte.
//
// A read-ahead job chooses its range only when it starts, so a reader never waits for a job that is
// still in the queue: it finds the bytes unclaimed and has them fetched itself.
//
// On a slow line downloads would only take it from each other, and the one that is needed first
// would come last. There what a reader asks for in order comes one after the other.
class Fetcher : public std::enable_shared_from_this<Fetcher> {
 public:
  // Who waits, and until when.
  struct Client {
    IFetch* source;                      // May be null.
    const _FS_HANDLE* handle = nullptr;  // May be null.
    // Without a byte from the server; 0 or less means no limit.
    std::chrono::milliseconds longest_silence{0};
    std::function<bool()> give_up = {};
  };

  Fetcher(std::shared_ptr<Resources> resources, std::shared_ptr<Content> content);

  // Both return when the bytes, which the caller has pinned, are present; results as
  // ICacheObj::Read.
  AERROR Obtain(Range range, const Client& client);
  AERROR ObtainAll(Range range, const Client& client);  // In long ranges, and no more.

  // As ICacheObj does.
  void FetchHead(IFetch& source);
  void EndReadAhead();

  // Forgets the source and cancels the downloads. Who still waits starts new ones.
  void Cancel();
  void CancelAndWait();

 private:
  class ReadAheadJob;
  using Clock = std::chrono::steady_clock;
  using Lock = std::unique_lock<std::mutex>;
  using DownloadPtr = std::shared_ptr<Download>;

  struct Waiter {
    Range range;
    AERROR failure = AERROR::SUCCESS;
  };

  // With mutex_.
  AERROR Check(const Client& client) const;
  bool IsSilent(const Client& client, Clock::time_point since) const;
  AERROR Wait(Lock& lock, Range range, const Client& client, const std::function<void()>& request);
  void WaitForProgress(Lock& lock);
  void NoteProgress();
  void RequestForRead(Range range, long long reach, IFetch& source);
  bool ComesInTurn(Range range) const;
  void TakeFromSlowDownloads(long long offset);
  void Abandon(const Waiter& waiter);
  void CancelLocked();
  size_t CountRunning() const;
  long long HeadLength() const;
  long long FirstUnclaimed(Range area) const;
  Range RangeFrom(long long begin, long long length) const;
  Range NextWish() const;
  DownloadPtr Claim(Range range, IFetch& source);
  bool Start(Range range, IFetch& source);
  void Finish(const DownloadPtr& download, AERROR result);
  void QueueReadAhead();

  // Without it.
  void Run(const DownloadPtr& download);
  void ReadAhead();
  void DropReadAhead();

  const std::shared_ptr<Resources> resources_;
  const std::shared_ptr<Content> content_;

  std::mutex mutex_;  // Taken before the locks of content_.
  std::condition_variable progress_;
  std::atomic<unsigned> progress_count_ = 0;
  IFetch* source_ = nullptr;  // For read-ahead: that of the latest read.
  ReadPattern pattern_;
  std::vector<DownloadPtr> downloads_;
  std::vector<Waiter*> waiters_;
  int read_ahead_jobs_ = 0;  // Queued or running.
};

}  // namespace cache
