#include "filesystem/dormant/spool/replays.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "common/log.h"
#include "common/path.h"
#include "filesystem/dormant/spool/config.h"
#include "filesystem/dormant/spool/folder.h"
#include "filesystem/dormant/spool/identity.h"

namespace tsspool {
namespace {

std::mutex g_replay_lock;
std::map<std::string, Replay> g_replays;  // By the remote path.

enum class Then { kLeave, kErase };

template <class Predicate>
bool Find(const std::string& remote_path, Replay* out, Then then, Predicate fits) {
  std::lock_guard lock(g_replay_lock);
  const auto found = g_replays.find(remote_path);
  if (found == g_replays.end() || !fits(found->second)) return false;
  if (out) *out = found->second;
  if (then == Then::kErase) g_replays.erase(found);
  return true;
}

auto VisibleTo(unsigned long long job_seq) {
  return [job_seq](const Replay& replay) { return job_seq == kAnyJob || replay.seq < job_seq; };
}

}  // namespace

bool RegisterReplay(const std::string& remote_path, const std::string& uuid,
                    long long content_at_ms, int attempts) {
  if (remote_path.empty() || uuid.empty() || !IsConfigured()) return false;
  const EntryFiles files(ConfiguredDir(), uuid);
  // Looked at under the lock: a cancel either has moved the payload, or will find the replay.
  std::lock_guard lock(g_replay_lock);
  if (StatSize(files.payload) < 0) {
    TS_LOG(MESSAGE, kLogCache,
           "SPOOL-REPLAY-REFUSED path=%s uuid=%s -- the entry left the spool top level after "
           "resume read it (cancelled or deleted) (#1063)",
           remote_path.c_str(), uuid.c_str());
    return false;
  }
  const auto [place, added] = g_replays.try_emplace(
      remote_path, Replay{uuid, content_at_ms, std::max(attempts, 0), false, NextSeq()});
  if (!added) {
    TS_LOG(MESSAGE, kLogCache,
           "SPOOL-REPLAY-REFUSED path=%s uuid=%s -- the replay of %s to this path has not finished "
           "yet (#1063)",
           remote_path.c_str(), uuid.c_str(), place->second.uuid.c_str());
  }
  return added;
}

bool AbandonReplay(const std::string& remote_path, const std::string& uuid) {
  return Find(remote_path, nullptr, Then::kErase,
              [&](const Replay& replay) { return replay.uuid == uuid; });
}

bool PeekReplay(const std::string& remote_path, Replay* out, unsigned long long job_seq) {
  return Find(remote_path, out, Then::kLeave, VisibleTo(job_seq));
}

bool TakeReplay(const std::string& remote_path, Replay* out, unsigned long long job_seq) {
  return Find(remote_path, out, Then::kErase, VisibleTo(job_seq));
}

bool TakeCancelledReplay(const std::string& remote_path, Replay* out) {
  return Find(remote_path, out, Then::kErase,
              [](const Replay& replay) { return replay.cancelled; });
}

void CancelReplaysOf(const std::string& uuid) {
  std::lock_guard lock(g_replay_lock);
  for (auto& [path, replay] : g_replays) {
    if (replay.uuid != uuid) continue;
    replay.cancelled = true;
    TS_LOG(MESSAGE, kLogCache,
           "SPOOL-REPLAY-CANCELLED path=%s uuid=%s -- the user cancelled the entry this replay was "
           "uploading; its upload will not start (#1063 I4)",
           path.c_str(), uuid.c_str());
  }
}

void RenameReplays(const std::string& from, const std::string& to, bool replaces) {
  std::lock_guard lock(g_replay_lock);
  std::map<std::string, Replay> renamed;
  for (const auto& [path, replay] : g_replays) {
    if (const auto below = PathBelow(from, path)) {
      renamed[to + *below] = replay;
    } else if (replaces && PathBelow(to, path)) {
      TS_LOG(MESSAGE, kLogCache,
             "SPOOL-REPLAY-DROPPED path=%s uuid=%s -- replaced by a rename from %s (#1063)",
             path.c_str(), replay.uuid.c_str(), from.c_str());
    } else {
      renamed[path] = replay;
    }
  }
  g_replays.swap(renamed);
}

}  // namespace tsspool
