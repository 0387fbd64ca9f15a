#include "standins/server/net/connection.h"

#include <QHostAddress>
#include <QPointer>
#include <QSslSocket>
#include <QWebSocketServer>

#include "common/text.h"
#include "platform/loopback.h"
#include "standins/server/api/api.h"
#include "standins/server/net/subscribers.h"
#include "standins/server/net/workers.h"

namespace server {
namespace {

using namespace std::chrono_literals;

constexpr qint64 kLongestHead = 16 << 10, kLongestRequest = 1 << 20, kMostUnsentBytes = 1 << 20;
constexpr auto kTimeToAsk = 15s, kTimeToAnswer = 60s;
constexpr char kTlsHandshakeByte = 0x16;

}  // namespace

Connection::Connection(QTcpSocket* socket, Services services)
    : QObject(socket), socket_(socket), services_(services) {
  socket->setReadBufferSize(kLongestRequest);
  socket->setSocketOption(QAbstractSocket::KeepAliveOption, 1);
  socket->setSocketOption(QAbstractSocket::LowDelayOption, 1);
  connect(socket, &QTcpSocket::disconnected, socket, &QObject::deleteLater);
  connect(socket, &QTcpSocket::readyRead, this, &Connection::Read);
  connect(&deadline_, &QTimer::timeout, this, &Connection::Drop);
  deadline_.start(kTimeToAsk);
}

void Connection::Drop() {
  socket_->abort();
  socket_->deleteLater();
}

void Connection::Read() {
  if (socket_->bytesAvailable() == 0 || (!encryption_chosen_ && !ChooseEncryption())) return;
  if (!request_) ReadHead();
  if (!request_ || socket_->bytesAvailable() < body_size_) return;
  request_->body = socket_->read(body_size_).toStdString();
  Serve(*std::exchange(request_, std::nullopt));
}

// False when there is nothing to read for now.
bool Connection::ChooseEncryption() {
  encryption_chosen_ = true;
  if (auto* const tls = qobject_cast<QSslSocket*>(socket_);
      tls && socket_->peek(1).startsWith(kTlsHandshakeByte)) {
    tls->startServerEncryption();
    return false;
  }
  if (socket_->peerAddress().isLoopback()) return true;
  Drop();
  return false;
}

// The head stays in the socket, where a web socket's handshake wants to find it.
void Connection::ReadHead() {
  const std::string bytes = socket_->peek(kLongestHead).toStdString();
  const size_t line_end = bytes.find('\n'), head_end = bytes.find("\r\n\r\n");
  const std::string first_line = Trimmed(bytes.substr(0, line_end));
  if (line_end != bytes.npos && !IsRequestLine(first_line)) {
    HandOver();
    return ServeLines(socket_, first_line, services_.api.channels);
  }
  if (head_end == bytes.npos) {
    if (std::ssize(bytes) == kLongestHead) Reply(Response::Error(431, "The head is too long."));
    return;
  }
  std::optional<Request> request = ParseHead(bytes.substr(0, head_end));
  if (!request) return Reply(Response::Error(400, "The head is malformed."));
  request->user = platform::PeerUid(static_cast<int>(socket_->socketDescriptor()));
  if (auto* const tls = qobject_cast<QSslSocket*>(socket_)) request->encrypted = tls->isEncrypted();
  if (services_.api.IsFromForeignPage(*request)) {
    return Reply(
        Response::Error(403, "Ask under the address that PUBLIC_URL in server.ini names."));
  }
  if (!EqualsIgnoreCase(request->headers.Get("upgrade"), "websocket")) {
    return BeginRequest(std::move(*request), head_end + 4);
  }
  if (!MayListen(request->path.substr(1), services_.api.channels)) {
    return Reply(Response::Error(403, "There is no such channel."));
  }
  HandOver();
  // Pings are answered, also to one who never reads.
  connect(socket_, &QTcpSocket::readyRead, socket_, [socket = socket_] {
    if (socket->bytesToWrite() > kMostUnsentBytes) socket->abort();
  });
  services_.web_sockets.handleConnection(socket_);
}

void Connection::BeginRequest(Request request, qint64 head_size) {
  const Fields& headers = request.headers;
  if (headers.contains("transfer-encoding")) {
    return Reply(Response::Error(411, "The body needs a length."));
  }
  body_size_ = headers.contains("content-length")
                   ? ParseInteger(headers.Get("content-length")).value_or(-1)
                   : 0;
  if (body_size_ < 0) return Reply(Response::Error(400, "The length is malformed."));
  if (body_size_ > kLongestRequest - head_size) {
    return Reply(Response::Error(413, "The request is too long."));
  }
  socket_->read(head_size);
  if (EqualsIgnoreCase(headers.Get("expect"), "100-continue")) {
    socket_->write("HTTP/1.1 100 Continue\r\n\r\n");
  }
  request_ = std::move(request);
}

void Connection::Serve(Request request) {
  disconnect(socket_, &QTcpSocket::readyRead, this, nullptr);
  deadline_.start(kTimeToAnswer);
  Answer answer = services_.api.Dispatch(std::move(request));
  if (const auto* response = std::get_if<Response>(&answer)) return Reply(*response);
  being_served_ = true;
  services_.workers.Run(std::get<SlowAnswer>(std::move(answer)),
                        [self = QPointer(this)](const Response& response) {
                          if (self) self->Reply(response);
                        });
}

void Connection::Reply(const Response& response) {
  disconnect(socket_, &QTcpSocket::readyRead, this, nullptr);
  if (socket_->state() != QAbstractSocket::ConnectedState) return;
  socket_->write(QByteArray::fromStdString(response.ToBytes()));
  socket_->disconnectFromHost();
}

void Connection::HandOver() {
  disconnect(socket_, nullptr, this, nullptr);
  deadline_.stop();
  deleteLater();
}

}  // namespace server
