#pragma once

#include <QPointer>
#include <QSslConfiguration>
#include <QWebSocketServer>
#include <list>
#include <memory>
#include <optional>

#include "standins/server/net/connection.h"
#include "standins/server/net/workers.h"

namespace server {

// The server's one port. This machine's own programs always find it on 127.0.0.1 and in the clear;
// other machines only through TLS.
class Listener {
 public:
  // Serves from the event loop. Throws std::runtime_error with words for the keeper of the server.
  explicit Listener(Api& api);
  ~Listener();

 private:
  class Port;

  void Listen(const QHostAddress& address, int port);
  void Accept(qintptr descriptor);

  Api& api_;
  std::optional<QSslConfiguration> tls_;
  Workers workers_;
  QWebSocketServer web_sockets_{{}, QWebSocketServer::NonSecureMode};
  std::list<std::unique_ptr<Port>> ports_;
  std::list<QPointer<Connection>> connections_;  // Oldest first.
};

}  // namespace server
