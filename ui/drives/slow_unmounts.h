// The drives that the user has been unmounting for 40 s, by id, each with the failure of the last
// restart of the services that was asked for on its row. Every other unmount, as at a sign-out or
// after an eject, waits for uploads, which a restart would cut.
#pragma once

#include <map>

#include "ui/drives/drives_controller.h"
#include "ui/platform/service_control.h"

namespace ui {

class SlowUnmounts : public StateHolder<std::map<QString, KillServicesResult>> {
 public:
  SlowUnmounts(Clock& clock, const DrivesController& drives);

  // Only while the drive is slow.
  void setRestartResult(const QString& id, KillServicesResult result);

 private:
  void followDrives();

  Clock& clock_;
  const DrivesController& drives_;
  std::map<QString, Timer> timers_;
};

}  // namespace ui
