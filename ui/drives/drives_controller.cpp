#include "ui/drives/drives_controller.h"

#include <algorithm>

#include "ui/drives/drives_links.h"
#include "ui/drives/fskit_guidance.h"
#include "ui/ffi/fs_channel.h"
#include "ui/ipc/bootstrap.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

constexpr Duration kDebounce(200);

std::optional<Drive> findIn(const DriveList& drives, const QString& id) {
  const auto found = std::ranges::find(drives, id, &Drive::id);
  return found == drives.end() ? std::nullopt : std::optional(*found);
}

bool isAuthFailure(const std::exception_ptr& error) {
  try {
    std::rethrow_exception(error);
  } catch (const DrivesAuthException&) {
    return true;
  } catch (...) {
    return false;
  }
}

}  // namespace

DrivesController::DrivesController(Needs needs) : needs_(needs) {
  needs_.signedIn.watch(this, &DrivesController::followSession);
  needs_.gate.follow(this, &DrivesController::followSession);
}

DrivesController::~DrivesController() = default;

void DrivesController::followSession() {
  if (!needs_.signedIn.state()) {
    endRun();
  } else if (!needs_.gate.state().ready()) {
    // The services are being restarted. The list stays until it can be read again.
    run_.reset();
    setState(tsRefreshing(state()));
  } else if (!run_) {
    beginRun();
  }
}

void DrivesController::beginRun() {
  run_ = std::make_unique<Run>();
  // After a restart of the services, the space stays as the list does.
  for (const Drive& drive : state().value.value_or(DriveList())) {
    if (drive.usage) run_->usages[drive.id] = *drive.usage;
  }
  const DrivesRepository* repository = &needs_.repository;
  connect(repository, &DrivesRepository::invalidated, run_.get(), [this] { scheduleRefetch(); });
  connect(repository, &DrivesRepository::forcedLogout, run_.get(),
          [this] { spawn(onForcedLogout()); });
  connect(repository, &DrivesRepository::agentMountChanged, run_.get(),
          [this](const JsonObject& event) {
            onMountEvent(event, "tsagent 가 마운트 상태 변화를 알렸다 — 다시 조회한다");
          });
  connect(&needs_.service, &FsChannel::received, run_.get(), [this](const FsEvent& event) {
    // The last one ends an unmount that a list may have shown.
    if (event.cmd == "fs_event" && (event.method == "connected" || event.method == "disconnected" ||
                                    event.method == "failed_to_disconnect")) {
      onMountEvent(event.raw, "마운트 상태가 밖에서 바뀌었다 — 다시 조회한다");
    }
  });
  spawn(read(true));
}

void DrivesController::endRun() {
  run_.reset();
  needs_.errors.clearAll();
  setState({});
}

std::optional<Drive> DrivesController::find(const QString& id) const {
  return state().value ? findIn(*state().value, id) : std::nullopt;
}

std::optional<Drive> DrivesController::serverDrive(const QString& id) const {
  return findIn(run_->serverDrives, id);
}

QStringList DrivesController::namesBeside(const Drive& drive) const {
  QStringList names;
  for (const Drive& other : run_->serverDrives) {
    if (other.id != drive.id) names << other.name;
  }
  return names;
}

Task<DriveList> DrivesController::whenLoaded() {
  const Completer<DriveList> list;
  const QObject listener;
  follow(&listener, [this, list] {
    if (state().value) {
      list.complete(*state().value);
    } else if (!needs_.signedIn.state()) {
      list.fail(std::make_exception_ptr(DrivesAuthException::noToken()));
    } else if (!state().loading) {
      list.fail(state().error);
    }
  });
  co_return co_await list.wait();
}

Task<> DrivesController::refresh() { return run_ ? read(false) : readyTask(); }

Task<> DrivesController::read(bool first) {
  const RunPointer run = run_.get();
  const int number = ++run->readsBegun;
  setState(tsRefreshing(state()));
  DriveList drives;
  std::exception_ptr error;
  try {
    drives = co_await needs_.repository.fetch();
  } catch (const std::exception&) {
    error = std::current_exception();
  }
  // Requests overtake each other, and an older list must not replace a newer one.
  if (!run || number < run->newestReadEnded) co_return;
  run->newestReadEnded = number;
  if (!error) {
    adopt(std::move(drives), number < run->readsBegun);
    if (run && !std::exchange(mount_at_start_sent_, true)) spawn(mountAtStart());
    co_return;
  }
  if (run->signingOut && state().value && isAuthFailure(error)) {
    run->foundSignedOut = true;
    co_return setState({.loading = false, .value = state().value});
  }
  setState(AsyncValue<DriveList>::failure(error, state().value));
  if (!isAuthFailure(error)) {
    if (!first) TsLog::w("ipc", "드라이브 재조회 실패 — 이전 목록을 유지한다", error);
    co_return;
  }
  TsLog::m("ipc", QString(first ? "드라이브 목록 조회" : "드라이브 재조회") +
                      "가 인증 실패 — 로그인 화면으로 (" + errorText(error) + ")");
  co_await clearSession();
}

void DrivesController::adopt(DriveList drives, bool still_loading) {
  const RunPointer run = run_.get();
  run->serverDrives = std::move(drives);
  QSet<QString> listed, disconnected;
  for (const Drive& drive : run->serverDrives) {
    listed.insert(drive.id);
    if (drive.state == DriveState::disconnected) disconnected.insert(drive.id);
  }
  const auto keep = [](auto& by_id, const QSet<QString>& ids) {
    std::erase_if(by_id, [&](const auto& entry) { return !ids.contains(entry.first); });
  };
  keep(run->usages, listed);
  keep(run->orphanMounts, disconnected);
  needs_.errors.retainIds(listed);
  forgetSettledUnmounts();
  const DriveList merged = mergedList();
  setState({.loading = still_loading, .value = merged});
  if (!run) return;
  spawn(scanOrphanMounts());
  for (const Drive& drive : merged) spawn(verifyServerMount(drive));
}

DriveList DrivesController::mergedList() const {
  DriveList drives = run_->serverDrives;
  for (Drive& drive : drives) {
    if (run_->orphanMounts.contains(drive.id)) {
      drive.state = DriveState::connected;
      drive.mountPath = run_->orphanMounts.at(drive.id);
    }
    if (run_->operations.contains(drive.id)) drive.state = run_->operations.at(drive.id)->state;
    // A sign-out waits until their uploads have ended.
    if (run_->signingOut && drive.state == DriveState::connected)
      drive.state = DriveState::disconnecting;
    if (run_->usages.contains(drive.id)) drive.usage = run_->usages.at(drive.id);
  }
  return drives;
}

void DrivesController::publish() {
  if (run_ && run_->newestReadEnded && state().value) {
    setState({.loading = state().loading, .value = mergedList(), .error = state().error});
  }
}

void DrivesController::scheduleRefetch() {
  run_->refetchTimer = needs_.clock.after(kDebounce, [this] { spawn(refresh()); });
}

void DrivesController::onMountEvent(const JsonObject& event, const char* line) {
  if (textOrEmpty(event, "data/method") == "connected") {
    recordConnectedPush(event);
  } else {
    // A check that came between an eject and this news of it has found no failure.
    for (const Drive& drive : run_->serverDrives) {
      if (drive.mountPath == textOrEmpty(event, "data/drive") &&
          needs_.errors.has(drive.id, MountFailureKind::mountMissing)) {
        needs_.errors.clear(drive.id);
      }
    }
  }
  TsLog::d("ipc", line);
  scheduleRefetch();
}

Task<> DrivesController::onForcedLogout() {
  TsLog::m("ipc", "tsagent 가 로그아웃을 통보했다 (op=logout) — 로그인 화면으로");
  return clearSession();
}

Task<> DrivesController::clearSession(bool userInitiated) {
  if (!run_) co_return;
  if (run_->signingOut) {
    // A read of the list finds the user gone while the agent still unmounts his drives. Until that
    // is over, the agent refuses a new sign-in.
    run_->foundSignedOut = true;
    co_return;
  }
  const QPointer alive(this);
  const DrivesLinks& links = needs_.links;
  run_.reset();  // Whatever else finds the session gone has nothing more to do.
  links.clearToken(userInitiated);
  TsLog::m("auth", userInitiated ? "로그아웃 — 저장소를 비우고 로그아웃 표식을 남겼다"
                                 : "세션을 비웠다 (토큰 무효)");
  links.forgetAccount();
  links.resetUploads();
  try {
    co_await links.resetBrowser();
  } catch (const std::exception& error) {
    TsLog::w("browse", "세션을 닫지 못했다", error);
  }
  if (!alive) co_return;
  endRun();
  links.restartSignIn();
}

Task<bool> DrivesController::logout() {
  const RunPointer run = run_.get();
  if (!run) co_return false;
  run->signingOut = true;
  publish();
  const bool signed_out = co_await needs_.repository.logout();
  if (!run) co_return signed_out;
  run->signingOut = false;
  if (signed_out || run->foundSignedOut) {
    co_await clearSession(true);
  } else {
    publish();
  }
  co_return signed_out;
}

Task<> DrivesController::mountAtStart() {
  const RunPointer run = run_.get();
  try {
    co_await needs_.settling.wait();
    if (!run) {
      TsLog::m("ipc", "mount_at_start 를 보내지 않았다 (설치 직후 대기 중 화면이 내려감)");
      co_return;
    }
    co_await needs_.links.mountAtStart();
  } catch (const std::exception& error) {
    TsLog::w("ipc", "mount_at_start 를 보내지 못했다", error);
  }
}

void DrivesController::adoptNewDriveId(const QString& oldId, const QString& newId) {
  if (!run_ || oldId == newId) return;
  const auto rename = [&](auto& by_id) {
    if (auto entry = by_id.extract(oldId)) by_id.insert_or_assign(newId, entry.mapped());
  };
  rename(run_->operations);
  if (run_->operations.contains(newId)) run_->operations.at(newId)->drive.id = newId;
  rename(run_->pushedReasons);
  rename(run_->reasonWaiters);
  rename(run_->usages);
  rename(run_->orphanMounts);
  publish();
}

}  // namespace ui
