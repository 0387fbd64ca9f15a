#include <gmock/gmock.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <latch>

#include "common/control/client_session.h"
#include "common/control/server_session.h"
#include "platform/loopback.h"
#include "tests/support/raw_client.h"
#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;
using test::Eventually;

constexpr uid_t kNobody = 65534;

class ControlSession : public testing::Test {
 protected:
  void StartServer(CZServerSession::ParseFunction parse) {
    server_ = std::make_unique<CZServerSession>();
    server_->SetParseFunction(std::move(parse));
    port_ = server_->Start(test::FreePort());
    AnnouncePort(port_);
  }
  void AnnouncePort(int port) { test::WriteFile(ini_, "[NET]\nPORT=" + std::to_string(port)); }
  std::optional<std::string> Ask(const std::string& text) {
    return client_.Request(text, Deadline(30s));
  }

  const test::TempDir folder_;
  const std::string ini_ = folder_ / "server.ini";
  std::unique_ptr<CZServerSession> server_;
  int port_ = 0;
  CZClientSession client_{ini_};
};

std::string Echo(const std::string& text) { return text; }

TEST_F(ControlSession, CarriesTextsOfAnySizeAndAnswersThePortRequestItself) {
  StartServer(Echo);
  for (const std::string& text :
       {std::string(), test::RandomBytes(5'000'000), std::string("ov_req_sub_port ")}) {
    EXPECT_TRUE(Ask(text) == text) << text.size();
  }
  EXPECT_THAT(*Ask("ov_req_sub_port"),
              testing::MatchesRegex("[0-9]+ uid=0 pid=" + std::to_string(getpid())));
}

TEST_F(ControlSession, RequestsThatHangHoldUpNoOther) {
  constexpr int kHanging = 20;
  std::latch running(kHanging), released(1);
  StartServer([&](const std::string& text) {
    if (text == "slow") running.count_down(), released.wait();
    return text;
  });
  std::vector<std::future<std::optional<std::string>>> slow;
  for (int i = 0; i < kHanging; ++i) slow.push_back(std::async([&] { return Ask("slow"); }));
  running.wait();
  for (int i = 0; i < 10; ++i) EXPECT_EQ(Ask("quick"), "quick");
  released.count_down();
  for (auto& reply : slow) EXPECT_EQ(reply.get(), "slow");
}

TEST_F(ControlSession, ABurstOfEventsArrivesWholeAndInOrder) {
  StartServer(Echo);
  std::atomic<int> next = 0;
  const std::string padding(300, 'x');
  ASSERT_TRUE(client_.Subscribe(
      [&](const std::string& event) { next += event == std::to_string(next) + padding; },
      Deadline(30s)));
  for (int i = 0; i < 20'000; ++i) server_->Publish(std::to_string(i) + padding);
  EXPECT_TRUE(Eventually([&] { return next == 20'000; })) << next;
  client_.Stop();
}

TEST_F(ControlSession, TheVeryFirstEventAfterSubscribingArrives) {
  StartServer(Echo);
  for (int i = 0; i < 300; ++i) {
    StopSignal heard;
    CZClientSession client(ini_);
    ASSERT_TRUE(client.Subscribe([&](const std::string&) { heard.Stop(); }, Deadline(30s)));
    server_->Publish("first");
    ASSERT_TRUE(heard.WaitFor(30s)) << i;
  }
}

TEST_F(ControlSession, ClientFollowsTheServerThroughARestart) {
  static StopSignal entered;  // The abandoned request outlives the test.
  StartServer([](const std::string&) { return entered.Stop(), pause(), ""; });
  std::atomic<bool> heard = false;
  ASSERT_TRUE(client_.Subscribe([&](const std::string&) { heard = true; }, Deadline(30s)));
  auto endless = std::async([&] { return client_.Request("hang", Deadline::Never()); });
  ASSERT_TRUE(entered.WaitFor(30s));

  server_->Stop();
  EXPECT_EQ(endless.get(), std::nullopt);
  EXPECT_EQ(server_->Publish("late"), -1);
  EXPECT_EQ(Ask("anybody?"), std::nullopt);

  const platform::UniqueFd squatter = platform::ListenOnLoopback(port_);
  StartServer(Echo);
  EXPECT_EQ(Ask("hello"), "hello");
  EXPECT_TRUE(Eventually([&] { return server_->Publish("event"), heard.load(); }));
  client_.Stop();
}

TEST_F(ControlSession, ClientSendsNothingToAnotherUsersListener) {
  const int port = test::FreePort();
  ASSERT_EQ(seteuid(kNobody), 0);
  const platform::UniqueFd impostor = platform::ListenOnLoopback(port);
  ASSERT_EQ(seteuid(0), 0);
  AnnouncePort(port);
  EXPECT_EQ(client_.Request("secret", Deadline(1s)), std::nullopt);
  EXPECT_FALSE(platform::AcceptConnection(impostor.get()));
}

// `head`, and after it `request`, as the first version of ZeroMQ's protocol reads them: each frame
// begins with its length and a byte that tells whether the message goes on.
std::string InFirstVersion(const std::string& head, const std::string& request) {
  size_t frame = 0;
  while (frame < head.size()) frame += 1 + static_cast<uint8_t>(head[frame]);
  const std::string rest_of_frame(frame - head.size(), 'x');
  return head + rest_of_frame + "\x01\x01" + char(request.size() + 1) + " " + request;
}

std::string BigEndian(uint64_t number, int bytes) {
  std::string text;
  while (bytes-- > 0) text += static_cast<char>(number >> 8 * bytes);
  return text;
}

// All that a present client says, without a look at the answers: a file can hold it. The server has
// sent its own part of the handshake by the end of a client's that is long.
std::string InPresentVersion(const std::string& request) {
  const auto zeros = [](size_t count) { return std::string(count, '\0'); };
  const std::string filler(100'000, 'x'), ready = "\x05READY\x0BSocket-Type" + BigEndian(3, 4) +
                                                  "REQ\x01X" + BigEndian(filler.size(), 4) + filler;
  return "\xFF" + zeros(8) + "\x7F\x03" + zeros(1) + "NULL" + zeros(48) + "\x06" +
         BigEndian(ready.size(), 8) + ready + "\x01" + zeros(1) + "\x02" +
         BigEndian(request.size(), 8) + request;
}

TEST_F(ControlSession, OnlyPresentClientsOfZeroMQGetAWord) {
  std::atomic<int> requests = 0;
  StartServer([&](const std::string&) { return ++requests, ""; });
  const int publish_port = std::stoi(*Ask("ov_req_sub_port"));
  // What a browser sends when a page submits a form, and what a program might.
  const std::string form = InFirstVersion(
      "POST / HTTP/1.1\r\nHost: 127.0.0.1\r\nOrigin: http://a.example\r\n"
      "Content-Type: text/plain\r\nContent-Length: 500\r\n\r\n",
      R"({"cmd":"connect"})");
  const std::string raw = InFirstVersion("\x01 ", "unmount");
  const std::string half_signature = "\xFF" + std::string(8, '\0') + raw;
  // An FTP server tells its clients to which port they shall send a file.
  const std::string file = InPresentVersion(R"({"cmd":"connect"})");
  for (const int port : {port_, publish_port}) {
    for (const std::string& bytes : {form, raw, half_signature, file}) {
      test::RawClient client(port);
      client.Send(bytes);
      EXPECT_EQ(client.ReadToEnd(), "") << port << ": " << bytes.substr(0, 200);
    }
  }
  EXPECT_EQ(requests, 0);
  EXPECT_EQ(Ask("a present client"), "");
  EXPECT_EQ(requests, 1);
}

TEST(PortSearch, WrapsOnceAndNeverTriesTheLastPort) {
  CZServerSession server;
  EXPECT_EQ(server.GetNextPort(65533), 65534);
  EXPECT_EQ(server.GetNextPort(65534), 4096);
  EXPECT_EQ(server.GetNextPort(65534), -1);
}

}  // namespace
