#include "platform/clock.h"

#include <atomic>

namespace platform {
namespace {
std::atomic<long long> g_advance_ns = 0;
}

TimePoint Now() {
  return std::chrono::steady_clock::now() +
         std::chrono::nanoseconds(g_advance_ns.load(std::memory_order_relaxed));
}

void AdvanceClockForTest(std::chrono::nanoseconds time) { g_advance_ns += time.count(); }

}  // namespace platform
