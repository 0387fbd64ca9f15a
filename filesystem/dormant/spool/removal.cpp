#include "filesystem/dormant/spool/removal.h"

#include <cerrno>
#include <cstdio>

#include "common/log.h"
#include "filesystem/dormant/spool/entry.h"
#include "filesystem/dormant/spool/folder.h"
#include "filesystem/dormant/spool/replays.h"

namespace tsspool {
namespace {

// The uuids of the entries that were moved.
std::vector<std::string> ForgetByPath(const std::string& dir, const std::string& remote_path,
                                      const char* reason) {
  std::vector<std::string> moved;
  for (const auto& [uuid, entry] : ListSidecars(dir)) {
    if (entry.remote_path != remote_path || !ForgetEntry(dir, uuid)) continue;
    moved.push_back(uuid);
    TS_LOG(MESSAGE, kLogCache, "SPOOL-FORGET path=%s uuid=%s -- %s", remote_path.c_str(),
           uuid.c_str(), reason ? reason : "moved to forgotten/");
  }
  return moved;
}

}  // namespace

bool Remove(const std::string& dir, const std::string& uuid) {
  if (dir.empty() || uuid.empty()) return false;
  const EntryFiles files(dir, uuid);
  const bool sidecar_gone = RemoveQuietly(files.sidecar, "spool sidecar remove failed");
  return RemoveQuietly(files.payload, "spool payload remove failed") && sidecar_gone;
}

bool RemoveAnywhere(const std::string& dir, const std::string& uuid) {
  if (dir.empty()) return false;
  const bool gone_from_top = Remove(dir, uuid);
  return Remove(ForgottenDir(dir), uuid) && gone_from_top;
}

bool ForgetEntry(const std::string& dir, const std::string& uuid) {
  if (dir.empty() || uuid.empty()) return false;
  if (!EnsureSubfolder(ForgottenDir(dir), "spool forgotten mkdir failed")) return false;
  const EntryFiles from(dir, uuid), to(ForgottenDir(dir), uuid);
  if (rename(from.payload.c_str(), to.payload.c_str()) != 0 && errno != ENOENT) {
    return LogFailure("spool forgotten payload move failed", from.payload + " -> " + to.payload);
  }
  return rename(from.sidecar.c_str(), to.sidecar.c_str()) == 0 ||
         LogFailure("spool forgotten sidecar move failed", from.sidecar + " -> " + to.sidecar);
}

int ForgetRemotePath(const std::string& dir, const std::string& remote_path, const char* reason) {
  const int count = ForgetByPath(dir, remote_path, reason).size();
  if (Replay replay; TakeReplay(remote_path, &replay, kAnyJob)) {
    TS_LOG(MESSAGE, kLogCache,
           "SPOOL-REPLAY-DROPPED path=%s uuid=%s -- deleted on the volume (#1063)",
           remote_path.c_str(), replay.uuid.c_str());
  }
  return count;
}

int CancelRemotePath(const std::string& dir, const std::string& remote_path, const char* reason) {
  const std::vector<std::string> moved = ForgetByPath(dir, remote_path, reason);
  for (const std::string& uuid : moved) CancelReplaysOf(uuid);
  return moved.size();
}

}  // namespace tsspool
