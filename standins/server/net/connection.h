#pragma once

#include <QObject>
#include <QTimer>
#include <optional>

#include "standins/server/http/message.h"

class QTcpSocket;
class QWebSocketServer;

namespace server {

class Api;
class Workers;

// A client from its first byte until it has been answered, or has turned out to want a channel.
// The first line tells which: HTTP, HTTP that asks for a web socket, or else the name of a channel.
// It is a child of its socket, which is deleted when it has been closed.
class Connection : public QObject {
 public:
  struct Services {
    Api& api;
    Workers& workers;
    QWebSocketServer& web_sockets;
  };

  // With a QSslSocket that has a certificate, a client may begin TLS; one from afar must.
  Connection(QTcpSocket* socket, Services services);

  void Drop();
  // A worker has had its request, and it may not have got the answer yet. There are few such, and a
  // provider may give an answer only once.
  bool IsBeingServed() const { return being_served_; }

 private:
  void Read();
  bool ChooseEncryption();
  void ReadHead();
  void BeginRequest(Request request, qint64 head_size);
  void Serve(Request request);
  void Reply(const Response& response);
  void HandOver();

  QTcpSocket* const socket_;
  const Services services_;
  QTimer deadline_;
  bool encryption_chosen_ = false;
  bool being_served_ = false;
  std::optional<Request> request_;  // While its body is awaited.
  qint64 body_size_ = 0;
};

}  // namespace server
