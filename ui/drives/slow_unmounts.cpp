#include "ui/drives/slow_unmounts.h"

namespace ui {

SlowUnmounts::SlowUnmounts(Clock& clock, const DrivesController& drives)
    : clock_(clock), drives_(drives) {
  drives.follow(this, &SlowUnmounts::followDrives);
}

void SlowUnmounts::setRestartResult(const QString& id, KillServicesResult result) {
  if (state().contains(id)) update([&](auto& slow) { slow[id] = result; });
}

void SlowUnmounts::followDrives() {
  std::map<QString, Timer> timers;
  for (const Drive& drive : drives_.state().value.value_or(DriveList())) {
    if (!drives_.isUnmounting(drive.id)) continue;
    if (auto running = timers_.extract(drive.id)) {
      timers.insert(std::move(running));
    } else {
      timers[drive.id] = clock_.after(std::chrono::seconds(40), [this, id = drive.id] {
        update([&](auto& slow) { slow[id] = KillServicesResult::ok; });
      });
    }
  }
  timers_ = std::move(timers);
  update([&](auto& slow) {
    std::erase_if(slow, [&](const auto& entry) { return !timers_.contains(entry.first); });
  });
}

}  // namespace ui
