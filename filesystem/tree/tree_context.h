// What all nodes below one root share.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <string>

#include "filesystem/item/open_lookup.h"
#include "filesystem/tree/list_ahead.h"
#include "platform/clock.h"

// An editor looks at the time of one file, and should learn the server's. A program that walks
// through hundreds must not wait for each, nor use up the editor's questions. Thread-safe.
class QuestionBudget {
 public:
  // False when the program has asked too much of late: it has eight at once, then one a second.
  bool Take(const std::string& program) {
    const platform::TimePoint now = platform::Now();
    std::lock_guard lock(lock_);
    if (now < silent_until_) return false;
    std::erase_if(next_, [&](const auto& other) { return other.second <= now; });
    platform::TimePoint& next = next_.try_emplace(program, now).first->second;
    if (next > now + 7 * kGap) return false;
    next += kGap;
    return true;
  }
  // Where the answers are slow, or don't come, a program spends no more than a fifth of its time on
  // them.
  void Charge(const std::string& program, platform::TimePoint::duration waited) {
    std::lock_guard lock(lock_);
    const platform::TimePoint now = platform::Now();
    platform::TimePoint& next = next_[program];
    next = std::max(next, now) + 4 * waited;
    if (waited >= OpenLookup::kPatience) silent_until_ = now + 4 * waited;  // All others, too.
  }

 private:
  static constexpr std::chrono::seconds kGap{1};

  std::mutex lock_;
  std::map<std::string, platform::TimePoint> next_;
  platform::TimePoint silent_until_{};
};

struct TreeContext {
  std::atomic<bool> has_listed_dot_name = false;
  ListAhead list_ahead;
  std::atomic<int> vain_waits = 0;  // For listings, since one last ended.
  QuestionBudget time_questions;

  std::mutex foreground_lock;
  int foreground_listings = 0;  // Those for which background listing is switched off.
};
