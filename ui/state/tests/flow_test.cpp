#include <gtest/gtest.h>

#include "ui/state/clock.h"
#include "ui/state/state_holder.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

TEST(StateHolder, TellsOfChangesOnlyAndLeavesSnapshotsAlone) {
  Value<QString> name("a");
  auto owner = std::make_unique<QObject>();
  QStringList seen;
  name.Follow(owner.get(), [&] { seen << name.state(); });
  const auto first = name.snapshot();
  name.Set("a");
  name.Set("b");
  owner.reset();
  name.Set("c");
  EXPECT_EQ(seen.join(' '), "a b");
  EXPECT_EQ(*first, "a");
}

TEST(Worker, AHungJobHoldsUpNoOther) {
  std::promise<void> release;
  auto hung = RunOnWorker([gate = release.get_future()] { gate.wait(); });
  EXPECT_NE(test::Await(RunOnWorker([] { return std::this_thread::get_id(); })),
            std::this_thread::get_id());
  EXPECT_THROW(test::Await(RunOnWorker([]() -> int { throw std::range_error("no"); })),
               std::range_error);
  EXPECT_FALSE(hung.isReady());
  release.set_value();
  test::Await(std::move(hung));
}

TEST(Completer, EveryWaiterGetsTheFirstResultFromTheLoop) {
  const Completer<QString> result;
  auto first = result.Wait();
  auto second = result.Wait();
  result.Complete("one");
  result.Complete("two");
  EXPECT_FALSE(first.isReady());
  EXPECT_EQ(test::Await(std::move(first)), "one");
  EXPECT_EQ(test::Await(std::move(second)), "one");
  EXPECT_EQ(test::Await(result.Wait()), "one");
}

TEST(Spawn, ReportsWhatNobodyCatches) {
  QString reported;
  SetUnhandledErrorHandler([&](std::exception_ptr error) { reported = ErrorText(error); });
  Spawn(RunOnWorker([]() -> int { throw std::runtime_error("lost"); }));
  EXPECT_TRUE(test::RunUntil([&] { return reported == "lost"; }));
  SetUnhandledErrorHandler(nullptr);
}

TEST(Clock, ATimeoutEndsTheWaitButNotTheWork) {
  test::ManualClock clock;
  const Completer<int> slow, quick;
  auto late = WithTimeout(clock, 5s, slow.Wait());
  auto in_time = WithTimeout(clock, 5s, quick.Wait());
  clock.Advance(4999ms);
  quick.Complete(7);
  EXPECT_EQ(test::Await(std::move(in_time)), 7);
  EXPECT_EQ(clock.pending(), 1);
  clock.Advance(1ms);
  EXPECT_THROW(test::Await(std::move(late)), TimeoutException);
  slow.Complete(1);
  test::Settle();
}

TEST(Clock, TimersEndWithTheirHandlesAlsoFromWithin) {
  SystemClock clock;
  int dropped = 0, ticks = 0;
  (void)clock.After(0ms, [&] { ++dropped; });
  Timer repeating;
  repeating = clock.Every(1ms, [&] {
    if (++ticks == 3) repeating.Cancel();
  });
  const Timer once = clock.After(1ms, [] {});
  EXPECT_TRUE(once.active());
  ASSERT_TRUE(test::RunUntil([&] { return !repeating.active(); }));
  test::Await(clock.Delay(20ms));
  EXPECT_EQ(ticks, 3);
  EXPECT_EQ(dropped, 0);
  EXPECT_FALSE(once.active());
}

}  // namespace
}  // namespace ui
