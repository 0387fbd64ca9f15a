// Tells the user that a file was changed elsewhere and can't be opened until its drive is mounted
// again: at once, and then at most every 30 s.
#pragma once

#include <QString>
#include <functional>

#include "ui/state/clock.h"

namespace ui {

class AppLocalizations;
struct FsEvent;

class StaleItemNotifier {
 public:
  explicit StaleItemNotifier(Clock& clock) : clock_(clock) {}

  // Events before this are dropped.
  void attach(std::function<const AppLocalizations&()> texts,
              std::function<void(const QString&)> send);
  void onEvent(const FsEvent& event);

 private:
  void SendCounted();

  Clock& clock_;
  std::function<const AppLocalizations&()> texts_;
  std::function<void(const QString&)> send_;
  Timer cool_down_;
  int count_ = 0;
  QString last_name_;
};

}  // namespace ui
