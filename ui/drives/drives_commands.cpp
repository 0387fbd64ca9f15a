#include "common/control/agent_codes.h"
#include "common/protocol_table.h"
#include "ui/drives/drive_prefs.h"
#include "ui/drives/drives_controller.h"
#include "ui/drives/drives_links.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

JsonObject duplicatedInfo(const JsonObject& info, const QString& new_name) {
  if (!hasObject(info, "mount_info")) {
    throw DriveEditSendException("복제할 드라이브에 mount_info 가 없다");
  }
  JsonObject copy = info.Copy();
  copy["mount_info"].Insert("name", new_name.toStdString());
  std::vector<const char*> own = {"drive_id", "pid"};
  if (copySignsInAnew(textOf(info, "type").value_or(""))) {
    copy.Insert("connect_info", JsonObject::GetEmptyObject());
    own.insert(own.end(), {"access_token", "refresh_token"});
  }
  if (hasObject(copy, "protocol_info")) {
    for (const char* key : own) copy["protocol_info"].Remove(key);
  }
  return copy;
}

}  // namespace

QString copiedDriveName(const QString& name, const QStringList& existingNames) {
  QString copy = name;
  for (int number = 1; existingNames.contains(copy); ++number) {
    copy = name + '(' + QString::number(number) + ')';
  }
  return copy;
}

bool copySignsInAnew(const QString& type) {
  return FindProtocol(type.toStdString()).Is(ProtocolRow::kOneUseTokens);
}

bool DrivesController::isBusy(const QString& id) const {
  return run_ && run_->busyIds.contains(id);
}

Task<> DrivesController::deleteDrive(Drive drive) {
  return runCommand(drive.id, {"delete_drive 가", "delete_drive 를 보내지 못했다"},
                    [=, this] { return deleteSteps(drive); });
}

Task<> DrivesController::duplicateDrive(Drive drive, QString newName) {
  return runCommand(drive.id, {"복제가", "드라이브를 복제하지 못했다"},
                    [=, this] { return duplicateSteps(drive, newName); });
}

Task<> DrivesController::setPublished(Drive drive, bool publish) {
  return runCommand(drive.id, {"게시 명령이", "게시 명령을 보내지 못했다"},
                    [=, this] { return publishSteps(drive.id, publish); });
}

Task<> DrivesController::runCommand(QString id, CommandWords words, std::function<Task<>()> steps) {
  const RunPointer run = run_.get();
  if (!run || isBusy(id)) co_return;
  run->busyIds.insert(id);
  // What the last command told is over; a failed mount stays on the row.
  if (needs_.errors.has(id, MountFailureKind::command) ||
      needs_.errors.has(id, MountFailureKind::transport)) {
    needs_.errors.clear(id);
  }
  publish();
  bool session_over = false, unanswered = false;
  try {
    co_await steps();
  } catch (const DrivesAuthException& error) {
    TsLog::m("ipc", QString(words.sessionOver) + " -1002 — 로그인 화면으로 (" + error.what() + ")");
    session_over = true;
  } catch (const DriveCommandFailedException& error) {
    if (run) recordCommandFailure(id, error.command, error.code);
  } catch (const std::exception& error) {
    TsLog::w("ipc", QString(words.notSent) + " id=" + id, error);
    unanswered = true;
  }
  if (run && session_over) co_await clearSession();
  if (run && unanswered) {
    needs_.errors.record(id, MountFailure::of(MountFailureKind::transport));
    co_await refresh();
  }
  if (!run) co_return;
  run->busyIds.remove(id);
  publish();
}

Task<> DrivesController::deleteSteps(Drive drive) {
  const RunPointer run = run_.get();
  co_await needs_.edits.remove(drive.id);
  if (!run) co_return;
  needs_.recent.forget(driveRecentKey(drive));
  try {
    co_await needs_.links.driveDeleted(drive.guid);
  } catch (const std::exception& error) {
    TsLog::w("browse", "지운 드라이브의 탐색 정리 실패 id=" + drive.id, error);
  }
  if (run) co_await refresh();
}

Task<> DrivesController::duplicateSteps(Drive drive, QString newName) {
  const RunPointer run = run_.get();
  const JsonObject info = co_await needs_.edits.info(drive.id);
  if (!run) co_return;
  const int code = co_await needs_.edits.add(duplicatedInfo(info, newName), drive.isLocal);
  if (!run) co_return;
  if (code == 0) {
    TsLog::m("ipc", "드라이브를 복제했다 (원본 id=" + drive.id + ")");
    co_await refresh();
  } else if (code == agent_code::kNotSignedIn) {
    TsLog::m("ipc", "add_drive(복제) 가 -1002 — 로그인 화면으로");
    co_await clearSession();
  } else {
    recordCommandFailure(drive.id, "add_drive", code);
  }
}

Task<> DrivesController::publishSteps(QString id, bool publish) {
  const RunPointer run = run_.get();
  co_await needs_.edits.setPublished(id, publish);
  if (run) co_await refresh();
}

void DrivesController::recordCommandFailure(const QString& id, const QString& command, int code) {
  TsLog::w("ipc", command + " 실패 code=" + QString::number(code) + " (id=" + id + ")");
  needs_.errors.record(id, {.code = code, .command = command, .kind = MountFailureKind::command});
}

}  // namespace ui
