#pragma once

#include <chrono>

#include "common/http/backoff.h"
#include "common/http/progress.h"

// Keeps one download to a speed limit. libcurl looks at its own limit only once in a hundred reads,
// by when a range has arrived whole.
class Pacer {
 public:
  // Waits until `size` more bytes are due, or the transfer is cancelled. A limit of 0 is none.
  void Pass(size_t size, long long bytes_per_second, const TransferProgress& progress) {
    if (bytes_per_second <= 0) return;
    due_ += std::chrono::nanoseconds(std::chrono::seconds(size)) / bytes_per_second;
    WaitUntil(due_, [&] { return progress.Cancelled(); });
  }

 private:
  std::chrono::steady_clock::time_point due_ = std::chrono::steady_clock::now();
};
