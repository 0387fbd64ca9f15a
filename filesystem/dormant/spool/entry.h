// The record that says where a spooled version belongs. Other programs read it: its keys are fixed.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "common/aerror.h"
#include "common/json_object.h"

namespace tsspool {

struct Entry {
  std::string remote_path;  // On the drive, with a leading slash.
  std::string name;
  std::string volume_key;
  long long size = 0;
  std::string last_error;
  AERROR last_error_code = AERROR::SUCCESS;
  // The server's copy that this version replaces.
  bool base_known = false;
  bool base_exists = false;
  long long base_size = 0;
  long long base_mtime = 0;  // Seconds.
  long long content_at_ms = 0;
  std::string session;
  std::string replay_of;  // The entry whose re-upload has produced this one.
  int resume_attempts = 0;
  unsigned long long seq = 0;  // Orders the versions of one session; 0 for none.
};

std::string BuildSidecarText(const Entry& entry, const std::string& boot_id);

// Nothing for a file that can't be read or parsed, or that names no path or size. A record is
// edited as JSON, so that members which we don't know survive.
std::optional<JsonObject> ReadRecord(const std::string& path);
// What the spool's own decisions need of a record.
Entry EntryOf(const JsonObject& record);
void SetRecordPath(JsonObject& record, const std::string& remote_path);
// Changes nothing when `base` knows none.
void SetRecordBase(JsonObject& record, const Entry& base);

struct Sidecar {
  std::string uuid;
  Entry entry;
};
// The readable entries of one folder, in no order.
std::vector<Sidecar> ListSidecars(const std::string& dir);

}  // namespace tsspool
