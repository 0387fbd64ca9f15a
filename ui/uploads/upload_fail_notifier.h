// Tells of failed uploads outside the window: the first at once, and those that follow in one
// notice every 30 s.
#pragma once

#include <QObject>

#include "ui/state/clock.h"

namespace ui {

class AppLocalizations;

class UploadFailNotifier : public QObject {
 public:
  explicit UploadFailNotifier(Clock& clock) : clock_(clock) {}

  // Until then it is silent, and counts nothing.
  void attach(std::function<const AppLocalizations&()> texts,
              std::function<void(const QString&)> sink);
  void onUploadFailed(const QString& fileName);

 private:
  void TellPending();

  Clock& clock_;
  std::function<const AppLocalizations&()> texts_;
  std::function<void(const QString&)> sink_;
  Timer cool_down_;
  int pending_ = 0;
  QString last_name_;
};

}  // namespace ui
