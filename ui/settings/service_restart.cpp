#include "ui/settings/service_restart.h"

#include "ui/auth/auth_api.h"
#include "ui/log/ts_log.h"
#include "ui/shell/dialogs.h"

namespace ui {

constexpr std::chrono::seconds kRestartLimit{40};

Task<std::optional<KillServicesResult>> ServiceRestart::runServiceRestartFlow(
    QPointer<QObject> screen, std::function<Task<>()> beforeKill) {
  const bool confirmed = co_await needs_.confirm();
  if (!confirmed || !screen) co_return std::nullopt;
  if (beforeKill) co_await beforeKill();
  if (!screen) co_return std::nullopt;
  KillServicesResult result = co_await killBehindDialog();
  if (!screen) co_return std::nullopt;
  if (result == KillServicesResult::ok) {
    needs_.reconnect();
  } else {
    TsLog::w("app", QString("백그라운드 서비스를 죽이지 못했다 (%1)").arg(nameOf(result)));
  }
  co_return result;
}

Task<KillServicesResult> ServiceRestart::killBehindDialog() {
  const auto progress = std::make_shared<DialogModel>();
  progress->setDismissible(false);
  spawn(needs_.dialogs.show("settings/RestartProgressDialog.qml", progress));
  KillServicesResult result = KillServicesResult::failed;
  try {
    result = co_await withTimeout(needs_.clock, kRestartLimit, needs_.kill(kProductWord));
  } catch (const TimeoutException&) {
    TsLog::w("app", "서비스 재시작이 제 시간에 끝나지 않았다");
  } catch (...) {
    progress->close();
    throw;
  }
  progress->close();
  co_return result;
}

}  // namespace ui
