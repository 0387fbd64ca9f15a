#include "service/commands/msg_processor.h"

#include <string_view>

#include "common/control/result_codes.h"
#include "common/control/serving.h"
#include "common/log.h"
#include "common/places.h"

namespace MsgProcessor {
namespace {

JsonObject CheckSDKName(const JsonObject& request) {
  return JsonOf({{"ret_code", request.Find("data") && request.TextAt("data/key") == GetSDKName()}});
}

JsonObject MountOnBootFinished(const JsonObject&) { return Result(ret_code::kSuccess); }

constexpr struct {
  std::string_view word;
  JsonObject (*handler)(const JsonObject& request);
} kCommands[] = {
    {"check_sdk_name", CheckSDKName},
    {"connect", Mount},
    {"disconnect", Unmount},
    {"disconnect_all", UnmountAll},
    {"protocol_create", ProtocolCreate},
    {"protocol_destroy", ProtocolDestroy},
    {"protocol_command", ProtocolCommand},
    {"get_connected_drive_list", GetConnectedDriveList},
    {"numbers_of_drive", NumbersOfDrive},
    {"fskit_status", FSKitStatus},
    {"mount_on_boot_finished", MountOnBootFinished},
    {"update_protocol_info", UpdateProtocolInfo},
    {"set_loglevel", SetLogLevel},
    {"upload_api_command", UploadAPICommand},
    {"refresh_path", SendPathToChild},
    {"exists_path", SendPathToChild},
    {"file_lock", TFLS_LockFile_UnlockFile},
    {"file_unlock", TFLS_LockFile_UnlockFile},
    {"file_lock_in_driveid", TFLS_LockFile_UnlockFile_InDriveID},
    {"file_unlock_in_driveid", TFLS_LockFile_UnlockFile_InDriveID},
    {"file_lock_list", TFLS_FileLockList},
    {"file_lock_list_local", TFLS_FileLockListLocal},
    {"tfls_is_connected", TFLS_IsConnected},
    {"tfls_is_connected_channel", TFLS_IsConnected_Channel},
    {"tfls_set_proxy", TFLS_SetProxy},
    {"tfls_refresh_shell", TFLS_RefreshShell},
    {"tfls_create_session", TFLS_CreateSession},
    {"tfls_destroy_session", TFLS_DestroySession},
};

// Null for a word that nobody handles.
JsonObject Handle(const std::string& word, const JsonObject& request) {
  for (const auto& command : kCommands) {
    if (command.word == word) return command.handler(request);
  }
  return {};
}

}  // namespace

std::string Process(const std::string& text) try {
  const JsonObject request(text);
  if (!request.HasObject("/cmd")) {
    TS_LOG(ERROR, kLogService, "There is no cmd in msg");
    return kUnusableRequest;
  }
  const std::string word = request["cmd"];
  TS_LOG(DEBUG, kLogService, "Begin cmd [%s]", word.c_str());
  std::string reply = MakeReturnString(word, Handle(word, request));
  TS_LOG(DEBUG, kLogService, "Finish cmd [%s]", word.c_str());
  return reply;
} catch (...) {
  TS_LOG(ERROR, kLogService, "Exception Occurred in %s", "Process");
  return kUnusableRequest;
}

}  // namespace MsgProcessor
