// The commands of the control protocol. A request is {"cmd": word, ...}; its reply is
// {"cmd": "result", "response_of": word, "data": what the word's handler returned}.
#pragma once

#include <string>

#include "common/json_of.h"

namespace MsgProcessor {

// The reply to one request: "{}" when that has no "cmd" or can't be read. Never throws. Runs on the
// control server's workers, several at once.
std::string Process(const std::string& text);

// The usual result of a handler. The codes are in common/control/result_codes.h.
inline JsonObject Result(int ret_code) { return JsonOf({{"ret_code", ret_code}}); }

// The handlers, each given the whole request. A member of the wrong kind may make one throw.

// mount_commands.cpp
JsonObject Mount(const JsonObject& request);
JsonObject Unmount(const JsonObject& request);
JsonObject UnmountAll(const JsonObject& request);

// drive_commands.cpp
JsonObject GetConnectedDriveList(const JsonObject& request);
JsonObject NumbersOfDrive(const JsonObject& request);
JsonObject FSKitStatus(const JsonObject& request);
JsonObject UpdateProtocolInfo(const JsonObject& request);
JsonObject SetLogLevel(const JsonObject& request);
JsonObject UploadAPICommand(const JsonObject& request);
JsonObject SendPathToChild(const JsonObject& request);

// lock_commands.cpp
JsonObject TFLS_CreateSession(const JsonObject& request);
JsonObject TFLS_DestroySession(const JsonObject& request);
JsonObject TFLS_SetProxy(const JsonObject& request);
JsonObject TFLS_IsConnected(const JsonObject& request);
JsonObject TFLS_IsConnected_Channel(const JsonObject& request);
JsonObject TFLS_FileLockList(const JsonObject& request);
JsonObject TFLS_FileLockListLocal(const JsonObject& request);
JsonObject TFLS_RefreshShell(const JsonObject& request);
JsonObject TFLS_LockFile_UnlockFile(const JsonObject& request);
JsonObject TFLS_LockFile_UnlockFile_InDriveID(const JsonObject& request);

// protocol_commands.cpp
JsonObject ProtocolCreate(const JsonObject& request);
JsonObject ProtocolCommand(const JsonObject& request);
JsonObject ProtocolDestroy(const JsonObject& request);

}  // namespace MsgProcessor
