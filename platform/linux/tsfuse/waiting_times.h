// Since when a program may have waited for what it gets only now.
//
// The kernel lets programs change a folder, or look for a name in it, one after the other, and
// doesn't tell how long one has waited for its turn: behind a silent server that can be minutes.
// But it is no longer than others have been served without a break; nor than since its thread was
// started, or was told "File exists". That other calls of it have ended says nothing: who saves by
// a rename writes the new file first, and may have waited for that.
#pragma once

#include <sys/types.h>

#include <array>
#include <mutex>

#include "platform/tsfuse.h"

namespace platform::tsfuse {

// Thread-safe.
class WaitingTimes {
 public:
  // Around each request that others may wait for, or that one call makes after another.
  void BeginTurn();
  void EndTurn();
  void NoteRefusal(pid_t thread);
  // For a request that has its turn now.
  RequestTimes TimesOf(pid_t thread) const;

 private:
  struct Refusal {
    pid_t thread = 0;
    TimePoint time;
  };

  mutable std::mutex mutex_;
  int turns_ = 0;
  TimePoint busy_since_, free_since_;
  // Threads may share one, which then tells of the last only. The others seem to have waited
  // longer.
  std::array<Refusal, 256> refusals_;
};

}  // namespace platform::tsfuse
