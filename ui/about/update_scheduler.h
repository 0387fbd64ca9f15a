// Checks for updates while somebody is signed in: at once, and 12 hours after each check.
#pragma once

#include "ui/about/on_demand.h"
#include "ui/about/update_checker.h"

namespace ui {

// What the last automatic check found, until it is skipped or the session ends.
class PendingUpdateOffer : public Value<std::optional<UpdateOffer>> {
 public:
  void clear() { set(std::nullopt); }
};

// The result of a manual check, which the About page shows.
using ManualVersionCheck = OnDemand<UpdateCheckResult>;

class UpdateScheduler : public QObject {
 public:
  static constexpr std::chrono::seconds kInterval{43200}, kTimeout{120};

  struct Needs {
    Clock& clock;
    const StateHolder<bool>& signedIn;
    UpdateChecker& checker;
    PendingUpdateOffer& pending;
    ManualVersionCheck& manualCheck;
  };

  explicit UpdateScheduler(Needs needs);

  Task<> autoCheck();

 private:
  void onSession();

  const Needs needs_;
  int generation_ = 0;
  bool running_ = false;
  Timer next_check_;
};

}  // namespace ui
