#include "ui/ipc/bootstrap.h"

#include <gmock/gmock.h>

#include <deque>

#include "ui/ffi/tests/fake_channels.h"
#include "ui/ipc/channels.h"
#include "ui/ipc/log_settings.h"
#include "ui/log/log_path.h"
#include "ui/log/tests/log_capture.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

class BootstrapTest : public testing::Test {
 protected:
  BootstrapTest() {
    agent_->on_send = [](const JsonObject&) { return Ready(test::Reply(6)); };
    gate_.Watch(&gate_, [this] { states_.push_back(gate_.state().toString().mid(15).chopped(1)); });
  }

  void Start() {
    gate_.start();
    AwaitProbe();
  }
  void AwaitProbe() {
    ASSERT_TRUE(test::RunUntil([&] { return states_.back() != "loadingLibrary"; }));
    test::Settle();
  }

  const LogCapture log_;
  test::ManualClock clock_;
  const std::shared_ptr<test::FakeAgentChannel> agent_ = std::make_shared<test::FakeAgentChannel>();
  std::shared_ptr<test::FakeFsChannel> fs_ = std::make_shared<test::FakeFsChannel>();
  Channels channels_{[this] { return agent_; }, [this] { return fs_; }};
  bool libraries_there_ = true;
  Bootstrap gate_{channels_, clock_, [this] {
                    if (!libraries_there_) throw std::runtime_error("the report");
                  }};
  std::vector<QString> states_;
  const Completer<> later_;
};

TEST_F(BootstrapTest, TellsEachNewStatusOnce) {
  std::deque<int> statuses{2, 2, -1, 3, 3, 6};
  agent_->on_send = [&](const JsonObject&) {
    const int status = statuses.front();
    statuses.pop_front();
    if (status < 0) throw AgentChannelException("lost");
    return Ready(test::Reply(status));
  };
  Start();
  clock_.Advance(2500ms);
  EXPECT_THAT(states_, ElementsAre("loadingLibrary", "connectingAgent", "waitingAgentReady",
                                   "waitingAgentReady, agentStatus: 2",
                                   "waitingAgentReady, agentStatus: 3", "initFs", "ready"));
}

TEST_F(BootstrapTest, EndsWithoutALibrary) {
  libraries_there_ = false;
  Start();
  EXPECT_EQ(states_.back(), "loadingLibrary, failure: libraryNotFound");
  EXPECT_TRUE(log_.Has("the report"));
}

TEST_F(BootstrapTest, TriesToConnectForAMinute) {
  std::vector<int> seconds;
  agent_->on_connect = [&]() -> Task<> {
    seconds.push_back(clock_.Elapsed() / 1s);
    throw AgentChannelException("down");
  };
  Start();
  clock_.Advance(100s);
  EXPECT_THAT(seconds, ElementsAre(0, 1, 3, 7, 12, 17, 22, 27, 32, 37, 42, 47, 52, 57));
  EXPECT_EQ(states_.back(), "connectingAgent, failure: agentUnreachable");
}

TEST_F(BootstrapTest, DoesNotQueueBehindAStuckConnect) {
  agent_->on_connect = [&] { return later_.Wait(); };
  Start();
  clock_.Advance(89s);
  EXPECT_EQ(states_.back(), "connectingAgent");
  clock_.Advance(1s);
  later_.Complete();
  test::Settle();
  EXPECT_EQ(states_.back(), "connectingAgent, failure: agentConnectStuck");
}

TEST_F(BootstrapTest, GivesUpOnAnAgentThatNeverGetsReady) {
  agent_->on_send = [](const JsonObject&) { return Ready(test::Reply(3)); };
  Start();
  clock_.Advance(120s);
  EXPECT_EQ(states_.back(), "waitingAgentReady, failure: agentNotReady, agentStatus: 3");
  EXPECT_EQ(agent_->sent.size(), 240u);
}

TEST_F(BootstrapTest, ARetryIsNotDisturbedByTheRunBeforeIt) {
  fs_->on_init = [&] { return later_.Wait(); };
  Start();
  clock_.Advance(10s);
  EXPECT_EQ(states_.back(), "initFs, failure: fsInitFailed");
  gate_.retry();
  AwaitProbe();
  EXPECT_EQ(states_.back(), "initFs");

  int events = 0;
  QObject::connect(&channels_.fs(), &FsChannel::received, [&] { ++events; });
  fs_ = std::make_shared<test::FakeFsChannel>();
  gate_.retry();
  AwaitProbe();
  clock_.Advance(20s);
  EXPECT_EQ(states_.back(), "ready");
  fs_->Publish(JsonOf({{"cmd", "fs_event"}}));
  EXPECT_EQ(events, 1);
  later_.Complete();
  test::Settle();
}

TEST_F(BootstrapTest, TakesOverTheAgentsLogLevelWhenItIsThrough) {
  JsonObject settings =
      JsonOf({{"loglevel", "DEBUG "}, {"log_path", tsLogFolder()->toStdString() + "/\\"}});
  agent_->on_send = [&](const JsonObject&) {
    return Ready(test::Reply(6, JsonOf({{"data", settings}})));
  };
  followLogSettings(gate_, channels_.agent());
  Start();
  EXPECT_EQ(TsLog::level(), TsLogLevel::debug);
  EXPECT_FALSE(log_.Has("log_path 불일치"));

  settings = JsonOf({{"loglevel", "loud"}, {"log_path", "/elsewhere"}});
  gate_.retry();
  AwaitProbe();
  EXPECT_TRUE(log_.Has("알 수 없는 loglevel=\"loud\" — 현재 레벨(DEBUG) 유지"));
  EXPECT_TRUE(log_.Has("log_path 불일치"));
}

}  // namespace
}  // namespace ui
