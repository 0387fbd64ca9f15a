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
  name.follow(owner.get(), [&] { seen << name.state(); });
  const auto first = name.snapshot();
  name.set("a");
  name.set("b");
  owner.reset();
  name.set("c");
  EXPECT_EQ(seen.join(' '), "a b");
  EXPECT_EQ(*first, "a");
}

TEST(Worker, AHungJobHoldsUpNoOther) {
  std::promise<void> release;
  auto hung = runOnWorker([gate = release.get_future()] { gate.wait(); });
  EXPECT_NE(test::await(runOnWorker([] { return std::this_thread::get_id(); })),
            std::this_thread::get_id());
  EXPECT_THROW(test::await(runOnWorker([]() -> int { throw std::range_error("no"); })),
               std::range_error);
  EXPECT_FALSE(hung.isReady());
  release.set_value();
  test::await(std::move(hung));
}

TEST(Completer, EveryWaiterGetsTheFirstResultFromTheLoop) {
  const Completer<QString> result;
  auto first = result.wait();
  auto second = result.wait();
  result.complete("one");
  result.complete("two");
  EXPECT_FALSE(first.isReady());
  EXPECT_EQ(test::await(std::move(first)), "one");
  EXPECT_EQ(test::await(std::move(second)), "one");
  EXPECT_EQ(test::await(result.wait()), "one");
}

TEST(Spawn, ReportsWhatNobodyCatches) {
  QString reported;
  setUnhandledErrorHandler([&](std::exception_ptr error) { reported = errorText(error); });
  spawn(runOnWorker([]() -> int { throw std::runtime_error("lost"); }));
  EXPECT_TRUE(test::RunUntil([&] { return reported == "lost"; }));
  setUnhandledErrorHandler(nullptr);
}

TEST(Clock, ATimeoutEndsTheWaitButNotTheWork) {
  test::ManualClock clock;
  const Completer<int> slow, quick;
  auto late = withTimeout(clock, 5s, slow.wait());
  auto in_time = withTimeout(clock, 5s, quick.wait());
  clock.advance(4999ms);
  quick.complete(7);
  EXPECT_EQ(test::await(std::move(in_time)), 7);
  EXPECT_EQ(clock.pending(), 1);
  clock.advance(1ms);
  EXPECT_THROW(test::await(std::move(late)), TimeoutException);
  slow.complete(1);
  test::settle();
}

TEST(Clock, TimersEndWithTheirHandlesAlsoFromWithin) {
  SystemClock clock;
  int dropped = 0, ticks = 0;
  (void)clock.after(0ms, [&] { ++dropped; });
  Timer repeating;
  repeating = clock.every(1ms, [&] {
    if (++ticks == 3) repeating.cancel();
  });
  const Timer once = clock.after(1ms, [] {});
  EXPECT_TRUE(once.active());
  ASSERT_TRUE(test::RunUntil([&] { return !repeating.active(); }));
  test::await(clock.delay(20ms));
  EXPECT_EQ(ticks, 3);
  EXPECT_EQ(dropped, 0);
  EXPECT_FALSE(once.active());
}

}  // namespace
}  // namespace ui
