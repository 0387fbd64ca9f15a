// The commands for file locks. A lock is taken at the lock service first, and then made known to
// the drive, which enforces it.
#include "common/control/result_codes.h"
#include "common/log.h"
#include "common/path.h"
#include "platform/unicode.h"
#include "service/commands/msg_processor.h"
#include "service/drives/drive_list.h"
#include "service/drives/events.h"
#include "service/locks/drive_locks.h"
#include "service/locks/tfls_session_manager.h"

namespace MsgProcessor {
namespace {

constexpr char kLock[] = "file_lock", kUnlock[] = "file_unlock";

TFLSessionManager& Channels() { return TFLSessionManager::GetInstance(); }

std::shared_ptr<TFLSession> ConnectedSession(const std::string& channel) {
  const auto session = Channels().FindSession(channel);
  return session && session->IsConnected() ? session : nullptr;
}

JsonObject ConnectionResult(const std::string& channel) {
  return Result(ConnectedSession(channel) ? ret_code::kSuccess : ret_code::kConnectFailed);
}

std::optional<std::string> FetchLocks(const std::string& channel, int drive_id) {
  const auto session = ConnectedSession(channel);
  return session ? session->api().GetLockedFileListFromServer(drive_id) : std::nullopt;
}

JsonObject ListResult(int ret_code, const std::string& list = {}) {
  return JsonOf({{"ret_code", ret_code}, {"result", list}});
}

// The mounted drive that holds the request's path, or null.
SessionPtr DriveOfPath(const JsonObject& request) {
  if (!request.HasObject("/data/path")) return nullptr;
  return DriveList::Instance().FindMountedDrive(std::string(request["data"]["path"]));
}

// Without a drive the clients are told at once.
int LockUnlockFile(const std::string& channel, const LockRequest& lock, const SessionPtr& drive) {
  const auto session = Channels().FindSession(channel);
  if (!session) {
    TS_LOG(ERROR, kLogService, "Couldn't find channel");
    return ret_code::kFailed;
  }
  int result = session->api().LockUnlock(lock);
  // It may have been done all the same.
  if (result == ret_code::kNoAnswer && drive)
    DriveLocks::Of(*drive).FetchLocksInBackground(session);
  if (result == ret_code::kSuccess && drive) {
    result = DriveLocks::Of(*drive).Lock_Unlock_File(lock.op, lock.server_path, lock.device_guid,
                                                     lock.force,
                                                     /*notice=*/true);
  } else if (result == ret_code::kSuccess) {
    PublishEvent(LockEventMessage(lock.op, lock.device_guid, lock.drive_id, lock.server_path));
  }
  TS_LOG(DEBUG, kLogService, "%s returned %d for %s", lock.op.c_str(), result,
         lock.server_path.c_str());
  return result;
}

}  // namespace

JsonObject TFLS_CreateSession(const JsonObject& request) {
  const JsonObject data = request["data"];
  const bool open = Channels().CreateSession(data["channel"], data["user_token"]) != nullptr;
  return Result(open ? ret_code::kSuccess : ret_code::kFailed);
}

JsonObject TFLS_DestroySession(const JsonObject& request) {
  if (!request.HasObject("/data/channel")) return Result(ret_code::kFailed);
  Channels().CloseSession(request["data"]["channel"]);
  return Result(ret_code::kSuccess);
}

JsonObject TFLS_SetProxy(const JsonObject& request) {
  Channels().SetProxy(
      {request.TextAt("data/uri"), request.TextAt("data/user"), request.TextAt("data/pwd")});
  return Result(ret_code::kSuccess);
}

JsonObject TFLS_IsConnected_Channel(const JsonObject& request) try {
  return ConnectionResult(request["data"]["channel"]);
} catch (AERROR) {
  return Result(ret_code::kFailed);
}

JsonObject TFLS_IsConnected(const JsonObject& request) {
  const SessionPtr drive = DriveOfPath(request);
  if (!drive) return Result(ret_code::kFailed);
  if (!drive->IsSupportTFLS()) return Result(ret_code::kConnectFailed);
  return ConnectionResult(drive->GetPushChannel());
}

JsonObject TFLS_FileLockList(const JsonObject& request) try {
  const auto list = FetchLocks(request["data"]["channel"], request["data"]["drive_id"]);
  return list ? ListResult(ret_code::kSuccess, *list) : ListResult(ret_code::kConnectFailed);
} catch (AERROR) {
  return ListResult(ret_code::kFailed);
}

JsonObject TFLS_FileLockListLocal(const JsonObject& request) {
  const SessionPtr drive = DriveOfPath(request);
  if (!drive) return ListResult(ret_code::kFailed);
  const auto session = ConnectedSession(drive->GetPushChannel());
  const auto text = session ? DriveLocks::Of(*drive).FetchAndApplyLocks(*session) : std::nullopt;
  JsonObject list = JsonObject::Parse(text.value_or("")).value_or(JsonObject());
  if (!list.IsObject()) return ListResult(ret_code::kConnectFailed);
  list.Insert("mounted_path", drive->GetMountedPath());
  list.Insert("protocol_type", drive->CopyRecord().TextAt("type"));
  return ListResult(ret_code::kSuccess, list.ToText());
}

JsonObject TFLS_RefreshShell(const JsonObject& request) {
  TFLS_FileLockListLocal(request);
  return Result(ret_code::kSuccess);
}

JsonObject TFLS_LockFile_UnlockFile(const JsonObject& request) {
  if (!request.HasObject("/data/path")) return Result(ret_code::kFailed);
  const std::string path = unicodeNFC(std::string(request["data"]["path"]));
  const SessionPtr drive = DriveList::Instance().FindMountedDrive(path);
  if (!drive) {
    TS_LOG(ERROR, kLogService, "%s There is no child ts3svc for %s ", __func__, path.c_str());
    return Result(ret_code::kNoSession);
  }
  const std::string inside = PathBelow(unicodeNFC(drive->GetMountedPath()), path).value();
  LockRequest lock{.op = request["cmd"],
                   .device_guid = drive->GetDeviceID(),
                   .drive_id = drive->GetDriveID(),
                   .server_path = DriveLocks::Of(*drive).ToServerPath(inside)};
  if (lock.op == kLock) {
    lock.item_id = DriveLocks::Of(*drive).GetFileID(path);
  } else {
    lock.force = request["data"]["force"];
  }
  return Result(LockUnlockFile(drive->GetPushChannel(), lock, drive));
}

JsonObject TFLS_LockFile_UnlockFile_InDriveID(const JsonObject& request) try {
  const JsonObject data = request["data"];
  const bool unlock = request.TextAt("cmd") == "file_unlock_in_driveid";
  const LockRequest lock{.op = unlock ? kUnlock : kLock,
                         .device_guid = data["device_guid"],
                         .drive_id = data["drive_id"],
                         .server_path = unicodeNFC(std::string(data["path"])),
                         .item_id = data["file_id"],
                         .force = unlock && static_cast<bool>(data["force"])};
  const SessionPtr drive = DriveList::Instance().FindMountedDrive(lock.drive_id);
  return Result(LockUnlockFile(data["channel"], lock, drive));
} catch (AERROR) {
  return Result(ret_code::kFailed);
}

}  // namespace MsgProcessor
