// Tells of things of one kind outside the window: the first at once, and those that follow in one
// notice every 30 s. One is named, several are counted.
#pragma once

#include <QObject>

#include "ui/state/clock.h"

namespace ui {

class BurstNotifier : public QObject {
 public:
  using TellOne = std::function<void(const QString& name)>;
  using TellMany = std::function<void(int count)>;

  // `kind` is for the log.
  BurstNotifier(Clock& clock, QString kind, TellOne one, TellMany many)
      : clock_(clock), kind_(std::move(kind)), one_(std::move(one)), many_(std::move(many)) {}

  void add(const QString& name);

 private:
  void tellPending();

  Clock& clock_;
  const QString kind_;
  const TellOne one_;
  const TellMany many_;
  Timer cool_down_;
  int pending_ = 0;
  QString last_name_;
};

}  // namespace ui
