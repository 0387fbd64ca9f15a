// The two values by which upload jobs and spool entries are put in order.
#pragma once

#include <chrono>

#include "filesystem/uploads/async_job.h"

namespace tsspool {

inline unsigned long long NextSeq() { return _ASYNCJOB::NextSeq(); }

// Wall-clock milliseconds since the epoch.
inline long long NowMs() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

}  // namespace tsspool
