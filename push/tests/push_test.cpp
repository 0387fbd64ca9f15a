#include "push/push.h"

#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QSettings>
#include <QTcpServer>
#include <QTcpSocket>
#include <QWebSocketServer>

#include "common/json_of.h"
#include "standins/server/tests/account_server.h"
#include "tests/servers/server.h"
#include "tests/support/qt_support.h"
#include "tests/support/recording_log.h"

namespace vivovoz {
namespace {

using namespace std::chrono_literals;
using test::RunUntil;

class PushClient : public testing::Test, protected IPushCallback {
 protected:
  PushClient() { Push_BindLogger(&log_); }
  ~PushClient() override {
    push_.reset();
    Push_UnbindLogger();
    QSettings().clear();
  }

  void Connected() override { ++connections_; }
  void Error(AERROR code) override { errors_.push_back(code); }
  void MessageReceived(const char* text) override { messages_.push_back(text); }
  void Disconnected() override { ++drops_; }
  const char* GetToken() override { return token_.c_str(); }

  void Open(const char* scheme, int port, PushTimes times = {}) {
    QSettings().setValue(QCoreApplication::applicationName() + "Access/PushServer",
                         QString("%1://127.0.0.1:%2/").arg(scheme).arg(port));
    push_ = ShareRefObject<IPush>(new Push(nullptr, times));
    ASSERT_EQ(push_->Connect(this), AERROR::SUCCESS);
  }

  // Lets all happen that is already on its way.
  static void Settle() {
    std::ignore = RunUntil([] { return false; }, 300ms);
  }

  void ExpectOneDrop() {
    EXPECT_TRUE(RunUntil([&] { return drops_ > 0; }));
    Settle();
    EXPECT_EQ(drops_, 1);
    EXPECT_EQ(push_->Send("late"), AERROR::FAILED);
    EXPECT_THAT(log_.Text(), testing::Not(testing::HasSubstr(token_)));
  }

  test::RecordingLog log_;
  std::string token_ = "secret-token";
  int connections_ = 0, drops_ = 0;
  std::vector<AERROR> errors_;
  std::vector<std::string> messages_;
  std::shared_ptr<IPush> push_;
};

TEST_F(PushClient, ADriveMadeAtTheServerArrivesAndCloseIsSilent) {
  const test::AccountServer server;
  void* made = nullptr;
  ASSERT_FALSE(GetPush(nullptr, nullptr));
  ASSERT_TRUE(GetPush(nullptr, &made));
  push_ = ShareRefObject(static_cast<IPush*>(made));
  token_ = "";
  EXPECT_EQ(push_->Connect(this), AERROR::FAILED);
  token_ = server.NewUser("ann@example.org");
  ASSERT_EQ(push_->Connect(this), AERROR::SUCCESS);
  ASSERT_TRUE(RunUntil([&] { return connections_ == 1; }));

  const int id = server.AddDrive(
      token_, JsonOf({{"type", "dav"}, {"mount_info", JsonOf({{"name", "Work"}})}}));
  ASSERT_TRUE(RunUntil([&] { return !messages_.empty(); }));
  EXPECT_EQ(JsonObject(messages_[0]).NumberAt("item_pk"), id);
  push_->Close();
  Settle();
  EXPECT_EQ(drops_, 0);
}

TEST_F(PushClient, TextsPassUnchangedAndAnsweredPingsKeepTheConnection) {
  QWebSocketServer server("", QWebSocketServer::NonSecureMode);
  ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
  Open("ws", server.serverPort(), {.between_pings = 20ms});
  ASSERT_TRUE(RunUntil([&] { return connections_ == 1 && server.hasPendingConnections(); }));
  QWebSocket* peer = server.nextPendingConnection();
  EXPECT_EQ(peer->requestUrl().path(), "/secret-token");
  QObject::connect(peer, &QWebSocket::textMessageReceived, peer, [peer](const QString& text) {
    peer->sendBinaryMessage("ignored");
    peer->sendTextMessage(text);
  });

  EXPECT_EQ(push_->Send(nullptr), AERROR::INVALID_PARAMETER);
  EXPECT_EQ(push_->Send("{ \"gr\u00fc\u00df\" }"), AERROR::SUCCESS);
  EXPECT_FALSE(RunUntil([&] { return drops_ > 0; }, 4s));  // Longer than a ping may take.
  EXPECT_THAT(messages_, testing::ElementsAre("{ \"gr\u00fc\u00df\" }"));
  peer->close();
  ExpectOneDrop();
}

TEST_F(PushClient, ARefusedConnectionDropsOnce) {
  Open("ws", test::FreePort());
  ExpectOneDrop();
  EXPECT_THAT(errors_, testing::Contains(AERROR::SOCK_CONNECTION_REFUSED));
}

TEST_F(PushClient, AGatewaysErrorDropsOnce) {
  QTcpServer server;
  ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
  Open("ws", server.serverPort(), {.to_connect = 1h});
  ASSERT_TRUE(RunUntil([&] { return server.hasPendingConnections(); }));
  server.nextPendingConnection()->write("HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\n\r\n");
  ExpectOneDrop();
}

TEST_F(PushClient, ASilentServerDropsOnce) {
  QTcpServer server;
  ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
  Open("ws", server.serverPort(), {.to_connect = 200ms});
  ExpectOneDrop();
}

TEST_F(PushClient, AnUntrustedCertificateDropsOnce) {
  const test::Server server(test::ServerKind::kApache, {{"TLS", "1"}});
  Open("wss", server.port());
  ExpectOneDrop();
  EXPECT_THAT(errors_, testing::Contains(AERROR::SOCK_SSL_HANDSHAKE_FAILED));
}

TEST_F(PushClient, AnUnansweredPingDropsOnce) {
  const test::AccountServer server;
  token_ = server.NewUser("ann@example.org");
  Open("ws", server.port(), {.between_pings = 20ms, .to_answer_ping = 1s});
  ASSERT_TRUE(RunUntil([&] { return connections_ == 1; }));
  server.Freeze();
  ExpectOneDrop();
  EXPECT_THAT(log_.Text(), testing::HasSubstr("[PUSH      ] Ping message timeout"));
}

}  // namespace
}  // namespace vivovoz
