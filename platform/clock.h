// The clock by which ages are judged (of a listing, a token, a cached answer). Tests can move it.
// Deadlines of waits use std::chrono::steady_clock directly.
#pragma once

#include <chrono>

namespace platform {

using TimePoint = std::chrono::steady_clock::time_point;

TimePoint Now();

// Stands still while the machine sleeps: patience goes by it. Tests move it as well.
struct AwakeClock {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<AwakeClock>;
  static constexpr bool is_steady = true;

  static time_point now();
};

// How long the machine has slept since it was started.
std::chrono::nanoseconds TotalSleep();

// Makes everything in this module that much older; the second as if the machine had slept.
void AdvanceClockForTest(std::chrono::nanoseconds time);
void SleepForTest(std::chrono::nanoseconds time);

}  // namespace platform
