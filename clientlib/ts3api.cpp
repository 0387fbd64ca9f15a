#include "clientlib/ts3api.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "clientlib/service_client.h"
#include "common/control/result_codes.h"
#include "common/json_of.h"
#include "common/log.h"
#include "common/text.h"
#include "common/text_result.h"

namespace {

using Events = ServiceClient::Events;

ServiceClient& Client() { return ServiceClient::Instance(); }

// Runs `call` when the library is open and no required argument is null. No exception leaves it.
template <class Call>
int Checked(std::initializer_list<const void*> required, const Call& call) try {
  if (!Client().IsOpen()) return ret_code::kNotOpen;
  return std::ranges::count(required, nullptr) == 0 ? call() : ret_code::kBadArgument;
} catch (...) {
  return ret_code::kBadArgument;
}

JsonObject Command(const char* word, const JsonObject& data) {
  return JsonOf({{"cmd", word}, {"data", data}});
}

// Throws when there is none.
int RetCode(const JsonObject& data) { return data.GetObject("ret_code"); }

int HandOut(const std::string& text, char* out, int* len, int result) {
  return CopyText(text, out, len) == AERROR::SUCCESS ? result : ret_code::kBufferTooSmall;
}

int AskForCode(const JsonObject& request) {
  JsonObject data;
  const int result = Client().Request(request, data);
  return result == ret_code::kSuccess ? RetCode(data) : result;
}

int AskForText(const JsonObject& request, char* out, int* len) {
  JsonObject data;
  if (const int result = Client().Request(request, data)) return result;
  const JsonObject text = data["result"];
  const bool is_plain = text.IsText() || !text.IsValid();
  return HandOut(is_plain ? std::string(text) : text.ToText(), out, len, RetCode(data));
}

JsonObject LockData(const char* channel, const char* device_guid, int drive_id, const char* path) {
  return JsonOf(
      {{"channel", channel}, {"device_guid", device_guid}, {"drive_id", drive_id}, {"path", path}});
}

}  // namespace

int TS3_INIT(const char* text) try { return Client().Open(OrEmpty(text)); } catch (...) {
  return ret_code::kException;
}

int TS3_SHUTDOWN() { return Client().Close(); }

bool BindLogger(ILog* log) { return BindModuleLogger(log); }
void UnbindLogger() { UnbindModuleLogger(); }

void TS3_SET_LOGMODULE(const char* tag) {
  if (tag) Client().SetLogTag(tag);
}

// This platform has one log-in session, so the receivers' LUIDs select nothing.
int TS3_ADD_CALLBACK(TS3Receiver receiver, void* context, _LUID) {
  return Client().AddReceiver(Events::kAllOthers, {receiver, context});
}

int TS3_SET_CALLBACK(TS3Receiver receiver, void* context, long long luid_low, long long luid_high) {
  return TS3_ADD_CALLBACK(receiver, context, {luid_low, luid_high});
}

int TFLS_ADD_CALLBACK(TS3Receiver receiver, void* context, _LUID) {
  return Client().AddReceiver(Events::kFileLocks, {receiver, context});
}

int TS3_REMOVE_CALLBACK(TS3Receiver receiver, void* context) {
  Client().RemoveReceiver(Events::kAllOthers, {receiver, context});
  return ret_code::kSuccess;
}

int TFLS_REMOVE_CALLBACK(TS3Receiver receiver, void* context) {
  Client().RemoveReceiver(Events::kFileLocks, {receiver, context});
  return ret_code::kSuccess;
}

int TS3_REQUEST(const char* request, char** reply, int timeout_ms) {
  if (reply) *reply = nullptr;
  return Checked({request, reply}, [&] {
    std::string text;
    if (const int result = Client().Request(std::string(request), text, timeout_ms)) return result;
    *reply = strdup(text.c_str());
    return *reply ? ret_code::kSuccess : ret_code::kException;
  });
}

void TS3_FREE(char* reply) { std::free(reply); }

int TS3_GET_DRIVE_LIST(char* out, int* len, long long luid_low, long long luid_high) {
  return Checked({len}, [&] {
    const JsonObject request = JsonOf({{"cmd", "get_connected_drive_list"},
                                       {"luid", JsonOf({{"low", luid_low}, {"high", luid_high}})}});
    JsonObject data;
    if (const int result = Client().Request(request, data)) return result;
    return HandOut(data.ToText(), out, len, ret_code::kSuccess);
  });
}

int TS3_FSKIT_STATUS(char* out, int* len) {
  return Checked({len}, [&] { return AskForText(JsonOf({{"cmd", "fskit_status"}}), out, len); });
}

int TS3_PROTOCOL_CREATE(const char* type, const char* connect_info, const char* option_info,
                        const char* protocol_info, char* out, int* len) {
  return Checked({type, connect_info, option_info}, [&] {
    JsonObject request = JsonOf({{"cmd", "protocol_create"},
                                 {"type", type},
                                 {"connect_info", JsonObject(connect_info)},
                                 {"option_info", JsonObject(option_info)}});
    if (*OrEmpty(protocol_info)) request.Insert("protocol_info", JsonObject(protocol_info));
    JsonObject data;
    if (const int result = Client().Request(request, data, kNoTimeLimit)) return result;
    const int connect_id = RetCode(data);
    if (!out || !len) return connect_id;
    if (CopyText(data["protocol_info"].ToText() + '\0', out, len) == AERROR::SUCCESS) {
      --*len;
      return connect_id;
    }
    if (connect_id >= 0) TS3_PROTOCOL_DESTROY(connect_id);
    return ret_code::kBufferTooSmall;
  });
}

int TS3_PROTOCOL_COMMAND(int connect_id, const char* cmd, const char* param, char* out, int* len) {
  return Checked({cmd, len}, [&] {
    JsonObject request = Command("protocol_command", JsonOf({{"cmd", cmd}}));
    request.Insert("connect_id", connect_id);
    if (const auto parsed = JsonObject::Parse(OrEmpty(param))) {
      request["data"].Insert("param", *parsed);
    }
    return AskForText(request, out, len);
  });
}

int TS3_PROTOCOL_DESTROY(int connect_id) {
  return Checked({}, [&] {
    return AskForCode(JsonOf({{"cmd", "protocol_destroy"}, {"connect_id", connect_id}}));
  });
}

int TFLS_CREATE_SESSION(const char* channel, const char* user_token) {
  return Checked({channel, user_token}, [&] {
    return AskForCode(
        Command("tfls_create_session", JsonOf({{"channel", channel}, {"user_token", user_token}})));
  });
}

int TFLS_DESTROY_SESSION(const char* channel) {
  return Checked({channel}, [&] {
    return AskForCode(Command("tfls_destroy_session", JsonOf({{"channel", channel}})));
  });
}

int TFLS_IS_CONNECTED_CHANNEL(const char* channel) {
  return Checked({channel}, [&] {
    return AskForCode(Command("tfls_is_connected_channel", JsonOf({{"channel", channel}})));
  });
}

int TFLS_GET_LOCKED_FILE_LIST(const char* channel, int drive_id, char* out, int* len) {
  return Checked({channel, len}, [&] {
    const JsonObject data = JsonOf({{"channel", channel}, {"drive_id", drive_id}});
    return AskForText(Command("file_lock_list", data), out, len);
  });
}

int TFLS_LOCK_FILE_IN_DRIVEID(const char* channel, const char* device_guid, int drive_id,
                              const char* path, const char* file_id) {
  return Checked({channel, device_guid, path}, [&] {
    JsonObject data = LockData(channel, device_guid, drive_id, path);
    data.Insert("file_id", OrEmpty(file_id));
    return AskForCode(Command("file_lock_in_driveid", data));
  });
}

int TFLS_UNLOCK_FILE_IN_DRIVEID(const char* channel, const char* device_guid, int drive_id,
                                const char* path, int force) {
  return Checked({channel, device_guid, path}, [&] {
    JsonObject data = LockData(channel, device_guid, drive_id, path);
    if (static_cast<unsigned char>(force) != 0) data.Insert("force", 1);
    return AskForCode(Command("file_unlock_in_driveid", data));
  });
}
