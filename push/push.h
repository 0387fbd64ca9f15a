#pragma once

#include <QObject>
#include <QWebSocket>
#include <chrono>

#include "push/push_api.h"

namespace vivovoz {

class PushWatchDog;

struct PushTimes {
  std::chrono::milliseconds to_connect = std::chrono::seconds(30);
  std::chrono::milliseconds between_pings = std::chrono::seconds(60);
  std::chrono::seconds to_answer_ping{3};
};

// The client behind IPush (push_api.h).
class Push final : public QObject, public IPush {
  Q_OBJECT

 public:
  explicit Push(QObject* parent, PushTimes times = {});
  ~Push() override;

  void Release() override { delete this; }
  AERROR Connect(IPushCallback* callback) override;
  AERROR Send(const char* text) override;
  void Close() override;

  void Ping();

 Q_SIGNALS:
  void timeout();

 private Q_SLOTS:
  void pong_timeout();
  void connected();
  void disconnected();
  void stateChanged(QAbstractSocket::SocketState) {}
  void textMessageReceived(const QString& text);
  void binaryMessageReceived(const QByteArray&) {}
  void error(QAbstractSocket::SocketError code);
  void pong(quint64, const QByteArray&);

 private:
  enum class Phase { kIdle, kOpening, kOpen, kOver };

  void CloseIfOpen();
  // Qt leaves some failed openings hanging, and reports no end for others.
  void GiveUpOpening();

  const PushTimes times_;
  QWebSocket socket_{QString(), QWebSocketProtocol::Version13};
  IPushCallback* callback_ = nullptr;
  PushWatchDog* const watchdog_;
  Phase phase_ = Phase::kIdle;
  bool ping_unanswered_ = false;
};

}  // namespace vivovoz
