#include "filesystem/dormant/spool/entry.h"

#include <ctime>

#include "common/files.h"
#include "common/path.h"
#include "filesystem/dormant/spool/folder.h"

namespace tsspool {
namespace {

constexpr int kSchema = 1;

}  // namespace

std::string BuildSidecarText(const Entry& entry, const std::string& boot_id) {
  JsonObject record;
  record.Insert("schema", kSchema);
  record.Insert("remote_path", entry.remote_path);
  record.Insert("name", entry.name);
  record.Insert("size", entry.size);
  record.Insert("spooled_at", time(nullptr));
  record.Insert("volume_key", entry.volume_key);
  if (!entry.last_error.empty()) {
    record.Insert("last_error", entry.last_error);
    record.Insert("last_error_code", static_cast<int>(entry.last_error_code));
  }
  SetRecordBase(record, entry);
  if (entry.content_at_ms > 0) record.Insert("content_at_ms", entry.content_at_ms);
  if (!entry.session.empty()) record.Insert("session", entry.session);
  if (!entry.replay_of.empty()) record.Insert("replay_of", entry.replay_of);
  if (entry.resume_attempts > 0) record.Insert("resume_attempts", entry.resume_attempts);
  if (entry.seq != 0) record.Insert("seq", entry.seq);
  if (!boot_id.empty()) record.Insert("boot_id", boot_id);
  return record.ToText();
}

std::optional<JsonObject> ReadRecord(const std::string& path) {
  std::optional<JsonObject> record = JsonObject::Parse(ReadWholeFile(path).value_or(""));
  if (!record || record->TextAt("remote_path").empty() || record->NumberAt("size", -1) < 0) {
    return std::nullopt;
  }
  return record;
}

Entry EntryOf(const JsonObject& record) {
  return {.remote_path = record.TextAt("remote_path"),
          .volume_key = record.TextAt("volume_key"),
          .size = record.NumberAt("size"),
          .content_at_ms = record.NumberAt("content_at_ms"),
          .session = record.TextAt("session"),
          .replay_of = record.TextAt("replay_of"),
          .seq = static_cast<unsigned long long>(record.NumberAt("seq"))};
}

void SetRecordPath(JsonObject& record, const std::string& remote_path) {
  record.Insert("remote_path", remote_path);
  record.Insert("name", get_file_name(remote_path));
}

void SetRecordBase(JsonObject& record, const Entry& base) {
  if (!base.base_known) return;
  record.Insert("base_exists", base.base_exists);
  if (base.base_exists) {
    record.Insert("base_size", base.base_size);
    record.Insert("base_mtime", base.base_mtime);
  } else {
    record.Remove("base_size");
    record.Remove("base_mtime");
  }
}

std::vector<Sidecar> ListSidecars(const std::string& dir) {
  std::vector<Sidecar> sidecars;
  for (const std::string& uuid : ListFiles(dir, kSidecarSuffix)) {
    if (const auto record = ReadRecord(EntryFiles(dir, uuid).sidecar)) {
      sidecars.push_back({uuid, EntryOf(*record)});
    }
  }
  return sidecars;
}

}  // namespace tsspool
