#include "ui/drives/drive_edit_repository.h"

#include "common/control/agent_codes.h"
#include "common/json_of.h"
#include "ui/ffi/agent_channel.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

void warnOfCode(const std::string& command, int code, const char* ending = "") {
  TsLog::w("ipc", QString::fromStdString(command + " 실패 code=" + std::to_string(code) + ending));
}

void requireSuccess(const std::string& command, int code, const char* ending = "") {
  if (code == 0) return;
  warnOfCode(command, code, ending);
  throw DriveCommandFailedException(command, code);
}

}  // namespace

std::string DriveEditRepository::requireToken() const {
  const QString token = read_token_().value_or("");
  if (token.isEmpty()) throw DrivesAuthException::noToken();
  return token.toStdString();
}

Task<IpcEnvelope> DriveEditRepository::send(std::string command, JsonObject data) const {
  const JsonObject request = JsonOf({{"cmd", command}, {"owner", requireToken()}, {"data", data}});
  IpcEnvelope reply;
  try {
    reply = co_await agent_.send(request);
  } catch (const std::exception&) {
    throw DriveEditSendException(command + " 를 보내지 못했다", std::current_exception());
  }
  if (reply.code == agent_code::kNotSignedIn) throw DrivesAuthException::unknownOwner();
  co_return reply;
}

Task<int> DriveEditRepository::add(JsonObject record, bool localItem) const {
  const std::string token = read_token_().value_or("").toStdString();
  if (token.empty()) throw AddDriveSendException("저장된 토큰이 없다");
  const JsonObject data = JsonOf({{"owner", token},
                                  {"name", textOrEmpty(record, "mount_info/name").toStdString()},
                                  {"local_item", localItem},
                                  {"info", record}});
  const JsonObject request = JsonOf({{"cmd", "add_drive"}, {"owner", token}, {"data", data}});
  IpcEnvelope reply;
  try {
    reply = co_await agent_.send(request);
  } catch (const std::exception&) {
    throw AddDriveSendException("add_drive 를 보내지 못했다", std::current_exception());
  }
  if (reply.code != 0) {
    warnOfCode("add_drive", reply.code);
  } else if (!hasObject(reply.data, "data")) {
    throw AddDriveSendException("add_drive 가 code=0 인데 data 가 없다");
  } else {
    TsLog::m("ipc", "add_drive 성공");
  }
  co_return reply.code;
}

Task<EditDriveResult> DriveEditRepository::edit(Drive drive, JsonObject record,
                                                std::optional<bool> localItem) const {
  requireToken();
  if (!hasObject(record, "mount_info")) throw DriveEditSendException("info.mount_info 가 없다");
  const JsonObject data = JsonOf({{"id", drive.id.toStdString()},
                                  {"guid", drive.guid.toStdString()},
                                  {"local_item", localItem.value_or(drive.isLocal)},
                                  {"info", record}});
  const IpcEnvelope reply = co_await send("edit_drive", data);
  EditDriveResult result{reply.code};
  if (reply.code != 0) {
    warnOfCode("edit_drive", reply.code);
    co_return result;
  }
  const auto id = reply.data.Find("data/new_id");
  if (id && (id->IsText() || id->IsNumber()) && !std::string(*id).empty()) {
    result.newId = QString::fromStdString(*id);
  }
  TsLog::m("ipc", result.newId ? "edit_drive 성공 — 서버가 id 를 바꿨다" : "edit_drive 성공");
  co_return result;
}

Task<JsonObject> DriveEditRepository::info(QString id) const {
  const JsonObject data = JsonOf({{"id", id.toStdString()}});
  const IpcEnvelope reply = co_await send("get_drive_info", data);
  requireSuccess("get_drive_info", reply.code);
  const std::string text = textOrEmpty(reply.data, "ret_string").toStdString();
  if (text.empty()) throw DriveEditSendException("get_drive_info 에 ret_string 이 없다");
  const auto entry = JsonObject::Parse(text);
  if (!entry) throw DriveEditSendException("get_drive_info 의 ret_string 이 JSON 이 아니다");
  if (!hasObject(*entry, "data/info")) {
    throw DriveEditSendException("get_drive_info 에 data.info 가 없다");
  }
  co_return entry->GetObject("data/info").Copy();
}

Task<> DriveEditRepository::setPublished(QString id, bool published) const {
  const std::string command = published ? "publish" : "unpublish";
  const JsonObject data = JsonOf({{"id", id.toStdString()}});
  const IpcEnvelope reply = co_await send(command, data);
  requireSuccess(command, reply.code, " (TSE_*)");
  TsLog::m("ipc", QString::fromStdString(command + " 성공"));
}

Task<> DriveEditRepository::remove(QString id) const {
  const JsonObject data = JsonOf({{"owner", requireToken()}, {"id", id.toStdString()}});
  const IpcEnvelope reply = co_await send("delete_drive", data);
  requireSuccess("delete_drive", reply.code);
  TsLog::m("ipc", "delete_drive 성공");
}

}  // namespace ui
