#include "ui/browse/browse_reauth.h"

#include "common/json_of.h"
#include "ui/browse/browser.h"
#include "ui/browse/flow.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/ts_log.h"
#include "ui/shell/dialogs.h"
#include "ui/shell/notices.h"

namespace ui {

BrowseReauth::BrowseReauth(const Needs& needs) : needs_(needs) {
  // From the loop: the state that asks for it is still being published.
  const auto start_soon = [this] {
    postToLoop([alive = QPointer(this)] {
      if (alive) alive->start();
    });
  };
  connect(&needs.browser.controller, &BrowseController::reauthRequired, this, start_soon);
  needs.pageShown.watch(this, start_soon);
  // Nobody could end a wait whose panel is not there.
  needs.pageShown.watch(this, [this] { cancelSignIn(); });
  needs.currentDrive.watch(this, [this, guid = QString()]() mutable {
    const QString now = needs_.currentDrive.state().value_or(Drive()).guid;
    if (std::exchange(guid, now) != now) cancelSignIn();
  });
}

bool BrowseReauth::isOpen(const QString& guid) const {
  return needs_.browser.controller.value().driveGuid.compare(guid, Qt::CaseInsensitive) == 0;
}

bool BrowseReauth::wantsSignIn(const QString& guid) const {
  return isOpen(guid) && needs_.browser.controller.state().error;
}

void BrowseReauth::start() {
  if (!in_progress_ && needs_.pageShown.state() && needs_.browser.controller.state().error) {
    spawn(handle());
  }
}

Task<> BrowseReauth::handle() {
  BrowseController& controller = needs_.browser.controller;
  const QString guid = controller.value().driveGuid;
  const auto requirement = errorAs<ReauthRequiredException>(controller.state().error)->requirement;
  const std::optional<Drive> drive = needs_.currentDrive.state();
  in_progress_ = true;
  bool done = false;
  try {
    if (drive) done = co_await signIn(*drive, requirement);
  } catch (...) {
    TsLog::w("browse", "재인증 실패 drive_guid=" + guid, std::current_exception());
  }
  in_progress_ = false;

  const std::optional<InterruptedWork> work = controller.takeInterruptedWork();
  if (!needs_.pageShown.state()) co_return;
  if (wantsSignIn(guid)) {
    TsLog::m("browse", "재인증을 포기한다 drive_guid=" + guid);
    co_return controller.reportError(std::make_exception_ptr(BrowseReauthFailedException()));
  }
  if (done && work && isOpen(work->driveGuid) && !controller.value().error) {
    const AppLocalizations& texts = needs_.l10n.texts();
    needs_.notices.showTsSnackBar(
        {.text = work->done ? texts.browseReauthRedoBatch(*work->done, *work->total)
                            : texts.browseReauthRedo(),
         .key = "browse.reauth.redo"});
  }
  start();  // Another drive may have been opened meanwhile, and want one too.
}

Task<bool> BrowseReauth::signIn(Drive drive, std::optional<BrowseAuthRequirement> requirement) {
  const StorageSignIn& ways = needs_.signIn;
  std::optional<JsonObject> credentials;
  if (requirement == BrowseAuthRequirement::twoFactor) {
    const std::optional<QString> code = co_await whileAlive(this, ways.askTwoFactorCode(drive));
    if (code) credentials = JsonOf({{"passphrase", code->toStdString()}});
  } else if (requirement) {
    credentials = co_await whileAlive(this, ways.askCredentials(drive, false));
  } else {
    const bool oauth = co_await whileAlive(this, ways.usesOAuth(drive));
    if (!mayAsk(drive.guid)) co_return false;
    if (oauth) co_return co_await signInByOAuth(drive);
    TsLog::m("browse", "OAuth 드라이브가 아니라 자격 증명을 묻는다 type=" + drive.type);
    credentials = co_await whileAlive(this, ways.askCredentials(drive, true));
    if (!credentials && mayAsk(drive.guid)) {
      needs_.browser.controller.reportError(
          std::make_exception_ptr(BrowseCredentialsRejectedException()));
    }
  }
  co_return co_await reconnectWith(drive.guid, std::nullopt, credentials);
}

Task<bool> BrowseReauth::reconnectWith(QString guid, std::optional<JsonObject> connectInfo,
                                       std::optional<JsonObject> credentials) {
  // One drive's password must never go to another's server.
  if (!isOpen(guid) || (!connectInfo && !credentials)) co_return false;
  const BrowseSignIn sign_in{connectInfo, credentials};
  co_await needs_.browser.controller.reconnectWith(sign_in);
  co_return true;
}

Task<bool> BrowseReauth::signInByOAuth(Drive drive) {
  Verdict verdict = co_await trySilentRefresh(drive, false);
  while (verdict == Verdict::transient) {
    if (!mayAsk(drive.guid)) co_return false;
    const AppLocalizations texts = needs_.l10n.texts();
    Alert question("browse.reauth.choice", texts.browseReauthPromptTitle());
    question.withText(texts.browseReauthPromptBody(drive.name))
        .withButton("browse.reauth.retry", texts.browseReauthRetry())
        .withFilled("browse.reauth.login", texts.browseReauthPromptLogin());
    const AlertAnswer answer = co_await whileAlive(this, needs_.dialogs.ask(question));
    if (answer.button.isEmpty() || !mayAsk(drive.guid)) co_return false;
    if (answer.button == "browse.reauth.login") break;
    co_await needs_.browser.controller.reconnect();
    if (!wantsSignIn(drive.guid)) co_return true;
    verdict = co_await trySilentRefresh(drive, true);
  }
  if (!mayAsk(drive.guid)) co_return false;
  if (verdict == Verdict::done) co_return true;
  const std::optional<JsonObject> connect_info = co_await runOAuth(drive);
  co_return co_await reconnectWith(drive.guid, connect_info, std::nullopt);
}

Task<BrowseReauth::Verdict> BrowseReauth::trySilentRefresh(Drive drive, bool force) {
  const Duration now = needs_.clock.elapsed();
  const auto last = last_silent_refresh_.find(drive.guid);
  if (!force && last != last_silent_refresh_.end() && now - *last < kSilentPause) {
    co_return Verdict::transient;
  }
  last_silent_refresh_[drive.guid] = now;

  std::optional<JsonObject> connect_info;
  try {
    const JsonObject info = co_await whileAlive(this, needs_.browser.drives.loadInfo(drive.id));
    connect_info = co_await whileAlive(this, needs_.signIn.silentRefresh(drive, info));
  } catch (...) {
    TsLog::w("browse", "토큰을 조용히 갱신하지 못했다 drive_guid=" + drive.guid,
             std::current_exception());
    co_return Verdict::transient;
  }
  if (!connect_info) {
    TsLog::m("browse", "토큰을 갱신할 수 없다 — 로그인이 필요하다 drive_guid=" + drive.guid);
    co_return Verdict::needLogin;
  }
  TsLog::m("browse", "토큰을 조용히 갱신했다 drive_guid=" + drive.guid);
  // At once: the old refresh token may be spent, whether or not the drive opens now.
  co_await needs_.browser.sessions.writeBack().saveSignIn(drive.guid, *connect_info);
  const bool reconnected = co_await reconnectWith(drive.guid, connect_info, std::nullopt);
  if (!reconnected)
    TsLog::m("browse", "다른 드라이브가 열려 있어 다시 연결하지 않는다 drive_guid=" + drive.guid);
  co_return wantsSignIn(drive.guid) ? Verdict::transient : Verdict::done;
}

Task<std::optional<JsonObject>> BrowseReauth::runOAuth(Drive drive) {
  cancel_ = Completer<>();
  setState(true);
  std::optional<JsonObject> connect_info;
  try {
    connect_info = co_await whileAlive(this, needs_.signIn.signInInBrowser(drive, cancel_));
  } catch (...) {
    TsLog::w("browse", "재인증 로그인 실패 type=" + drive.type, std::current_exception());
    if (needs_.pageShown.state()) {
      needs_.notices.showTsSnackBar(needs_.l10n.texts().browseReauthFailed(), TsNoticeKind::error);
    }
  }
  setState(false);
  co_return connect_info;
}

}  // namespace ui
