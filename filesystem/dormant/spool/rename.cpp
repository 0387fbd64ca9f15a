#include "filesystem/dormant/spool/rename.h"

#include <mutex>

#include "common/log.h"
#include "common/path.h"
#include "filesystem/dormant/spool/ahead.h"
#include "filesystem/dormant/spool/entry.h"
#include "filesystem/dormant/spool/folder.h"
#include "filesystem/dormant/spool/removal.h"
#include "filesystem/dormant/spool/replays.h"
#include "platform/unicode.h"

namespace tsspool {
namespace {

std::mutex g_rewrite_lock;  // Two rewrites of one record would share their temporary file.

}  // namespace

int RenameRemotePath(const std::string& dir, const std::string& from, const std::string& to) {
  if (dir.empty() || from.empty() || to.empty() || from == to) return 0;
  const bool replaces = platform::ToLower(from) != platform::ToLower(to);
  RenameReplays(from, to, replaces);

  const std::vector<Sidecar> sidecars = ListSidecars(dir);
  for (const auto& [uuid, entry] : sidecars) {
    const std::string& path = entry.remote_path;
    if (!replaces || !PathBelow(to, path) || PathBelow(from, path) || !ForgetEntry(dir, uuid))
      continue;
    TS_LOG(MESSAGE, kLogCache,
           "SPOOL-FORGET path=%s uuid=%s -- replaced by a rename from %s, moved to forgotten/ "
           "(#1017)",
           path.c_str(), uuid.c_str(), from.c_str());
  }
  for (const std::string& uuid : ListFiles(AheadDir(dir), kIntentSuffix)) {
    const std::optional<JsonObject> record = ReadRecord(EntryFiles(AheadDir(dir), uuid).intent);
    const auto below = record ? PathBelow(from, record->TextAt("remote_path")) : std::nullopt;
    if (below) RetargetAhead(dir, uuid, to + *below);
  }
  int carried = 0;
  for (const auto& [uuid, entry] : sidecars) {
    const std::optional<std::string> below = PathBelow(from, entry.remote_path);
    if (below && RetargetEntry(dir, uuid, to + *below)) ++carried;
  }
  return carried;
}

bool RetargetEntry(const std::string& dir, const std::string& uuid, const std::string& to) {
  const EntryFiles files(dir, uuid);
  std::lock_guard lock(g_rewrite_lock);
  std::optional<JsonObject> record = ReadRecord(files.sidecar);
  if (!record) return false;
  const std::string from = record->TextAt("remote_path");
  SetRecordPath(*record, to);
  if (!ReplaceSidecar(files.sidecar, record->ToText(), true)) return false;
  if (StatSize(files.payload) < 0) {
    // Its upload has landed meanwhile, and we have just put the record back.
    RemoveQuietly(files.sidecar);
    return false;
  }
  TS_LOG(MESSAGE, kLogCache, "SPOOL-MOVE from=%s to=%s uuid=%s -- renamed on the volume (#1017)",
         from.c_str(), to.c_str(), uuid.c_str());
  return true;
}

}  // namespace tsspool
