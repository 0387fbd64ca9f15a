#include "platform/clock.h"

#include <time.h>

#include <atomic>

namespace platform {
namespace {
std::atomic<long long> g_advance_ns = 0, g_awake_ns = 0;
}

TimePoint Now() {
  timespec now;
  // The steady clock stands still while the machine sleeps, and what it knew would seem fresh.
  clock_gettime(CLOCK_BOOTTIME, &now);
  return TimePoint(std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec) +
                   std::chrono::nanoseconds(g_advance_ns.load(std::memory_order_relaxed)));
}

AwakeClock::time_point AwakeClock::now() {
  return time_point(std::chrono::steady_clock::now().time_since_epoch() +
                    std::chrono::nanoseconds(g_awake_ns.load(std::memory_order_relaxed)));
}

std::chrono::nanoseconds TotalSleep() {
  return Now().time_since_epoch() - AwakeClock::now().time_since_epoch();
}

void AdvanceClockForTest(std::chrono::nanoseconds time) {
  g_awake_ns += time.count();
  g_advance_ns += time.count();
}

void SleepForTest(std::chrono::nanoseconds time) { g_advance_ns += time.count(); }

}  // namespace platform
