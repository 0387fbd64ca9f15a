#include "common/control/result_codes.h"
#include "common/json_of.h"
#include "ui/drives/drives.h"
#include "ui/drives/provider_icons.h"
#include "ui/ffi/fs_channel.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/protocol_catalog.h"
#include "ui/protocols/protocol_info.h"
#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"
#include "ui/wizard/drive_add_controller.h"
#include "ui/wizard/drive_oauth.h"
#include "ui/wizard/drive_settings_builder.h"
#include "ui/wizard/late_tokens.h"
#include "ui/wizard/oauth_latest_tokens.h"

namespace ui {

Task<> DriveAddController::connect(bool silent) {
  const std::optional<QString> type = state().values.type;
  if (!type || state().in<DriveAddSaving>() || leaving_) co_return;
  if (!silent && walkSubViews()) co_return;
  const Turn turn = takeTurn();
  if (!silent && isOAuth(state().authType)) {
    const bool signed_in = co_await runOAuth(turn, *type);
    if (!signed_in) co_return;
  }
  if (!silent) signed_in_anew_ = isOAuth(state().authType) || !hasStoredSignInValues();
  co_await test(turn, silent);
}

void DriveAddController::disconnect() {
  if (leaving_) return;
  takeTurn();
  endConnectSequence();
  destroySession();
  setStage(DriveAddReady());
}

// Shows the next form that the test needs. False when none is left.
bool DriveAddController::walkSubViews() {
  if (!std::exchange(resuming_, true)) {
    const auto& options = state().optionsForm;
    if (options && options->optionRequiredBeforeAuth)
      pending_views_.push_back(DriveAddView::options);
    if (state().authForm) pending_views_.push_back(DriveAddView::auth);
  }
  if (pending_views_.empty()) return resuming_ = false;
  const DriveAddView next = pending_views_.front();
  pending_views_.pop_front();
  setView(next);
  return true;
}

Task<bool> DriveAddController::runOAuth(Turn turn, QString type) {
  auth_cancel_ = Completer<>();
  setStage(DriveAddAuthenticating());
  try {
    const JsonObject info = co_await needs_.oauth.signIn(auth_cancel_, type);
    if (!turn) co_return false;
    connect_info_ = info;
    connect_info_stored_ = false;
    co_return true;
  } catch (const DriveOAuthCancelled&) {
    if (turn) setStage(DriveAddReady());
  } catch (const DriveOAuthProxyAuthFailed&) {
    TsLog::w("ipc", "드라이브 OAuth — 전역 프록시가 인증을 거절했다 type=" + type);
    if (turn) fail(DriveAddFailureKind::proxyAuth);
  } catch (const DriveOAuthRefused& error) {
    TsLog::w("ipc", "드라이브 OAuth 실패 type=" + type, error);
    if (turn) setStage(DriveAddFailed{DriveAddFailureKind::oauth, std::nullopt, error.reason});
  } catch (const std::exception& error) {
    TsLog::w("ipc", "드라이브 OAuth 실패 type=" + type, error);
    if (turn) fail(DriveAddFailureKind::oauth);
  }
  co_return false;
}

Task<> DriveAddController::test(Turn turn, bool silent) {
  const DriveAddRepository repository = needs_.repository;
  const QString product = needs_.productName;
  const DriveFormValues values = readableValues();
  const QString type = *values.type;
  ConnectionTest test{type,         values.auth,   values.options,
                      values.proxy, connect_info_, savedRcloneSession()};
  if (silent && !test.connectInfo) test.connectInfo = originOAuth(originInfo());
  const LateTokens late{&needs_.drives, type, test.connectInfo.value_or(JsonObject()), ended_};
  spawn(repository.destroy(std::exchange(session_, ProtocolSession()).id));
  update([](DriveAddState& next) {
    next.stage = DriveAddConnecting();
    next.dirty = true;
  });

  DriveAddFailed failure{DriveAddFailureKind::connect};
  bool timed_out = false;
  try {
    const ProtocolSession session = co_await connectWithTfa(turn, test);
    if (!turn) {
      spawn(keepLateTokens(late, session.protocolInfo));
      co_return spawn(repository.destroy(session.id));
    }
    session_ = session;
    session_is_stored_ = silent && test.connectInfo;
    if (silent && test.connectInfo) co_await storeRenewedTokens(turn, type, *test.connectInfo);
    if (!turn) co_return;
    co_return update([&](DriveAddState& next) {
      if (next.values.name.isEmpty()) next.values.name = autoName(type);
      next.stage = DriveAddConnected{session.userInfo};
      next.connectRequired = false;
    });
  } catch (const ProtocolConnectException& error) {
    failure.code = error.code;
    if (error.message) failure.message = hideBackendName(*error.message, product);
  } catch (const ProtocolCallTimeoutException& error) {
    TsLog::w("ipc",
             "연결 검증이 채널 B 무응답으로 실패했다 type=" + type + " — 서비스 생사를 확인한다",
             error);
    timed_out = true;
  } catch (...) {
    TsLog::w("ipc", "연결 검증이 예상 밖으로 실패했다 type=" + type, std::current_exception());
  }
  if (timed_out && turn) {
    const bool answers = co_await repository.probeService();
    if (!answers) failure.kind = DriveAddFailureKind::serviceUnresponsive;
  }
  if (turn) setStage(failure);
}

// The service has spent the stored refresh token if it renewed it for the test. The new one can't
// wait for Save or Cancel: Disconnect, a mount and the application's end may all come before.
Task<> DriveAddController::storeRenewedTokens(Turn turn, QString type, JsonObject used) {
  if (!textOf(session_.protocolInfo, "access_token")) return readyTask();
  connect_info_ = connectInfoWithLatestTokens(
      JsonOf({{"connect_info", used}, {"protocol_info", session_.protocolInfo}}));
  connect_info_stored_ = false;
  for (const char* key : kTokenKeys) session_.protocolInfo.Remove(key);
  return saveSilentRefresh(turn, type, *connect_info_);
}

// A listing in the folder picker may renew them too, however long after the test.
void DriveAddController::onServiceEvent(const FsEvent& event) {
  const std::optional<QString> pid = textOf(session_.protocolInfo, "pid");
  if (!pid) return;
  const JsonObject used = usedSignIn(), renewed = newTokensIn(event, *pid, used);
  if (renewed.GetKeys().empty()) return;
  session_.protocolInfo = overlaid(session_.protocolInfo, renewed);
  const QString type = *state().values.type;
  if (state().in<DriveAddSaving>() || leaving_) {
    // The record may be on its way already.
    spawn(keepLateTokens({&needs_.drives, type, used, ended_}, renewed));
  } else if (session_is_stored_) {
    spawn(storeRenewedTokens(turn_.get(), type, used));
  }
}

JsonObject DriveAddController::usedSignIn() const {
  return connect_info_ ? *connect_info_ : originOAuth(originInfo()).value_or(JsonObject());
}

Task<ProtocolSession> DriveAddController::connectWithTfa(Turn turn, ConnectionTest test) {
  std::exception_ptr refusal;
  try {
    co_return co_await needs_.repository.connect(test);
  } catch (const ProtocolConnectException& error) {
    if (!turn || error.code != ret_code::kSecondFactorRequired) throw;
    refusal = std::current_exception();
  }
  TsLog::m("ipc", "연결 검증이 2FA 코드를 요구한다 type=" + test.type + " — 코드를 묻는다");
  const QString name = state().values.name;
  const QString shown = name.isEmpty() ? providerLabel(test.type) : name;
  test.tfaCode = co_await tfaPrompt(shown);
  if (!turn || test.tfaCode.isEmpty()) {
    TsLog::m("ipc", "2FA 코드 입력을 취소했다 type=" + test.type);
    std::rethrow_exception(refusal);
  }
  co_return co_await needs_.repository.connect(test);
}

bool DriveAddController::hasStoredSignInValues() const {
  return unwrapValueNodes(memberOf(originInfo(), "connect_info")) == state().values.auth;
}

std::optional<QString> DriveAddController::savedRcloneSession() const {
  const auto session = textOf(memberOf(originInfo(), "protocol_info"), "rclone_session");
  if (!session) return std::nullopt;
  if (hasStoredSignInValues()) return session;
  TsLog::m("ipc", "인증 폼 값이 저장본과 달라 저장된 세션을 싣지 않는다");
  return std::nullopt;
}

QString DriveAddController::autoName(const QString& type) const {
  constexpr int kLastNumber = 999;
  const QString base = providerLabel(type);
  const QStringList names = existingNames();
  for (int number = 0; number <= kLastNumber; ++number) {
    const QString name = number ? base + "(" + QString::number(number) + ")" : base;
    if (!names.contains(name)) return name;
  }
  return base;
}

bool DriveAddController::connectsByItself() const {
  const Drive& drive = *state().editingDrive;
  if (drive.state != DriveState::disconnected || !state().values.saveAuth ||
      needsPasswordToConnect(state().originInfo)) {
    return false;
  }
  if (state().isTeamMember() && driveNeedsTeamAction(drive, state().multiUser, false)) {
    TsLog::m("ipc", "편집 진입 — 아직 설정하지 않은 팀 드라이브라 자동 연결하지 않는다");
    return false;
  }
  return true;
}

Task<> DriveAddController::autoConnectOnEdit(Turn turn) {
  if (!connectsByItself()) co_return;
  TsLog::m("ipc",
           "편집 진입 — 저장된 자격증명으로 자동 연결한다 " + describeAuthShape(originInfo()));
  co_await test(turn, true);
  if (!turn || !isOAuth(state().authType) || connect_info_) co_return;
  const auto* failure = state().in<DriveAddFailed>();
  if (failure && failure->code) co_await silentRefreshAndReconnect(turn, *state().values.type);
}

Task<> DriveAddController::silentRefreshAndReconnect(Turn turn, QString type) {
  const DriveAddStage before = state().stage;
  const QString shape = describeAuthShape(originInfo());
  const JsonObject stored = originOAuth(originInfo()).value_or(JsonObject::GetEmptyObject());
  const LateTokens late{&needs_.drives, type, stored, ended_};
  setStage(DriveAddConnecting());
  TsLog::m("ipc", "편집 자동 연결 실패 — OAuth 토큰 무음 갱신을 시도한다 type=" + type);
  std::optional<JsonObject> renewed;
  try {
    renewed = co_await needs_.oauth.silentRefresh(stored, type);
  } catch (const DriveOAuthRefreshNotApplicable&) {
    TsLog::m("ipc", "무음 갱신 불가(refresh_token 없음) type=" + type + " " + shape);
  } catch (const DriveOAuthRefreshInvalid&) {
    TsLog::m("ipc", "무음 갱신 거부 — 브라우저 재인증이 필요하다 type=" + type);
  } catch (...) {
    TsLog::w("ipc", "무음 갱신 실패(일시 장애) type=" + type +
                        " error=" + errorTypeName(std::current_exception()));
  }
  if (!turn && renewed) spawn(keepLateTokens(late, memberOf(*renewed, "results")));
  if (!turn) co_return;
  if (!renewed) co_return setStage(before);
  connect_info_ = renewed;
  co_await saveSilentRefresh(turn, type, *renewed);
  if (!turn) co_return;
  TsLog::m("ipc", "무음 갱신 성공 — 새 토큰으로 다시 연결한다 type=" + type);
  co_await test(turn, true);
}

}  // namespace ui
