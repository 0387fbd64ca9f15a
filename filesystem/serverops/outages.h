// Which results leave open whether the server is there. ServerReturn remembers when it was.
#pragma once

#include <chrono>

#include "common/aerror.h"
#include "platform/clock.h"

// Many connectors have no other words for a line that breaks.
bool MayBeOutage(AERROR result);
// No answer, "busy", a broken line, a call that has waited too long for its turn, or a server that
// refuses the sign-in for now, or won't speak with us before the user has signed in anew or trusted
// its certificate: it says nothing of the item, so whatever was promised is still to be done.
bool IsNoWord(AERROR result);

// When something was asked for.
struct Moment {
  platform::TimePoint time = platform::Now();
  std::chrono::nanoseconds slept_before = platform::TotalSleep();

  auto operator<=>(const Moment&) const = default;
};
