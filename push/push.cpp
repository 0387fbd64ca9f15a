#include "push/push.h"

#include <QNetworkProxy>
#include <QTimer>
#include <cstring>
#include <utility>

#include "common/log.h"
#include "common/text.h"
#include "push/push_watch_dog.h"
#include "push/socket_setup.h"

namespace vivovoz {
namespace {

constexpr char kLogPush[] = "[PUSH      ]";

}  // namespace

Push::Push(QObject* parent, PushTimes times)
    : QObject(parent), times_(times), watchdog_(new PushWatchDog(*this, times.to_answer_ping)) {
  connect(&socket_, &QWebSocket::connected, this, &Push::connected);
  connect(&socket_, &QWebSocket::stateChanged, this, &Push::stateChanged);
  connect(&socket_, &QWebSocket::textMessageReceived, this, &Push::textMessageReceived);
  connect(&socket_, &QWebSocket::binaryMessageReceived, this, &Push::binaryMessageReceived);
  connect(&socket_, qOverload<QAbstractSocket::SocketError>(&QWebSocket::error), this,
          &Push::error);
  connect(&socket_, &QWebSocket::pong, this, &Push::pong);
  TrustBundledAuthorities(socket_);
  socket_.setProxy(QNetworkProxy::applicationProxy());
  connect(this, &Push::timeout, this, &Push::pong_timeout);
}

Push::~Push() {
  watchdog_->NotifyAll();
  watchdog_->wait();
  socket_.disconnect(this);
}

AERROR Push::Connect(IPushCallback* callback) {
  TS_LOG(DEBUG, kLogPush, "Attempt to connect websocket to push server");
  if (!callback) return AERROR::INVALID_PARAMETER;
  connect(&socket_, &QWebSocket::disconnected, this, &Push::disconnected, Qt::UniqueConnection);
  callback_ = callback;
  const QString token = OrEmpty(callback->GetToken());
  if (token.isEmpty()) return AERROR::FAILED;
  phase_ = Phase::kOpening;
  QTimer::singleShot(times_.to_connect, this, &Push::GiveUpOpening);
  socket_.open(QUrl(PushServerAddress() + token));  // Never logged: its path is the token.
  return AERROR::SUCCESS;
}

AERROR Push::Send(const char* text) {
  if (!text) return AERROR::INVALID_PARAMETER;
  if (phase_ != Phase::kOpen) return AERROR::FAILED;
  const qint64 sent = socket_.sendTextMessage(QString::fromUtf8(text));
  return std::cmp_equal(sent, std::strlen(text)) ? AERROR::SUCCESS : AERROR::FAILED;
}

void Push::Close() {
  phase_ = Phase::kOver;
  disconnect(&socket_, &QWebSocket::disconnected, this, &Push::disconnected);
  socket_.abort();
  CloseIfOpen();
}

void Push::Ping() {
  if (phase_ != Phase::kOpen) return;
  ping_unanswered_ = true;
  socket_.ping();
  watchdog_->Watch();
}

void Push::CloseIfOpen() {
  // On a dead socket Qt would still write the frame, and lose the error that it has yet to report.
  if (socket_.isValid()) socket_.close();
}

void Push::GiveUpOpening() {
  if (phase_ != Phase::kOpening) return;
  socket_.abort();
  disconnected();
}

void Push::pong_timeout() {
  if (phase_ != Phase::kOpen || !ping_unanswered_) return;
  TS_LOG(DEBUG, kLogPush, "Ping message timeout");
  CloseIfOpen();
  // A peer that takes no more bytes would hold the orderly close up for good.
  socket_.abort();
  disconnected();
}

void Push::connected() {
  phase_ = Phase::kOpen;
  callback_->Connected();
  Ping();
  TS_LOG(DEBUG, kLogPush, "Websocket connected");
}

void Push::disconnected() {
  if (std::exchange(phase_, Phase::kOver) == Phase::kOver) return;
  const bool failed = socket_.error() != QAbstractSocket::UnknownSocketError;
  const QByteArray reason = socket_.errorString().toUtf8();
  CloseIfOpen();
  callback_->Disconnected();
  if (failed) TS_LOG(ERROR, kLogPush, "Disconnected from push server : %s", reason.constData());
}

void Push::textMessageReceived(const QString& text) {
  callback_->MessageReceived(text.toUtf8().constData());
}

void Push::error(QAbstractSocket::SocketError code) {
  if (phase_ == Phase::kOpening) QTimer::singleShot(0, this, &Push::GiveUpOpening);
  if (callback_) callback_->Error(static_cast<AERROR>(AERROR::SOCK_CONNECTION_REFUSED + int{code}));
}

void Push::pong(quint64, const QByteArray&) {
  // A server may send one unasked, which must not start a second round of pings.
  if (!std::exchange(ping_unanswered_, false)) return;
  watchdog_->NotifyAll();
  QTimer::singleShot(times_.between_pings, this, &Push::Ping);
}

}  // namespace vivovoz
