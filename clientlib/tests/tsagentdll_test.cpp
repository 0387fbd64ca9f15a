#include "clientlib/tsagentdll.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <future>

#include "clientlib/tests/control_server.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

std::optional<EventLog> g_first, g_second;
void First(const char* text) { g_first->Add(text); }
void Second(const char* text) { g_second->Add(text); }

class AgentLibrary : public testing::Test {
 protected:
  AgentLibrary() {
    std::filesystem::remove(GetSettingsPath("tsagent.ini"));
    g_first.emplace();
    g_second.emplace();
  }
  ~AgentLibrary() override { SHUTDOWN(); }

  void StartAgent() {
    agent_.emplace("tsagent.ini", [](const std::string& request) { return "re: " + request; });
  }

  int Send() { return SEND_COMMAND("hi", reply_, &size_, 30'000); }

  std::optional<ControlServer> agent_;
  char reply_[16] = "";
  int size_ = sizeof reply_;
};

TEST_F(AgentLibrary, WaitsForAnAgentThatStartsAndCopiesRepliesThatFit) {
  auto opening = std::async(INIT, First, 0);
  EXPECT_EQ(opening.wait_for(300ms), std::future_status::timeout);
  EXPECT_EQ(Send(), agent_result::kFailed);
  StartAgent();
  ASSERT_EQ(opening.get(), 0);
  size_ = 6;
  EXPECT_EQ(Send(), agent_result::kReplyTooLong);
  EXPECT_STREQ(reply_, "");
  EXPECT_EQ(size_, 7);
  EXPECT_EQ(Send(), 0);
  EXPECT_STREQ(reply_, "re: hi");
  SHUTDOWN();
  EXPECT_EQ(Send(), agent_result::kFailed);
}

TEST_F(AgentLibrary, GivesUpOnAnAgentThatHasGone) {
  StartAgent();
  agent_.reset();
  EXPECT_EQ(INIT(First, 200), agent_result::kFailed);
  auto opening = std::async(INIT, First, -1);
  EXPECT_TRUE(test::Eventually([&] {
    SHUTDOWN();
    return opening.wait_for(0s) == std::future_status::ready;
  }));
  EXPECT_EQ(opening.get(), agent_result::kFailed);
}

TEST_F(AgentLibrary, EventsGoToTheLatestCallbackAlsoAfterARestart) {
  StartAgent();
  ASSERT_EQ(INIT(First, -1), 0);
  agent_->Publish("1");
  ASSERT_TRUE(g_first->Await(1));
  ASSERT_EQ(INIT(Second, -1), 0);
  agent_->Publish("2");
  ASSERT_TRUE(g_second->Await(1));
  EXPECT_THAT(g_first->All(), ElementsAre("1"));

  StartAgent();
  EXPECT_EQ(Send(), 0);
  EXPECT_TRUE(test::Eventually([&] {
    agent_->Publish("3");
    return g_second->All().back() == "3";
  }));
  EXPECT_EQ(std::ranges::count(g_second->All(), "2"), 1);
}

}  // namespace
