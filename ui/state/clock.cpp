#include "ui/state/clock.h"

#include <QTimer>
#include <algorithm>
#include <climits>

namespace ui {

struct Timer::Call {
  Duration delay;
  bool repeats;
  std::function<void()> action;
  std::shared_ptr<void> scheduled;
};

bool Timer::active() const { return call_ && call_->scheduled; }

Timer Clock::After(Duration delay, std::function<void()> action) {
  Timer timer;
  timer.call_ = std::make_shared<Timer::Call>(delay, false, std::move(action));
  Arm(timer.call_);
  return timer;
}

Timer Clock::Every(Duration period, std::function<void()> action) {
  Timer timer = After(period, std::move(action));
  timer.call_->repeats = true;
  return timer;
}

Task<> Clock::Delay(Duration delay) {
  const Completer<> over;
  const Timer timer = After(delay, [over] { over.Complete(); });
  co_await over.Wait();
}

void Clock::Arm(const std::shared_ptr<Timer::Call>& call) {
  call->scheduled = Schedule(call->delay, [this, weak = std::weak_ptr(call)] {
    const auto due = weak.lock();  // Keeps the action while it runs.
    if (!due) return;
    due->scheduled.reset();
    if (due->repeats) Arm(due);
    due->action();
  });
}

std::chrono::system_clock::time_point SystemClock::Now() const {
  return std::chrono::system_clock::now();
}

Duration SystemClock::Elapsed() const {
  return duration_cast<Duration>(std::chrono::steady_clock::now().time_since_epoch());
}

std::shared_ptr<void> SystemClock::Schedule(Duration delay, std::function<void()> fire) {
  const QPointer<QTimer> timer = new QTimer(&context_);
  timer->setSingleShot(true);
  timer->setTimerType(Qt::PreciseTimer);
  QObject::connect(timer, &QTimer::timeout, std::move(fire));
  timer->start(static_cast<int>(std::clamp<Duration::rep>(delay.count(), 0, INT_MAX)));
  return std::shared_ptr<void>(timer.data(), [timer](void*) {
    if (!timer) return;
    timer->stop();
    timer->deleteLater();  // This may be its own signal.
  });
}

TimeoutException::TimeoutException(Duration limit)
    : std::runtime_error("TimeoutException after " + std::to_string(limit.count()) + " ms") {}

}  // namespace ui
