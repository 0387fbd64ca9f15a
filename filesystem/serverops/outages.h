// Whether somebody else may have worked on a server while it was out of reach from here, or while
// this machine slept. What was asked for before that looks at the server's copy first.
//
// The one memory of it, fed by all deletes, moves and uploads, and by the look-ups before them.
// Thread-safe.
#pragma once

#include <chrono>

#include "common/aerror.h"
#include "platform/clock.h"

struct IProtocol_V2;

// When something was asked for.
struct Moment {
  platform::TimePoint time = platform::Now();
  std::chrono::nanoseconds slept_before = platform::TotalSleep();

  auto operator<=>(const Moment&) const = default;
};

// Many connectors have no other words for a line that breaks.
bool MayBeOutage(AERROR result);
// No answer, "busy", a broken line, or a server that refuses the sign-in for now, or won't speak
// with us before the user has signed in anew or trusted its certificate: it says nothing of the
// item, so whatever was promised is still to be done.
bool IsNoWord(AERROR result);
// Lives while a delete, a move or a look is under way, and until its outcome is noted. If nothing
// is heard from the server for a second meanwhile, it has been silent.
class CallOut {
 public:
  explicit CallOut(const IProtocol_V2& server);
  CallOut(const CallOut&) = delete;
  CallOut& operator=(const CallOut&) = delete;
  ~CallOut();

 private:
  const IProtocol_V2& server_;
};
// How one of those has ended.
void NoteOutcome(const IProtocol_V2& server, AERROR result);
// The same for a look, which any server that is there answers. Each one is noted (RefreshItem).
void NoteLook(const IProtocol_V2& server, AERROR result);
// Whether a look has got no answer since then.
bool WasSilentSince(const IProtocol_V2& server, platform::TimePoint time);
// An outage lasts from the first failure until the server has answered again.
bool MayHaveMissedOthersWork(const IProtocol_V2& server, const Moment& since);
// The same for a change that has waited for its turn since then. The server may also have been
// silent for a while, and have carried out all in the end: then no failure tells of it.
bool MayBeOvertaken(const IProtocol_V2& server, const Moment& since);
// A new connector may have the address of one that is gone.
void ForgetOutages(const IProtocol_V2& server);
