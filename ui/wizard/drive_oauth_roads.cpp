#include "ui/wizard/drive_oauth_roads.h"

#include <QNetworkInterface>
#include <QNetworkProxy>
#include <QPointer>
#include <QTcpServer>
#include <QTcpSocket>
#include <QUrlQuery>

#include "common/json_object.h"
#include "common/trust.h"
#include "platform/loopback.h"
#include "ui/log/ts_log.h"
#include "ui/net/app_web_socket.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

// A browser sends all the cookies that anybody has set for "localhost".
constexpr int kLongestRequest = 256 * 1024;

std::exception_ptr failure(const char* message) {
  return std::make_exception_ptr(DriveOAuthException(message));
}

QByteArray response(const char* status, const QByteArray& header = {},
                    const QByteArray& body = {}) {
  return "HTTP/1.1 " + (status + ("\r\n" + header)) +
         "content-length: " + QByteArray::number(body.size()) + "\r\nconnection: close\r\n\r\n" +
         body;
}

// Browsers try ::1 first for "localhost". Left free, that port would be another user's to take, and
// with it the code.
bool listenOnLocalhost(QTcpServer& ip4, QTcpServer& ip6) {
  constexpr int kMostAttempts = 10;  // What is free on one may be taken on the other.
  const QHostAddress local4 = QHostAddress::LocalHost, local6 = QHostAddress::LocalHostIPv6;
  if (!QNetworkInterface::allAddresses().contains(local6)) return ip4.listen(local4);
  for (int attempt = 0; attempt < kMostAttempts && ip6.listen(local6); ++attempt) {
    if (ip4.listen(local4, ip6.serverPort())) return true;
    ip6.close();
  }
  return false;
}

}  // namespace

std::optional<DriveOAuthCode> decodeDriveOAuthMessage(const QString& payload) {
  if (payload.contains(QChar::ReplacementCharacter)) {  // A binary message that was no UTF-8.
    TsLog::d("auth", "OAuth 페이로드 디코딩 실패");
    return std::nullopt;
  }
  const std::optional<JsonObject> message = JsonObject::Parse(payload.toStdString());
  if (!message) TsLog::d("auth", "OAuth 페이로드가 JSON 이 아니다");
  const std::optional<QString> code = message ? textOf(*message, "code") : std::nullopt;
  if (!code || *code == "0") return std::nullopt;
  return DriveOAuthCode{*code, textOf(*message, "hostname"), textOf(*message, "client_id")};
}

Task<DriveOAuthCode> awaitDriveOAuthPush(std::shared_ptr<AppWebSocket> socket) {
  while (true) {
    std::optional<QString> message;
    try {
      message = co_await socket->next();
    } catch (const std::exception&) {
      throw DriveOAuthException("결과 채널이 끊겼습니다");
    }
    if (!message) throw DriveOAuthException("결과 채널이 닫혔습니다");
    if (auto code = decodeDriveOAuthMessage(*message)) co_return *code;
  }
}

DriveOAuthRedirectServer::DriveOAuthRedirectServer(QString completedPage, QString refusalText)
    : completed_page_(std::move(completedPage)),
      refusal_text_(std::move(refusalText)),
      ip4_(std::make_unique<QTcpServer>()),
      ip6_(std::make_unique<QTcpServer>()) {
  for (QTcpServer* server : {ip4_.get(), ip6_.get()}) {
    server->setProxy(QNetworkProxy::NoProxy);
    QObject::connect(server, &QTcpServer::acceptError,
                     [this] { code_.fail(failure("리다이렉트 수신 실패")); });
    QObject::connect(server, &QTcpServer::newConnection, [this, server] {
      while (QTcpSocket* socket = server->nextPendingConnection()) {
        QObject::connect(socket, &QTcpSocket::disconnected, socket, &QObject::deleteLater);
        // Another user's code would open a storage of theirs, and this user's files would go there.
        const int connection = static_cast<int>(socket->socketDescriptor());
        if (IsTrustedUser(platform::PeerUid(connection))) {
          QObject::connect(socket, &QTcpSocket::readyRead, [this, socket] { read(*socket); });
        } else {
          socket->abort();
        }
      }
    });
  }
  if (!listenOnLocalhost(*ip4_, *ip6_)) {
    throw DriveOAuthException("리다이렉트 서버가 시작되지 않았다");
  }
}

DriveOAuthRedirectServer::~DriveOAuthRedirectServer() {
  code_.fail(failure("코드를 받기 전에 닫혔다"));
}

int DriveOAuthRedirectServer::port() const { return ip4_->serverPort(); }

void DriveOAuthRedirectServer::read(QTcpSocket& socket) {
  if (socket.bytesAvailable() > kLongestRequest) return socket.abort();
  if (!socket.peek(socket.bytesAvailable()).contains("\r\n\r\n")) return;
  socket.write(answer(socket.readAll().split(' ').value(1)));
  socket.flush();  // The code may end the server on the loop's next turn.
  socket.disconnectFromHost();
}

QByteArray DriveOAuthRedirectServer::answer(const QByteArray& target) {
  if (!target.startsWith("/?")) return response("404 Not Found");
  const QUrlQuery query(target.mid(2).replace('+', "%20"));
  const auto value = [&](const char* key) {
    const QString text = query.queryItemValue(key, QUrl::FullyDecoded);
    return text.isEmpty() ? std::nullopt : std::optional(text);
  };
  if (const auto code = value("code")) {
    code_.complete({*code, value("hostname"), value("client_id")});
    return response("301 Moved Permanently",
                    "location: " + QUrl(completed_page_).toEncoded() + "\r\n");
  }
  if (!value("error")) return response("404 Not Found");
  const QString reason = value("error_description").value_or("");
  code_.fail(std::make_exception_ptr(DriveOAuthRefused(reason)));
  if (!reason.isEmpty()) TsLog::w("auth", "로그인 거절: " + reason);
  return response("200 OK", "content-type: text/plain; charset=utf-8\r\n",
                  (refusal_text_ + (reason.isEmpty() ? "" : "\n\n" + reason)).toUtf8());
}

DriveOAuthSession::DriveOAuthSession(QString completedPage, QString refusalText)
    : server_(std::in_place, completedPage, refusalText), port_(server_->port()) {
  spawn(follow(server_->code()));
}

void DriveOAuthSession::addPushRoad(std::shared_ptr<AppWebSocket> socket) {
  if (done()) return socket->close();
  socket_ = socket;
  spawn(follow(awaitDriveOAuthPush(socket)));
}

void DriveOAuthSession::limit(Clock& clock, Duration time) {
  if (done()) return;
  limit_ = clock.after(time, [this] { fail(std::make_exception_ptr(DriveOAuthTimeout())); });
}

void DriveOAuthSession::close() { fail(std::make_exception_ptr(DriveOAuthCancelled())); }

Task<> DriveOAuthSession::follow(Task<DriveOAuthCode> road) {
  const QPointer alive(this);
  ++roads_;
  try {
    const DriveOAuthCode code = co_await road;
    if (!alive) co_return;
    code_.complete(code);
    release();
  } catch (const DriveOAuthRefused&) {
    if (alive) fail(std::current_exception());
  } catch (const DriveOAuthException& error) {
    if (!alive || done()) co_return;
    TsLog::d("auth", "OAuth 수신 대기 하나 실패", error);
    if (--roads_ == 0) fail(failure("인증 결과를 받지 못했습니다"));
  }
}

void DriveOAuthSession::fail(std::exception_ptr error) {
  code_.fail(std::move(error));
  release();
}

void DriveOAuthSession::release() {
  limit_.cancel();
  if (const auto socket = std::exchange(socket_, nullptr)) socket->close();
  server_.reset();
}

}  // namespace ui
