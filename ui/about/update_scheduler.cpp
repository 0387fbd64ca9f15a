#include "ui/about/update_scheduler.h"

#include "ui/log/ts_log.h"

namespace ui {

UpdateScheduler::UpdateScheduler(Needs needs) : needs_(needs) {
  needs_.signedIn.follow(this, &UpdateScheduler::onSession);
}

void UpdateScheduler::onSession() {
  ++generation_;
  running_ = false;
  if (needs_.signedIn.state()) return spawn(autoCheck());
  next_check_.cancel();
  needs_.pending.clear();
  needs_.manualCheck.invalidate();
}

Task<> UpdateScheduler::autoCheck() {
  if (std::exchange(running_, true)) co_return;
  const QPointer alive(this);
  const int generation = generation_;
  UpdateCheckResult result;
  try {
    result = co_await withTimeout(needs_.clock, kTimeout, needs_.checker.check(false));
  } catch (...) {
    TsLog::w("ui", "자동 업데이트 확인을 마치지 못했다", std::current_exception());
  }
  if (!alive || generation != generation_) co_return;
  running_ = false;
  next_check_ = needs_.clock.after(kInterval, [this] { spawn(autoCheck()); });
  if (const auto* offer = std::get_if<UpdateOffer>(&result)) {
    needs_.pending.set(*offer);
    needs_.manualCheck.invalidate();
  }
}

}  // namespace ui
