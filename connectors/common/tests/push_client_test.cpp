#include <gmock/gmock.h>

#include <unistd.h>

#include <atomic>
#include <mutex>

#include "connectors/tests/fake/push_server.h"
#include "platform/push.h"
#include "tests/support/support.h"

namespace {

class PushClientTest : public testing::Test, public IPushCallback {
 protected:
  PushClientTest() { GetPushPP(&push_); }
  ~PushClientTest() override {
    if (push_) push_->Release();
  }

  void Connected() override { Note("connected"); }
  void Error(int) override { Note("error"); }
  void Disconnected() override { Note("disconnected"); }
  const char* GetChannel() override { return "channel"; }
  std::string GetPushServer() override { return address_; }
  void MessageReceived(const char* text) override {
    if (text == std::string("release")) std::exchange(push_, nullptr)->Release();
    Note(text);
  }

  void Note(const std::string& event) {
    const std::lock_guard lock(mutex_);
    heard_ += event + ";";
  }
  bool Hears(const std::string& events) {
    return test::Eventually([&] {
      const std::lock_guard lock(mutex_);
      return heard_ == events;
    });
  }
  void Connect(const char* proxy = nullptr) {
    ASSERT_EQ(push_->Connect(this, proxy, nullptr, nullptr), 0);
  }

  fake::PushServer server_;
  std::string address_ = server_.url();
  IPush* push_ = nullptr;
  std::mutex mutex_;
  std::string heard_;
};

TEST_F(PushClientTest, DeliversTheChannelsMessagesUntilItIsClosed) {
  const std::string large(100'000, 'x');
  Connect();
  ASSERT_TRUE(Hears("connected;"));
  server_.Send("other", "not ours");
  server_.Send("channel", "one\n" + large);
  ASSERT_TRUE(Hears("connected;one;" + large + ";"));
  server_.DropConnections();
  ASSERT_TRUE(Hears("connected;one;" + large + ";disconnected;"));

  heard_.clear();
  Connect();
  ASSERT_TRUE(Hears("connected;"));
  push_->Disconnect();
  EXPECT_TRUE(test::Eventually([&] { return server_.Listeners("channel") == 0; }));
  EXPECT_TRUE(Hears("connected;"));
}

TEST_F(PushClientTest, ARefusalOrADeadProxyIsAnError) {
  Connect(("127.0.0.1:" + std::to_string(test::FreePort())).c_str());
  EXPECT_TRUE(Hears("error;"));
  server_.Refuse(true);
  Connect();
  EXPECT_TRUE(Hears("error;error;"));
}

// The channel's name is a secret.
TEST_F(PushClientTest, ASecureAddressIsNeverSpokenToInTheClear) {
  std::atomic<int> first_byte = 0;
  const fake::SocketServer listener([&](int socket) {
    if (char byte; read(socket, &byte, 1) == 1) first_byte = byte;
  });
  address_ = "wss://127.0.0.1:" + std::to_string(listener.port()) + "/";
  Connect();
  EXPECT_TRUE(Hears("error;"));
  constexpr int kTlsHandshake = 0x16;
  EXPECT_EQ(first_byte, kTlsHandshake);
}

TEST_F(PushClientTest, ACallbackMayReleaseTheClient) {
  Connect();
  ASSERT_TRUE(Hears("connected;"));
  server_.Send("channel", "release\nlater");
  EXPECT_TRUE(test::Eventually([&] { return server_.Listeners("channel") == 0; }));
  EXPECT_TRUE(Hears("connected;release;"));
}

}  // namespace
