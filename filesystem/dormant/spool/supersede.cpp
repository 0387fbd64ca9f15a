#include "filesystem/dormant/spool/supersede.h"

#include <algorithm>

#include "common/log.h"
#include "filesystem/dormant/spool/folder.h"
#include "filesystem/dormant/spool/removal.h"

namespace tsspool {
namespace {

bool Supersedes(const Entry& newer, const Entry& entry) {
  if (entry.remote_path != newer.remote_path || entry.session != newer.session ||
      entry.content_at_ms <= 0) {
    return false;
  }
  return newer.seq != 0 && entry.seq != 0 ? entry.seq <= newer.seq
                                          : entry.content_at_ms <= newer.content_at_ms;
}

std::vector<std::string> ListSuperseded(const std::string& dir, const Entry& newer) {
  if (newer.session.empty() || newer.content_at_ms <= 0 || !newer.replay_of.empty()) return {};
  std::vector<std::string> uuids;
  for (const auto& [uuid, entry] : ListSidecars(dir)) {
    if (Supersedes(newer, entry)) uuids.push_back(uuid);
  }
  return uuids;
}

}  // namespace

int RemoveSuperseded(const std::string& dir, const Entry& newer, const std::string& keep_uuid,
                     const char* by) {
  int count = 0;
  for (const std::string& uuid : ListSuperseded(dir, newer)) {
    if (uuid == keep_uuid) continue;
    const bool removed = Remove(dir, uuid);
    count += removed;
    TS_LOG_AT(LevelOf(removed), kLogCache,
              "SPOOL-SUPERSEDED path=%s uuid=%s by=%s removed=%d -- an older save of this path in "
              "this mount (#1063)",
              newer.remote_path.c_str(), uuid.c_str(), by ? by : "-", removed);
  }
  return count;
}

long long SupersededBytes(const std::string& dir, const Entry& newer) {
  long long bytes = 0;
  for (const std::string& uuid : ListSuperseded(dir, newer)) {
    const EntryFiles files(dir, uuid);
    bytes += std::max(StatSize(files.payload), 0LL) + std::max(StatSize(files.sidecar), 0LL);
  }
  return bytes;
}

}  // namespace tsspool
