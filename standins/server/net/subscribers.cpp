#include "standins/server/net/subscribers.h"

#include <QTcpSocket>
#include <QTimer>
#include <QWebSocket>

#include "common/guarded.h"
#include "standins/server/api/channels.h"
#include "standins/server/log_tag.h"

namespace server {
namespace {

constexpr qint64 kMostUnsentBytes = 16 << 20;
constexpr quint64 kLongestClientMessage = 64 << 10;  // They are all ignored.
constexpr std::chrono::seconds kTimeToClose{10};

void Write(QTcpSocket* socket, const std::string& message) {
  socket->write(QByteArray::fromStdString(message + "\n"));
}
void Write(QWebSocket* socket, const std::string& message) {
  socket->sendTextMessage(QString::fromStdString(message));
}
void Finish(QTcpSocket* socket) { socket->disconnectFromHost(); }
void Finish(QWebSocket* socket) { socket->close(); }

// A child of its socket.
template <class Socket>
class SocketSubscriber final : public QObject, public Subscriber {
 public:
  // Null, with the socket closed, when it is not admitted.
  static Subscriber* Join(Socket* socket, const std::string& channel, Channels& channels) {
    auto* const subscriber = new SocketSubscriber(socket, channels);
    bool joined = false;
    RunGuarded(kLogServer, "Joining a channel",
               [&] { joined = channels.Join(channel, subscriber); });
    if (!joined) {
      subscriber->Close();
      return nullptr;
    }
    if (channels.IsSignInChannel(channel)) {
      QTimer::singleShot(Channels::kSignInTime, subscriber, [subscriber] { subscriber->Close(); });
    }
    return subscriber;
  }

  ~SocketSubscriber() override { channels_.Leave(this); }

  // A listener that has stopped reading is dropped; it catches up when it connects again.
  void Send(const std::string& message) override {
    socket_->bytesToWrite() > kMostUnsentBytes ? socket_->abort() : Write(socket_, message);
  }

  void Close() override {
    Finish(socket_);
    QTimer::singleShot(kTimeToClose, socket_, &Socket::abort);
  }

 private:
  SocketSubscriber(Socket* socket, Channels& channels)
      : QObject(socket), socket_(socket), channels_(channels) {
    connect(socket, &Socket::disconnected, this, [this] {
      channels_.Leave(this);
      socket_->deleteLater();
    });
  }

  Socket* const socket_;
  Channels& channels_;
};

}  // namespace

bool MayListen(const std::string& channel, Channels& channels) {
  bool exists = false;
  RunGuarded(kLogServer, "Looking up a channel", [&] { exists = channels.Exists(channel); });
  return exists;
}

void ServeLines(QTcpSocket* socket, const std::string& channel, Channels& channels) {
  QObject::connect(socket, &QTcpSocket::readyRead, socket, [socket] { socket->readAll(); });
  if (Subscriber* subscriber = SocketSubscriber<QTcpSocket>::Join(socket, channel, channels)) {
    subscriber->Send("ok");
  }
}

void ServeWebSocket(QWebSocket* socket, Channels& channels) {
  socket->setMaxAllowedIncomingFrameSize(kLongestClientMessage);
  socket->setMaxAllowedIncomingMessageSize(kLongestClientMessage);
  SocketSubscriber<QWebSocket>::Join(socket, socket->requestUrl().path().mid(1).toStdString(),
                                     channels);
}

}  // namespace server
