// The way from "Mount" to the request. Each gate gives whether the flow goes on, and false when the
// visit has ended meanwhile.
#include "ui/desktop/desktop.h"
#include "ui/drives/drives_visit.h"
#include "ui/drives/mount_targets.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

Task<> openSecuritySettings(std::function<Task<bool>(QString)> open) {
  try {
    const bool opened =
        co_await open("x-apple.systempreferences:com.apple.settings.PrivacySecurity.extension");
    if (!opened) TsLog::w("ui", "시스템 설정을 열지 못했다");
  } catch (const std::exception& error) {
    TsLog::w("ui", "시스템 설정 열기가 실패했다", error);
  }
}

}  // namespace

Task<> DrivesVisit::connectDrive(QString id, bool underOtherName) {
  if (connecting_.contains(id)) co_return;
  const QPointer alive(this);
  connecting_.insert(id);
  std::exception_ptr error;
  try {
    co_await connectGated(id, underOtherName);
  } catch (...) {
    error = std::current_exception();
  }
  if (alive) connecting_.remove(id);
  if (error) std::rethrow_exception(error);
}

Task<> DrivesVisit::connectGated(QString id, bool underOtherName) {
  const QPointer alive(this);
  std::optional<Drive> drive;
  // Each step works with the drive as it is listed then.
  const auto still_there = [&] { return alive && (drive = drives_.controller.find(id)); };

  if (!still_there()) co_return;
  bool passed = co_await passDriveGates(*drive);
  if (!passed || !still_there()) co_return;
  passed = co_await passSystemGates(*drive);
  if (!passed || !still_there()) co_return;

  if (underOtherName) {
    if (const auto target = drives_.controller.otherNameMountTargetOf(*drive)) {
      passed = co_await drives_.dialogs.confirmMountUnderOtherName(drive->name, *target);
      if (!passed || !still_there()) co_return;
    }
    TsLog::m("ipc", "다른 이름으로 마운트 id=" + id);
  }
  drives_.errors.clear(id);
  if (!underOtherName) passed = co_await passMountPointGate(*drive);
  if (!passed || !still_there()) co_return;

  std::optional<JsonObject> credentials;
  if (drive->needsPassword) {
    credentials = co_await drives_.links.askCredentials(*drive, this);
    if (!credentials || !still_there()) co_return;
  }
  co_await sendConnect(*drive, underOtherName, credentials);
}

Task<bool> DrivesVisit::passDriveGates(Drive drive) {
  const QPointer alive(this);
  const AccountRole role = drives_.links.role.state();
  if (!role.maintainer && driveNeedsTeamActionOf(drive, role)) {
    TsLog::m("ipc", "미설정 팀 드라이브 관문 id=" + drive.id);
    const bool set_up = co_await drives_.dialogs.confirmTeamDriveSetup(drive.name);
    if (set_up && alive && listed(drive)) drives_.links.startEditDrive(drive);
    co_return false;
  }
  if (drive.mountType != "local drive") co_return true;
  const FskitStatusResult system = co_await drives_.probes.fskitStatus();
  if (!alive || !listed(drive)) co_return false;
  if (!system.mountsThroughFskit()) co_return true;  // It mounts, for its owner at least.
  TsLog::m("ipc", "로컬 드라이브 관문 id=" + drive.id + " (전환을 묻는다)");
  const bool convert = co_await drives_.dialogs.confirmLocalDriveConvert(drive.name);
  if (!convert || !alive || !listed(drive)) co_return false;
  co_return co_await convertToNetworkDrive(drive);
}

Task<bool> DrivesVisit::convertToNetworkDrive(Drive drive) {
  const QPointer alive(this);
  const QString failed = "로컬→네트워크 전환 실패 id=" + drive.id;
  try {
    JsonObject info = co_await drives_.edits.info(drive.id);
    if (!alive) co_return false;
    if (!hasObject(info, "mount_info")) {
      throw std::runtime_error("get_drive_info 에 mount_info 가 없다");
    }
    info["mount_info"].Insert("mount_type", "network drive");
    const EditDriveResult result = co_await drives_.edits.edit(drive, info);
    if (result.code == 0) {
      TsLog::m("ipc", "로컬→네트워크 전환 성공 id=" + drive.id);
      co_return true;
    }
    TsLog::w("ipc", failed + " code=" + QString::number(result.code));
  } catch (const std::exception& error) {
    TsLog::w("ipc", failed, error);
  }
  if (alive && listed(drive)) {
    drives_.errors.record(drive.id,
                          MountFailure::local(drives_.needs.l10n.texts().localConvertFailed()));
  }
  co_return false;
}

Task<bool> DrivesVisit::passSystemGates(Drive drive) {
  using enum FsExtensionStatus;
  const QPointer alive(this);
  const FskitStatusResult system = co_await drives_.probes.fskitStatus();
  if (!alive || !listed(drive)) co_return false;
  if (drive.type == "localdisk" && system.mountsThroughFskit()) {
    TsLog::w("ipc", "Local Disk 관문 차단 (FSKit) id=" + drive.id);
    co_await drives_.dialogs.showLocalDiskUnsupported();
    co_return false;
  }
  const FsExtensionStatus status = decideConnectGate(system);
  if (status == ready || status == unknown) co_return true;
  const QString blocked = QString(" 관문 차단 status=") + nameOf(status) + " id=" + drive.id;
  if (status == notLoaded || status == unsupportedOs) {
    TsLog::w("ipc", "kext" + blocked);
    const std::function<void()> opener = [open = drives_.needs.desktop.openSystemSettings] {
      spawn(openSecuritySettings(open));
    };
    co_await drives_.dialogs.showFsExtensionGate(opener, status == unsupportedOs);
  } else {
    TsLog::w("ipc", "FSKit" + blocked);
    co_await showGuidance(status, false);
  }
  co_return false;
}

Task<bool> DrivesVisit::passMountPointGate(Drive drive) {
  const QPointer alive(this);
  const std::optional<QString> target = mountTargetOf(drive);
  if (!target) co_return true;  // The request fails, and tells why.
  const FskitStatusResult system = co_await drives_.probes.fskitStatus();
  if (!alive) co_return false;
  const bool blocked = co_await drives_.probes.needsCleanup(*target, system.mountsThroughFskit());
  if (!alive || !listed(drive)) co_return false;
  // A listed drive's volume is never cleaned away: it may be uploading. The request tells of it.
  if (!blocked || drives_.controller.isListedMountPath(*target)) co_return true;
  const bool clean = co_await drives_.dialogs.confirmMountPointCleanup(*target);
  if (!clean || !alive || !listed(drive)) co_return false;
  if (drives_.controller.isListedMountPath(*target)) co_return true;  // Mounted meanwhile.

  const CleanupResult result = co_await drives_.probes.cleanup(*target);
  if (result == CleanupResult::notNeeded || result == CleanupResult::cleaned) co_return true;
  if (!alive) co_return false;
  const bool occupied = result == CleanupResult::occupied;
  const AppLocalizations& texts = drives_.needs.l10n.texts();
  TsLog::w("ipc",
           (occupied ? "마운트 지점 점유 — 연결하지 않는다 id=" : "마운트 지점 정리 실패 id=") +
               drive.id);
  drives_.errors.record(drive.id, MountFailure::local(occupied ? texts.mountPointOccupied()
                                                               : texts.mountPointCleanupFailed()));
  co_return false;
}

Task<> DrivesVisit::sendConnect(Drive drive, bool underOtherName,
                                std::optional<JsonObject> credentials) {
  const QPointer alive(this);
  emit mountStarted(drive.id);
  try {
    const MountResult result =
        co_await drives_.controller.connectDrive(drive, underOtherName, credentials);
    if (result.kind != MountResult::kFailed) co_return;
  } catch (const std::exception&) {
    // The controller has recorded it.
  }
  if (alive && listed(drive)) emit mountFailed(drive.id);
}

}  // namespace ui
