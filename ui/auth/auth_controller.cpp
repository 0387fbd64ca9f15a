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

QString hostOf(const QString& url) {
  const QString host = QUrl(url).host();
  return host.isEmpty() ? "?" : host;
}

std::optional<QString> errMessage(const IpcEnvelope& reply) {
  const std::optional<QString> text = textOf(reply.data, "err_msg");
  if (!text) return text;
  const JsonObject message =
      memberOf(JsonObject::Parse(text->toStdString()).value_or(JsonObject()), "message");
  return message.IsText() ? displayTextOf(message) : *text;
}

}  // namespace

AuthController::AuthController(Needs needs) : needs_(std::move(needs)) {
  needs_.gate.follow(this, &AuthController::onBootstrap);
}

void AuthController::abandon() {
  attempt_ = std::make_unique<QObject>();
  pending_.reset();
  tfa_.reset();
  social_session_.reset();
}

void AuthController::startOver() {
  abandon();
  boot_handled_ = false;
  onBootstrap();
}

Task<std::optional<QString>> AuthController::beginSignIn() {
  const QPointer current(attempt_.get());
  setState(Kind::Submitting);
  try {
    QString guid = co_await deviceGuid(needs_.agent);
    if (current) co_return guid;
  } catch (...) {
    TsLog::e("auth", "기기 GUID 를 얻지 못했다", std::current_exception());
    if (current) setState(LoginUiState::failed(AuthFailure::deviceIdUnavailable));
  }
  co_return std::nullopt;
}

Task<> AuthController::login(QString email, QString password, bool remember) {
  abandon();
  const QPointer current(attempt_.get());
  TsLog::m("auth", "로그인 시작 (remember=" + boolText(remember) + ")");
  const std::optional<QString> guid = co_await beginSignIn();
  if (!guid) co_return;
  LoginResponse answer;
  try {
    answer = co_await needs_.api.login(*guid, email, password);
  } catch (...) {
    if (current) failRequest("로그인", std::current_exception(), AuthFailure::loginRejected);
    co_return;
  }
  if (!current) co_return;
  const PendingLogin login{answer.token.value_or(""), "", email, remember, *guid};
  if (answer.waitForTfa) {
    enterTfa(login, answer);
  } else if (answer.code == kNoPasswordAccount && answer.url) {
    TsLog::m("auth", "비밀번호로는 로그인할 수 없는 계정이다");
    setState(LoginUiState::unsupportedAccount(answer.messageText()));
  } else if (answer.code == 0 && answer.token) {
    co_await handOverToAgent(login);
  } else {
    TsLog::w("auth", QString("로그인 거부 (code=%1, 토큰 유무 %2)")
                         .arg(answer.code)
                         .arg(boolText(answer.token.has_value())));
    setState(LoginUiState::failed(AuthFailure::loginRejected, answer.messageText()));
  }
}

void AuthController::failRequest(const QString& what, const std::exception_ptr& error,
                                 AuthFailure refusal) {
  const AuthFailure failure = failureOf(error, refusal);
  TsLog::w("auth", what + " 요청 실패 (" + nameOf(failure) + ")", error);
  setState(LoginUiState::failed(failure));
}

void AuthController::enterTfa(PendingLogin login, const LoginResponse& answer) {
  if (!answer.token || !answer.url) {
    TsLog::e("auth",
             QString("2단계 인증 응답이 불완전하다 (토큰 유무 %1, 주소 유무 %2)")
                 .arg(boolText(answer.token.has_value()), boolText(answer.url.has_value())));
    return setState(LoginUiState::failed(AuthFailure::tfaResponseMalformed));
  }
  const QString url =
      answer.url->startsWith("http") ? *answer.url : needs_.accountsServer + *answer.url;
  TsLog::m("auth", QString("2단계 인증 대기 host=%1 (제한 %2초, %3초 간격)")
                       .arg(hostOf(url), QString::number(PollingTfaWaiter::kLimit.count()),
                            QString::number(PollingTfaWaiter::kPollInterval.count())));
  pending_ = login;
  tfa_ = std::make_unique<PollingTfaWaiter>(needs_.api, needs_.clock);
  tfa_->watch(login.guid, login.token,
              {.tick = [this, url](auto left) { setState(LoginUiState::awaitingTfa(left, url)); },
               .end = [this](std::exception_ptr error) { onTfaEnd(error); }});
}

void AuthController::onTfaEnd(const std::exception_ptr& error) {
  tfa_.reset();
  const std::optional<PendingLogin> login = std::exchange(pending_, std::nullopt);
  if (error) {
    TsLog::w("auth", "2단계 인증 시간이 지났다");
    setState(Kind::TfaExpired);
  } else if (login && state().kind == Kind::AwaitingTfa) {
    TsLog::m("auth", "기기가 승인됐다");
    spawn(handOverToAgent(*login));
  }
}

void AuthController::cancelTfa() {
  abandon();
  TsLog::m("auth", "2단계 인증 대기를 취소했다");
  setState(Kind::Ready);
}

Task<> AuthController::loginWithSocial(SocialProvider provider, bool remember) {
  abandon();
  const QPointer current(attempt_.get());
  const std::optional<QString> guid = co_await beginSignIn();
  if (!guid) co_return;
  PendingLogin login{"", "", std::nullopt, remember, *guid};
  try {
    std::shared_ptr<SocialLoginSession> session = co_await needs_.social.start(*guid, provider);
    if (!current) co_return;
    social_session_ = std::move(session);
    Task<QString> result = social_session_->result();
    TsLog::m("auth", QString("소셜 로그인 대기 (%1)").arg(nameOf(provider)));
    setState(LoginUiState::awaitingSocial(provider, social_session_->authorizeUrl));
    login.token = co_await result;
  } catch (...) {
    if (!current) co_return;  // So it ends when it is cancelled.
    social_session_.reset();
    TsLog::w("auth", "소셜 로그인 실패", std::current_exception());
    setState(LoginUiState::failed(AuthFailure::socialFailed));
    co_return;
  }
  if (!current) co_return;
  social_session_.reset();
  co_await handOverToAgent(login);
}

void AuthController::cancelSocial() {
  abandon();
  setState(Kind::Ready);
}

Task<> AuthController::handOverToAgent(PendingLogin login) {
  const QPointer current(attempt_.get());
  setState(Kind::Submitting);
  try {
    const auto key = co_await needs_.api.fetchSessionKey(login.guid, login.token);
    login.sessionKey = key.value_or("");
  } catch (...) {
    if (current) failRequest("세션 키", std::current_exception(), AuthFailure::sessionMissing);
    co_return;
  }
  if (!current) co_return;
  if (login.sessionKey.isEmpty()) {
    TsLog::w("auth", "응답에 세션 키가 없다");
    co_return setState(LoginUiState::failed(AuthFailure::sessionMissing));
  }
  pending_ = login;
  co_await sendSetTscore(false);
}

Task<> AuthController::resolveAnotherUser(bool replace) {
  if (state().kind != Kind::AnotherUserLoggedIn) co_return;
  if (!replace) pending_.reset();
  setState(replace ? Kind::Submitting : Kind::Ready);
  co_await sendSetTscore(true);
}

Task<> AuthController::sendSetTscore(bool force) {
  if (!pending_) co_return;
  const QPointer current(attempt_.get());
  const PendingLogin login = *std::exchange(pending_, std::nullopt);
  IpcEnvelope reply;
  try {
    reply = co_await setTscore(login, force);
  } catch (...) {
    TsLog::e("auth", "set_tscore 를 보내지 못했다", std::current_exception());
    if (current) setState(LoginUiState::failed(AuthFailure::agentUnreachable));
    co_return;
  }
  if (!current) co_return;
  if (reply.code == agent_code::kOtherAccountSignedIn && !force) {
    pending_ = login;
    co_return setState(LoginUiState::anotherUserLoggedIn(errMessage(reply)));
  }
  if (reply.code != 0) {
    TsLog::w("auth",
             QString("set_tscore 거부 (code=%1, force=%2)").arg(reply.code).arg(boolText(force)));
    co_return setState(force ? Kind::Ready : LoginUiState::failed(AuthFailure::agentRejected));
  }
  adoptRole(reply);
  Account& account = needs_.account;
  account.tokens.writeToken(login.token, login.remember);
  const QString email = login.email.value_or(account.profile.state().email);
  rememberEmail(email);
  account.tokens.writeLoginEmail(login.email.value_or(""));
  TsLog::m("auth", QString("로그인 완료 (force=%1, 이메일 저장 %2)")
                       .arg(boolText(force), boolText(!email.isEmpty())));
  setState(Kind::Success);
}

Task<IpcEnvelope> AuthController::sendForAccount(const char* command, const QString& token,
                                                 JsonObject data) {
  JsonObject request =
      JsonOf({{"cmd", command}, {"owner", token.toStdString()}, {"process_id", getpid()}});
  if (data.IsValid()) request.Insert("data", data);
  return needs_.agent.send(request);
}

Task<IpcEnvelope> AuthController::setTscore(const PendingLogin& login, bool force) {
  return sendForAccount("set_tscore", login.token,
                        JsonOf({{"token", login.token.toStdString()},
                                {"session", login.sessionKey.toStdString()},
                                {"remember", login.remember},
                                {"force", force}}));
}

void AuthController::adoptRole(const IpcEnvelope& reply) {
  const JsonObject user = memberOf(reply.data, "data");
  needs_.account.role.set(AccountRole::fromUserInfo(user));
  needs_.account.profile.set(AccountProfile::fromUserInfo(user));
  TsLog::m("auth", "계정 역할 " + needs_.account.role.state().toString());
}

void AuthController::rememberEmail(const QString& email) {
  if (email.isEmpty()) return;
  needs_.account.tokens.writeLastEmail(email);
  needs_.account.lastEmail.set(email);
}

Task<std::optional<QString>> AuthController::buildAccountConsoleUrl() const {
  const std::optional<QString> token = needs_.account.tokens.readToken();
  const QString email = needs_.account.tokens.readLastEmail().value_or("");
  const QString server = needs_.accountsServer;
  if (!token || email.isEmpty()) {
    TsLog::w("auth", "토큰이나 이메일이 없어 계정 콘솔 주소를 만들 수 없다");
    co_return std::nullopt;
  }
  const std::optional<QString> guard = co_await needs_.api.fetchSsoGuard();
  if (!guard) co_return std::nullopt;
  const QString sso = QString::fromStdString(tsSha3Hex((*token + "-" + *guard).toStdString()));
  TsLog::m("auth", "계정 콘솔 주소를 만들었다 host=" + hostOf(server));
  co_return accountConsoleUrl(email, sso, server);
}

}  // namespace ui
