#include "ui/about/update_scheduler.h"

#include "ui/log/ts_log.h"

namespace ui {

UpdateScheduler::UpdateScheduler(Needs needs) : needs_(needs) {
  needs_.signed_in.Follow(this, &UpdateScheduler::OnSession);
}

void UpdateScheduler::OnSession() {
  ++generation_;
  running_ = false;
  if (needs_.signed_in.state()) return Spawn(autoCheck());
  next_check_.Cancel();
  needs_.pending.clear();
  needs_.manual_check.invalidate();
}

Task<> UpdateScheduler::autoCheck() {
  if (std::exchange(running_, true)) co_return;
  const QPointer alive(this);
  const int generation = generation_;
  UpdateCheckResult result;
  try {
    result = co_await WithTimeout(needs_.clock, kTimeout, needs_.checker.check(false));
  } catch (...) {
    TsLog::w("ui", "자동 업데이트 확인을 마치지 못했다", std::current_exception());
  }
  if (!alive || generation != generation_) co_return;
  running_ = false;
  next_check_ = needs_.clock.After(kInterval, [this] { Spawn(autoCheck()); });
  if (const auto* offer = std::get_if<UpdateOffer>(&result)) {
    needs_.pending.Set(*offer);
    needs_.manual_check.invalidate();
  }
}

}  // namespace ui
