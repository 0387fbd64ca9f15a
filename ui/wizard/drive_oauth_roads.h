// The two roads on which a storage sign-in's code comes back: the browser's redirect to a port of
// ours, and a message on a push channel. Event loop only.
#pragma once

#include <QObject>
#include <optional>

#include "ui/state/clock.h"

class QTcpServer;
class QTcpSocket;

namespace ui {

class AppWebSocket;

struct DriveOAuthCode {
  QString toString() const { return "DriveOAuthCode()"; }

  QString code;
  std::optional<QString> hostname;
  std::optional<QString> clientId;
};

struct DriveOAuthException : std::runtime_error {
  explicit DriveOAuthException(const QString& message)
      : std::runtime_error("DriveOAuthException: " + message.toStdString()) {}
};
struct DriveOAuthCancelled : DriveOAuthException {
  DriveOAuthCancelled() : DriveOAuthException("사용자가 취소했습니다") {}
};
struct DriveOAuthTimeout : DriveOAuthException {
  DriveOAuthTimeout() : DriveOAuthException("인증 대기 시간이 지났습니다") {}
};
// The user or the provider has said no, so no road will bring a code.
struct DriveOAuthRefused : DriveOAuthException {
  explicit DriveOAuthRefused(QString reason)
      : DriveOAuthException("인증이 거절되었습니다"), reason(std::move(reason)) {}

  const QString reason;  // The provider's, or empty.
};

std::optional<DriveOAuthCode> decodeDriveOAuthMessage(const QString& payload);

// The first code on the socket. Throws DriveOAuthException when that ends before.
Task<DriveOAuthCode> awaitDriveOAuthPush(std::shared_ptr<AppWebSocket> socket);

// Listens on both addresses of "localhost" until it is destroyed, which also ends its connections.
class DriveOAuthRedirectServer {
 public:
  // A browser that brings a code is sent on to `completedPage`; one that brings an error reads
  // `refusalText`. Throws DriveOAuthException when there is no port.
  DriveOAuthRedirectServer(QString completedPage, QString refusalText);
  ~DriveOAuthRedirectServer();

  int port() const;
  Task<DriveOAuthCode> code() const { return code_.wait(); }  // The first.

 private:
  void read(QTcpSocket& socket);
  QByteArray answer(const QByteArray& target);

  const QString completed_page_, refusal_text_;
  const Completer<DriveOAuthCode> code_;
  const std::unique_ptr<QTcpServer> ip4_, ip6_;
};

// One wait for a code. The first of a code, a refusal, the failure of all roads, the time limit and
// close() decides it, and releases the roads.
class DriveOAuthSession : public QObject {
 public:
  DriveOAuthSession(QString completedPage, QString refusalText);
  ~DriveOAuthSession() override { close(); }

  int port() const { return port_; }
  void addPushRoad(std::shared_ptr<AppWebSocket> socket);
  void limit(Clock& clock, Duration time);
  bool done() const { return code_.done(); }
  Task<DriveOAuthCode> code() const { return code_.wait(); }
  void close();  // Ends the wait as cancelled.

 private:
  Task<> follow(Task<DriveOAuthCode> road);
  void fail(std::exception_ptr error);
  void release();

  const Completer<DriveOAuthCode> code_;
  std::optional<DriveOAuthRedirectServer> server_;
  const int port_;
  std::shared_ptr<AppWebSocket> socket_;
  int roads_ = 0;
  Timer limit_;
};

}  // namespace ui
