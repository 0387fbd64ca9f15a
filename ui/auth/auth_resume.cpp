// AuthController, from the start-up gate to the sign-in that was remembered.
#include <QPointer>

#include "common/control/agent_codes.h"
#include "common/json_of.h"
#include "ui/auth/auth_controller.h"
#include "ui/auth/device_guid.h"
#include "ui/log/ts_log.h"
#include "ui/util/log_words.h"

namespace ui {

using namespace std::chrono_literals;

void AuthController::onBootstrap() {
  if (boot_handled_) return;
  const BootstrapState gate = needs_.gate.state();
  boot_handled_ = gate.failure || gate.ready();
  if (gate.failure) {
    watchForLateReady(*gate.failure);
    setState(LoginUiState::serviceUnavailable(*gate.failure));
  } else if (gate.ready()) {
    setState(SignInKind::Resuming);
    spawn(resumeGuarded());
  } else {
    setState(LoginUiState::bootPending(gate.stage, gate.agentStatus));
  }
}

void AuthController::retryBootstrap() {
  TsLog::m("auth", "기동 절차를 다시 시작한다");
  ready_watch_.cancel();
  abandon();
  boot_handled_ = false;
  setState(SignInKind::BootPending);
  needs_.gate.retry();
}

void AuthController::watchForLateReady(BootstrapFailure failure) {
  ready_watch_.cancel();
  if (failure != BootstrapFailure::agentNotReady) return;
  TsLog::m("auth", "서비스가 늦게라도 준비되는지 지켜본다");
  ready_watch_ = needs_.clock.every(5s, [this] { spawn(askAgentReady()); });
}

Task<> AuthController::askAgentReady() {
  if (std::exchange(asking_ready_, true)) co_return;
  const QPointer alive(this);
  const JsonObject request = JsonOf({{"cmd", "get_agent_status"}});
  bool ready = false;
  try {
    const IpcEnvelope reply = co_await needs_.agent.send(request, 1s);
    ready = reply.code == AGENT_READY;
  } catch (...) {  // The next tick asks again.
  }
  if (!alive) co_return;
  asking_ready_ = false;
  if (!ready || !ready_watch_.active()) co_return;
  TsLog::m("auth", "서비스가 늦게 준비됐다");
  retryBootstrap();
}

Task<> AuthController::cancelNetworkCheck() {
  const JsonObject request = JsonOf({{"cmd", "cancel_init_proxy"}});
  try {
    co_await needs_.agent.send(request);
  } catch (...) {
    TsLog::w("auth", "cancel_init_proxy 를 보내지 못했다", std::current_exception());
  }
}

Task<> AuthController::resumeGuarded() {
  const QPointer current(attempt_.get());
  // Whoever made us resume first ends what it is doing.
  const Completer<> next_turn;
  postToLoop([next_turn] { next_turn.complete(); });
  co_await next_turn.wait();
  try {
    if (current) co_await resume();
  } catch (...) {
    TsLog::w("auth", "저장된 로그인을 잇지 못했다", std::current_exception());
  }
  if (current && state().kind == SignInKind::Resuming) setState(SignInKind::Ready);
}

// Leaves the state as it is unless it succeeds.
Task<> AuthController::resume() {
  const QPointer current(attempt_.get());
  Account& account = needs_.account;
  std::optional<QString> token = account.tokens.readToken();
  const bool imported = !token;
  if (imported) token = importLegacyToken();
  if (!token) co_return TsLog::m("auth", "저장된 로그인이 없다");

  IpcEnvelope reply;
  try {
    reply = co_await sendForAccount("query_tscore", *token, JsonObject());
  } catch (...) {
    TsLog::w("auth", "query_tscore 를 보내지 못했다 — 토큰은 그대로 둔다",
             std::current_exception());
    if (current) boot_handled_ = false;
    co_return;
  }
  if (!current) co_return;
  if (reply.code == 0) {
    adoptRole(reply);
  } else if (reply.code == agent_code::kBadRequest) {  // Here: it does not know the token.
    bool handed_over = false;
    if (imported) handed_over = co_await handOverMigratedToken(*token);
    if (!current) co_return;
    if (!handed_over) {
      TsLog::m("auth", "에이전트가 모르는 토큰이다 — 지운다");
      account.tokens.clear();
      co_return account.lastEmail.set(std::nullopt);
    }
  } else {
    co_return TsLog::w("auth",
                       QString("query_tscore code=%1 — 토큰은 그대로 둔다").arg(reply.code));
  }
  if (account.tokens.readLastEmail().value_or("").isEmpty()) {
    rememberEmail(account.profile.state().email);
  }
  TsLog::m("auth", imported ? "가져온 로그인을 잇는다" : "저장된 로그인을 잇는다");
  setState(SignInKind::Success);
}

std::optional<QString> AuthController::importLegacyToken() {
  if (needs_.account.tokens.wasSignedOut()) {
    TsLog::m("auth", "로그아웃한 뒤라 이전 자격 증명은 가져오지 않는다");
    return std::nullopt;
  }
  const std::optional<LegacyCredentials> legacy = needs_.readLegacy();
  if (!legacy) return std::nullopt;
  needs_.account.tokens.writeToken(legacy->token);
  rememberEmail(legacy->email.value_or(""));
  TsLog::m("auth",
           "이전 자격 증명을 가져왔다 (이메일 유무 " + boolText(legacy->email.has_value()) + ")");
  return legacy->token;
}

Task<bool> AuthController::handOverMigratedToken(QString token) {
  const QPointer current(attempt_.get());
  TsLog::m("auth", "가져온 토큰을 에이전트에 넘긴다");
  PendingLogin login{token, "", std::nullopt, true, ""};
  try {
    login.guid = co_await deviceGuid(needs_.agent);
    if (!current) co_return false;
    const auto key = co_await needs_.api.fetchSessionKey(login.guid, token);
    if (!current) co_return false;
    login.sessionKey = key.value_or("");
    if (login.sessionKey.isEmpty()) {
      TsLog::w("auth", "가져온 토큰의 세션 키를 받지 못했다");
      co_return false;
    }
    const IpcEnvelope reply = co_await setTscore(login, false);
    if (!current) co_return false;
    if (reply.code == 0) {
      adoptRole(reply);
      TsLog::m("auth", "가져온 토큰을 넘겼다");
      co_return true;
    }
    TsLog::w("auth", QString("가져온 토큰을 에이전트가 거부했다 (code=%1)").arg(reply.code));
  } catch (const AuthApiException& error) {
    const AuthFailure kind = failureOf(std::current_exception(), AuthFailure::loginRejected);
    TsLog::w("auth", QString("가져온 토큰을 확인하지 못했다 (%1)").arg(nameOf(kind)), error);
  } catch (...) {
    TsLog::w("auth", "가져온 토큰을 넘기지 못했다", std::current_exception());
  }
  co_return false;
}

}  // namespace ui
