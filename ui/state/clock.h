// Time as the interface sees it. Holders are handed a Clock; tests hand them a ManualClock
// (tests/manual_clock.h). Event loop only.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <stdexcept>

#include "ui/state/completer.h"

namespace ui {

using Duration = std::chrono::milliseconds;

// A pending call. Destroying it or assigning to it cancels the call, also from within the call.
class [[nodiscard]] Timer {
 public:
  Timer() = default;
  Timer(Timer&&) = default;
  Timer& operator=(Timer&&) = default;

  bool active() const;  // False from the moment at which a single call begins.
  void cancel() { call_.reset(); }

 private:
  friend class Clock;
  struct Call;
  std::shared_ptr<Call> call_;
};

class Clock {
 public:
  virtual ~Clock() = default;

  virtual std::chrono::system_clock::time_point now() const = 0;
  // Since some fixed moment; never jumps. For measuring.
  virtual Duration elapsed() const = 0;

  Timer after(Duration delay, std::function<void()> action);
  Timer every(Duration period, std::function<void()> action);
  // A Delay that outlives its clock never ends.
  Task<> delay(Duration delay);

 protected:
  // Calls `fire` once from the event loop, unless what it returns has been dropped by then.
  virtual std::shared_ptr<void> schedule(Duration delay, std::function<void()> fire) = 0;

 private:
  void arm(const std::shared_ptr<Timer::Call>& call);
};

class SystemClock final : public Clock {
 public:
  std::chrono::system_clock::time_point now() const override;
  Duration elapsed() const override;

 private:
  std::shared_ptr<void> schedule(Duration delay, std::function<void()> fire) override;

  QObject context_;
};

class TimeoutException : public std::runtime_error {
 public:
  explicit TimeoutException(Duration limit);
};

// The outcome of `task`, or TimeoutException after `limit`. The task runs on then, unheard.
template <class T>
Task<T> withTimeout(Clock& clock, Duration limit, Task<T> task) {
  const Completer<T> outcome;
  const Timer timer = clock.after(
      limit, [outcome, limit] { outcome.fail(std::make_exception_ptr(TimeoutException(limit))); });
  completeWith(outcome, std::move(task));
  co_return co_await outcome.wait();
}

}  // namespace ui
