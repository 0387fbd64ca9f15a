// Starts the tray helper, and starts it again within limits. Event loop only.
#pragma once

#include <functional>
#include <optional>

#include "ui/state/clock.h"

namespace ui {

QString helperExecutablePath();

// A failure is only logged.
void spawnHelperProcess(const QString& path);

class HelperLauncher : public QObject {
 public:
  using Probe = std::function<Task<bool>()>;

  HelperLauncher(const Clock& clock, std::function<void()> start_process)
      : clock_(clock), start_process_(std::move(start_process)) {}

  // Unless `probe` says that one answers.
  Task<> spawn(Probe probe);
  // The same, three times at most, and never within a minute of the last start.
  Task<> relaunch(Probe probe);
  bool mayRelaunch() const;  // Now.

 private:
  const Clock& clock_;
  const std::function<void()> start_process_;
  int attempts_ = 0;
  std::optional<Duration> last_spawn_;
};

}  // namespace ui
