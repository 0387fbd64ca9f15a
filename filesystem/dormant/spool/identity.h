// The two values by which upload jobs and spool entries are put in order.
#pragma once

#include <atomic>
#include <chrono>

namespace tsspool {

// Counts from 1, for the whole process.
inline unsigned long long NextSeq() {
  static std::atomic<unsigned long long> last = 0;
  return ++last;
}

// Wall-clock milliseconds since the epoch.
inline long long NowMs() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

}  // namespace tsspool
