#include "ui/browse/tsbr_session_manager.h"

#include "browse/tsbrowse.h"
#include "common/places.h"
#include "common/scope_exit.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/flow.h"
#include "ui/browse/tsbrowse_calls.h"
#include "ui/log/log_path.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/protocol_info.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

[[noreturn]] void throwAsSignInError(const TsbrException& refusal, const QString& guid,
                                     const JsonObject& info) {
  if (refusal.code == TSBR_SECOND_FACTOR_REQUIRED) {
    throw BrowseAuthException(BrowseAuthRequirement::twoFactor, guid, refusal.msg);
  }
  if (refusal.code == TSBR_ACCESS_DENIED && needsPasswordToConnect(info)) {
    throw BrowseAuthException(BrowseAuthRequirement::password, guid, refusal.msg);
  }
  if (refusal.code == TSBR_ACCESS_DENIED || refusal.code == TSBR_REAUTH_REQUIRED) {
    throw ReauthRequiredException(guid, refusal.msg);
  }
  throw refusal;
}

void applySignIn(JsonObject& info, const BrowseSignIn& sign_in) {
  if (sign_in.connectInfo) {
    info.Insert("connect_info", *sign_in.connectInfo);
    // A connector prefers its stored tokens, and those are the stale ones.
    for (const char* key : kTokenKeys) info["protocol_info"].Remove(key);
  }
  if (sign_in.credentials) applyBrowseCredentials(info, *sign_in.credentials);
}

}  // namespace

TsbrSessionManager::TsbrSessionManager(Clock& clock, TsbrCalls& calls, TsbrEvents& events,
                                       const DriveDirectory& drives)
    : clock_(clock), calls_(calls), events_(events), drives_(drives), write_back_(clock, drives) {
  connect(&events, &TsbrEvents::writeback, this, &TsbrSessionManager::onWriteBack);
}

TsbrSessionManager::Session TsbrSessionManager::current(const QString& driveGuid) const {
  const auto found = sessions_.find(driveGuid);
  return found != sessions_.end() && found->second->usable() ? found->second : nullptr;
}

Task<TsbrSessionManager::Session> TsbrSessionManager::ensure(DriveAccess drive) {
  if (drive.session && drive.session->usable()) return readyTask(drive.session);
  const auto pending = opening_.find(drive.guid);
  if (pending == opening_.end()) return ensureWith(drive.guid, {});
  return whileAlive(this, pending->second.outcome.wait());
}

Task<TsbrSessionManager::Session> TsbrSessionManager::ensureWith(QString driveGuid,
                                                                 BrowseSignIn signIn) {
  if (const Session open = current(driveGuid)) return readyTask(open);
  const Opening opening = opening_[driveGuid] = {.serial = ++last_serial_};
  spawn(completeWith(opening.outcome, openSession(driveGuid, std::move(signIn), opening.serial)));
  return whileAlive(this, opening.outcome.wait());
}

Task<TsbrSessionManager::Session> TsbrSessionManager::openSession(QString driveGuid,
                                                                  BrowseSignIn signIn,
                                                                  qint64 serial) {
  const auto still_wanted = [this, driveGuid, serial] {
    const auto pending = opening_.find(driveGuid);
    return pending != opening_.end() && pending->second.serial == serial;
  };
  const ScopeExit leave([&] {
    if (still_wanted()) opening_.erase(driveGuid);
  });
  if (closed_) throw DriveNotFoundException();
  const qint64 generation = generation_;
  const std::optional<Drive> drive = co_await whileAlive(this, drives_.driveOf(driveGuid));
  if (!drive) throw DriveNotFoundException();
  if (!signIn.connectInfo && !signIn.credentials && drives_.needsTeamSetup(*drive)) {
    TsLog::m("browse", "아직 설정하지 않은 팀 드라이브라 열지 않는다 drive_guid=" + driveGuid);
    throw BrowseTeamSetupRequiredException();
  }
  JsonObject info = co_await whileAlive(this, drives_.loadInfo(drive->id));
  applySignIn(info, signIn);

  events_.ensureBound();
  ++opens_in_flight_;
  ScopeExit land([this] {
    if (--opens_in_flight_ == 0) early_write_backs_.clear();
  });
  const JsonObject result = co_await callOpen(driveGuid, info);
  if (generation != generation_) {
    TsLog::m("browse", "계정이 바뀐 뒤 열린 세션을 닫는다 drive_guid=" + driveGuid);
    co_await closeHandle(result.NumberAt("handle"));
    throw DriveNotFoundException();
  }
  Drive opened_drive = *drive;
  opened_drive.guid = driveGuid;
  const Session session = adopt(opened_drive, info, result, signIn.connectInfo.has_value());
  session->isTyped = signIn.credentials.has_value();
  if (signIn.connectInfo) co_await write_back_.saveSignIn(driveGuid, *signIn.connectInfo);
  // One that was released while it opened may have the drive's former settings.
  if (still_wanted()) {
    sessions_[driveGuid] = session;
    opening_.erase(driveGuid);
    emit opened(driveGuid);
  }
  co_return session;
}

Task<JsonObject> TsbrSessionManager::callOpen(QString driveGuid, JsonObject info) {
  std::optional<QString> log_path = tsLogFolder();
  if (log_path) *log_path += "/tsbrowse.log";
  JsonObject spec = buildBrowseSessionSpec(info, log_path, TsLog::isOn(TsLogLevel::verbose));
  spec.Insert("notes_path", GetUploadNotesPath(driveGuid.toStdString()));
  const Completer<JsonObject> result;
  spawn(completeWith(result, calls_.open(spec.ToText())));
  try {
    co_return co_await whileAlive(this, withTimeout(clock_, kOpenTimeout, result.wait()));
  } catch (const TsbrException& refusal) {
    throwAsSignInError(refusal, driveGuid, info);
  } catch (const TimeoutException&) {
    TsLog::w("browse", "연결이 3분을 넘겨 포기한다 drive_guid=" + driveGuid);
    spawn(errorOf(closeLate(result)));
    throw TsbrException(TSBR_TIMED_OUT, "tsbr_open timed out");
  }
}

Task<> TsbrSessionManager::closeLate(Completer<JsonObject> result) {
  const JsonObject late = co_await whileAlive(this, result.wait());
  co_await closeHandle(late.NumberAt("handle"));
}

TsbrSessionManager::Session TsbrSessionManager::adopt(const Drive& drive, const JsonObject& info,
                                                      const JsonObject& result, bool renewed) {
  const auto session = std::make_shared<TsbrSession>();
  session->driveGuid = drive.guid;
  session->handle = result.NumberAt("handle");
  session->rootId = browseRootIdOf(info, result.TextAt("root_id"));
  session->type = QString::fromStdString(result.TextAt("type", drive.type.toStdString()));
  session->transferLimit = browseTransferLimitOf(*session, info);
  // From the loop, since the last holder may be this manager on its way out.
  session->closer = [manager = QPointer(this)](qint64 handle) {
    postToLoop([=] {
      if (manager) spawn(manager->closeHandle(handle));
    });
  };
  Owner& owner = handle_owners_[session->handle];
  owner = {drive.guid, objectOf(info, "protocol_info"), session};
  TsLog::m("browse", "세션을 열었다 drive_guid=" + drive.guid + " type=" + session->type +
                         " handle=" + QString::number(session->handle));

  if (const auto early = early_write_backs_.extract(session->handle); early && renewed) {
    TsLog::m("browse", "재인증 열기 중의 write-back 은 버린다 drive_guid=" + drive.guid);
    owner.configuration = early.mapped();
  } else if (early) {
    TsLog::m("browse", "열리는 중에 온 write-back 을 이어 받는다 drive_guid=" + drive.guid);
    onWriteBack(session->handle, early.mapped());
  }
  return session;
}

void TsbrSessionManager::onWriteBack(qint64 handle, const JsonObject& configuration) {
  if (const auto owner = handle_owners_.find(handle); owner != handle_owners_.end()) {
    JsonObject& before = owner->second.configuration;
    write_back_.queue(owner->second.driveGuid, before, configuration);
    before = configuration;
  } else if (opens_in_flight_ > 0) {
    early_write_backs_[handle] = configuration;
    TsLog::m("browse", "write-back 이 세션 등록보다 먼저 왔다 — 열기가 끝날 때까지 든다 handle=" +
                           QString::number(handle));
  } else {
    TsLog::w("browse", "write-back 의 세션을 찾지 못했다");
  }
}

Task<> TsbrSessionManager::closeHandle(qint64 handle) {
  handle_owners_.erase(handle);
  const std::exception_ptr error = co_await errorOf(calls_.close(handle));
  if (error) {
    TsLog::w("browse", "세션을 닫지 못했다 handle=" + QString::number(handle), error);
  } else {
    TsLog::m("browse", "세션을 닫았다 handle=" + QString::number(handle));
  }
}

void TsbrSessionManager::release(const QString& driveGuid) {
  opening_.erase(driveGuid);
  sessions_.erase(driveGuid);
}

void TsbrSessionManager::releaseUnlessTyped(const QString& driveGuid) {
  const Session open = current(driveGuid);
  if (!open || !open->isTyped) release(driveGuid);
}

void TsbrSessionManager::releaseAll() {
  ++generation_;
  write_back_.drop();
  early_write_backs_.clear();
  opening_.clear();
  const size_t count = std::exchange(sessions_, {}).size();
  TsLog::m("browse", "계정이 바뀌어 탐색 세션을 모두 놓았다 count=" + QString::number(count));
}

Task<> TsbrSessionManager::closeAll() {
  closed_ = true;
  ++generation_;
  opening_.clear();
  // Side by side: the time for a shutdown is short, and one dead server must not use it up.
  std::vector<Task<>> steps;
  steps.push_back(write_back_.flush());
  for (const auto& [handle, owner] : std::exchange(handle_owners_, {})) {
    if (const Session session = owner.session.lock()) session->closed = true;
    steps.push_back(closeHandle(handle));
  }
  sessions_.clear();
  for (Task<>& step : steps) co_await step;
  events_.close();
}

}  // namespace ui
