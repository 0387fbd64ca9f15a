#include "ui/drives/fskit_guidance.h"

#include <algorithm>

#include "ui/log/ts_log.h"

namespace ui {

Task<> FskitGuidanceDialog::show(std::function<Task<>()> dialog) {
  if (open()) co_return;
  const QPointer alive(this);
  const Completer<> closed = closed_.emplace();
  std::exception_ptr error;
  try {
    co_await dialog();
  } catch (...) {
    error = std::current_exception();
  }
  if (alive) closed_.reset();
  closed.complete();
  if (error) std::rethrow_exception(error);
}

Task<> FskitGuidanceDialog::whenClosed() const { return closed_ ? closed_->wait() : readyTask(); }

Duration fskitInstallSettleWait(std::optional<std::chrono::system_clock::time_point> installed,
                                std::chrono::system_clock::time_point now) {
  constexpr Duration kWindow = std::chrono::seconds(30);
  if (!installed) return Duration(0);
  return std::clamp(kWindow - duration_cast<Duration>(now - *installed), Duration(0), kWindow);
}

Task<> FskitInstallSettling::wait() {
  const QPointer alive(this);
  const FskitStatusResult status = co_await probes_.fskitStatus();
  if (!alive || !status.mountsThroughFskit() || status.onboarding != FskitOnboarding::none)
    co_return;
  const Duration time = fskitInstallSettleWait(probes_.installTime(), clock_.now());
  if (time == Duration(0)) co_return;
  TsLog::m(
      "ipc",
      QString(
          "업데이트 직후 — FSKit 확장 등록이 가라앉을 때까지 %1초 뒤에 마운트한다 (tessara3#1286)")
          .arg(time.count() / 1000));
  setState(clock_.now() + time);
  co_await clock_.delay(time);
  if (alive) setState(std::nullopt);
}

}  // namespace ui
