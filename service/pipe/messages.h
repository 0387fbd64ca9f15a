// The shapes of the JSON messages that the parent, its children and the clients share.
#pragma once

#include "common/json_of.h"

inline JsonObject FsEventMessage(const JsonObject& data) {
  return JsonOf({{"cmd", "fs_event"}, {"data", data}});
}

// Asks the agent to store a drive's "protocol_info", with its renewed tokens.
inline JsonObject WriteProtocolInfoMessage(const char* invoked_by, bool force,
                                           const JsonObject& protocol_info) {
  return JsonOf({{"cmd", "write_protocol_info"},
                 {"invoked_by", invoked_by},
                 {"write_force", force},
                 {"data", protocol_info}});
}

// A file has been locked or unlocked.
inline JsonObject LockEventMessage(const std::string& op, const std::string& device_guid,
                                   int drive_id, const std::string& server_path) {
  return JsonOf({{"cmd", "tfls"},
                 {"op", op},
                 {"device_guid", device_guid},
                 {"drive_id", std::to_string(drive_id)},
                 {"path_on_server", server_path}});
}
