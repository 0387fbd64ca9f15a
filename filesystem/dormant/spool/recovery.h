#pragma once

#include <string>

namespace tsspool {

// Settles the writes and close-time records that dead processes have left: those whose bytes are
// known to be whole become entries, the others are marked incomplete and set aside. What belongs
// to a live write or another drive, or can't be read, stays as it is. Answers the number settled.
int RecoverInterrupted(const std::string& dir, const std::string& volume_key);

}  // namespace tsspool
