#include "platform/linux/tsfuse/waiting_times.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace platform::tsfuse {
namespace {

using namespace std::chrono_literals;

constexpr pid_t kNoThread = 1 << 30;  // Nothing tells when it was started.

TimePoint AskedAfter(const WaitingTimes& times, pid_t thread) {
  return times.TimesOf(thread).asked_after;
}

TEST(WaitingTimes, AProgramHasWaitedNoLongerThanOthersWereServedWithoutABreak) {
  WaitingTimes times;
  AdvanceClockForTest(1h);
  const TimePoint begun = Now();
  times.BeginTurn();  // Of a program that is stuck.
  AdvanceClockForTest(1min);
  times.BeginTurn();
  times.EndTurn();
  times.EndTurn();
  AdvanceClockForTest(500ms);
  times.BeginTurn();
  EXPECT_GE(AskedAfter(times, kNoThread), begun);
  EXPECT_LT(AskedAfter(times, kNoThread), begun + 1s);
  times.EndTurn();

  AdvanceClockForTest(2s);
  const TimePoint later = Now();
  times.BeginTurn();
  EXPECT_GE(AskedAfter(times, kNoThread), later);
}

TEST(WaitingTimes, AProgramAsksForNothingBeforeItsStart) {
  WaitingTimes times;
  times.BeginTurn();
  const TimePoint begun = Now();
  AdvanceClockForTest(1h);
  EXPECT_GT(AskedAfter(times, getpid()), begun + 50min) << "this process is young";
  EXPECT_LT(AskedAfter(times, kNoThread), begun + 1min);
}

}  // namespace
}  // namespace platform::tsfuse
