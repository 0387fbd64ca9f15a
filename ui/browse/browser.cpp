#include "ui/browse/browser.h"

#include "ui/browse/flow.h"
#include "ui/log/ts_log.h"

namespace ui {

Browser::Browser(Clock& clock, const LocalizationScope& l10n, DriveDirectory directory)
    : drives(std::move(directory)),
      recent(clock),
      sessions(clock, calls, events, drives),
      repository(clock, calls, events, sessions),
      backend(calls, events, repository, local),
      controller(clock, sessions, repository, recent, resumeLastPath),
      locks(clock, lockCalls, drives),
      transfers(
          {clock, l10n, downloadDir, sessions, repository, local, backend, controller, locks}),
      lockPanel(locks),
      clock_(clock) {
  const auto update = [this] {
    // Nothing can succeed before the storage has got its new sign-in.
    actions_.set(controller.state().error
                     ? ActionAvailability()
                     : ActionAvailability::of(controller.value(), locks.state()));
  };
  controller.watch(&actions_, update);
  locks.watch(&actions_, update);
}

Task<> Browser::resetForSignOut() {
  // At once, since the next account may be there in a moment. Only the ends of transfers are waited
  // for: a file that is just getting its name can't be cancelled, and its server may be silent. It
  // goes on in the session that it holds.
  constexpr Duration kLimit = std::chrono::seconds(3);
  Task<> cancels = transfers.cancelAll();
  transfers.reset();
  sessions.releaseAll();
  controller.reset();
  spawn(locks.syncTo(std::nullopt));
  recent.clear();
  const std::exception_ptr error =
      co_await errorOf(withTimeout(clock_, kLimit, std::move(cancels)));
  if (error) TsLog::w("browse", "로그아웃 정리 실패 — 탐색 전송 취소", error);
}

Task<> Browser::closeAll() {
  Task<> unlocked = locks.syncTo(std::nullopt);
  co_await sessions.closeAll();
  co_await transfers.idle();
  co_await unlocked;
}

}  // namespace ui
