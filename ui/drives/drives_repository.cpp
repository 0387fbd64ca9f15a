#include "ui/drives/drives_repository.h"

#include <unistd.h>

#include <QStringList>

#include "common/control/agent_codes.h"
#include "common/control/result_codes.h"
#include "common/json_of.h"
#include "ui/drives/mount_targets.h"
#include "ui/ffi/agent_channel.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

MountResult mountResultOf(const IpcEnvelope& reply, const std::optional<QString>& other_name) {
  switch (reply.code) {
    case 0:
      return {MountResult::kOk};
    case agent_code::kInTransition:
      return {MountResult::kInFlight};
    case agent_code::kAlreadyMounted:
      return {MountResult::kAlready};
    case agent_code::kNotSignedIn:
      return {MountResult::kAuthGone};
    case ret_code::kSecondFactorRequired:
      return {MountResult::kNeedsTfa};
    default:
      return {MountResult::kFailed, reply.code, textOrEmpty(reply.data, "message"),
              other_name == textOrEmpty(reply.data, "mount_name_override")};
  }
}

UnmountResult unmountResultOf(const IpcEnvelope& reply) {
  if (ret_code::IsOff(reply.code)) return {UnmountResult::kOk};
  if (reply.code == ret_code::kUploadsRunning) return {UnmountResult::kNeedsForce};
  return {UnmountResult::kFailed, reply.code, textOrEmpty(reply.data, "message")};
}

std::vector<Drive> readList(const IpcEnvelope& reply) {
  if (reply.code != 0) throw DrivesFetchException("get_drives_list 가 실패했다", reply.code);
  if (!hasObject(reply.data, "body")) {
    throw DrivesFetchException("code=0 인데 data.body 가 없다", 0);
  }
  if (!reply.data["body"]["list"].IsArray()) {
    throw DrivesFetchException("code=0 인데 data.body.list 가 배열이 아니다", 0);
  }
  std::vector<Drive> drives;
  const std::vector<JsonObject> entries = reply.data.ItemsAt("body/list");
  for (const JsonObject& entry : entries) {
    if (!entry.IsObject()) {
      TsLog::w("ipc", "drive 목록 항목이 객체가 아니다 — 건너뛴다");
    } else if (auto drive = driveFromListItem(entry)) {
      drives.push_back(*std::move(drive));
    }
  }
  TsLog::d("ipc", QString("get_drives_list %1건 (원본 %2)").arg(drives.size()).arg(entries.size()));
  return drives;
}

JsonObject mountData(const std::string& token, const Drive& drive, const QString& target,
                     const MountRequest& request) {
  JsonObject data = JsonOf({{"user", token},
                            {"id", drive.id.toStdString()},
                            {"drive", target.toStdString()},
                            {"type", drive.type.toStdString()}});
  if (request.credentials && !request.credentials->GetKeys().empty()) {
    JsonObject values = request.credentials->Copy();
    if (!values.Find("save")) values.Insert("save", false);
    data.Insert("userpassword", values);
  }
  if (request.passphrase) {
    data.Insert("keyfile_passphrase",
                JsonOf({{"save", false}, {"passphrase", request.passphrase->toStdString()}}));
  }
  if (request.mountNameOverride) {
    data.Insert("mount_name_override", request.mountNameOverride->toStdString());
  }
  return data;
}

}  // namespace

DrivesRepository::DrivesRepository(AgentChannel& agent, TokenReader read_token)
    : agent_(agent), read_token_(std::move(read_token)) {
  QObject::connect(&agent, &AgentChannel::received, this, &DrivesRepository::onEvent);
}

std::string DrivesRepository::tokenOrEmpty() const {
  return read_token_().value_or("").toStdString();
}

Task<std::vector<Drive>> DrivesRepository::fetch() {
  const QPointer alive(this);
  const std::string token = tokenOrEmpty();
  if (token.empty()) {
    last_token_.clear();
    throw DrivesAuthException::noToken();
  }
  const JsonObject request =
      JsonOf({{"cmd", "get_drives_list"}, {"owner", token}, {"data", JsonOf({})}});
  IpcEnvelope reply;
  try {
    reply = co_await agent_.send(request);
  } catch (const std::exception&) {
    throw DrivesFetchException("get_drives_list 를 보내지 못했다");
  }
  if (reply.code == agent_code::kNotSignedIn) {
    if (alive) last_token_.clear();
    throw DrivesAuthException::unknownOwner();
  }
  std::vector<Drive> drives = readList(reply);
  if (alive) last_token_ = token;
  co_return drives;
}

Task<MountResult> DrivesRepository::connect(Drive drive, MountRequest request) {
  const MountResult no_token{MountResult::kAuthGone},
      no_path{MountResult::kFailed, ret_code::kBadArgument};
  const std::string token = tokenOrEmpty();
  if (token.empty()) co_return no_token;
  const std::optional<QString>& other_name = request.mountNameOverride;
  if (other_name && !isSafeMountName(*other_name)) {
    TsLog::w("ipc",
             "바꿀 마운트 이름을 경로로 만들 수 없다 — 연결하지 않는다 (id=" + drive.id + ")");
    co_return no_path;
  }
  const std::optional<QString> target =
      other_name ? osxMountPath(*other_name, currentOsUser()) : mountTargetOf(drive);
  if (!target) co_return no_path;
  const JsonObject command = JsonOf(
      {{"cmd", "connect"}, {"owner", token}, {"data", mountData(token, drive, *target, request)}});
  const IpcEnvelope reply = co_await agent_.send(command);
  co_return mountResultOf(reply, other_name);
}

Task<UnmountResult> DrivesRepository::disconnect(Drive drive, bool force) {
  const UnmountResult impossible{UnmountResult::kFailed, ret_code::kBadArgument};
  const std::string token = tokenOrEmpty();
  if (token.empty()) co_return impossible;
  const std::optional<QString> path =
      drive.mountPath.value_or("").isEmpty() ? mountTargetOf(drive) : drive.mountPath;
  if (!path) co_return impossible;
  const JsonObject data = JsonOf({{"user", token},
                                  {"id", drive.id.toStdString()},
                                  {"drive", denormalizeMountPath(*path).toStdString()}});
  const JsonObject command =
      JsonOf({{"cmd", "disconnect"}, {"owner", token}, {"force", force}, {"data", data}});
  const IpcEnvelope reply = co_await agent_.send(command);
  co_return unmountResultOf(reply);
}

Task<bool> DrivesRepository::logout() {
  const QPointer alive(this);
  if (const std::string token = tokenOrEmpty(); !token.empty()) {
    const JsonObject request = JsonOf(
        {{"cmd", "logout_tscore"}, {"owner", token}, {"data", JsonOf({{"process_id", getpid()}})}});
    IpcEnvelope reply;
    try {
      reply = co_await agent_.send(request);
    } catch (const std::exception& error) {
      TsLog::w("ipc", "logout_tscore 를 보내지 못했다", error);
      co_return false;
    }
    if (reply.code != 0 && reply.code != agent_code::kNotSignedIn) {
      TsLog::w("ipc", QString("logout_tscore 가 code=%1 — 로그인 상태를 유지한다").arg(reply.code));
      co_return false;
    }
    TsLog::m("ipc",
             reply.code == 0
                 ? "logout_tscore 성공"
                 : "logout_tscore 가 -1002 — tsagent 에 이 사용자가 없다, 로그아웃된 것으로 본다");
  }
  if (alive) last_token_.clear();
  co_return true;
}

void DrivesRepository::onEvent(const AgentEvent& event) {
  static const QStringList kListChanges = {"item_created", "item_removed", "item_updated",
                                           "team_item_published", "team_item_unpublished"};
  const QString op = textOrEmpty(event.raw, "op");
  const QString method = textOrEmpty(event.raw, "data/method");
  const std::string owner = textOrEmpty(event.raw, "ovuser_token").toStdString();

  if (event.cmd == "fs_event" && (method == "connected" || method == "disconnected")) {
    emit agentMountChanged(event.raw);
  } else if (op == "logout") {
    // The agent tells everybody of every account's end.
    const std::optional<int> process = integerOf(event.raw, "to_process");
    if ((process == 0 || process == getpid()) && !owner.empty() && owner == tokenOrEmpty()) {
      emit forcedLogout();
    }
  } else if ((event.cmd == "push_msg" || event.cmd == "protocol_msg") &&
             kListChanges.contains(op) && !owner.empty() && owner == last_token_ &&
             textOrEmpty(event.raw, "item_guid").toLower() != "order_drive") {
    emit invalidated();
  }
}

}  // namespace ui
