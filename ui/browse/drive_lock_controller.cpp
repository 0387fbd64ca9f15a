#include "ui/browse/drive_lock_controller.h"

#include <filesystem>

#include "ui/browse/flow.h"
#include "ui/log/ts_log.h"
#include "ui/state/clock.h"

namespace ui {
namespace {

// A change doesn't wait longer for the locks.
constexpr Duration kLimit = std::chrono::seconds(5);

bool sameIdentity(const std::optional<Drive>& a, const std::optional<Drive>& b) {
  if (!a || !b) return !a && !b;
  return a->guid == b->guid && a->id == b->id && a->isLocal == b->isLocal &&
         a->itemType == b->itemType;
}

// Blocks. A file that can't be looked up counts as there.
QSet<QString> missingOnDisk(const DriveLockState& locks) {
  QSet<QString> missing;
  std::error_code error;
  if (!std::filesystem::exists(locks.mountPath.toStdString(), error)) return missing;
  for (const QString& key : locks.byServerPath.keys()) {
    const auto entry_path = lockEntryPathOf(locks.remotePath.value_or(""), key);
    const auto path = entry_path ? lockLocalPathOf(*entry_path, locks.mountPath) : std::nullopt;
    if (path && !std::filesystem::exists(path->toStdString(), error) && !error) missing.insert(key);
  }
  return missing;
}

}  // namespace

Task<> DriveLockController::syncTo(std::optional<Drive> drive) {
  const bool same = sameIdentity(drive, drive_);
  drive_ = std::move(drive);
  if (!same) return load();
  if (drive_ && drive_->mountPath.value_or("") != state().mountPath) publish(state());
  return readyTask();
}

Task<> DriveLockController::load() {
  const int generation = ++generation_;
  const std::optional<Drive> drive = drive_;
  DriveLockState next{.myDeviceGuid = my_device_guid_};
  if (!drive || drive->isLocal) {
    if (drive) next.driveGuid = drive->guid;
    publish(next);
    co_return co_await openSession(generation, QString(), QString());
  }
  next.driveGuid = drive->guid;
  next.driveId = drive->id.trimmed().toInt();
  next.lockable = true;
  DriveLockState loading = next;
  loading.remotePath.reset();
  loading.isLoading = true;
  publish(loading);

  next.myDeviceGuid = co_await myDeviceGuid();
  const QString token = co_await userToken();
  if (generation != generation_) co_return;
  const bool possible = !token.isEmpty() && next.driveId > 0;
  const QString channel =
      possible ? tflsChannelOf(drive->id, drive->itemType == DriveItemType::team, token)
               : QString();
  next.error = co_await errorOf(openSession(generation, channel, token));
  if (generation != generation_) co_return;
  if (!possible) {
    TsLog::w("browse", QString("잠금 세션을 열 수 없다 — ") +
                           (token.isEmpty() ? "계정 토큰 없음" : "드라이브 ID 이상"));
    co_return publish(next);
  }
  if (next.error) {
    TsLog::w("browse", "잠금 세션을 만들지 못했다", next.error);
    co_return publish(next);
  }

  next.channel = channel;
  next.sessionReady = true;
  next.remotePath = co_await remotePathOf(drive->id);
  if (generation != generation_) co_return;
  co_await calls_.waitChannelConnected(&clock_, channel);
  if (generation != generation_) co_return;
  try {
    const std::vector<LockedFile> files = co_await fetchList(channel, next.driveId);
    next.setFiles(files);
  } catch (...) {
    next.error = std::current_exception();
  }
  if (generation != generation_) co_return;
  if (next.error) {
    TsLog::w("browse", "잠긴 파일 목록(드라이브)을 읽지 못했다", next.error);
  } else {
    TsLog::m("browse",
             "잠긴 파일 " + QString::number(next.lockedCount()) + "건 — drive_guid=" + drive->guid);
  }
  publish(next);
}

// Closes the open one first. An empty channel opens none.
Task<> DriveLockController::openSession(int generation, QString channel, QString token) {
  const TurnQueue::Turn turn(session_changes_);
  co_await whileAlive(this, turn.wait());
  if (generation != generation_) co_return;
  co_await closeSession();
  if (channel.isEmpty()) co_return;
  const QString service = co_await calls_.service();
  co_await calls_.createSession(channel, token);
  open_channel_ = channel;
  joined_service_ = service;
}

Task<> DriveLockController::closeSession() {
  if (open_channel_.isEmpty()) co_return;
  const QString channel = std::exchange(open_channel_, QString());
  const QString service = co_await calls_.service();
  if (service != joined_service_) co_return;
  const std::exception_ptr error = co_await errorOf(calls_.destroySession(channel));
  if (error) TsLog::w("browse", "잠금 세션을 닫지 못했다", error);
}

Task<> DriveLockController::rejoin() {
  if (open_channel_.isEmpty()) co_return;
  const QString service = co_await calls_.service();
  if (service.isEmpty() || service == joined_service_ || open_channel_.isEmpty()) co_return;
  TsLog::m("browse", "서비스가 다시 시작됐다 — 잠금 세션을 새로 연다");
  co_await load();
}

Task<> DriveLockController::refresh() {
  if (!state().sessionReady) co_return co_await load();
  co_await rejoin();
  if (!state().sessionReady) co_return;
  const int generation = ++generation_;
  update([](DriveLockState& state) { state.isLoading = true; });
  try {
    const std::vector<LockedFile> files = co_await fetchList(state().channel, state().driveId);
    if (generation == generation_) publishFiles(files);
  } catch (...) {
    const bool stale = generation != generation_;
    TsLog::w("browse",
             QString("잠긴 파일 목록(로컬)을 읽지 못했다 stale=") + (stale ? "true" : "false"),
             std::current_exception());
    if (!stale) publishFiles(state().files());
  }
}

Task<> DriveLockController::refreshFor(QString driveGuid) {
  if (state().driveGuid != driveGuid || !state().lockable) co_return;
  co_await whileAlive(this, errorOf(withTimeout(clock_, kLimit, refreshToTheEnd())));
}

// A refresh ends early when another begins. That one has what this was to find out.
Task<> DriveLockController::refreshToTheEnd() {
  co_await awaitService();
  co_await refresh();
  const Completer<> loaded;
  const QObject listener;
  follow(&listener, [this, loaded] {
    if (!state().isLoading) loaded.complete();
  });
  co_await loaded.wait();
}

// One that is starting again knows of no lock yet.
Task<> DriveLockController::awaitService() {
  constexpr Duration kPause = std::chrono::milliseconds(50);
  const Duration end = clock_.elapsed() + kLimit;
  while (clock_.elapsed() < end) {
    const QString service = co_await calls_.service();
    if (!service.isEmpty()) break;
    co_await whileAlive(this, clock_.delay(kPause));
  }
}

Task<bool> DriveLockController::isLocked(QString driveGuid, QString path) {
  co_await refreshFor(driveGuid);
  if (state().driveGuid == driveGuid) co_return state().lockOf(path).has_value();
  bool locked = false;
  try {
    const std::optional<Drive> drive = co_await whileAlive(this, drives_.driveOf(driveGuid));
    if (drive && !drive->isLocal) locked = co_await isLockedElsewhere(*drive, path);
  } catch (...) {
    TsLog::w("browse", "다른 드라이브의 잠금을 읽지 못했다", std::current_exception());
  }
  co_return locked;
}

// Of a drive that the browser doesn't show any more.
Task<bool> DriveLockController::isLockedElsewhere(Drive drive, QString path) {
  const QString token = co_await userToken();
  const int drive_id = drive.id.trimmed().toInt();
  if (token.isEmpty() || drive_id <= 0) co_return false;
  const QString channel = tflsChannelOf(drive.id, drive.itemType == DriveItemType::team, token);
  DriveLockState locks;
  locks.remotePath = co_await remotePathOf(drive.id);
  co_await awaitService();
  const QString service = co_await calls_.service();
  co_await calls_.createSession(channel, token);
  std::exception_ptr error;
  try {
    co_await calls_.waitChannelConnected(&clock_, channel);  // Until then the list is empty.
    const std::vector<LockedFile> files = co_await fetchList(channel, drive_id);
    locks.setFiles(files);
  } catch (...) {
    error = std::current_exception();
  }
  const QString still = co_await calls_.service();
  if (still == service) co_await errorOf(calls_.destroySession(channel));
  if (error) std::rethrow_exception(error);
  co_return locks.lockOf(path).has_value();
}

Task<> DriveLockController::lockFile(QString serverPath, QString fileId) {
  const DriveLockState used = co_await sendable();
  co_await calls_.lock(used.channel, used.myDeviceGuid, used.driveId, serverPath, fileId);
  if (state().driveGuid != used.driveGuid) co_return;
  DriveLockState more = state();
  more.byServerPath[normalizeLockServerPath(serverPath)] = {.serverPath = serverPath,
                                                            .remoteId = fileId,
                                                            .lockOwner = true,
                                                            .deviceGuid = used.myDeviceGuid};
  publishFiles(more.files());
}

Task<> DriveLockController::unlockFile(QString serverPath, bool force) {
  const DriveLockState used = co_await sendable();
  co_await calls_.unlock(used.channel, used.myDeviceGuid, used.driveId, serverPath, force);
  if (state().driveGuid != used.driveGuid) co_return;
  DriveLockState rest = state();
  rest.byServerPath.remove(normalizeLockServerPath(serverPath));
  publishFiles(rest.files());
}

Task<DriveLockState> DriveLockController::sendable() {
  co_await rejoin();
  if (state().channel.isEmpty()) throw TflsSendException("잠금 세션이 없다");
  co_return DriveLockState(state());
}

Task<QString> DriveLockController::myDeviceGuid() {
  try {
    if (my_device_guid_.isEmpty())
      my_device_guid_ = co_await whileAlive(this, drives_.deviceGuid());
  } catch (...) {
    TsLog::w("browse", "기기 GUID 를 얻지 못했다 — 잠금은 전부 남의 것으로 본다",
             std::current_exception());
  }
  co_return QString(my_device_guid_);
}

Task<QString> DriveLockController::userToken() {
  try {
    co_return co_await whileAlive(this, drives_.accountToken());
  } catch (...) {
    TsLog::w("browse", "계정 토큰을 읽지 못했다 — 잠금을 열 수 없다", std::current_exception());
  }
  co_return QString();
}

Task<std::optional<QString>> DriveLockController::remotePathOf(QString driveId) {
  try {
    const JsonObject info = co_await whileAlive(this, drives_.loadInfo(driveId));
    co_return QString::fromStdString(info.TextAt("mount_info/remote_path"));
  } catch (...) {
    TsLog::w("browse", "마운트 remote_path 를 읽지 못했다 — 접미 매칭으로 간다",
             std::current_exception());
  }
  co_return std::nullopt;
}

Task<std::vector<LockedFile>> DriveLockController::fetchList(QString channel, int driveId) {
  const QString text = co_await calls_.lockedFileList(channel, driveId);
  if (text.isEmpty()) throw LockedFileListFormatException("잠긴 파일 목록의 본문이 비어 있다");
  LockedFileList list = LockedFileList::parse(text);
  co_return std::move(list.files);
}

void DriveLockController::publish(DriveLockState next) {
  next.mountPath = drive_ ? drive_->mountPath.value_or("") : QString();
  setState(std::move(next));
}

void DriveLockController::publishFiles(const std::vector<LockedFile>& files) {
  update([&](DriveLockState& state) {
    state.setFiles(files);
    state.isLoading = false;
    state.error = nullptr;
  });
}

void LockedFilesPanelController::toggle() { state().open ? close() : spawn(open()); }

Task<> LockedFilesPanelController::open() {
  update([](LockedFilesPanelState& state) { state.open = true; });
  return refresh();
}

void LockedFilesPanelController::close() {
  update([](LockedFilesPanelState& state) { state.open = false; });
}

Task<> LockedFilesPanelController::refresh() {
  co_await locks_.refresh();
  co_await checkMissing();
}

Task<> LockedFilesPanelController::recheck() { return state().open ? checkMissing() : readyTask(); }

Task<> LockedFilesPanelController::checkMissing() {
  const int generation = ++generation_;
  const auto locks = locks_.snapshot();
  auto check = [locks] { return missingOnDisk(*locks); };
  const QSet<QString> missing = co_await whileAlive(this, runOnWorker(std::move(check)));
  if (generation != generation_) co_return;
  update([&](LockedFilesPanelState& state) {
    state.driveGuid = locks->driveGuid;
    state.missing = missing;
  });
}

}  // namespace ui
