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

Timer Clock::after(Duration delay, std::function<void()> action) {
  Timer timer;
  timer.call_ = std::make_shared<Timer::Call>(delay, false, std::move(action));
  arm(timer.call_);
  return timer;
}

Timer Clock::every(Duration period, std::function<void()> action) {
  Timer timer = after(period, std::move(action));
  timer.call_->repeats = true;
  return timer;
}

Task<> Clock::delay(Duration delay) {
  const Completer<> over;
  const Timer timer = after(delay, [over] { over.complete(); });
  co_await over.wait();
}

void Clock::arm(const std::shared_ptr<Timer::Call>& call) {
  call->scheduled = schedule(call->delay, [this, weak = std::weak_ptr(call)] {
    const auto due = weak.lock();  // Keeps the action while it runs.
    if (!due) return;
    due->scheduled.reset();
    if (due->repeats) arm(due);
    due->action();
  });
}

std::chrono::system_clock::time_point SystemClock::now() const {
  return std::chrono::system_clock::now();
}

Duration SystemClock::elapsed() const {
  return duration_cast<Duration>(std::chrono::steady_clock::now().time_since_epoch());
}

std::shared_ptr<void> SystemClock::schedule(Duration delay, std::function<void()> fire) {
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
