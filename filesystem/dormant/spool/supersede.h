// A newer save of a path makes the older ones of the same mount needless.
//
// An entry is older than `newer` when it has the same path and session and a sequence number, or
// where one of them has none a content time, that is not greater. Entries of other mounts always
// stay: nobody knows that the user has seen their content. A replay's entry supersedes nothing.
#pragma once

#include <string>

#include "filesystem/dormant/spool/entry.h"

namespace tsspool {

// `keep_uuid` is the newer entry itself, if there is one; `by` names it in the log.
// Answers the number removed.
int RemoveSuperseded(const std::string& dir, const Entry& newer, const std::string& keep_uuid,
                     const char* by);
// What that would free.
long long SupersededBytes(const std::string& dir, const Entry& newer);

}  // namespace tsspool
