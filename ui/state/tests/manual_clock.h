// A clock that moves only when the test says so.
#pragma once

#include <map>

#include "ui/state/clock.h"

namespace test {

class ManualClock final : public ui::Clock {
 public:
  using Duration = ui::Duration;

  std::chrono::system_clock::time_point now() const override { return start_ + elapsed_; }
  Duration elapsed() const override { return elapsed_; }

  // Fires what falls due, in order, and lets the flows that this wakes run up to their next wait.
  // It doesn't wait for workers: first wait until the timer that the test means is pending().
  void advance(Duration time);
  int pending() const;

 private:
  std::shared_ptr<void> schedule(Duration delay, std::function<void()> fire) override;

  const std::chrono::system_clock::time_point start_ = std::chrono::system_clock::now();
  Duration elapsed_{0};
  std::multimap<Duration, std::weak_ptr<std::function<void()>>> due_;
};

}  // namespace test
