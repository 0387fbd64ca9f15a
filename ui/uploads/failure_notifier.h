// Tells of failures of one kind outside the window: the first at once, and those that follow in one
// notice every 30 s.
#pragma once

#include <QObject>

#include "ui/state/clock.h"

namespace ui {

class FailureNotifier : public QObject {
 public:
  explicit FailureNotifier(Clock& clock) : clock_(clock) {}

  // Until then it is silent, and counts nothing. `name` is the last one of `count`.
  void attach(std::function<QString(const QString& name, int count)> wording,
              std::function<void(const QString&)> sink);
  void onFailure(const QString& fileName);

 private:
  void TellPending();

  Clock& clock_;
  std::function<QString(const QString& name, int count)> wording_;
  std::function<void(const QString&)> sink_;
  Timer cool_down_;
  int pending_ = 0;
  QString last_name_;
};

}  // namespace ui
