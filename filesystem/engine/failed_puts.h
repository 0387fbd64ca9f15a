// Notes on uploads that failed while they were writing into the server's own copy.
#pragma once

#include <chrono>
#include <mutex>
#include <string>
#include <unordered_map>

#include "platform/clock.h"

// Thread-safe.
class FailedPuts {
 public:
  static constexpr std::chrono::seconds kTimeToLive{600};

  void Note(const std::string& path, long long size);
  bool Has(const std::string& path) const;
  // Removes the note and gives its size; true when it was still live.
  bool Take(const std::string& path, long long& size);

 private:
  struct FailedPut {
    bool IsLive() const { return platform::Now() - time <= kTimeToLive; }

    platform::TimePoint time;
    long long size = 0;
  };

  mutable std::mutex mutex_;
  std::unordered_map<std::string, FailedPut> notes_;
};
