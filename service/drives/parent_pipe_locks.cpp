// The lock list that counts is the file system's; the parent keeps none. Every change that has
// reached the file system is published.
#include <set>

#include "common/control/result_codes.h"
#include "common/guarded.h"
#include "common/path.h"
#include "platform/unicode.h"
#include "service/drives/events.h"
#include "service/drives/parent_pipe.h"

int CParentPipe::ToLocalPath(const std::string& server_path, std::string& inside) const {
  const auto below = PathBelow(GetRemotePath(), server_path);
  if (!below) return AERROR::INVALID_PARAMETER;
  inside = *below;
  return AERROR::SUCCESS;
}

std::string CParentPipe::ToServerPath(const std::string& inside) const {
  return JoinPath(GetRemotePath(), inside.starts_with('/') ? inside.substr(1) : inside);
}

bool CParentPipe::GetFileID(const std::string& path, std::string& id) {
  const auto reply = JsonObject::Parse(
      SendJsonReceiveString(JsonOf({{"cmd", "get_file_id"}, {"data", JsonOf({{"path", path}})}})));
  id = reply ? reply->TextAt("result") : "";
  return id.empty();
}

int CParentPipe::AddLockedUnlockedFile(const std::string& op, const std::string& server_path,
                                       const std::string& operated_by,
                                       const std::string& device_guid, bool notice) {
  if (server_path.size() <= GetRemotePath().size()) return AERROR::INVALID_PARAMETER;
  std::string inside;
  if (ToLocalPath(server_path, inside) != AERROR::SUCCESS) return ret_code::kSuccess;
  const int result = SendJsonReceiveInt(
      JsonOf({{"cmd", op}, {"data", JsonOf({{"file_id", inside}, {"operated_by", operated_by}})}}));
  if (result == ret_code::kSuccess) {
    TFLS_Publish(op, server_path, operated_by, device_guid, notice);
  } else {
    TS_LOG(ERROR, kLogService, "Failed to send message via pipe");
  }
  return result;
}

int CParentPipe::Lock_Unlock_File(const std::string& op, const std::string& server_path,
                                  const std::string& device_guid, bool force, bool notice) {
  std::string inside;
  if (ToLocalPath(server_path, inside) != AERROR::SUCCESS) return ret_code::kSuccess;
  const int result = SendJsonReceiveInt(
      JsonOf({{"cmd", op}, {"data", JsonOf({{"file_id", inside}, {"force", force}})}}));
  if (result == ret_code::kSuccess) TFLS_Publish(op, server_path, "", device_guid, notice);
  return result;
}

int CParentPipe::ApplyLockedFileList(const std::string& service_list) {
  const auto list = JsonObject::Parse(service_list);
  if (!list) TS_LOG(ERROR, kLogService, "Exception occurred");
  if (!list || list->NumberAt("AERROR") != 0) return AERROR::FAILED;

  std::set<std::string> still_locked;  // As the file system keeps them: in lower case.
  for (const JsonObject& file : list->ItemsAt("files")) {
    std::string inside;
    if (ToLocalPath(file.TextAt("file_id"), inside) == AERROR::SUCCESS) {
      still_locked.insert(platform::ToLower(inside));
    }
  }
  const JsonObject reply = JsonObject::Parse(GetLockedListInChild()).value_or(JsonObject());
  const JsonObject held = JsonObject::Parse(reply.TextAt("result")).value_or(JsonObject());
  for (const JsonObject& file : held.ItemsAt("files")) {
    const std::string path = "/" + remove_head_slashes(file.TextAt("path"));
    if (!still_locked.contains(platform::ToLower(path))) {
      Lock_Unlock_File("file_unlock", ToServerPath(path), GetDeviceID(), true, false);
    }
  }
  for (const JsonObject& file : list->ItemsAt("files")) {
    const std::string device = file.TextAt("device_guid");
    const bool is_ours = file.BoolAt("lock_owner") && device == GetDeviceID();
    AddLockedUnlockedFile(is_ours ? "file_lock" : "file_locked", file.TextAt("file_id"),
                          file.TextAt("operated_by"), device, false);
  }
  return AERROR::SUCCESS;
}

std::string CParentPipe::GetLockedListInChild() {
  return SendJsonReceiveString(JsonOf({{"cmd", "get_file_lock_list_of_local"}}));
}

int CParentPipe::ClearLockedFileList(bool clear_all) {
  const int result = SendJsonReceiveInt(JsonOf({{"cmd", "clear_locked_file"}}));
  if (result == ret_code::kSuccess) TFLS_Publish_ClearLockedList(clear_all);
  return result;
}

void CParentPipe::FS_File_Unlock(const std::string&, const std::string&) {
  TS_LOG(ERROR, kLogService, "Couldn't find channel");
}

void CParentPipe::TFLS_Open() {}

void CParentPipe::TFLS_Close() {
  if (IsSupportTFLS() && GetDriveUnlock()) TFLS_Publish_ClearLockedList(false);
}

void CParentPipe::TFLS_Publish(const std::string& op, const std::string& server_path,
                               const std::string& operated_by, const std::string& device_guid,
                               bool notice) {
  std::string inside;
  if (ToLocalPath(server_path, inside) != AERROR::SUCCESS) return;
  JsonObject event = JsonOf({{"cmd", "tfls"},
                             {"op", op},
                             {"path", GetMountedPath() + inside},
                             {"operated_by", operated_by},
                             {"device_guid", device_guid},
                             {"drive_id", std::to_string(GetDriveID())},
                             {"path_on_server", server_path}});
  if (notice) event.Insert("noti_message", true);
  PublishEvent(event);
}

void CParentPipe::TFLS_Publish_ClearLockedList(bool clear_all) {
  PublishEvent(JsonOf({{"cmd", "tfls"},
                       {"op", "clear_locked_file"},
                       {"clear_all", clear_all},
                       {"drive_id", GetDriveID()},
                       {"path", GetMountedPath()}}));
}
