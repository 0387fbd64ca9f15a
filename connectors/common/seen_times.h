#pragma once

#include <ctime>
#include <mutex>
#include <string>
#include <unordered_map>

#include "common/rfc3339.h"

// Times for items that have none on the service, such as a folder that is only a prefix of names.
// The file system takes a time that differs from the last listing's for a change, so an item keeps
// the time at which it was first shown. Thread-safe.
class SeenTimes {
 public:
  std::string TimeOf(const std::string& id) {
    const std::lock_guard lock(mutex_);
    return TimeToRFC3339(times_.try_emplace(id, std::time(nullptr)).first->second);
  }

 private:
  std::mutex mutex_;
  std::unordered_map<std::string, std::time_t> times_;
};
