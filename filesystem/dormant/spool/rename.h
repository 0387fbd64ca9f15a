// Entries follow a rename on the drive, or a later mount would bring the old name back.
#pragma once

#include <string>

namespace tsspool {

// Forgets what the spool holds at and below `to`, which has been replaced, and carries the entries
// and replays at and below `from` there. Answers the number of entries carried.
int RenameRemotePath(const std::string& dir, const std::string& from, const std::string& to);

// Gives one entry another path, and leaves all others alone.
bool RetargetEntry(const std::string& dir, const std::string& uuid, const std::string& to);

}  // namespace tsspool
