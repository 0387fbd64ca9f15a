#include "ui/auth/tfa_waiter.h"

#include <QPointer>

namespace ui {

void PollingTfaWaiter::watch(const QString& deviceGuid, const QString& token, Listener listener) {
  listener_ = listener;
  ticks_ = clock_.every(kTick, [this] { tick(); });
  polls_ = clock_.every(kPollInterval, [=, this] { spawn(poll(deviceGuid, token)); });
  listener.tick(remaining_);
}

void PollingTfaWaiter::tick() {
  remaining_ -= kTick;
  if (remaining_.count() <= 0) return finish(std::make_exception_ptr(TfaTimeoutException()));
  const auto tick = listener_.tick;
  tick(remaining_);
}

Task<> PollingTfaWaiter::poll(QString deviceGuid, QString token) {
  if (std::exchange(polling_, true)) co_return;
  const QPointer alive(this);
  const bool approved = co_await api_.isActivatedDevice(deviceGuid, token);
  if (!alive) co_return;
  polling_ = false;
  if (approved) finish(nullptr);
}

void PollingTfaWaiter::finish(std::exception_ptr error) {
  ticks_.cancel();
  polls_.cancel();
  if (const auto end = std::exchange(listener_.end, nullptr)) end(error);
}

}  // namespace ui
