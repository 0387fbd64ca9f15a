#include "common/control/agent_codes.h"
#include "ui/browse/browse_session.h"
#include "ui/drives/drive_exceptions.h"
#include "ui/drives/drives.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/protocol_info.h"
#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"
#include "ui/wizard/drive_add_controller.h"
#include "ui/wizard/drive_settings_builder.h"
#include "ui/wizard/oauth_latest_tokens.h"

namespace ui {
namespace {

bool staysOnDevice(const DriveAddState& state) { return !state.isTeam() && state.values.localItem; }

QString remotePathOf(const JsonObject& record) {
  const QString path = looseTextOf(memberOf(record, "mount_info"), "remote_path");
  return path == "/" ? QString() : path;
}

}  // namespace

Task<> DriveAddController::save() {
  const DriveFormValues values = state().values;
  if (!values.type || state().in<DriveAddSaving>() || leaving_) return readyTask();
  DriveAddState next = state();
  next.saveErrorCode.reset();
  // With a slash, the drive could never be mounted.
  const bool unusable = values.name.contains('/') && !next.fieldLocked(DriveField::name);
  if (unusable || existingNames().contains((next.isTeam() ? kTeamPrefix : "") + values.name)) {
    next.nameError = true;
  } else if (!next.isEdit() && !next.in<DriveAddConnected>()) {
    next.connectRequired = true;
    ++next.connectRequiredTick;
  } else if (!next.isEdit() && localDiskNeedsRemotePath(*values.type, values.remotePath)) {
    next.remotePathRequired = true;
    ++next.remotePathRequiredTick;
  } else {
    next.stage = DriveAddSaving();
    next.nameError = false;
  }
  setState(next);
  if (!next.in<DriveAddSaving>()) return readyTask();
  takeTurn();  // An edit is saved without waiting for its test.
  return next.isEdit() ? saveEdit(*next.editingDrive) : saveNew();
}

DriveRecordInputs DriveAddController::recordInputs() const {
  DriveRecordInputs inputs{.values = readableValues(),
                           .authForm = state().authForm,
                           .authType = state().authType,
                           .itemType = state().itemType,
                           .connectInfo = connect_info_,
                           .protocolInfo = session_.protocolInfo,
                           .userInfo = session_.userInfo};
  // An edit keeps the choice while the storage's forms are unread, as without its library.
  if (!state().showsTeamLoginMethod() && inputs.authType != PtAuth::unknown) {
    inputs.values.useTeamAdminCredentials = false;
  }
  return inputs;
}

Task<> DriveAddController::saveNew() {
  const QPointer alive(this);
  DriveRecordInputs inputs = recordInputs();
  int code = 0;
  try {
    inputs.deviceId = co_await needs_.repository.deviceId();
    if (!alive || leaving_) co_return;
    code = co_await needs_.drives.edits.add(buildDriveInfo(inputs), staysOnDevice(state()));
  } catch (const std::exception& error) {
    TsLog::w("ipc", "add_drive 를 보내지 못했다 type=" + *inputs.values.type, error);
    if (alive) fail(DriveAddFailureKind::save);
    co_return;
  }
  if (!alive) co_return;
  if (code != 0) co_return refused(code);
  spawn(needs_.drives.controller.refresh());
  close(true);
}

void DriveAddController::refused(int code) {
  if (code == agent_code::kOtherAccount) {
    destroySession();  // And with it that sign-in.
    return fail(DriveAddFailureKind::otherAccount);
  }
  update([&](DriveAddState& next) {
    next.stage = DriveAddReady();
    if (session_.id > 0) next.stage = DriveAddConnected{session_.userInfo};
    if (code == agent_code::kNameTaken) {
      next.nameError = true;
    } else {
      next.saveErrorCode = code;
    }
  });
}

// A mount or the browser may have renewed the tokens meanwhile, and the old ones are spent then.
// False when the controller has gone.
Task<bool> DriveAddController::readOriginAgain() {
  const QPointer alive(this);
  const JsonObject record = co_await needs_.drives.edits.info(state().editingDrive->id);
  if (alive) saved_origin_info_ = record;
  co_return !alive.isNull();
}

// What this run has got, and the record does not know yet.
std::optional<JsonObject> DriveAddController::newSignIn() const {
  return connect_info_stored_ ? std::nullopt : connect_info_;
}

JsonObject DriveAddController::buildEditInfo() const {
  const JsonObject& stored = originInfo();
  DriveRecordInputs inputs = recordInputs();
  std::erase_if(inputs.values.auth,
                [](const auto& entry) { return entry.second == FormValue(QString()); });
  inputs.deviceId = textOrEmpty(stored, "device_id");
  const Drive& edited = *state().editingDrive;
  inputs.isMounted =
      needs_.drives.controller.find(edited.id).value_or(edited).state != DriveState::disconnected;
  inputs.connectInfo = newSignIn() ? newSignIn() : originOAuth(stored);
  inputs.protocolInfo =
      protocolInfoForSave(newSignIn(), memberOf(stored, "protocol_info"), session_.protocolInfo);
  if (session_.id <= 0) inputs.userInfo = textOf(stored, "user_info");
  JsonObject record = buildDriveInfo(inputs);
  applyServerOwnedTeamKeys(record, false);
  return record;
}

void DriveAddController::applyServerOwnedTeamKeys(JsonObject& record, bool cancelled) const {
  if (!state().isTeam()) return;
  const JsonObject& stored = originInfo();
  record.Insert("is_published", state().isPublished);
  if (stored["is_published"].IsValid()) record.Insert("is_published", stored["is_published"]);
  if (cancelled) return;  // That record is a copy of the stored one.
  const char* const can_unpublish = "team_drive_can_unpublish";
  if (hasMember(stored, can_unpublish)) record.Insert(can_unpublish, stored[can_unpublish]);
  record.Insert("team_drive_modified", state().maintainer);
  record.Insert("team_drive_modified_by_member", !state().maintainer);
}

Task<> DriveAddController::saveEdit(Drive drive) {
  const QPointer alive(this);
  try {
    const bool there = co_await readOriginAgain();
    if (!there || leaving_) co_return;
    const JsonObject record = buildEditInfo();
    const EditDriveResult result =
        co_await needs_.drives.edits.edit(drive, record, staysOnDevice(state()));
    if (!alive) co_return;
    result.code == 0 ? finishEdit(drive, record, result.newId) : refused(result.code);
    co_return;
  } catch (const DrivesAuthException& error) {
    TsLog::m("ipc", QString("edit_drive 가 -1002 — 로그인 화면으로 (") + error.what() + ")");
    if (alive) close(true);
  } catch (const DriveCommandFailedException& error) {
    if (alive) refused(error.code);
  } catch (const std::exception& error) {
    TsLog::w("ipc", "edit_drive 를 보내지 못했다 id=" + drive.id, error);
    if (alive) fail(DriveAddFailureKind::save);
  }
  if (alive) spawn(needs_.drives.controller.refresh());
}

void DriveAddController::finishEdit(const Drive& drive, const JsonObject& sent,
                                    const std::optional<QString>& new_id) {
  Drives& drives = needs_.drives;
  const bool root_changed = remotePathOf(originInfo()) != remotePathOf(sent);
  if (new_id && *new_id != drive.id) {
    TsLog::m("ipc", "edit_drive 가 새 id 를 줬다 — 열쇠를 맞춘다");
    drives.controller.adoptNewDriveId(drive.id, *new_id);
    if (drive.guid.isEmpty()) drives.recent.replaceKey(driveRecentKey(drive), "#" + *new_id);
  }
  needs_.driveEdited(drive.guid, root_changed, drives.controller.refresh());
  close(true);
}

// The stored record with the tokens that this run has renewed; nothing when there are none.
std::optional<JsonObject> DriveAddController::recordForCancel() const {
  if (signed_in_anew_) return std::nullopt;
  const JsonObject& stored = originInfo();
  const std::optional<JsonObject> stored_oauth = originOAuth(stored);
  std::optional<JsonObject> connect_info = newSignIn();
  if (connect_info && stored_oauth && connect_info->ToText() == stored_oauth->ToText()) {
    connect_info.reset();
  }
  if (!savesAuth(stored) || (connect_info && !state().values.saveAuth)) return std::nullopt;

  const JsonObject stored_info = memberOf(stored, "protocol_info");
  const JsonObject merged = protocolInfoForSave(connect_info, stored_info, session_.protocolInfo);
  if (!connect_info) {
    if (!protocolInfoChangedForCancel(stored_info, merged)) return std::nullopt;
    connect_info = stored_oauth;
  }
  JsonObject record = stored.Copy();
  record.Insert("protocol_info", merged);
  if (connect_info) record.Insert("connect_info", *connect_info);
  applyServerOwnedTeamKeys(record, true);
  return record;
}

Task<> DriveAddController::saveProtocolInfoOnCancel() {
  // A save that is on its way must not be overwritten.
  if (!state().editingDrive || state().in<DriveAddSaving>() || !recordForCancel()) co_return;
  const QPointer alive(this);
  try {
    const bool there = co_await readOriginAgain();
    const std::optional<JsonObject> record = there ? recordForCancel() : std::nullopt;
    if (!record) co_return;
    const bool both = (*record)["connect_info"].ToText() != originInfo()["connect_info"].ToText();
    TsLog::m("ipc", QString("취소했지만 갱신된 인증 정보를 저장했다 (protocol_info") +
                        (both ? "·connect_info)" : ")"));
    co_await needs_.drives.edits.edit(*state().editingDrive, *record);
    if (alive) spawn(needs_.drives.controller.refresh());
  } catch (const std::exception& error) {
    TsLog::w("ipc", "취소 경로의 edit_drive 가 실패했다", error);
  }
}

// At once, whether or not the edit is saved: the old refresh token may be spent.
Task<> DriveAddController::saveSilentRefresh(Turn turn, QString type, JsonObject connect_info) {
  const QString warning = "무음 갱신 저장 실패(경고만) type=" + type;
  try {
    co_await readOriginAgain();
    if (!turn) co_return;  // Saving and leaving store the tokens themselves.
    const JsonObject record = mergeSilentRefreshInfo(originInfo(), connect_info);
    const EditDriveResult result = co_await needs_.drives.edits.edit(*state().editingDrive, record);
    if (result.code != 0)
      co_return TsLog::w("ipc", warning + " code=" + QString::number(result.code));
    TsLog::m("ipc", "무음 갱신 저장 완료 type=" + type);
    if (!turn) co_return;
    saved_origin_info_ = record;
    connect_info_stored_ = true;
  } catch (...) {
    TsLog::w("ipc", warning + " error=" + errorTypeName(std::current_exception()));
  }
}

}  // namespace ui
