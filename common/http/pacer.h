#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <mutex>

#include "common/http/backoff.h"

// Keeps all transfers of one direction together to a speed limit. libcurl's own limit is that of a
// single transfer, and it looks at it only once in a hundred reads. Thread-safe.
class Pacer {
 public:
  // Waits until `size` more bytes are due, or `cancelled` says so. A limit of 0 is none.
  void Pass(size_t size, long long bytes_per_second, const std::function<bool()>& cancelled) {
    if (bytes_per_second <= 0) return;
    constexpr std::chrono::milliseconds kMostSavedUp{
        100};  // Else each small wait would cost speed.
    std::unique_lock lock(mutex_);
    due_ = std::max(due_, std::chrono::steady_clock::now() - kMostSavedUp) +
           std::chrono::nanoseconds(std::chrono::seconds(size)) / bytes_per_second;
    const auto due = due_;
    lock.unlock();
    WaitUntil(due, cancelled);
  }

 private:
  std::mutex mutex_;
  std::chrono::steady_clock::time_point due_;
};
