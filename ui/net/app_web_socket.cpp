#include "ui/net/app_web_socket.h"

#include <QNetworkProxy>
#include <QTimer>
#include <QWebSocket>
#include <deque>

#include "common/trust.h"
#include "push/socket_setup.h"
#include "ui/net/http_types.h"
#include "ui/state/completer.h"

namespace ui {
namespace {

QNetworkProxy toQt(const ProxyChoice& choice) {
  if (const auto* http = std::get_if<HttpProxy>(&choice)) {
    return QNetworkProxy(QNetworkProxy::HttpProxy, http->host, http->port, http->user,
                         http->password);
  }
  const auto* socks = std::get_if<Socks5Proxy>(&choice);
  if (!socks) return QNetworkProxy::NoProxy;
  if (!socks->hasAuth()) return QNetworkProxy(QNetworkProxy::Socks5Proxy, socks->host, socks->port);
  return QNetworkProxy(QNetworkProxy::Socks5Proxy, socks->host, socks->port, *socks->user,
                       *socks->password);
}

std::exception_ptr cause(const QString& text) {
  return std::make_exception_ptr(std::runtime_error(text.toStdString()));
}

class QtWebSocket final : public AppWebSocket {
 public:
  explicit QtWebSocket(ProxyChoice proxy) : proxy_(std::move(proxy)) {
    socket_.setProxy(toQt(proxy_));
    QObject::connect(&socket_, &QWebSocket::connected, [this] {
      limit_.stop();
      opened_.complete();
    });
    QObject::connect(&socket_, &QWebSocket::textMessageReceived,
                     [this](const QString& text) { add(text); });
    QObject::connect(&socket_, &QWebSocket::binaryMessageReceived,
                     [this](const QByteArray& bytes) { add(QString::fromUtf8(bytes)); });
    QObject::connect(&socket_, qOverload<QAbstractSocket::SocketError>(&QWebSocket::error),
                     [this](QAbstractSocket::SocketError error) { onError(error); });
    // Queued, since the error that explains it may come second.
    QObject::connect(
        &socket_, &QWebSocket::disconnected, &socket_, [this] { end(nullptr); },
        Qt::QueuedConnection);
    QObject::connect(&limit_, &QTimer::timeout, [this] {
      const auto* socks = std::get_if<Socks5Proxy>(&proxy_);
      fail(HttpFailure::connectionTimeout, socks ? socks5Timeout(*socks) : cause("timed out"));
    });
  }

  ~QtWebSocket() override {
    socket_.disconnect();
    QtWebSocket::close();
  }

  Task<> open(const QUrl& address) {
    if (MaySendSecretsTo(address.toString().toStdString())) {
      if (address.scheme() == "wss") vivovoz::TrustBundledAuthorities(socket_);
      limit_.start(kSocks5HandshakeLimit);
      socket_.open(address);
    } else {
      fail(HttpFailure::connectionError, cause("our server is not running"));
    }
    return opened_.wait();
  }

  Task<std::optional<QString>> next() override {
    const std::shared_ptr<Inbox> inbox = inbox_;
    while (inbox->messages.empty() && !inbox->ended) co_await inbox->changed.wait();
    if (inbox->messages.empty() && inbox->error) std::rethrow_exception(inbox->error);
    std::optional<QString> message;
    if (!inbox->messages.empty()) {
      message = std::move(inbox->messages.front());
      inbox->messages.pop_front();
    }
    co_return message;
  }

  void close() override {
    end(nullptr);
    socket_.close();
  }

 private:
  // A flow that waits for a message may outlive the socket.
  struct Inbox {
    void wake() { std::exchange(changed, Completer<>()).complete(); }

    std::deque<QString> messages;
    bool ended = false;
    std::exception_ptr error;
    Completer<> changed;
  };

  void add(const QString& message) {
    inbox_->messages.push_back(message);
    inbox_->wake();
  }

  void onError(QAbstractSocket::SocketError error) {
    // The second is our reply to the peer's farewell, when that finds the connection closed.
    if (opened_.done() && (error == QAbstractSocket::RemoteHostClosedError ||
                           error == QAbstractSocket::UnknownSocketError)) {
      return end(nullptr);
    }
    if (error != QAbstractSocket::ProxyAuthenticationRequiredError) {
      return fail(error == QAbstractSocket::SslHandshakeFailedError ? HttpFailure::badCertificate
                                                                    : HttpFailure::connectionError,
                  cause(socket_.errorString()));
    }
    const auto* socks = std::get_if<Socks5Proxy>(&proxy_);
    fail(HttpFailure::connectionError, socks ? std::make_exception_ptr(Socks5AuthException(*socks))
                                             : std::make_exception_ptr(ProxyTunnelException(407)));
  }

  void fail(HttpFailure kind, std::exception_ptr cause) {
    end(std::make_exception_ptr(HttpException(kind, std::move(cause))));
  }

  void end(std::exception_ptr error) {
    if (std::exchange(inbox_->ended, true)) return;
    limit_.stop();
    inbox_->error = error;
    inbox_->wake();
    opened_.fail(error ? error
                       : std::make_exception_ptr(HttpException(HttpFailure::connectionError,
                                                               cause("closed while opening"))));
  }

  const ProxyChoice proxy_;
  const Completer<> opened_;
  const std::shared_ptr<Inbox> inbox_ = std::make_shared<Inbox>();
  QTimer limit_;
  QWebSocket socket_;
};

}  // namespace

Task<std::shared_ptr<AppWebSocket>> openAppWebSocket(AppProxyRoute route, QUrl address) {
  const auto socket = std::make_shared<QtWebSocket>(route.resolve(address));
  co_await socket->open(address);
  co_return std::shared_ptr<AppWebSocket>(socket);
}

}  // namespace ui
