// Paths that were just found missing: programs probe the same absent names again and again.
#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <string>

#include "platform/clock.h"

// Takes exact paths. Thread-safe.
class NegativeCache {
 public:
  static constexpr std::chrono::seconds kTimeToLive{5};
  static constexpr size_t kCapacity = 10'000;

  bool IsMissing(const std::string& path) const;

  // Take it before the lookup and hand it to RecordNotFound, which records nothing when anything
  // was invalidated in between: that may have been the path's creation.
  unsigned long long Generation() const;
  // The next listing of its folder, which only a lookup starts, may bring the path.
  void RecordNotFound(const std::string& path, unsigned long long generation,
                      platform::TimePoint next_listing);

  void InvalidateExact(const std::string& path);
  // Everything below the path, but not the path itself.
  void InvalidateChildren(const std::string& path);

 private:
  void PruneToCapacity();

  mutable std::mutex mutex_;
  std::map<std::string, platform::TimePoint> expiries_;
  unsigned long long generation_ = 0;
};
