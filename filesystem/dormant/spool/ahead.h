// Close-time records: a version is noted, and cloned, when its file is closed. They are not
// flushed and don't count against the cap, so they are quick and guard against the death of the
// process only. The calls for one record never overlap.
#pragma once

#include <string>

#include "filesystem/dormant/spool/entry.h"

namespace tsspool {

// The record has no payload when `source_path` is empty or can't be cloned, or when `ahead_limit`
// records have one already; that is still SUCCESS. The outputs may be null.
AERROR BeginAhead(const std::string& dir, const Entry& entry, const std::string& source_path,
                  int ahead_limit, std::string* out_uuid, bool* out_has_payload);

// Makes the record an entry with the same uuid, which supersedes older ones. Otherwise the record
// stays: FAILED without a whole payload, RETRY without room, else CANCEL.
AERROR CommitAhead(const std::string& dir, const std::string& uuid, long long cap_bytes);

// Whether the record is gone, also when it never was there.
bool DropAhead(const std::string& dir, const std::string& uuid);

// Gives the record another path and, when `base` knows one, another server base.
bool RetargetAhead(const std::string& dir, const std::string& uuid,
                   const std::string& new_remote_path, const Entry& base = {});

int AheadPayloadCount();

}  // namespace tsspool
