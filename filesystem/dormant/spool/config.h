// The upload spool: crash-safe local copies of file versions that are not yet on the server, from
// which a later mount can send them. It is off until it is configured, and nothing switches it off
// again. One spool serves the process; everything in this folder may be called on any thread.
#pragma once

#include <string>

namespace tsspool {

inline constexpr int kDefaultAheadLimit = 4096;

// Touches no file. The same values may be given again; others are refused.
bool Configure(const std::string& dir, const std::string& volume_key, long long cap_bytes,
               int ahead_limit);

// Takes no lock: this is all that a drive without a spool ever asks.
bool IsConfigured();

std::string ConfiguredDir();
std::string ConfiguredVolumeKey();  // Names the drive that the entries belong to.
long long ConfiguredCapBytes();
int ConfiguredAheadLimit();  // How many close-time records may hold a copy at once.
std::string SessionId();     // Tells this mount's entries from those of earlier ones.

}  // namespace tsspool
