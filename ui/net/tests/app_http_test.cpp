#include "ui/net/app_http.h"

#include <gmock/gmock.h>

#include <QTcpServer>
#include <QTcpSocket>
#include <QWebSocket>
#include <QWebSocketServer>

#include "tests/servers/server.h"
#include "tests/support/support.h"
#include "ui/net/app_web_socket.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using test::await;
using test::ServerKind;
using testing::HasSubstr;

// An address of this machine that doesn't look like one.
constexpr char kFarHost[] = "10.9.9.9";

// Sends the next answer for each piece that it reads, and closes after the last. Without any
// answers it stays silent.
class ScriptedServer : public QTcpServer {
 public:
  explicit ScriptedServer(std::vector<std::string> answers) {
    EXPECT_TRUE(listen(QHostAddress::AnyIPv4));
    connect(this, &QTcpServer::newConnection, [this, answers] {
      QTcpSocket* socket = nextPendingConnection();
      connect(socket, &QTcpSocket::readyRead, [this, socket, answers, next = 0u]() mutable {
        // tinyproxy writes a head line by line, and answers 503 when it is closed on midway.
        const QByteArray piece = socket->peek(socket->bytesAvailable());
        if (piece.startsWith("GET ") && !piece.contains("\r\n\r\n")) return;
        heard += socket->readAll().toStdString();
        if (next == answers.size()) return;
        socket->write(QByteArray::fromStdString(answers[next]));
        if (++next == answers.size()) socket->disconnectFromHost();
      });
    });
  }
  QString url(const char* host) const {
    return QString("http://%1:%2/").arg(host).arg(serverPort());
  }

  std::string heard;
};

class AppHttpTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    ASSERT_EQ(test::Shell("ip address replace "s + kFarHost + "/32 dev lo").status, 0);
  }

  HttpResponse send(const HttpRequest& request) {
    return await(newAppRequestClient(route_, options_).send(request));
  }

  template <class Call>
  static std::exception_ptr errorOf(Call call) {
    try {
      call();
    } catch (const HttpException&) {
      return std::current_exception();
    }
    return nullptr;
  }
  std::exception_ptr failureOf(const QString& url) {
    return errorOf([&] { send({url}); });
  }

  void useProxy(ServerKind kind, int port, const std::optional<QString>& password) {
    const QString address = "127.0.0.1:" + QString::number(port);
    route_.set(
        kind == ServerKind::kSocksProxy
            ? AppProxyRoute::socks5({"127.0.0.1", port, test::kServerUser, password})
            : AppProxyRoute::proxy({address, address},
                                   password ? std::optional("peer:" + *password) : password));
  }

  ProxyRouteHolder route_;
  HttpOptions options_;
  ScriptedServer web_{
      {"HTTP/1.1 200 OK\r\nX-Key: a:b\r\nTwice: 1\r\nTwice: 2\r\n"
       "Content-Length: 7\r\n\r\n{\"n\":5}"}};
};

TEST_F(AppHttpTest, SendsFieldsInOrderAndReadsTheAnswer) {
  options_.baseUrl = web_.url("127.0.0.1") + "api/";
  HttpRequest request{"login/", {{"z", "1"}, {"a", "é &"}}, {{"Orvel-Product", "Tessara3"}}};
  request.setForm({{"password", "a+b"}, {"email", "a@b"}});
  const HttpResponse response = send(request);
  EXPECT_THAT(web_.heard, HasSubstr("POST /api/login/?z=1&a=%C3%A9%20%26 "));
  EXPECT_THAT(web_.heard, HasSubstr("Orvel-Product: Tessara3\r\n"));
  EXPECT_THAT(web_.heard, HasSubstr("\r\n\r\npassword=a%2Bb&email=a%40b"));
  EXPECT_EQ(response.json().NumberAt("n"), 5);
  EXPECT_EQ(response.header("x-key"), "a:b");
  EXPECT_FALSE(response.header("Twice"));
}

TEST_F(AppHttpTest, TellsTheKindsOfFailureApart) {
  options_.receiveTimeout = 1s;
  ScriptedServer refusing({"HTTP/1.1 401 No\r\nContent-Length: 0\r\n\r\n"}), silent({});
  test::Server self_signed(ServerKind::kApache, {{"TLS", "1"}});
  const std::pair<QString, const char*> cases[] = {
      {refusing.url("127.0.0.1"), "[badResponse]: HTTP 401"},
      {silent.url("127.0.0.1"), "[receiveTimeout]"},
      {"http://127.0.0.1:1/", "[connectionError]"},
      {self_signed.Url("https").c_str(), "[badCertificate]"},
      {"file:///etc/passwd", "[unknown]"}};
  for (const auto& [url, text] : cases) {
    const std::exception_ptr error = failureOf(url);
    EXPECT_THAT(errorText(error).toStdString(), HasSubstr(text));
    EXPECT_FALSE(isProxyAuthFailure(error));
  }
}

TEST_F(AppHttpTest, DirectMeansDirectWhateverTheEnvironmentSays) {
  qputenv("http_proxy", "http://127.0.0.1:1");
  EXPECT_TRUE(failureOf(web_.url(kFarHost)));
  EXPECT_FALSE(failureOf(web_.url("127.0.0.1")));
  route_.set(AppProxyRoute::direct());
  EXPECT_FALSE(failureOf(web_.url(kFarHost)));
  qunsetenv("http_proxy");
}

class RealProxyTest : public AppHttpTest, public testing::WithParamInterface<ServerKind> {
 protected:
  void use(const std::optional<QString>& password) {
    useProxy(GetParam(), proxy_.port(), password);
  }

  test::Server proxy_{GetParam(), {{"AUTH", "1"}}};
};

INSTANTIATE_TEST_SUITE_P(Both, RealProxyTest,
                         testing::Values(ServerKind::kHttpProxy, ServerKind::kSocksProxy));

TEST_P(RealProxyTest, PassesRequestsAndTellsAWrongPassword) {
  use(test::kServerPassword);
  EXPECT_EQ(send({web_.url(kFarHost)}).status, 200);
  EXPECT_TRUE(test::Eventually([&] { return proxy_.Log().find(kFarHost) != std::string::npos; }));
  use(std::nullopt);
  EXPECT_TRUE(isProxyAuthFailure(failureOf(web_.url(kFarHost))));
  use("wrong");
  EXPECT_TRUE(isProxyAuthFailure(failureOf(QString("https://%1/").arg(kFarHost))));
  EXPECT_FALSE(failureOf(web_.url("127.0.0.1")));
}

TEST_P(RealProxyTest, PassesWebSockets) {
  const test::AllowedWarning farewell("device not open");
  QWebSocketServer server("", QWebSocketServer::NonSecureMode);
  ASSERT_TRUE(server.listen(QHostAddress::AnyIPv4));
  QWebSocket* peer = nullptr;
  QObject::connect(&server, &QWebSocketServer::newConnection, [&] {
    peer = server.nextPendingConnection();
    peer->sendTextMessage("one");
    peer->sendBinaryMessage("two");
  });
  const QUrl address(QString("ws://%1:%2/channel").arg(kFarHost).arg(server.serverPort()));

  use(test::kServerPassword);
  const auto socket = await(openAppWebSocket(route_.state(), address));
  EXPECT_EQ(await(socket->next()), "one");
  EXPECT_EQ(await(socket->next()), "two");
  peer->close();
  EXPECT_FALSE(await(socket->next()));

  use(std::nullopt);
  const auto error = errorOf([&] { await(openAppWebSocket(route_.state(), address)); });
  EXPECT_TRUE(isProxyAuthFailure(error)) << errorText(error).toStdString();
}

TEST_F(AppHttpTest, LeavesTheNameToTheSocksProxyAndWordsItsRefusals) {
  const std::string none = "\5\0"s;
  const std::pair<std::vector<std::string>, const char*> cases[] = {
      {{"\5\xff"}, "고를 수 있는 인증 방식이 없다"},
      {{"\4\0"s}, "SOCKS 5 프록시가 아니다"},
      {{""}, "인사 중에 연결을 닫았다"},
      {{"\5\2", "\1\1"}, "비밀번호를 거절했다"},
      {{none, "\5\x2a\0\1\0\0\0\0\0\0"s}, "알 수 없는 응답(42)"},
      {{none, "\5\2\0\1\0\0\0\0\0\0"s}, "연결을 거절했다 — 규칙이 막았다(2)"}};
  for (const auto& [answers, text] : cases) {
    ScriptedServer proxy(answers);
    useProxy(ServerKind::kSocksProxy, proxy.serverPort(), "pw");
    EXPECT_THAT(errorText(failureOf("http://a.test/")).toStdString(), HasSubstr(text));
    if (answers[0] == none) {
      EXPECT_EQ(proxy.heard, "\5\2\0\2"s + "\5\1\0\3\6a.test\0\x50"s);
    }
  }
}

}  // namespace
}  // namespace ui
