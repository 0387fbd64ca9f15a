#include <algorithm>

#include "common/control/agent_codes.h"
#include "common/control/result_codes.h"
#include "ui/desktop/desktop.h"
#include "ui/drives/drive_prefs.h"
#include "ui/drives/drives_controller.h"
#include "ui/drives/drives_links.h"
#include "ui/drives/fskit_guidance.h"
#include "ui/drives/mount_targets.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

QString idAndCode(const QString& id, int code) {
  return "id=" + id + " code=" + QString::number(code);
}

}  // namespace

std::optional<QString> DrivesController::otherNameMountTargetOf(const Drive& drive) const {
  return run_ ? ui::otherNameMountTargetOf(drive, namesBeside(drive)) : std::nullopt;
}

DrivesController::OperationPointer DrivesController::begin(const Drive& drive, DriveState state) {
  const auto operation = std::make_shared<Operation>(drive, state);
  run_->operations[drive.id] = operation;
  publish();
  return operation;
}

void DrivesController::end(const OperationPointer& operation) {
  const auto entry = run_->operations.find(operation->drive.id);
  if (entry == run_->operations.end() || entry->second != operation) return;
  run_->pushedReasons.erase(entry->first);
  run_->operations.erase(entry);
  publish();
}

Task<MountResult> DrivesController::connectDrive(Drive drive, bool underOtherName,
                                                 std::optional<JsonObject> credentials,
                                                 std::optional<QString> passphrase) {
  const RunPointer run = run_.get();
  const MountResult abandoned{MountResult::kInFlight};
  if (!run) co_return abandoned;
  run->pushedReasons.erase(drive.id);
  const OperationPointer mount = begin(drive, DriveState::connecting);
  needs_.errors.clear(drive.id);
  co_await needs_.settling.wait();
  if (!run) co_return abandoned;

  const MountRequest request{credentials, passphrase};
  Attempt attempt;
  std::exception_ptr error;
  try {
    attempt = co_await tryMount(mount, underOtherName, request);
    if (run) co_await afterAttempt(mount, attempt);
  } catch (const std::exception&) {
    error = std::current_exception();
  }
  if (run) end(mount);
  if (error) std::rethrow_exception(error);
  if (!run || attempt.result.kind != MountResult::kNeedsTfa) co_return attempt.result;

  drive.id = mount->drive.id;
  TsLog::m("ipc", "드라이브 2FA 코드를 묻는다 id=" + drive.id);
  const QString code = co_await tfaPrompt(drive.name);
  if (!run || code.isEmpty()) co_return attempt.result;
  TsLog::m("ipc", "드라이브 2FA 코드로 다시 연결한다 id=" + drive.id);
  co_return co_await connectDrive(drive, underOtherName, credentials, code);
}

Task<DrivesController::Attempt> DrivesController::tryMount(OperationPointer mount,
                                                           bool underOtherName,
                                                           MountRequest request) {
  const RunPointer run = run_.get();
  std::exception_ptr error;
  try {
    if (underOtherName) co_return co_await connectUnderOtherName(mount, request);
    Attempt attempt;
    attempt.result = co_await needs_.repository.connect(mount->drive, request);
    co_return attempt;
  } catch (const std::exception&) {
    error = std::current_exception();
  }
  if (run) {
    needs_.errors.record(mount->drive.id, MountFailure::of(MountFailureKind::transport));
    end(mount);
    co_await refresh();
  }
  std::rethrow_exception(error);
}

Task<DrivesController::Attempt> DrivesController::connectUnderOtherName(OperationPointer mount,
                                                                        MountRequest request) {
  constexpr auto kStale = FskitMountFailureReason::staleMountRecord;
  const RunPointer run = run_.get();
  const Drive& drive = mount->drive;
  const QStringList names = mountNameOverrideCandidates(drive.name, namesBeside(drive));
  Attempt attempt{.result = {MountResult::kFailed, ret_code::kMountFailed}, .reason = kStale};
  for (int i = 0; i < names.size(); ++i) {
    run->pushedReasons.erase(drive.id);
    TsLog::m("ipc", "다른 이름으로 마운트 시도 id=" + drive.id +
                        QString(" (%1/%2)").arg(i + 1).arg(names.size()));
    request.mountNameOverride = names[i];
    attempt.result = co_await needs_.repository.connect(drive, request);
    attempt.reason.reset();
    if (!run || attempt.result.kind != MountResult::kFailed) co_return attempt;
    co_await awaitPushedReason(mount);
    if (!run) co_return attempt;
    attempt.reason = heldReason(drive.id, attempt.result.code);
    if (!attempt.result.overrideEchoed) {
      TsLog::m("ipc", "tsagent 가 mount_name_override 를 되울리지 않았다(옛 tsagent) — 멈춘다 id=" +
                          drive.id);
      attempt.exhausted = true;
    }
    if (attempt.exhausted || attempt.reason != kStale) co_return attempt;
  }
  TsLog::m("ipc", "다른 이름으로 마운트할 후보가 남지 않았다 id=" + drive.id +
                      " 후보=" + QString::number(names.size()));
  attempt.exhausted = true;
  co_return attempt;
}

Task<> DrivesController::afterAttempt(OperationPointer mount, Attempt attempt) {
  const RunPointer run = run_.get();
  const MountResult& result = attempt.result;
  const QString& id = mount->drive.id;
  if (result.kind == MountResult::kAuthGone) {
    TsLog::m("ipc", "connect 가 -1002 — 로그인 화면으로");
    co_await clearSession();
    co_return;
  }
  if (result.kind == MountResult::kOk) {
    TsLog::m("ipc", "연결 성공 id=" + id);
    needs_.recent.record(mount->drive);
  } else if (result.kind == MountResult::kInFlight) {
    MountFailure failure = MountFailure::of(MountFailureKind::busy);
    failure.code = agent_code::kInTransition;
    needs_.errors.record(id, failure);
  } else if (result.kind == MountResult::kFailed) {
    MountFailure failure = MountFailure::backend(result.code, result.message);
    failure.reason = attempt.reason ? attempt.reason : heldReason(id, result.code);
    failure.otherNameExhausted = attempt.exhausted;
    needs_.errors.record(id, failure);
  } else {
    const char* code = result.kind == MountResult::kNeedsTfa ? "-16(2FA)" : "-1006(이미 연결)";
    TsLog::m("ipc", QString("연결 응답 ") + code + " id=" + id);
  }
  co_await refresh();
  if (!run || result.kind != MountResult::kOk) co_return;
  spawn(openAfterMount(id));
  const std::optional<Drive> fresh = serverDrive(id);
  if (!fresh) co_return;
  co_await verifyMounted(*fresh);
  if (run) spawn(settleUsageAfterMount(id));
}

std::optional<FskitMountFailureReason> DrivesController::heldReason(const QString& id,
                                                                    int code) const {
  const auto held = run_->pushedReasons.find(id);
  if (held == run_->pushedReasons.end() || held->second.code != code) return std::nullopt;
  return held->second.reason;
}

// The service's event with the reason and the agent's reply come in either order.
Task<> DrivesController::awaitPushedReason(OperationPointer mount) {
  const RunPointer run = run_.get();
  const QString& id = mount->drive.id;
  if (run->pushedReasons.contains(id)) co_return;
  const Completer<> pushed;
  run->reasonWaiters[id] = pushed;
  const Timer patience = needs_.clock.after(2s, [pushed] { pushed.complete(); });
  co_await pushed.wait();
  if (run) run->reasonWaiters.erase(id);
}

void DrivesController::recordConnectedPush(const JsonObject& event) {
  const QString name = textOrEmpty(event, "data/name");
  const std::optional<int> code = integerOf(event, "data/ret_code");
  const auto& drives = state().value;
  if (!code || !drives || std::ranges::count(*drives, name, &Drive::name) != 1) return;
  const Drive drive = *std::ranges::find(*drives, name, &Drive::name);
  const auto reason = fskitMountFailureReasonOf(textOrEmpty(event, "data/failure_reason"));

  const auto running = run_->operations.find(drive.id);
  if (running != run_->operations.end() && running->second->state == DriveState::connecting) {
    if (*code != 0 && reason) holdPushedFailureReason(drive.id, {*code, *reason});
  } else if (*code == 0) {
    needs_.errors.clear(drive.id);
  } else if (drive.state != DriveState::connected) {
    TsLog::m("ipc", "밖에서 시작한 연결이 실패했다 " + idAndCode(drive.id, *code));
    MountFailure failure = MountFailure::backend(*code, textOrEmpty(event, "data/message"));
    failure.extensionNotRegistered = textOrEmpty(event, "data/onboarding") == "not_registered";
    failure.reason = reason;
    needs_.errors.record(drive.id, failure);
  }
}

void DrivesController::holdPushedFailureReason(const QString& id, PushedReason pushed) {
  run_->pushedReasons.insert_or_assign(id, pushed);
  if (const auto waiter = run_->reasonWaiters.extract(id)) waiter.mapped().complete();
  std::optional<MountFailure> failure = needs_.errors.of(id);
  if (failure && failure->kind == MountFailureKind::backend && failure->code == pushed.code &&
      !failure->reason) {
    TsLog::m("ipc", "연결 응답의 실패에 push 사유를 붙인다 " + idAndCode(id, pushed.code));
    failure->reason = pushed.reason;
    needs_.errors.record(id, *failure);
  }
}

Task<> DrivesController::openAfterMount(QString id) {
  const RunPointer run = run_.get();
  try {
    const bool wanted = co_await needs_.links.openExplorer();
    if (!run || !wanted) co_return;
  } catch (const std::exception&) {
    co_return;  // The settings have logged it.
  }
  const auto path = [&] { return serverDrive(id).value_or(Drive()).mountPath.value_or(""); };
  const Duration start = needs_.clock.elapsed();
  while (path().isEmpty()) {
    if (needs_.clock.elapsed() - start >= 5s) co_return;
    co_await needs_.clock.delay(300ms);
    if (run) co_await refresh();
    if (!run) co_return;
  }
  TsLog::m("ui", "마운트 후 탐색기 열기 id=" + id);
  co_await needs_.desktop.openPath(path());
}

bool DrivesController::isUnmounting(const QString& id) const {
  return run_ && run_->operations.contains(id) &&
         run_->operations.at(id)->state == DriveState::disconnecting;
}

Task<UnmountResult> DrivesController::disconnectDrive(Drive drive, bool force) {
  const RunPointer run = run_.get();
  UnmountResult result;
  if (!run) co_return result;
  const OperationPointer unmount = begin(drive, DriveState::disconnecting);
  const QString& id = unmount->drive.id;
  const QString orphan = run->orphanMounts.contains(id) ? run->orphanMounts.at(id) : QString();

  std::exception_ptr error;
  try {
    result = co_await needs_.repository.disconnect(drive, force);
  } catch (const std::exception&) {
    error = std::current_exception();
  }
  if (error) {
    if (run) {
      end(unmount);
      co_await refresh();
    }
    if (run && serverDrive(id).value_or(drive).state != DriveState::disconnected) {
      needs_.errors.record(id, MountFailure::of(MountFailureKind::unmountNoResponse));
    }
    std::rethrow_exception(error);
  }

  if (run && !orphan.isEmpty() && result.kind != UnmountResult::kNeedsForce) {
    result = co_await unmountOrphan(id, orphan, result);
  }
  constexpr const char* kNames[] = {"UnmountOk", "UnmountNeedsForce", "UnmountFailed"};
  TsLog::m("ipc", QString("해제 결과 ") + kNames[result.kind] + " id=" + id +
                      " force=" + (force ? "true" : "false"));
  if (run) co_await refresh();
  if (!run) co_return result;
  if (result.kind == UnmountResult::kOk) run->usages.erase(id);
  end(unmount);
  co_return result;
}

// The agent also answers "done" for a path that it has never heard of.
Task<UnmountResult> DrivesController::unmountOrphan(QString id, QString path,
                                                    UnmountResult agents_result) {
  const RunPointer run = run_.get();
  const UnmountResult done, stuck{UnmountResult::kFailed, ret_code::kMountFailed};
  const bool agent_is_done = agents_result.kind == UnmountResult::kOk;
  try {
    CleanupResult cleanup = CleanupResult::notNeeded;
    const MountPointStatus status = co_await needs_.probes.mountStatus(path);
    if (run && (!agent_is_done || status == MountPointStatus::mounted)) {
      cleanup = co_await needs_.probes.cleanup(path);
      TsLog::m("ipc",
               "tsagent 가 모르는 마운트를 직접 해제했다 id=" + id + " 결과=" + nameOf(cleanup));
    }
    if (cleanup == CleanupResult::cleaned || cleanup == CleanupResult::notNeeded) {
      if (run) run->orphanMounts.erase(id);
      co_return done;
    }
  } catch (const std::exception& error) {
    TsLog::w("app", "고아 마운트를 풀지 못했다 (id=" + id + ")", error);
  }
  co_return UnmountResult(agent_is_done ? stuck : agents_result);
}

}  // namespace ui
