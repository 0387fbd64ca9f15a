#include "ui/auth/tfa_waiter.h"

#include <QPointer>

namespace ui {

void PollingTfaWaiter::watch(const QString& deviceGuid, const QString& token, Listener listener) {
  listener_ = listener;
  ticks_ = clock_.Every(kTick, [this] { Tick(); });
  polls_ = clock_.Every(kPollInterval, [=, this] { Spawn(Poll(deviceGuid, token)); });
  listener.tick(remaining_);
}

void PollingTfaWaiter::Tick() {
  remaining_ -= kTick;
  if (remaining_.count() <= 0) return Finish(std::make_exception_ptr(TfaTimeoutException()));
  const auto tick = listener_.tick;
  tick(remaining_);
}

Task<> PollingTfaWaiter::Poll(QString deviceGuid, QString token) {
  if (std::exchange(polling_, true)) co_return;
  const QPointer alive(this);
  const bool approved = co_await api_.isActivatedDevice(deviceGuid, token);
  if (!alive) co_return;
  polling_ = false;
  if (approved) Finish(nullptr);
}

void PollingTfaWaiter::Finish(std::exception_ptr error) {
  ticks_.Cancel();
  polls_.Cancel();
  if (const auto end = std::exchange(listener_.end, nullptr)) end(error);
}

}  // namespace ui
