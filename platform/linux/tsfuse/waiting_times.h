// Since when a program may have waited for what it gets only now.
//
// The kernel lets programs change a folder, or look for a name in it, one after the other, and
// doesn't tell how long one has waited for its turn: behind a silent server that can be minutes.
// But it is no longer than others have been served without a break, nor than since its thread was
// started. That other calls of it have ended says nothing: who saves by a rename writes the new
// file first, and may have waited for that; and `rm -r` wants all files from the beginning.
#pragma once

#include <sys/types.h>

#include <mutex>

#include "platform/tsfuse.h"

namespace platform::tsfuse {

// Thread-safe.
class WaitingTimes {
 public:
  // Around each request that others may wait for, or that one call makes after another.
  void BeginTurn();
  void EndTurn();
  // For a request that has its turn now.
  RequestTimes TimesOf(pid_t thread) const;

 private:
  mutable std::mutex mutex_;
  int turns_ = 0;
  TimePoint busy_since_, free_since_;
};

}  // namespace platform::tsfuse
