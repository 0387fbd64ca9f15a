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
    agent_->onSend = [](const JsonObject&) { return readyTask(test::reply(6)); };
    gate_.watch(&gate_, [this] { states_.push_back(gate_.state().toString().mid(15).chopped(1)); });
  }

  void start() {
    gate_.start();
    awaitProbe();
  }
  void awaitProbe() {
    ASSERT_TRUE(test::RunUntil([&] { return states_.back() != "loadingLibrary"; }));
    test::settle();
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
  agent_->onSend = [&](const JsonObject&) {
    const int status = statuses.front();
    statuses.pop_front();
    if (status < 0) throw AgentChannelException("lost");
    return readyTask(test::reply(status));
  };
  start();
  clock_.advance(2500ms);
  EXPECT_THAT(states_, ElementsAre("loadingLibrary", "connectingAgent", "waitingAgentReady",
                                   "waitingAgentReady, agentStatus: 2",
                                   "waitingAgentReady, agentStatus: 3", "initFs", "ready"));
}

TEST_F(BootstrapTest, EndsWithoutALibrary) {
  libraries_there_ = false;
  start();
  EXPECT_EQ(states_.back(), "loadingLibrary, failure: libraryNotFound");
  EXPECT_TRUE(log_.has("the report"));
}

TEST_F(BootstrapTest, TriesToConnectForAMinute) {
  std::vector<int> seconds;
  agent_->onConnect = [&]() -> Task<> {
    seconds.push_back(clock_.elapsed() / 1s);
    throw AgentChannelException("down");
  };
  start();
  clock_.advance(100s);
  EXPECT_THAT(seconds, ElementsAre(0, 1, 3, 7, 12, 17, 22, 27, 32, 37, 42, 47, 52, 57));
  EXPECT_EQ(states_.back(), "connectingAgent, failure: agentUnreachable");
}

TEST_F(BootstrapTest, DoesNotQueueBehindAStuckConnect) {
  agent_->onConnect = [&] { return later_.wait(); };
  start();
  clock_.advance(89s);
  EXPECT_EQ(states_.back(), "connectingAgent");
  clock_.advance(1s);
  later_.complete();
  test::settle();
  EXPECT_EQ(states_.back(), "connectingAgent, failure: agentConnectStuck");
}

TEST_F(BootstrapTest, GivesUpOnAnAgentThatNeverGetsReady) {
  agent_->onSend = [](const JsonObject&) { return readyTask(test::reply(3)); };
  start();
  clock_.advance(120s);
  EXPECT_EQ(states_.back(), "waitingAgentReady, failure: agentNotReady, agentStatus: 3");
  EXPECT_EQ(agent_->sent.size(), 240u);
}

TEST_F(BootstrapTest, ARetryIsNotDisturbedByTheRunBeforeIt) {
  fs_->onInit = [&] { return later_.wait(); };
  start();
  clock_.advance(10s);
  EXPECT_EQ(states_.back(), "initFs, failure: fsInitFailed");
  gate_.retry();
  awaitProbe();
  EXPECT_EQ(states_.back(), "initFs");

  int events = 0;
  QObject::connect(&channels_.fs(), &FsChannel::received, [&] { ++events; });
  fs_ = std::make_shared<test::FakeFsChannel>();
  gate_.retry();
  awaitProbe();
  clock_.advance(20s);
  EXPECT_EQ(states_.back(), "ready");
  fs_->publish(JsonOf({{"cmd", "fs_event"}}));
  EXPECT_EQ(events, 1);
  later_.complete();
  test::settle();
}

TEST_F(BootstrapTest, TakesOverTheAgentsLogLevelWhenItIsThrough) {
  JsonObject settings =
      JsonOf({{"loglevel", "DEBUG "}, {"log_path", tsLogFolder()->toStdString() + "/\\"}});
  agent_->onSend = [&](const JsonObject&) {
    return readyTask(test::reply(6, JsonOf({{"data", settings}})));
  };
  followLogSettings(gate_, channels_.agent());
  start();
  EXPECT_EQ(TsLog::level(), TsLogLevel::debug);
  EXPECT_FALSE(log_.has("log_path 불일치"));

  settings = JsonOf({{"loglevel", "loud"}, {"log_path", "/elsewhere"}});
  gate_.retry();
  awaitProbe();
  EXPECT_TRUE(log_.has("알 수 없는 loglevel=\"loud\" — 현재 레벨(DEBUG) 유지"));
  EXPECT_TRUE(log_.has("log_path 불일치"));
}

}  // namespace
}  // namespace ui
