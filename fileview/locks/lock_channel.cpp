#include "fileview/locks/lock_channel.h"

#include <cstdlib>

#include "clientlib/ts3api.h"
#include "common/control/result_codes.h"
#include "common/path.h"
#include "common/text.h"
#include "platform/unicode.h"

namespace {

constexpr int kFirstCapacity = 2048;
constexpr int kTries = 3;  // The list may grow from one request to the next.

int NumberOf(const std::string& drive_id) {
  return static_cast<int>(std::strtol(drive_id.c_str(), nullptr, 10));
}

}  // namespace

LockChannel LockChannel::Of(const JsonObject& drive, std::string device_guid) {
  const std::string owner = drive.TextAt("owner"), id = drive.TextAt("id");
  const bool team = drive.TextAt("data/info/item_type") == "team";
  return {owner, owner + "/filelock" + (team ? "/team/" + id : ""), id, std::move(device_guid)};
}

std::optional<JsonObject> LockChannel::FetchList() const {
  std::string text;
  int length = kFirstCapacity, result = ret_code::kBufferTooSmall;
  for (int tries = 0; tries < kTries && result == ret_code::kBufferTooSmall; ++tries) {
    text.resize(length);
    result = TFLS_GET_LOCKED_FILE_LIST(name.c_str(), NumberOf(drive_id), text.data(), &length);
  }
  if (result != ret_code::kSuccess) return std::nullopt;
  auto list = JsonObject::Parse(text.substr(0, length));
  if (!list || !list->IsObject() || list->NumberAt("AERROR") != 0) return std::nullopt;
  return list;
}

int LockChannel::Lock(const std::string& path, const std::string& item_id) const {
  return TFLS_LOCK_FILE_IN_DRIVEID(name.c_str(), device_guid.c_str(), NumberOf(drive_id),
                                   path.c_str(), item_id.c_str());
}

int LockChannel::Unlock(const std::string& path, bool force) const {
  return TFLS_UNLOCK_FILE_IN_DRIVEID(name.c_str(), device_guid.c_str(), NumberOf(drive_id),
                                     path.c_str(), force);
}

std::string transform_to_lower(std::string text) { return AsciiLower(text); }

std::string LockKey(const std::string& path) {
  return transform_to_lower(unicodeNFC(remove_duplicated_slashes("/" + path)));
}
