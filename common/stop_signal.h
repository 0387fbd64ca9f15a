#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

// Tells a background thread to end, and wakes it from its pause between two rounds:
//
//   while (!stop_.WaitFor(10s)) CheckQuota();
class StopSignal {
 public:
  void Stop() {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    changed_.notify_all();
  }

  bool IsStopped() const {
    std::lock_guard lock(mutex_);
    return stopped_;
  }

  // True as soon as it is stopped, false when the time is over.
  bool WaitFor(std::chrono::nanoseconds time) const {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, time, [this] { return stopped_; });
  }

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  bool stopped_ = false;
};
