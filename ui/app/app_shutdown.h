#pragma once

#include <functional>
#include <vector>

#include "ui/state/clock.h"

namespace ui {

// The clean-up before the primary instance ends, which never takes more than three seconds.
class AppShutdown {
 public:
  using Step = std::function<Task<>()>;

  // The first step that throws is the last.
  AppShutdown(Clock& clock, std::vector<Step> steps) : clock_(clock), steps_(std::move(steps)) {}

  // Never throws. A later call returns at once, also while the first one runs.
  Task<> run(QString reason);

 private:
  Clock& clock_;
  std::vector<Step> steps_;
  bool begun_ = false;
};

}  // namespace ui
