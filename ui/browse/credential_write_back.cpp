#include "ui/browse/credential_write_back.h"

#include "ui/browse/browse_errors.h"
#include "ui/browse/browse_session.h"
#include "ui/browse/flow.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/protocol_info.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

bool isSecret(const std::string& name) { return name.ends_with("token") || name == "session_key"; }

}  // namespace

void CredentialWriteBack::queue(const QString& driveGuid, const JsonObject& before,
                                const JsonObject& now) {
  TsLog::m("browse", "write-back 도착 drive_guid=" + driveGuid);
  for (const std::string& name : now.GetKeys()) {
    if (displayTextOf(before[name]) == displayTextOf(now[name])) continue;
    pending_[driveGuid].changes.Insert(name.c_str(), now[name]);
  }
  if (const auto pending = pending_.find(driveGuid); pending != pending_.end()) {
    pending->second.timer = clock_.after(kDelay, [this, driveGuid] { spawn(persist(driveGuid)); });
  }
}

Task<> CredentialWriteBack::persist(QString driveGuid) {
  const JsonObject changes = pending_.extract(driveGuid).mapped().changes;
  const Edit lay_over = [changes](JsonObject& info) {
    JsonObject stored = objectOf(info, "protocol_info");
    const std::string before = stored.ToText();
    for (const std::string& name : changes.GetKeys()) {
      if (savesAuth(info) || !isSecret(name)) stored.Insert(name.c_str(), changes[name]);
    }
    info.Insert("protocol_info", stored);
    return stored.ToText() != before;
  };
  const std::exception_ptr error = co_await errorOf(editRecord(driveGuid, lay_over));
  if (!error) {
    TsLog::m("browse", "write-back 을 저장했다 drive_guid=" + driveGuid);
  } else if (errorAs<DriveNotFoundException>(error)) {
    TsLog::w("browse", "write-back 대상 드라이브가 없다 drive_guid=" + driveGuid);
  } else {
    TsLog::w("browse", "write-back 을 저장하지 못했다 drive_guid=" + driveGuid, error);
  }
}

Task<bool> CredentialWriteBack::saveSignIn(QString driveGuid, JsonObject connectInfo) {
  // Tokens that an earlier session still wants to save are older than these.
  if (const auto pending = pending_.find(driveGuid); pending != pending_.end()) {
    for (const char* key : kTokenKeys) pending->second.changes.Remove(key);
  }
  const Edit merge = [connectInfo](JsonObject& info) {
    const std::string before = info.ToText();
    info = mergeSilentRefreshInfo(info, connectInfo);
    return info.ToText() != before;
  };
  const std::exception_ptr error = co_await errorOf(editRecord(driveGuid, merge));
  if (error) {
    TsLog::w("browse", "재인증 결과 저장 실패 drive_guid=" + driveGuid, error);
  } else {
    TsLog::m("browse", "재인증 결과를 저장했다 drive_guid=" + driveGuid);
  }
  co_return !error;
}

Task<> CredentialWriteBack::flush() {
  while (!pending_.empty()) spawn(persist(pending_.begin()->first));
  const TurnQueue::Turn turn(saves_);
  co_await whileAlive(this, turn.wait());
}

Task<> CredentialWriteBack::editRecord(QString driveGuid, Edit edit) {
  const TurnQueue::Turn turn(saves_);
  co_await whileAlive(this, turn.wait());
  const std::optional<Drive> drive = co_await whileAlive(this, drives_.driveOf(driveGuid));
  if (!drive) throw DriveNotFoundException();
  JsonObject info = co_await whileAlive(this, drives_.loadInfo(drive->id));
  if (!edit(info)) co_return;
  const int code = co_await whileAlive(this, drives_.saveDrive(*drive, info));
  if (code != 0) throw std::runtime_error("edit_drive code=" + std::to_string(code));
}

}  // namespace ui
