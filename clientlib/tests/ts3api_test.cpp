// Against a server of the test's own; tests/system has the real service.
#include "clientlib/ts3api.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>

#include "clientlib/tests/control_server.h"
#include "common/control/result_codes.h"
#include "common/json_of.h"
#include "common/stop_signal.h"
#include "tests/support/recording_log.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

class Ts3Api : public testing::Test {
 protected:
  ~Ts3Api() override {
    while (TS3_SHUTDOWN() == 0) {
    }
    released_.Stop();
  }

  void StartServer(const std::string& product = GetSDKName()) {
    server_.emplace("ts3svc.ini", [this, product](const std::string& text) {
      const JsonObject request(text);
      if (request.TextAt("cmd") == "check_sdk_name") {
        const bool same = request.TextAt("data/key") == product;
        return JsonOf({{"data", JsonOf({{"ret_code", same}})}}).ToText();
      }
      requests_.Add(text.c_str());
      if (request.TextAt("cmd") == "hang") released_.WaitFor(1min);
      return request.TextAt("data/channel", R"({"data":{"ret_code":0,"result":"four"}})");
    });
  }

  void Open() {
    StartServer();
    ASSERT_EQ(TS3_INIT(nullptr), 0);
  }

  static void Record(const char* text, void* log) { static_cast<EventLog*>(log)->Add(text); }

  StopSignal released_;
  EventLog requests_, first_, second_;
  std::optional<ControlServer> server_;
};

TEST_F(Ts3Api, WaitsForTheServiceAndCountsItsOpenings) {
  EXPECT_EQ(TS3_PROTOCOL_DESTROY(1), ret_code::kNotOpen);
  EXPECT_EQ(TS3_ADD_CALLBACK(Record, &first_, {}), ret_code::kNotOpen);
  auto one = std::async(TS3_INIT, "one"), other = std::async(TS3_INIT, "other");
  EXPECT_EQ(one.wait_for(300ms), std::future_status::timeout);
  StartServer();
  EXPECT_EQ(one.get(), 0);
  EXPECT_EQ(other.get(), 0);
  EXPECT_EQ(TS3_SHUTDOWN(), 0);
  EXPECT_EQ(TS3_PROTOCOL_DESTROY(1), 0);
  EXPECT_EQ(TS3_SHUTDOWN(), 0);
  EXPECT_EQ(TS3_PROTOCOL_DESTROY(1), ret_code::kNotOpen);
  EXPECT_EQ(TS3_SHUTDOWN(), ret_code::kNotOpen);
}

TEST_F(Ts3Api, AShutdownEndsEveryWait) {
  auto opening = std::async(TS3_INIT, "");
  EXPECT_TRUE(test::Eventually([&] {
    TS3_SHUTDOWN();
    return opening.wait_for(0s) == std::future_status::ready;
  }));
  EXPECT_EQ(opening.get(), ret_code::kException);

  Open();
  char* reply = nullptr;
  EXPECT_EQ(TS3_REQUEST(R"({"cmd":"hang"})", &reply, 50), ret_code::kNoAnswer);
  auto hanging = std::async(TS3_REQUEST, R"({"cmd":"hang","n":2})", &reply, -1);
  EXPECT_TRUE(test::Eventually(
      [&] { return std::ranges::count(requests_.All(), R"({"cmd":"hang","n":2})"); }));
  EXPECT_EQ(TS3_PROTOCOL_DESTROY(1), 0) << "requests overlap";
  TS3_SHUTDOWN();
  EXPECT_EQ(hanging.get(), ret_code::kNoAnswer);
}

TEST_F(Ts3Api, RefusesTheServiceOfAnotherProduct) {
  test::RecordingLog log;
  BindLogger(&log);
  TS3_SET_LOGMODULE("[CLIENT    ]");
  StartServer("Another");
  EXPECT_EQ(TS3_INIT(""), ret_code::kException);
  UnbindLogger();
  EXPECT_THAT(log.Text(), testing::HasSubstr("[CLIENT    ] The mount service is another"));
  EXPECT_EQ(TS3_SHUTDOWN(), ret_code::kNotOpen);
  Open();
}

TEST_F(Ts3Api, BadArgumentsAndRepliesAreErrors) {
  Open();
  int length = 0;
  EXPECT_EQ(TFLS_CREATE_SESSION("c", nullptr), ret_code::kBadArgument);
  EXPECT_EQ(TS3_FSKIT_STATUS(nullptr, nullptr), ret_code::kBadArgument);
  EXPECT_EQ(TS3_PROTOCOL_CREATE("dav", "{", "{}", "", nullptr, &length), ret_code::kBadArgument);
  EXPECT_THAT(requests_.All(), testing::IsEmpty());
  // This server's reply is the channel's name.
  for (const char* reply :
       {"{}", "<", R"({"data":null})", R"({"data":{}})", R"({"data":{"ret_code":"0"}})"}) {
    EXPECT_EQ(TFLS_DESTROY_SESSION(reply), ret_code::kBadArgument) << reply;
  }
}

TEST_F(Ts3Api, ATextFillsItsBufferExactlyOrNotAtAll) {
  Open();
  char text[] = "-----";
  int length = 3;
  EXPECT_EQ(TS3_PROTOCOL_COMMAND(1, "list", "no JSON", text, &length), ret_code::kBufferTooSmall);
  EXPECT_STREQ(text, "-----");
  EXPECT_EQ(TS3_PROTOCOL_COMMAND(1, "list", "{}", text, &length), 0);
  EXPECT_STREQ(text, "four-");
  EXPECT_THAT(
      requests_.All(),
      ElementsAre(R"({"cmd":"protocol_command","connect_id":1,"data":{"cmd":"list"}})",
                  R"({"cmd":"protocol_command","connect_id":1,"data":{"cmd":"list","param":{}}})"));
}

TEST_F(Ts3Api, AReceiverMayAskRemoveOthersAndShutDown) {
  Open();
  static constexpr TS3Receiver kRemoving = [](const char* text, void* log) {
    EXPECT_EQ(TS3_PROTOCOL_DESTROY(1), 0);
    TS3_REMOVE_CALLBACK(Record, log);
    Record(text, log);
  };
  static constexpr TS3Receiver kLast = [](const char* text, void* log) {
    EXPECT_EQ(TS3_SHUTDOWN(), 0);
    Record(text, log);
  };
  TS3_ADD_CALLBACK(kRemoving, &first_, {});
  TS3_ADD_CALLBACK(Record, &first_, {});
  TFLS_ADD_CALLBACK(kLast, &second_, {});
  for (const char* event : {"1", R"({"cmd":"tfls"})", "3"}) server_->Publish(event);
  ASSERT_TRUE(second_.Await(1));
  TFLS_REMOVE_CALLBACK(kLast, &second_);

  ASSERT_EQ(TS3_INIT(""), 0);
  TS3_ADD_CALLBACK(Record, &second_, {});
  server_->Publish("4");
  ASSERT_TRUE(second_.Await(2));
  EXPECT_THAT(first_.All(), ElementsAre("1"));
  EXPECT_THAT(second_.All(), ElementsAre(R"({"cmd":"tfls"})", "4"));
}

// A receiver that is held up.
struct SlowCall {
  static void Run(const char*, void* context) {
    static_cast<SlowCall*>(context)->entered.Stop();
    static_cast<SlowCall*>(context)->may_leave.WaitFor(1min);
  }

  StopSignal entered, may_leave;
};

TEST_F(Ts3Api, RemovingAReceiverWaitsForItsCall) {
  Open();
  SlowCall call;
  TS3_ADD_CALLBACK(SlowCall::Run, &call, {});
  server_->Publish("{}");
  ASSERT_TRUE(call.entered.WaitFor(30s));
  auto removal = std::async(TS3_REMOVE_CALLBACK, SlowCall::Run, &call);
  EXPECT_EQ(removal.wait_for(200ms), std::future_status::timeout);
  call.may_leave.Stop();
}

TEST_F(Ts3Api, AClientThatIsStillBeginningOutlastsTheEndOfAnother) {
  std::atomic<int> asked = 0;
  server_.emplace("ts3svc.ini", [&](const std::string&) {
    if (++asked == 1) released_.WaitFor(1min);
    return std::string(R"({"data":{"ret_code":true}})");
  });
  auto slow = std::async(TS3_INIT, "slow");
  ASSERT_TRUE(test::Eventually([&] { return asked == 1; }));
  ASSERT_EQ(TS3_INIT("quick"), 0);
  EXPECT_EQ(TS3_SHUTDOWN(), 0);
  EXPECT_EQ(slow.get(), 0);
}

TEST_F(Ts3Api, AClientThatBeginsDuringAShutdownKeepsItsReceiver) {
  Open();
  SlowCall call;
  TS3_ADD_CALLBACK(SlowCall::Run, &call, {});
  server_->Publish("{}");
  ASSERT_TRUE(call.entered.WaitFor(30s));
  auto shutdown = std::async(TS3_SHUTDOWN);
  EXPECT_EQ(shutdown.wait_for(200ms), std::future_status::timeout);
  ASSERT_EQ(TS3_INIT(""), 0);
  ASSERT_EQ(TS3_ADD_CALLBACK(Record, &first_, {}), 0);
  call.may_leave.Stop();
  EXPECT_EQ(shutdown.get(), 0);
  server_->Publish("for the new one");
  EXPECT_TRUE(first_.Await(1));
}

}  // namespace
