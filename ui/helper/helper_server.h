// The interface's socket, on which the tray helper asks and commands. Event loop only.
#pragma once

#include <memory>

#include "ui/helper/helper_transport.h"

namespace ui {

struct HelperStatus {
  bool isInit = false;
  UserStatus userStatus = UserStatus::signedOut;
};

JsonObject buildStatusResponse(const QStringList& titles, HelperStatus status);

class HelperServer : public QObject {
  Q_OBJECT

 public:
  HelperServer(std::string path, std::function<HelperStatus()> status,
               std::function<QStringList()> titles);

  // When the socket can't be had, that is logged and the server stays inactive.
  void start();
  // For good. Not from within one of its signals.
  void close();

  bool isActive() const { return handle_ != nullptr; }
  // Another process serves the socket.
  bool relaunchSuppressed() const { return relaunch_suppressed_; }

 signals:
  void op(const QString& op);  // "show", "quit", "login", "logout" or "checkupdate".
  void fbOpen(const QString& title);

 private:
  std::optional<JsonObject> handle(const QString& word, const JsonObject& message);
  JsonObject answerStatus() const;

  const std::string path_;
  const std::function<HelperStatus()> status_;
  const std::function<QStringList()> titles_;
  std::unique_ptr<HelperServerHandle> handle_;
  bool relaunch_suppressed_ = false;
  bool closed_ = false;
};

}  // namespace ui
