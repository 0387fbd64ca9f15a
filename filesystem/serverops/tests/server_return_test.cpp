/*
 * Checks how long a change to a server is repeated when its answer is lost, refused or late.
 * Persist makes the call, and after a failure that may pass it lets a look at the server decide
 * whether to call again, to go on waiting or to give up. What is learned about an outage is shared
 * by all who use the same server, in the one ServerReturn of the process, so tests must forget a
 * server before they use it. Time comes from the platform clock, which the tests push forward
 * instead of waiting.
 */
#include "filesystem/serverops/server_return.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <utility>
#include <vector>

#include "filesystem/base/bindings.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/tests/memory_server.h"
#include "platform/clock.h"
#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

// Its clock goes 20 times as fast.
class Persistence : public testing::Test {
 protected:
  Persistence() {
    IAsyncQ* created = nullptr;
    InitAsyncQ(4, &created, 0);
    queue_ = ShareRefObject(created);
    BindMetaQueue(created);
    waits.Forget(server);  // It may have the address of an earlier test's.
  }
  // The clock stops first, and the queue is unbound before `queue_` lets go of it, so that nobody
  // finds a queue that is shut down.
  ~Persistence() override {
    clock_.request_stop();
    queue_->Uninitialize();
    BindMetaQueue(nullptr);
  }

  // A change, and the look after it. It is away until `back`, and then does what `word` says.
  AERROR Ask(Patience patience = {}) {
    // Counted before `word` runs, so `word` can go by `calls` and sees 1 at the first call.
    const auto call = [this] {
      ++calls;
      return platform::Now() < back ? AERROR::TIMEDOUT : word();
    };
    // Doesn't ask `word`: once the server is back the look succeeds, even if the change itself is
    // still refused.
    const auto look = [this] {
      ++looks;
      return platform::Now() < back ? AERROR::TIMEDOUT : AERROR::SUCCESS;
    };
    begun = platform::Now();
    const AERROR result = waits.Persist(server, call, look, patience);
    waited = platform::Now() - begun;
    return result;
  }

  ServerReturn& waits = ServerReturn::Instance();
  const test::MemoryServer server{test::kPathIds};
  std::function<AERROR()> word = [] { return AERROR::SUCCESS; };
  // With this the server is there from the start; a test that wants an outage moves it into the
  // future.
  platform::TimePoint back = platform::TimePoint::min(), begun;
  nanoseconds waited{};
  std::atomic<int> calls = 0, looks = 0;

 private:
  std::shared_ptr<IAsyncQ> queue_;
  // The last member, so that the thread starts when all others exist and is joined before they go.
  // 20 s of an outage take about one second.
  std::jthread clock_{[](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(1ms))
      platform::AdvanceClockForTest(20ms);
  }};
};

TEST_F(Persistence, RidesOutAnOutageOf20Seconds) {
  // The first call is lost, and the second is made only when a look has found the server again.
  // Had the call itself been repeated meanwhile, there would be more than two.
  back = platform::Now() + 15s;
  EXPECT_EQ(Ask(), AERROR::SUCCESS);
  EXPECT_EQ(calls, 2);
}

TEST_F(Persistence, GivesALongerOne3SecondsForEachWhoComesLater) {
  back = platform::TimePoint::max();
  EXPECT_EQ(Ask(), AERROR::TIMEDOUT);
  EXPECT_GE(waited, 20s);
  EXPECT_LT(waited, 25s);
  EXPECT_EQ(Ask(), AERROR::TIMEDOUT);
  EXPECT_GE(waited, 3s);
  EXPECT_LT(waited, 8s);
  // One second lies within the 3 s that a latecomer still has. The success ends the outage, and so
  // the next one, of 15 s, is waited out in full again.
  back = platform::Now() + 1s;
  EXPECT_EQ(Ask(), AERROR::SUCCESS);
  back = platform::Now() + 15s;  // Another one.
  EXPECT_EQ(Ask(), AERROR::SUCCESS);
}

// Nobody has asked the server since the last one, or the laptop slept.
TEST_F(Persistence, WaitsOutAShortOutageAfterALongOneThatWasGivenUp) {
  const auto rest = [](nanoseconds time) { platform::AdvanceClockForTest(time); };
  // The plus turns the lambda into a plain function pointer, as the list needs one type for both.
  // Once the minute passes awake, once in a sleep of the machine.
  for (const auto pass : {+rest, &platform::SleepForTest}) {
    back = platform::TimePoint::max();
    EXPECT_EQ(Ask(), AERROR::TIMEDOUT);
    EXPECT_GE(waited, 20s);
    pass(1min);
    // 10 s are more than a latecomer gets in an outage that was given up, so this succeeds only if
    // the minute has brought back the full time.
    back = platform::Now() + 10s;
    EXPECT_EQ(Ask(), AERROR::SUCCESS);
  }
}

// As where a connector has few sessions, and large files keep them for minutes.
TEST_F(Persistence, AnswersForNoTimeInWhichOthersCameFirst) {
  // Calls 1 to 3 wait 50 s each and end as PENDING, the fourth is refused at once, the fifth
  // succeeds. These 150 s are far beyond the 20 s of an outage, so none of them may be counted.
  // Each of the four failures is followed by one look.
  word = [this] {
    if (calls > 4) return AERROR::SUCCESS;
    const bool is_busy = calls == 4;
    const auto turn = platform::Now() + (is_busy ? 0s : 50s);
    while (platform::Now() < turn) std::this_thread::sleep_for(1ms);
    return is_busy ? AERROR::RETRY : AERROR::PENDING;
  };
  EXPECT_EQ(Ask(), AERROR::SUCCESS);
  EXPECT_EQ(looks, 4);
}

// The network is back only some time after the machine.
TEST_F(Persistence, OutlastsASleepOfTheMachine) {
  bool has_slept = false;
  const auto ask = [&] {
    // True for the first call only. The hour asleep must not use up the patience, which still has
    // to cover the 10 s after waking.
    if (!std::exchange(has_slept, true)) {
      platform::SleepForTest(1h);
      back = platform::Now() + 10s;
    }
    return platform::Now() < back ? AERROR::TIMEDOUT : AERROR::SUCCESS;
  };
  EXPECT_EQ(waits.Persist(server, ask, ask), AERROR::SUCCESS);
}

TEST_F(Persistence, AsksOneQuestionForAllWhoWait) {
  constexpr int kPrograms = 20;
  back = platform::Now() + 15s;
  std::atomic<int> done = 0;
  {
    // The vector ends with this block and joins the threads, so `done` and `looks` are final when
    // they are checked.
    std::vector<std::jthread> programs;
    for (int i = 0; i < kPrograms; ++i) {
      programs.emplace_back([&] {
        const auto answer = [&] {
          ++looks;
          return platform::Now() < back ? AERROR::TIMEDOUT : AERROR::SUCCESS;
        };
        if (waits.Persist(server, answer, answer) == AERROR::SUCCESS) ++done;
      });
    }
  }
  EXPECT_EQ(done, kPrograms);
  EXPECT_LT(looks, 5 * kPrograms);  // Two calls and two looks each, and the questions meanwhile.
}

// Only that may carry out later what it is sent now.
TEST_F(Persistence, CallsAServerSilentThatHangsAndNotOneThatRefusesAll) {
  // Not the server of the fixture, since Listen wants a shared one.
  const auto asked = std::make_shared<test::MemoryServer>(test::kPathIds);
  _FS_FILE_V2 root;
  root.attr = kAttrFolder | kAttrRoot;
  // Whether it has said so by then, asked as often as a program that waits does.
  const auto hears = [&](Silence silence, nanoseconds time) {
    const auto since = platform::AwakeClock::now();
    for (; platform::AwakeClock::now() < since + time; std::this_thread::sleep_for(1ms))
      if (waits.Listen(
              asked, [root] { return root; }, since) == silence)
        return true;
    return false;
  };
  asked->Fail(test::Op::kAny, AERROR::TIMEDOUT, asked->kAlways);
  // Only passes the time in which a silent server would be given up; the next line shows that
  // answers which fail are no silence.
  static_cast<void>(hears(Silence::kTooLong, 25s));
  EXPECT_TRUE(hears(Silence::kNone, 5s));
  waits.NoteOutcome(*asked, AERROR::SUCCESS);
  asked->Heal();
  // From here on calls hang. Silence is short within 5 s, not yet too long 10 s later, but so
  // within another 15 s.
  asked->Hold(test::Op::kAny);
  EXPECT_TRUE(hears(Silence::kShort, 5s));
  EXPECT_FALSE(hears(Silence::kTooLong, 10s));
  EXPECT_TRUE(hears(Silence::kTooLong, 15s));
  EXPECT_FALSE(hears(Silence::kTooLong, 2s)) << "who comes late waits, too";
  EXPECT_TRUE(hears(Silence::kTooLong, 4s));
  asked->Heal();
  platform::AdvanceClockForTest(1min);  // In which nobody asks.
  // A new silence after a quiet minute is counted from its own beginning; otherwise the minute
  // would make it too long at once.
  asked->Hold(test::Op::kAny);
  EXPECT_FALSE(hears(Silence::kTooLong, 10s));
  asked->Heal();
  EXPECT_TRUE(hears(Silence::kNone, 5s));
  // ServerReturn outlives this server, and a later one might get the same address.
  waits.Forget(*asked);
}

// The server answers each look.
TEST_F(Persistence, RepeatsACallAsLongAsThatMayHelp) {
  // `calls` and `waited` are the least and the most that are allowed, both included, since the
  // pauses in between take some time of their own.
  struct Case {
    const char* name;
    AERROR word;
    nanoseconds takes;
    Patience patience;
    std::pair<int, int> calls;
    std::pair<nanoseconds, nanoseconds> waited;
    AERROR result;
  };
  // A refusal is final, a quick fault gets three calls, and a slow one of 18 s only one. The row
  // with `busy_calls` shows that this is a least number: after two calls of 50 s the 60 s are
  // over, and still a third is made, which gives 150 s.
  const Case cases[] = {
      {"a refusal", AERROR::ACCESS_DENIED, 0s, {}, {1, 1}, {0s, 1s}, AERROR::ACCESS_DENIED},
      {"a sign-in", AERROR::AUTH_FAILED, 0s, {}, {1, 1}, {0s, 1s}, AERROR::AUTH_FAILED},
      {"a fault", AERROR::FAILED, 0s, {}, {3, 3}, {0s, 4s}, AERROR::FAILED},
      {"a slow fault", AERROR::FAILED, 18s, {}, {1, 1}, {18s, 20s}, AERROR::FAILED},
      {"a lost line", AERROR::TIMEDOUT, 30s, {}, {2, 2}, {60s, 65s}, AERROR::TIMEDOUT},
      {"busy", AERROR::RETRY, 0s, {}, {5, 12}, {20s, 22s}, AERROR::TIMEDOUT},
      {"a slow busy one", AERROR::RETRY, 15s, {}, {1, 1}, {15s, 18s}, AERROR::TIMEDOUT},
      {"busy, and asks for long pauses",
       AERROR::RETRY,
       50s,
       {.busy = 60s, .busy_calls = 3},
       {3, 3},
       {150s, 160s},
       AERROR::TIMEDOUT},
      {"busy, with patience",
       AERROR::RETRY,
       0s,
       {.busy = 60s},
       {12, 25},
       {60s, 62s},
       AERROR::TIMEDOUT},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    calls = 0;
    word = [&] {
      // The call takes its time by a jump of the clock, so that even 150 s cost the test next to
      // nothing.
      platform::AdvanceClockForTest(one.takes);
      return one.word;
    };
    EXPECT_EQ(Ask(one.patience), one.result);
    EXPECT_THAT(calls.load(),
                testing::AllOf(testing::Ge(one.calls.first), testing::Le(one.calls.second)));
    EXPECT_THAT(waited,
                testing::AllOf(testing::Ge(one.waited.first), testing::Le(one.waited.second)));
  }
}

// Or what somebody saves in the pause would be taken for what the look has found.
TEST_F(Persistence, PausesBeforeTheLookAndNotAfterIt) {
  platform::TimePoint looked;
  nanoseconds since_look{};
  const auto call = [&] {
    // Overwritten by each call, so the check sees the value of the sixth, the one that succeeds. A
    // pause of 4 s between look and call would exceed the 2 s.
    since_look = platform::Now() - looked;
    return ++calls < 6 ? AERROR::RETRY : AERROR::SUCCESS;  // The last pause is of 4 s.
  };
  const auto look = [&] {
    looked = platform::Now();
    return AERROR::SUCCESS;
  };
  EXPECT_EQ(waits.Persist(server, call, look), AERROR::SUCCESS);
  EXPECT_LT(since_look, 2s);
}

TEST_F(Persistence, EndsWithWhatTheLookFinds) {
  // The change may have been carried out although its answer was lost. So a look that fails in
  // such a way ends it, and the change isn't sent a second time.
  const auto lost = [this] { return ++calls, AERROR::TIMEDOUT; };
  for (const AERROR found : {AERROR::FILE_NOT_FOUND, AERROR::ALREADY_EXISTS, AERROR::AUTH_FAILED}) {
    calls = 0;
    EXPECT_EQ(waits.Persist(server, lost, [found] { return found; }), found);
    EXPECT_EQ(calls, 1);
  }
}

// Or the drive would look at the server's copy of each file that waits.
TEST_F(Persistence, TakesNoCallThatOthersCameBeforeForAnOutage) {
  // Taken before both outcomes, so that only their kind can make the difference, not their order.
  const Moment before;
  waits.NoteOutcome(server, AERROR::PENDING);
  EXPECT_FALSE(waits.MayHaveMissedOthersWork(server, before));
  waits.NoteOutcome(server, AERROR::TIMEDOUT);
  EXPECT_TRUE(waits.MayHaveMissedOthersWork(server, before));
}

// An answer is as old as the question, and somebody may have saved the file since.
TEST(LookBeforeChange, AsksAgainOnceWhenAnAnswerComesLateUnlessAllDo) {
  for (const bool are_others_quick : {false, true}) {
    test::MemoryServer server(test::kPathIds);
    server.Put("f", "data");
    ServerReturn::Instance().Forget(server);
    server.OnCall(test::Op::kInfo, [&](const test::Call&) {
      // No more than 4 questions are expected, so each answer takes 3 s.
      if (server.Count(test::Op::kInfo) < 9) platform::AdvanceClockForTest(3s);
      // Noted with the present time as that of the question: somebody else's answer that took no
      // time at all.
      if (are_others_quick) ServerReturn::Instance().NoteAnswerTime(server, platform::Now());
      return AERROR::SUCCESS;
    });
    // The count goes on over both rounds. The first look asks twice; the second asks twice again
    // (4) if others had quick answers, and else once (3), as asking again wouldn't be quicker.
    for (const int questions : {2, are_others_quick ? 4 : 3}) {
      _FS_FILE_V2 item;
      item.attr = kAttrFile;
      EXPECT_EQ(LookUpItem(server, server.IdOf("f"), item, &item), AERROR::SUCCESS);
      EXPECT_EQ(server.Count(test::Op::kInfo), questions);
    }
  }
}

TEST(LookBeforeChange, AsksAgainWhereReadersHaveHadQuickAnswersSince) {
  test::MemoryServer server(test::kPathIds);
  server.Put("f", "data");
  ServerReturn::Instance().Forget(server);
  bool is_slow = true;
  server.OnCall(test::Op::kInfo, [&](const test::Call&) {
    if (is_slow) platform::AdvanceClockForTest(3s);
    return AERROR::SUCCESS;
  });
  _FS_FILE_V2 item;
  item.attr = kAttrFile;
  EXPECT_EQ(LookUpItem(server, server.IdOf("f"), item, &item), AERROR::SUCCESS);
  is_slow = false;
  EXPECT_EQ(RefreshItem(server, server.IdOf("f"), &item, nullptr), AERROR::SUCCESS);
  is_slow = true;
  EXPECT_EQ(LookUpItem(server, server.IdOf("f"), item, &item), AERROR::SUCCESS);
  // Two for the first slow look, one for the quick refresh, and two for the last look. Without the
  // quick answer in between the last would ask only once, which makes 4.
  EXPECT_EQ(server.Count(test::Op::kInfo), 5);
}

}  // namespace
