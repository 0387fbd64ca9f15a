#include "cache/fetch_threads.h"

#include <system_error>

#include "cache/short_wait.h"
#include "common/log.h"

namespace cache {

bool FetchThreads::Start(std::function<void()> work) {
  std::unique_lock lock(mutex_);
  if (stopped_) return false;
  if (idle_ == starting_.size()) {
    try {
      threads_.emplace_back(&FetchThreads::Serve, this);
    } catch (const std::system_error& error) {
      TS_LOG(ERROR, kLogCache, "Cannot start a thread to fetch on: %s", error.what());
      return false;
    }
    ++idle_;
  }
  starting_.push_back(std::move(work));
  ++started_;
  const bool needs_waking = starting_.size() > awake_;
  lock.unlock();
  if (needs_waking) changed_.notify_one();
  return true;
}

void FetchThreads::Stop() {
  std::vector<std::thread> threads;
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    threads.swap(threads_);
  }
  changed_.notify_all();
  for (std::thread& thread : threads) thread.join();
}

void FetchThreads::Serve() {
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this] { return stopped_ || !starting_.empty(); });
    if (starting_.empty()) return;
    std::function<void()> work = std::move(starting_.front());
    starting_.pop_front();
    --idle_;
    lock.unlock();
    const auto began = std::chrono::steady_clock::now();
    work();
    work = nullptr;  // What it holds is released without the lock.
    lock.lock();
    ++idle_;
    // After a quick answer the reader is back with its next request in a moment.
    if (starting_.empty() && awake_ == 0 && std::chrono::steady_clock::now() - began < kShortWait) {
      ++awake_;
      WaitAwake(lock, [this, seen = started_.load()] { return started_ != seen; });
      --awake_;
    }
  }
}

}  // namespace cache
