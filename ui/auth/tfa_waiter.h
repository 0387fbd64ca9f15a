// Waits until the user has approved this device in the browser. Event loop only.
#pragma once

#include "ui/auth/auth_api.h"
#include "ui/state/clock.h"

namespace ui {

struct TfaTimeoutException : std::runtime_error {
  TfaTimeoutException() : std::runtime_error("TfaTimeoutException") {}
};

// One wait. Destroying it, also from within a call of its listener, ends it without a word.
class PollingTfaWaiter : public QObject {
 public:
  static constexpr std::chrono::seconds kLimit{180}, kPollInterval{3}, kTick{1};

  struct Listener {
    std::function<void(std::chrono::seconds remaining)> tick;  // At once, then each second.
    std::function<void(std::exception_ptr error)> end;         // Approved, or TfaTimeoutException.
  };

  PollingTfaWaiter(AuthApi api, Clock& clock) : api_(std::move(api)), clock_(clock) {}

  void watch(const QString& deviceGuid, const QString& token, Listener listener);

 private:
  void tick();
  Task<> poll(QString deviceGuid, QString token);
  void finish(std::exception_ptr error);

  const AuthApi api_;
  Clock& clock_;
  Listener listener_;
  std::chrono::seconds remaining_ = kLimit;
  Timer ticks_, polls_;
  bool polling_ = false;
};

}  // namespace ui
