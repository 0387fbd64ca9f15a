// What the user is told about the FSKit extension, and the wait for it after an update.
#pragma once

#include "ui/drives/mount_probes.h"
#include "ui/state/state_holder.h"

namespace ui {

// Only one guidance dialog is on the screen at a time.
class FskitGuidanceDialog : public QObject {
 public:
  bool open() const { return closed_.has_value(); }
  // Does nothing while another is open.
  Task<> show(std::function<Task<>()> dialog);
  Task<> whenClosed() const;

 private:
  std::optional<Completer<>> closed_;
};

// What is left of the 30 s after an installation.
Duration fskitInstallSettleWait(std::optional<std::chrono::system_clock::time_point> installed,
                                std::chrono::system_clock::time_point now);

// Right after an update the extension's registration needs time. The state is the moment until
// which mounts are waiting for that.
class FskitInstallSettling
    : public StateHolder<std::optional<std::chrono::system_clock::time_point>> {
 public:
  FskitInstallSettling(Clock& clock, const DriveProbes& probes) : clock_(clock), probes_(probes) {}

  Task<> wait();

 private:
  Clock& clock_;
  const DriveProbes& probes_;
};

}  // namespace ui
