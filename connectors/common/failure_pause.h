#pragma once

#include <algorithm>
#include <chrono>
#include <utility>

#include "common/http/backoff.h"

// The pauses of background work that never gives up: 1, 2, 4, ... 60 seconds.
class FailurePause {
 public:
  std::chrono::milliseconds Next() {
    return RetryPause(std::exchange(next_, std::min(2 * next_, kLongest)));
  }
  void Reset() { next_ = kFirst; }

 private:
  static constexpr std::chrono::seconds kFirst{1};
  static constexpr std::chrono::seconds kLongest{60};

  std::chrono::seconds next_ = kFirst;
};
