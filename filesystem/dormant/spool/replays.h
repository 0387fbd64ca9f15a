// The uploads that send a spooled entry again; at most one for each path. Whoever resumes an entry
// registers its replay and writes the payload to the drive, and the upload that follows settles it.
#pragma once

#include <string>

namespace tsspool {

struct Replay {
  std::string uuid;  // Of the entry.
  long long content_at_ms = 0;
  int attempts = 0;
  bool cancelled = false;      // The user has cancelled the entry since.
  unsigned long long seq = 0;  // Jobs that are older than this carry other content.
};

// Refused without a spool, when the entry has left its top level, and when the path has a replay.
bool RegisterReplay(const std::string& remote_path, const std::string& uuid,
                    long long content_at_ms, int attempts);
// Takes the registration back, if it is for that entry.
bool AbandonReplay(const std::string& remote_path, const std::string& uuid);

// The replay that the job with this number carries. `out` may be null.
inline constexpr unsigned long long kAnyJob = 0;
bool PeekReplay(const std::string& remote_path, Replay* out, unsigned long long job_seq);
bool TakeReplay(const std::string& remote_path, Replay* out, unsigned long long job_seq);
bool TakeCancelledReplay(const std::string& remote_path, Replay* out);

// What the registry does when entries are cancelled or renamed.
void CancelReplaysOf(const std::string& uuid);
// `replaces`: what has the new name by now is gone.
void RenameReplays(const std::string& from, const std::string& to, bool replaces);

}  // namespace tsspool
