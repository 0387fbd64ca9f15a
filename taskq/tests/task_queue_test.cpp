#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <latch>
#include <stdexcept>
#include <thread>

#include "common/scope_exit.h"
#include "taskq/taskq.h"
#include "tests/support/recording_log.h"
#include "tests/support/support.h"

namespace {

using enum ASYNCQ_PRIORITY;

// Deletes itself, as jobs may: the address sanitizer sees a queue that touches it afterwards.
class Job final : public IAsyncObj {
 public:
  Job(std::function<void()> process, std::function<void()> canceled)
      : process_(std::move(process)), canceled_(std::move(canceled)) {}

  void Process(void* context) override { End(process_, context); }
  void Canceled(void* context) override { End(canceled_, context); }

 private:
  void End(const std::function<void()>& action, void* context) {
    const std::unique_ptr<Job> self(this);
    EXPECT_EQ(context, this);
    action();
  }

  std::function<void()> process_, canceled_;
};

std::shared_ptr<IAsyncQ> MakeQueue(int threads, int running_cap = 0) {
  IAsyncQ* queue = nullptr;
  EXPECT_TRUE(InitAsyncQ(threads, &queue, running_cap));
  return ShareRefObject(queue);
}

AERROR Add(
    IAsyncQ& queue, std::function<void()> process, ASYNCQ_PRIORITY priority = kNormal,
    std::function<void()> canceled = [] {}) {
  auto* job = new Job(std::move(process), std::move(canceled));
  const AERROR result = queue.Queue(job, job, priority);
  if (result != AERROR::SUCCESS) delete job;
  return result;
}

TEST(TaskQueue, RunsHighBeforeNormalEachInOrder) {
  std::latch started(1), go(1), done(1);
  std::string order;
  const auto queue = MakeQueue(1);
  Add(*queue, [&] { started.count_down(), go.wait(); });
  started.wait();
  Add(*queue, [&] { order += 'a'; });
  Add(
      *queue, [&] { order += 'X'; }, kHigh);
  Add(
      *queue, [&] { order += 'b'; }, static_cast<ASYNCQ_PRIORITY>(7));
  Add(
      *queue, [&] { order += 'Y'; }, kHigh);
  Add(*queue, [&] { done.count_down(); });
  go.count_down();
  done.wait();
  EXPECT_EQ(order, "XYab");
}

TEST(TaskQueue, RunsAsManyAtOnceAsTheCapAllows) {
  for (const auto& [cap, expected] : {std::pair{2, 2}, {0, 4}, {9, 4}}) {
    std::atomic<int> started = 0;
    std::latch go(1);
    const auto queue = MakeQueue(4, cap);
    for (int i = 0; i < 8; ++i) Add(*queue, [&] { ++started, go.wait(); });
    EXPECT_TRUE(test::Eventually([&] { return started >= expected; }));
    EXPECT_FALSE(
        test::Eventually([&] { return started > expected; }, std::chrono::milliseconds(50)));
    go.count_down();
    EXPECT_TRUE(test::Eventually([&] { return started == 8; }));
  }
}

TEST(TaskQueue, UninitializeCancelsTheWaitingAndWaitsForTheRunning) {
  std::latch started(1), canceled(2);
  std::atomic<bool> finished = false;
  const auto queue = MakeQueue(1);
  Add(*queue, [&] {
    started.count_down();
    canceled.wait();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    finished = true;
  });
  started.wait();
  const auto must_not_run = [] { ADD_FAILURE(); };
  for (const ASYNCQ_PRIORITY priority : {kNormal, kHigh}) {
    Add(*queue, must_not_run, priority, [&] {
      EXPECT_EQ(Add(*queue, must_not_run, kNormal, must_not_run), AERROR::ASYNCQ_STOPPED);
      queue->Uninitialize();
      canceled.count_down();
    });
  }
  queue->Uninitialize();
  EXPECT_TRUE(finished);
}

TEST(TaskQueue, AJobMayStopItsOwnQueue) {
  std::latch stopped(1);
  const auto queue = MakeQueue(2);
  Add(*queue, [&] { queue->Uninitialize(), stopped.count_down(); });
  stopped.wait();
  EXPECT_EQ(Add(*queue, [] {}), AERROR::ASYNCQ_STOPPED);
}

TEST(TaskQueue, EveryAcceptedJobEndsExactlyOnceWhileItStops) {
  std::atomic<int> accepted = 0, ended = 0;
  const auto queue = MakeQueue(4);
  const auto end = [&] { ++ended; };
  {
    std::vector<std::jthread> producers;
    for (int i = 0; i < 4; ++i) {
      producers.emplace_back([&] {
        while (Add(*queue, end, kNormal, end) == AERROR::SUCCESS) ++accepted;
      });
    }
    EXPECT_TRUE(test::Eventually([&] { return accepted > 1000; }));
    queue->Uninitialize();
  }
  EXPECT_EQ(ended, accepted);
}

TEST(TaskQueue, LogsAnExceptionAndGoesOn) {
  test::RecordingLog log;
  ASSERT_TRUE(AsyncQ_BindLogger(&log));
  const ScopeExit unbind(AsyncQ_UnbindLogger);
  std::latch done(1);
  const auto queue = MakeQueue(1);
  Add(*queue, [] { throw std::runtime_error("out of luck"); });
  Add(*queue, [] { throw AERROR::TIMEDOUT; });
  Add(*queue, [&] { done.count_down(); });
  done.wait();
  EXPECT_THAT(log.Text(), testing::HasSubstr("out of luck"));
  EXPECT_THAT(log.Text(), testing::HasSubstr("AERROR::TIMEDOUT"));
}

TEST(TaskQueue, RefusesWhatCannotRun) {
  EXPECT_EQ(MakeQueue(0), nullptr);
  EXPECT_EQ(MakeQueue(1)->Queue(nullptr, nullptr, kNormal), AERROR::ASYNCQ_NULLOBJECT);
}

}  // namespace
