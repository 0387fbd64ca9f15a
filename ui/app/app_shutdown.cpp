#include "ui/app/app_shutdown.h"

#include "ui/log/ts_log.h"

namespace ui {
namespace {

constexpr std::chrono::seconds kBudget(3);

Task<> cleanUp(std::vector<AppShutdown::Step> steps) {
  try {
    for (const AppShutdown::Step& step : steps) co_await step();
  } catch (...) {
    TsLog::e("app", "종료 정리 실패", std::current_exception());
  }
}

}  // namespace

Task<> AppShutdown::run(QString reason) {
  if (std::exchange(begun_, true)) co_return;
  TsLog::m("app", "종료 " + reason);
  try {
    co_await withTimeout(clock_, kBudget, cleanUp(std::move(steps_)));
  } catch (const TimeoutException&) {
    TsLog::w("app", "종료 정리가 3초를 넘겨 포기한다");
  }
}

}  // namespace ui
