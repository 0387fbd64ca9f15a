#pragma once

#include <optional>
#include <string>

#include "common/json_object.h"
#include "platform/export.h"

// The requests about one drive's locks. They wait for the mount service, whose library must be
// open. Results are the service's: 0, a code of the lock server from 10001 up, or a negative one.
struct LockChannel {
  // Of the host's drive record; what can't be read counts as empty, or as a personal drive.
  static LockChannel Of(const JsonObject& drive, std::string device_guid);

  // {"number_of_files", "files"}; nothing when the list was not had, or was refused.
  std::optional<JsonObject> FetchList() const;
  int Lock(const std::string& path, const std::string& item_id) const;
  int Unlock(const std::string& path, bool force) const;

  std::string owner;  // The account's token, with which `name` begins: neither may be logged.
  std::string name;
  std::string drive_id;
  std::string device_guid;
};

// Lowers the ASCII letters only.
TS_VISIBLE std::string transform_to_lower(std::string text);

// The same text for the paths that the lock server takes for one: "/a/b".
std::string LockKey(const std::string& path);
