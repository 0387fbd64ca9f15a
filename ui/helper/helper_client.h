// The interface's messages to the tray helper, one after another. Event loop only.
#pragma once

#include <QObject>

#include "ui/state/turn_queue.h"

namespace ui {

class HelperClient : public QObject {
  Q_OBJECT

 public:
  explicit HelperClient(std::string path) : path_(std::move(path)) {}

  // Never throws. A message that doesn't get through is not sent again.
  Task<> send(QString op, QString message);
  // Whether anything accepts a connection. It counts as no send.
  Task<bool> probe();

 signals:
  void dead();  // Three sends in a row have failed.

 private:
  void countFailure(const QString& op, const std::exception_ptr& error);

  const std::string path_;
  TurnQueue queue_;
  int failures_ = 0;
};

}  // namespace ui
