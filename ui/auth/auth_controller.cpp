#include "ui/auth/auth_controller.h"

#include <unistd.h>

#include <QPointer>

#include "common/control/agent_codes.h"
#include "common/json_of.h"
#include "common/ts_crypto.h"
#include "ui/auth/device_guid.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

using Kind = SignInKind;

// The server's code for an account that has no password.
constexpr int kNoPasswordAccount = 400;

QString HostOf(const QString& url) {
  const QString host = QUrl(url).host();
  return host.isEmpty() ? "?" : host;
}

std::optional<QString> ErrMessage(const IpcEnvelope& reply) {
  const std::optional<QString> text = textOf(reply.data, "err_msg");
  if (!text) return text;
  const JsonObject message =
      memberOf(JsonObject::Parse(text->toStdString()).value_or(JsonObject()), "message");
  return message.IsText() ? displayTextOf(message) : *text;
}

}  // namespace

AuthController::AuthController(Needs needs) : needs_(std::move(needs)) {
  needs_.gate.Follow(this, &AuthController::OnBootstrap);
}

void AuthController::Abandon() {
  attempt_ = std::make_unique<QObject>();
  pending_.reset();
  tfa_.reset();
  social_session_.reset();
}

void AuthController::startOver() {
  Abandon();
  boot_handled_ = false;
  OnBootstrap();
}

Task<std::optional<QString>> AuthController::BeginSignIn() {
  const QPointer current(attempt_.get());
  SetState(Kind::Submitting);
  try {
    QString guid = co_await deviceGuid(needs_.agent);
    if (current) co_return guid;
  } catch (...) {
    TsLog::e("auth", "기기 GUID 를 얻지 못했다", std::current_exception());
    if (current) SetState(LoginUiState::Failed(AuthFailure::deviceIdUnavailable));
  }
  co_return std::nullopt;
}

Task<> AuthController::login(QString email, QString password, bool remember) {
  Abandon();
  const QPointer current(attempt_.get());
  TsLog::m("auth", "로그인 시작 (remember=" + boolText(remember) + ")");
  const std::optional<QString> guid = co_await BeginSignIn();
  if (!guid) co_return;
  LoginResponse answer;
  try {
    answer = co_await needs_.api.login(*guid, email, password);
  } catch (...) {
    if (current) FailRequest("로그인", std::current_exception(), AuthFailure::loginRejected);
    co_return;
  }
  if (!current) co_return;
  const PendingLogin login{answer.token.value_or(""), "", email, remember, *guid};
  if (answer.waitForTfa) {
    EnterTfa(login, answer);
  } else if (answer.code == kNoPasswordAccount && answer.url) {
    TsLog::m("auth", "비밀번호로는 로그인할 수 없는 계정이다");
    SetState(LoginUiState::UnsupportedAccount(answer.messageText()));
  } else if (answer.code == 0 && answer.token) {
    co_await HandOverToAgent(login);
  } else {
    TsLog::w("auth", QString("로그인 거부 (code=%1, 토큰 유무 %2)")
                         .arg(answer.code)
                         .arg(boolText(answer.token.has_value())));
    SetState(LoginUiState::Failed(AuthFailure::loginRejected, answer.messageText()));
  }
}

void AuthController::FailRequest(const QString& what, const std::exception_ptr& error,
                                 AuthFailure refusal) {
  const AuthFailure failure = failureOf(error, refusal);
  TsLog::w("auth", what + " 요청 실패 (" + nameOf(failure) + ")", error);
  SetState(LoginUiState::Failed(failure));
}

void AuthController::EnterTfa(PendingLogin login, const LoginResponse& answer) {
  if (!answer.token || !answer.url) {
    TsLog::e("auth",
             QString("2단계 인증 응답이 불완전하다 (토큰 유무 %1, 주소 유무 %2)")
                 .arg(boolText(answer.token.has_value()), boolText(answer.url.has_value())));
    return SetState(LoginUiState::Failed(AuthFailure::tfaResponseMalformed));
  }
  const QString url =
      answer.url->startsWith("http") ? *answer.url : needs_.accounts_server + *answer.url;
  TsLog::m("auth", QString("2단계 인증 대기 host=%1 (제한 %2초, %3초 간격)")
                       .arg(HostOf(url), QString::number(PollingTfaWaiter::kLimit.count()),
                            QString::number(PollingTfaWaiter::kPollInterval.count())));
  pending_ = login;
  tfa_ = std::make_unique<PollingTfaWaiter>(needs_.api, needs_.clock);
  tfa_->watch(login.guid, login.token,
              {.tick = [this, url](auto left) { SetState(LoginUiState::AwaitingTfa(left, url)); },
               .end = [this](std::exception_ptr error) { OnTfaEnd(error); }});
}

void AuthController::OnTfaEnd(const std::exception_ptr& error) {
  tfa_.reset();
  const std::optional<PendingLogin> login = std::exchange(pending_, std::nullopt);
  if (error) {
    TsLog::w("auth", "2단계 인증 시간이 지났다");
    SetState(Kind::TfaExpired);
  } else if (login && state().kind == Kind::AwaitingTfa) {
    TsLog::m("auth", "기기가 승인됐다");
    Spawn(HandOverToAgent(*login));
  }
}

void AuthController::cancelTfa() {
  Abandon();
  TsLog::m("auth", "2단계 인증 대기를 취소했다");
  SetState(Kind::Ready);
}

Task<> AuthController::loginWithSocial(SocialProvider provider, bool remember) {
  Abandon();
  const QPointer current(attempt_.get());
  const std::optional<QString> guid = co_await BeginSignIn();
  if (!guid) co_return;
  PendingLogin login{"", "", std::nullopt, remember, *guid};
  try {
    std::shared_ptr<SocialLoginSession> session = co_await needs_.social.start(*guid, provider);
    if (!current) co_return;
    social_session_ = std::move(session);
    Task<QString> result = social_session_->result();
    TsLog::m("auth", QString("소셜 로그인 대기 (%1)").arg(nameOf(provider)));
    SetState(LoginUiState::AwaitingSocial(provider, social_session_->authorizeUrl));
    login.token = co_await result;
  } catch (...) {
    if (!current) co_return;  // So it ends when it is cancelled.
    social_session_.reset();
    TsLog::w("auth", "소셜 로그인 실패", std::current_exception());
    SetState(LoginUiState::Failed(AuthFailure::socialFailed));
    co_return;
  }
  if (!current) co_return;
  social_session_.reset();
  co_await HandOverToAgent(login);
}

void AuthController::cancelSocial() {
  Abandon();
  SetState(Kind::Ready);
}

Task<> AuthController::HandOverToAgent(PendingLogin login) {
  const QPointer current(attempt_.get());
  SetState(Kind::Submitting);
  try {
    const auto key = co_await needs_.api.fetchSessionKey(login.guid, login.token);
    login.session_key = key.value_or("");
  } catch (...) {
    if (current) FailRequest("세션 키", std::current_exception(), AuthFailure::sessionMissing);
    co_return;
  }
  if (!current) co_return;
  if (login.session_key.isEmpty()) {
    TsLog::w("auth", "응답에 세션 키가 없다");
    co_return SetState(LoginUiState::Failed(AuthFailure::sessionMissing));
  }
  pending_ = login;
  co_await SendSetTscore(false);
}

Task<> AuthController::resolveAnotherUser(bool replace) {
  if (state().kind != Kind::AnotherUserLoggedIn) co_return;
  if (!replace) pending_.reset();
  SetState(replace ? Kind::Submitting : Kind::Ready);
  co_await SendSetTscore(true);
}

Task<> AuthController::SendSetTscore(bool force) {
  if (!pending_) co_return;
  const QPointer current(attempt_.get());
  const PendingLogin login = *std::exchange(pending_, std::nullopt);
  IpcEnvelope reply;
  try {
    reply = co_await SetTscore(login, force);
  } catch (...) {
    TsLog::e("auth", "set_tscore 를 보내지 못했다", std::current_exception());
    if (current) SetState(LoginUiState::Failed(AuthFailure::agentUnreachable));
    co_return;
  }
  if (!current) co_return;
  if (reply.code == agent_code::kOtherAccountSignedIn && !force) {
    pending_ = login;
    co_return SetState(LoginUiState::AnotherUserLoggedIn(ErrMessage(reply)));
  }
  if (reply.code != 0) {
    TsLog::w("auth",
             QString("set_tscore 거부 (code=%1, force=%2)").arg(reply.code).arg(boolText(force)));
    co_return SetState(force ? Kind::Ready : LoginUiState::Failed(AuthFailure::agentRejected));
  }
  AdoptRole(reply);
  Account& account = needs_.account;
  account.tokens.writeToken(login.token, login.remember);
  const QString email = login.email.value_or(account.profile.state().email);
  RememberEmail(email);
  account.tokens.writeLoginEmail(login.email.value_or(""));
  TsLog::m("auth", QString("로그인 완료 (force=%1, 이메일 저장 %2)")
                       .arg(boolText(force), boolText(!email.isEmpty())));
  SetState(Kind::Success);
}

Task<IpcEnvelope> AuthController::SendForAccount(const char* command, const QString& token,
                                                 JsonObject data) {
  JsonObject request =
      JsonOf({{"cmd", command}, {"owner", token.toStdString()}, {"process_id", getpid()}});
  if (data.IsValid()) request.Insert("data", data);
  return needs_.agent.send(request);
}

Task<IpcEnvelope> AuthController::SetTscore(const PendingLogin& login, bool force) {
  return SendForAccount("set_tscore", login.token,
                        JsonOf({{"token", login.token.toStdString()},
                                {"session", login.session_key.toStdString()},
                                {"remember", login.remember},
                                {"force", force}}));
}

void AuthController::AdoptRole(const IpcEnvelope& reply) {
  const JsonObject user = memberOf(reply.data, "data");
  needs_.account.role.Set(AccountRole::fromUserInfo(user));
  needs_.account.profile.Set(AccountProfile::fromUserInfo(user));
  TsLog::m("auth", "계정 역할 " + needs_.account.role.state().toString());
}

void AuthController::RememberEmail(const QString& email) {
  if (email.isEmpty()) return;
  needs_.account.tokens.writeLastEmail(email);
  needs_.account.last_email.Set(email);
}

Task<std::optional<QString>> AuthController::buildAccountConsoleUrl() const {
  const std::optional<QString> token = needs_.account.tokens.readToken();
  const QString email = needs_.account.tokens.readLastEmail().value_or("");
  const QString server = needs_.accounts_server;
  if (!token || email.isEmpty()) {
    TsLog::w("auth", "토큰이나 이메일이 없어 계정 콘솔 주소를 만들 수 없다");
    co_return std::nullopt;
  }
  const std::optional<QString> guard = co_await needs_.api.fetchSsoGuard();
  if (!guard) co_return std::nullopt;
  const QString sso = QString::fromStdString(tsSha3Hex((*token + "-" + *guard).toStdString()));
  TsLog::m("auth", "계정 콘솔 주소를 만들었다 host=" + HostOf(server));
  co_return accountConsoleUrl(email, sso, server);
}

}  // namespace ui
