// What all nodes below one root share.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>

#include "filesystem/tree/list_ahead.h"
#include "platform/clock.h"

// An editor looks at the time of one file, and should learn the server's. A program that walks
// through hundreds must not wait for each. Thread-safe.
class QuestionBudget {
 public:
  // False when there have been too many of late: it gives four at once, then one a second.
  bool Take() {
    const platform::TimePoint now = platform::Now();
    platform::TimePoint next = next_;
    do {
      if (next > now + 3 * kGap) return false;
    } while (!next_.compare_exchange_weak(next, std::max(now, next) + kGap));
    return true;
  }
  // The last one had no answer.
  void Pause() { next_ = platform::Now() + std::chrono::minutes(1); }

 private:
  static constexpr std::chrono::seconds kGap{1};
  std::atomic<platform::TimePoint> next_{};
};

struct TreeContext {
  std::atomic<bool> has_listed_dot_name = false;
  ListAhead list_ahead;
  std::atomic<int> vain_waits = 0;  // For listings, since one last ended.
  QuestionBudget time_questions;

  std::mutex foreground_lock;
  int foreground_listings = 0;  // Those for which background listing is switched off.
};
