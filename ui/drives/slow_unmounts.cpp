#include "ui/drives/slow_unmounts.h"

namespace ui {

SlowUnmounts::SlowUnmounts(Clock& clock, const DrivesController& drives)
    : clock_(clock), drives_(drives) {
  drives.Follow(this, &SlowUnmounts::FollowDrives);
}

void SlowUnmounts::SetRestartResult(const QString& id, KillServicesResult result) {
  if (state().contains(id)) Update([&](auto& slow) { slow[id] = result; });
}

void SlowUnmounts::FollowDrives() {
  std::map<QString, Timer> timers;
  for (const Drive& drive : drives_.state().value.value_or(DriveList())) {
    if (!drives_.isUnmounting(drive.id)) continue;
    if (auto running = timers_.extract(drive.id)) {
      timers.insert(std::move(running));
    } else {
      timers[drive.id] = clock_.After(std::chrono::seconds(40), [this, id = drive.id] {
        Update([&](auto& slow) { slow[id] = KillServicesResult::ok; });
      });
    }
  }
  timers_ = std::move(timers);
  Update([&](auto& slow) {
    std::erase_if(slow, [&](const auto& entry) { return !timers_.contains(entry.first); });
  });
}

}  // namespace ui
