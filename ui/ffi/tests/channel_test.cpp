// The real client libraries, against control servers whose answers the tests choose.
#include <gmock/gmock.h>

#include <atomic>

#include "clientlib/tests/control_server.h"
#include "common/json_of.h"
#include "ui/ffi/agent_channel.h"
#include "ui/ffi/bindings.h"
#include "ui/ffi/command_exchange.h"
#include "ui/ffi/fs_channel.h"
#include "ui/log/tests/log_capture.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

using test::await;
using test::RunUntil;
using testing::HasSubstr;
using testing::ThrowsMessage;

std::string envelope(const std::string& request, const JsonObject& data) {
  const std::string cmd = JsonObject(request).TextAt("cmd");
  return JsonOf({{"cmd", "result"}, {"response_of", cmd}, {"data", data}}).ToText();
}

// An event that is published before the subscription has arrived is lost.
template <class Events>
void awaitSubscription(ControlServer& server, Events& events) {
  ASSERT_TRUE(test::Eventually([&] {
    server.Publish(R"({"cmd":"hello"})");
    return RunUntil([&] { return !events.empty(); }, std::chrono::milliseconds(50));
  }));
  server.Publish(R"({"cmd":"begin"})");
  ASSERT_TRUE(RunUntil([&] { return events.back().cmd == "begin"; }));
  events.clear();
}

class AgentChannelTest : public testing::Test {
 protected:
  AgentChannelTest() {
    QObject::connect(channel_.get(), &AgentChannel::received,
                     [this](const AgentEvent& event) { events_.push_back(event); });
  }
  ~AgentChannelTest() override { await(channel_->shutdown()); }

  const LogCapture log_;
  std::atomic<int> requests_ = 0;
  ControlServer agent_{"tsagent.ini", [this](const std::string& request) {
                         ++requests_;
                         const std::string padding(JsonObject(request).NumberAt("size"), 'x');
                         return envelope(request, JsonOf({{"code", -7}, {"padding", padding}}));
                       }};
  const std::shared_ptr<AgentChannel> channel_ = newFfiAgentChannel();
  std::vector<AgentEvent> events_;
};

TEST_F(AgentChannelTest, SendsOnlyBetweenConnectAndShutdown) {
  const JsonObject request = JsonOf({{"cmd", "connect"}, {"owner", "t0ken"}});
  EXPECT_THROW(await(channel_->send(request)), AgentChannelException);
  await(channel_->connect());
  const IpcEnvelope reply = await(channel_->send(request));
  EXPECT_EQ(reply.responseOf, "connect");
  EXPECT_EQ(reply.code, -7);
  EXPECT_TRUE(log_.has("send payload="));
  EXPECT_FALSE(log_.has("t0ken"));
  await(channel_->shutdown());
  EXPECT_THROW(await(channel_->send(request)), AgentChannelException);
  EXPECT_THROW(await(channel_->connect()), AgentChannelException);
}

TEST_F(AgentChannelTest, ALongReplyRepeatsOnlyAHarmlessQuestion) {
  await(channel_->connect());
  for (const auto& [cmd, times] :
       {std::pair("add_drive", 1), {"get_drives_list", 1}, {"get_settings", 2}}) {
    requests_ = 0;
    const IpcEnvelope reply = await(channel_->send(JsonOf({{"cmd", cmd}, {"size", 100000}})));
    EXPECT_EQ(reply.data.TextAt("padding").size(), 100000u);
    EXPECT_EQ(requests_, times) << cmd;
  }
}

TEST_F(AgentChannelTest, DeliversEventsInOrderAndDropsWhatIsNone) {
  await(channel_->connect());
  awaitSubscription(agent_, events_);
  for (const char* text : {"[1]", R"({"cmd":""})", R"({"cmd":5})", "no", "\xff"})
    agent_.Publish(text);
  for (int i = 0; i < 200; ++i) agent_.Publish(JsonOf({{"cmd", "push_msg"}, {"n", i}}).ToText());
  ASSERT_TRUE(RunUntil([&] { return events_.size() == 200; }));
  for (int i = 0; i < 200; ++i) EXPECT_EQ(events_[i].raw.NumberAt("n"), i);
  EXPECT_EQ(log_.count("이벤트 JSON 해석 실패"), 4);
  EXPECT_EQ(log_.count("한 건을 버린다"), 1);
}

TEST_F(AgentChannelTest, AShutdownDuringConnectLeavesTheNextChannelItsSession) {
  Task<> connecting = channel_->connect();
  spawn(channel_->shutdown());
  const auto next = newFfiAgentChannel();
  await(next->connect());
  EXPECT_THAT([&] { await(std::move(connecting)); },
              ThrowsMessage<AgentChannelException>(HasSubstr("shutdown()")));
  EXPECT_EQ(await(next->send(JsonOf({{"cmd", "a"}}))).code, -7);
  await(next->shutdown());
}

TEST(CommandExchange, GivesUpOnALibraryThatNeverHasEnough) {
  const std::tuple<int, int, int, const char*> cases[] = {
      {-2, 1, 4, "3회"},
      {-2, 0, 1, "늘지 않았습니다 (4096 → 4096 바이트). (rc=-2)"},
      {-2, 1 << 26, 1, "상한을 넘었습니다"},
      {-1, 0, 1, "타임아웃(1000ms)"}};
  for (const auto& [rc, growth, expected_calls, message] : cases) {
    int calls = 0;
    const auto send = [&, rc = rc, growth = growth](const char*, char*, int* size, int) {
      ++calls;
      *size += growth;
      return rc;
    };
    EXPECT_THAT([&] { sendCommandWithRetry(send, "{}", 4096, 1000); },
                ThrowsMessage<AgentChannelException>(HasSubstr(message)));
    EXPECT_EQ(calls, expected_calls);
  }
}

TEST(IpcEnvelope, RefusesWhatIsNoEnvelope) {
  const std::pair<const char*, const char*> cases[] = {
      {"no", "JSON 이 아니다"},
      {"[]", "최상위가"},
      {"{}", "봉투 형식"},
      {R"({"cmd":"result","response_of":"a","data":{}})", "봉투 형식"},
      {R"({"cmd":"result","response_of":"a","data":{"code":"0"}})", "봉투 형식"}};
  for (const auto& [text, reason] : cases) {
    EXPECT_THAT([text = text] { IpcEnvelope::parse(text); },
                ThrowsMessage<IpcEnvelopeFormatException>(HasSubstr(reason)));
  }
  EXPECT_EQ(IpcEnvelope::parse(R"({"cmd":"r","response_of":"a","data":{"code":-1.9}})").code, -1);
}

TEST(FsChannel, RetriesWhileTheServiceIsDownLeaveOneSession) {
  const LogCapture log;
  for (int retry = 0; retry < 20; ++retry) {
    const auto given_up = newFfiFsChannel();
    Task<> waiting = given_up->init();
    if (retry % 2) test::settle();
    spawn(given_up->shutdown());
  }
  const auto channel = newFfiFsChannel();
  std::vector<FsEvent> events;
  QObject::connect(channel.get(), &FsChannel::received,
                   [&](const FsEvent& event) { events.push_back(event); });
  Task<> opening = channel->init();
  ASSERT_TRUE(RunUntil([&] { return log.count("TS3_INIT 실패") == 20; }));

  ControlServer service("ts3svc.ini", [](const std::string& request) {
    return envelope(request, JsonOf({{"ret_code", 1}}));
  });
  await(std::move(opening));
  awaitSubscription(service, events);
  service.Publish(R"({"cmd":"fs_event","data":{"method":"upload"}})");
  service.Publish("[]");
  service.Publish(R"({"cmd":"last","data":{"method":5}})");
  ASSERT_TRUE(RunUntil([&] { return !events.empty() && events.back().cmd == "last"; }));
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(events[0].method, "upload");
  EXPECT_EQ(events[1].method, "");

  await(channel->shutdown());
  EXPECT_EQ(Ts3ApiBindings().TS3_PROTOCOL_DESTROY(1), -100);
}

TEST(FsChannel, AShutdownThatMeetsTheSuccessClosesTheSession) {
  ControlServer service("ts3svc.ini", [](const std::string& request) {
    return envelope(request, JsonOf({{"ret_code", 1}}));
  });
  const auto channel = newFfiFsChannel();
  Task<> opening = channel->init();
  // The loop stands still meanwhile, so the channel has not heard of its success.
  ASSERT_TRUE(test::Eventually([] { return Ts3ApiBindings().TS3_PROTOCOL_DESTROY(1) == 1; }));
  await(channel->shutdown());
  EXPECT_THROW(await(std::move(opening)), FsChannelException);
  EXPECT_EQ(Ts3ApiBindings().TS3_PROTOCOL_DESTROY(1), -100);
}

}  // namespace
}  // namespace ui
