// Taking entries out of the spool: deleting those whose bytes are safe elsewhere, and moving to the
// forgotten folder those that must not be uploaded.
#pragma once

#include <string>

namespace tsspool {

// Whether the entry is gone, also when it never was there.
bool Remove(const std::string& dir, const std::string& uuid);
bool RemoveAnywhere(const std::string& dir, const std::string& uuid);  // Also a forgotten one.

bool ForgetEntry(const std::string& dir, const std::string& uuid);

// Both forget every entry of exactly that path and answer how many. The first drops the path's
// replay, the second marks the replays of those entries cancelled. `reason` may be null.
int ForgetRemotePath(const std::string& dir, const std::string& remote_path, const char* reason);
int CancelRemotePath(const std::string& dir, const std::string& remote_path, const char* reason);

}  // namespace tsspool
