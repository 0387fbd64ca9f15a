#include <algorithm>

#include "ui/drives/drives_controller.h"
#include "ui/drives/mount_targets.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds kSettleDelays[] = {3s, 10s, 30s, 60s};

bool hasPath(const Drive& drive) { return !drive.mountPath.value_or("").isEmpty(); }

}  // namespace

bool DrivesController::isListedMountPath(const QString& path) const {
  return run_ && std::ranges::any_of(run_->serverDrives, [&](const Drive& drive) {
           return drive.state != DriveState::disconnected && drive.mountPath == path;
         });
}

Task<> DrivesController::scanOrphanMounts() {
  const RunPointer run = run_.get();
  const int generation = ++run->orphanScanGeneration;
  QSet<QString> mounted;
  if (std::ranges::count(run->serverDrives, DriveState::disconnected, &Drive::state) > 0) {
    mounted = co_await needs_.probes.mountedVolumes();
    if (!run || generation != run->orphanScanGeneration) co_return;
  }
  std::map<QString, QString> orphans;
  for (const Drive& drive : run->serverDrives) {
    if (drive.state != DriveState::disconnected || !isSafeMountName(drive.name)) continue;
    const QString target = *mountTargetOf(drive);
    if (!mounted.contains(target.section('/', -1)) || isListedMountPath(target)) continue;
    orphans[drive.id] = target;
    if (!run->orphanMounts.contains(drive.id)) {
      TsLog::m("ipc",
               "🔴 tsagent 는 모르는데 실제로는 마운트돼 있다 — 연결됨으로 표시한다 id=" + drive.id);
    }
  }
  if (orphans == run->orphanMounts) co_return;
  run->orphanMounts = orphans;
  forgetSettledUnmounts();
  publish();
}

// An unmount that failed, or got no answer, is no failure once the volume is gone all the same.
void DrivesController::forgetSettledUnmounts() {
  for (const Drive& drive : run_->serverDrives) {
    const bool off =
        drive.state == DriveState::disconnected && !run_->orphanMounts.contains(drive.id);
    if (off && needs_.errors.of(drive.id).value_or(MountFailure()).ofUnmount) {
      needs_.errors.clear(drive.id);
    }
  }
}

Task<> DrivesController::verifyServerMount(Drive drive) {
  const RunPointer run = run_.get();
  const auto is_in_question = [&] {
    const std::optional<Drive> now = run ? serverDrive(drive.id) : std::nullopt;
    return now && now->state == DriveState::connected && now->mountPath == drive.mountPath &&
           !run->operations.contains(drive.id);
  };
  if (!hasPath(drive) || !is_in_question()) co_return;
  const MountPointStatus status = co_await needs_.probes.mountStatus(*drive.mountPath);
  if (!is_in_question()) co_return;  // It may have been unmounted meanwhile.
  if (status == MountPointStatus::notMounted) {
    if (run->refetchTimer.active()) co_return;  // The next list may know that already.
    TsLog::w("ipc", "🔴 서버는 연결됨이라 하는데 마운트가 죽어 있다 id=" + drive.id);
    needs_.errors.record(drive.id, MountFailure::of(MountFailureKind::mountMissing));
    dropUsage(drive.id);
  } else if (status == MountPointStatus::mounted &&
             needs_.errors.has(drive.id, MountFailureKind::mountMissing)) {
    needs_.errors.clear(drive.id);
  }
}

Task<> DrivesController::verifyMounted(Drive drive) {
  const RunPointer run = run_.get();
  if (!hasPath(drive)) co_return;
  const MountPointStatus status = co_await needs_.probes.mountStatus(*drive.mountPath);
  if (!run || status != MountPointStatus::notMounted) co_return;
  TsLog::w("ipc", "🔴 connect 는 성공인데 마운트가 없다 — 백엔드가 실패를 삼켰다 id=" + drive.id);
  needs_.errors.record(drive.id, MountFailure::of(MountFailureKind::mountMissing));
}

void DrivesController::dropUsage(const QString& id) {
  if (run_->usages.erase(id)) publish();
}

Task<> DrivesController::refreshUsage(Drive drive) {
  const RunPointer run = run_.get();
  if (!run) co_return;
  const bool measurable = drive.state == DriveState::connected && hasPath(drive) &&
                          !needs_.errors.has(drive.id, MountFailureKind::mountMissing);
  for (int attempt = 0; measurable && attempt < 3; ++attempt) {
    if (attempt > 0) co_await needs_.clock.delay(1s);
    if (!run) co_return;
    // While the service mounts it again, the folder is one of this computer's disk.
    const MountPointStatus status = co_await needs_.probes.mountStatus(*drive.mountPath);
    if (!run) co_return;
    if (status == MountPointStatus::notMounted) continue;
    const std::optional<DriveUsage> usage = co_await needs_.probes.diskSpace(*drive.mountPath);
    if (!run) co_return;
    if (!usage) continue;
    run->usages[drive.id] = *usage;
    publish();
    co_return;
  }
  dropUsage(drive.id);
}

// The first reading after a mount may be the connector's default, so it is repeated until it
// changes.
Task<> DrivesController::settleUsageAfterMount(QString id) {
  const RunPointer run = run_.get();
  std::optional<Drive> drive = serverDrive(id);
  if (!drive) co_return;
  const int token = run->usageSettleTokens[id] = ++run->usageSettleCounter;
  const auto current = [&] { return run && run->usageSettleTokens[id] == token; };
  const auto stored = [&] {
    return run->usages.contains(id) ? std::optional(run->usages.at(id)) : std::nullopt;
  };
  co_await refreshUsage(*drive);
  if (!current()) co_return;
  const std::optional<DriveUsage> baseline = stored();
  for (size_t i = 0; i < std::size(kSettleDelays); ++i) {
    co_await needs_.clock.delay(kSettleDelays[i]);
    if (!current()) co_return;
    drive = serverDrive(id);
    if (!drive || drive->state != DriveState::connected || run->operations.contains(id)) break;
    co_await refreshUsage(*drive);
    if (!current()) co_return;
    if (stored() && stored() != baseline) {
      TsLog::d("ui", "용량 수렴 id=" + id + QString(" (%1회)").arg(i + 2));
      break;
    }
  }
  run->usageSettleTokens.erase(id);
}

}  // namespace ui
