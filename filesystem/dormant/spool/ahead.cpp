#include "filesystem/dormant/spool/ahead.h"

#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <set>

#include "common/crypto.h"
#include "common/log.h"
#include "filesystem/dormant/spool/folder.h"
#include "filesystem/dormant/spool/supersede.h"
#include "filesystem/dormant/spool/write.h"

namespace tsspool {
namespace {

std::mutex g_ahead_lock;  // Never held during file work.
std::set<std::string> g_with_payload;
std::set<std::string> g_in_use;
std::condition_variable g_use_ended;

class AheadUuidLock {
 public:
  explicit AheadUuidLock(const std::string& uuid) : uuid_(uuid) {
    std::unique_lock lock(g_ahead_lock);
    g_use_ended.wait(lock, [this] { return g_in_use.insert(uuid_).second; });
  }
  ~AheadUuidLock() {
    std::lock_guard lock(g_ahead_lock);
    g_in_use.erase(uuid_);
    g_use_ended.notify_all();
  }

 private:
  const std::string uuid_;
};

bool CountPayload(const std::string& uuid, int limit) {
  std::lock_guard lock(g_ahead_lock);
  return std::ssize(g_with_payload) < limit && g_with_payload.insert(uuid).second;
}

void UncountPayload(const std::string& uuid) {
  std::lock_guard lock(g_ahead_lock);
  g_with_payload.erase(uuid);
}

bool AddPayload(const Entry& entry, const std::string& uuid, const std::string& source,
                const std::string& clone, int limit) {
  if (!CountPayload(uuid, limit)) {
    TS_LOG(WARNING, kLogCache,
           "SPOOL-AHEAD-LIMIT path=%s uuid=%s limit=%d -- too many queued clones, the record keeps "
           "no payload",
           entry.remote_path.c_str(), uuid.c_str(), limit);
    return false;
  }
  if (CloneFitted(source, clone, entry.size)) return true;
  UncountPayload(uuid);
  return false;
}

bool CommitSidecar(const EntryFiles& record, const EntryFiles& entry) {
  if (rename(record.intent.c_str(), entry.sidecar.c_str()) == 0) return true;
  const int error = errno;
  const bool back = rename(entry.payload.c_str(), record.partial.c_str()) == 0;
  TS_LOG(ERROR, kLogCache, "SPOOL-AHEAD-COMMIT sidecar rename failed: %s (errno %d) -- payload %s",
         entry.sidecar.c_str(), error,
         back ? "moved back to ahead/" : "left at the top level for the next mount");
  return false;
}

}  // namespace

AERROR BeginAhead(const std::string& dir, const Entry& entry, const std::string& source_path,
                  int ahead_limit, std::string* out_uuid, bool* out_has_payload) {
  if (out_uuid) out_uuid->clear();
  if (out_has_payload) *out_has_payload = false;
  if (dir.empty()) return AERROR::INVALID_PARAMETER;
  if (!EnsureSpoolDir(dir) || !EnsureSubfolder(AheadDir(dir), "spool ahead mkdir failed")) {
    return AERROR::FOLDER_CREATION_FAILED;
  }
  const std::string uuid = NewUUID();
  const EntryFiles files(AheadDir(dir), uuid);
  const platform::UniqueFd intent = CreateIntent(files.intent, entry, false);
  if (!intent) return AERROR::SAVE_FAILED;

  const bool has_payload =
      !source_path.empty() && AddPayload(entry, uuid, source_path, files.partial, ahead_limit);
  if (out_uuid) *out_uuid = uuid;
  if (out_has_payload) *out_has_payload = has_payload;
  return AERROR::SUCCESS;
}

AERROR CommitAhead(const std::string& dir, const std::string& uuid, long long cap_bytes) {
  if (dir.empty() || uuid.empty()) return AERROR::CANCEL;
  const AheadUuidLock lock(uuid);
  const EntryFiles from(AheadDir(dir), uuid), to(dir, uuid);
  const std::optional<JsonObject> record = ReadRecord(from.intent);
  if (!record) {
    if (StatSize(from.intent) >= 0) {
      TS_LOG(ERROR, kLogCache, "SPOOL-AHEAD-COMMIT unreadable record %s -- left as is",
             from.intent.c_str());
    }
    return AERROR::CANCEL;
  }
  const Entry entry = EntryOf(*record);
  if (StatSize(from.partial) != entry.size) return AERROR::FAILED;

  const long long need = entry.size - SupersededBytes(dir, entry);
  if (!ReserveRoom(dir, need, cap_bytes)) {
    TS_LOG(WARNING, kLogCache,
           "SPOOL-AHEAD-COMMIT-FULL path=%s uuid=%s size=%lld -- the spool is full; the ahead "
           "record stays (it guards this boot only)",
           entry.remote_path.c_str(), uuid.c_str(), entry.size);
    return AERROR::RETRY;
  }
  RoomClaim claim(need);
  if (!FsyncPath(from.intent) || !CommitPayload(from.partial, to.payload, claim)) {
    TS_LOG(ERROR, kLogCache,
           "SPOOL-AHEAD-COMMIT payload failed path=%s uuid=%s -- the record stays",
           entry.remote_path.c_str(), uuid.c_str());
    return AERROR::CANCEL;
  }
  if (!CommitSidecar(from, to)) return AERROR::CANCEL;
  UncountPayload(uuid);
  RemoveSuperseded(dir, entry, uuid, "ahead");
  return AERROR::SUCCESS;
}

bool DropAhead(const std::string& dir, const std::string& uuid) {
  if (dir.empty() || uuid.empty()) return false;
  const AheadUuidLock lock(uuid);
  const EntryFiles files(AheadDir(dir), uuid);
  bool gone = true;
  for (const std::string& path : {files.intent, files.partial}) {
    gone &= RemoveQuietly(path, "spool ahead remove failed");
  }
  UncountPayload(uuid);
  return gone;
}

bool RetargetAhead(const std::string& dir, const std::string& uuid,
                   const std::string& new_remote_path, const Entry& base) {
  if (dir.empty() || uuid.empty() || new_remote_path.empty()) return false;
  const AheadUuidLock lock(uuid);
  const std::string intent = EntryFiles(AheadDir(dir), uuid).intent;
  std::optional<JsonObject> record = ReadRecord(intent);
  if (!record) {
    TS_LOG(ERROR, kLogCache, "SPOOL-AHEAD-RETARGET unreadable record %s", intent.c_str());
    return false;
  }
  SetRecordPath(*record, new_remote_path);
  SetRecordBase(*record, base);
  return ReplaceSidecar(intent, record->ToText(), false);
}

int AheadPayloadCount() {
  std::lock_guard lock(g_ahead_lock);
  return g_with_payload.size();
}

}  // namespace tsspool
