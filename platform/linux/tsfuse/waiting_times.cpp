#include "platform/linux/tsfuse/waiting_times.h"

#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "platform/process.h"

namespace platform::tsfuse {
namespace {

// The kernel takes no time to give the next one his turn.
constexpr std::chrono::seconds kBreak{1};

// The earliest time when that can't be read. The kernel cuts it to a tick, and who was started in
// that one hasn't waited.
TimePoint StartOf(pid_t thread) {
  const std::string ticks = ProcessStart(thread);
  timespec now;
  if (ticks.empty() || clock_gettime(CLOCK_BOOTTIME, &now) != 0) return TimePoint::min();
  const double age = now.tv_sec + now.tv_nsec / 1e9 -
                     (std::strtod(ticks.c_str(), nullptr) + 1) / sysconf(_SC_CLK_TCK);
  return Now() -
         std::chrono::duration_cast<TimePoint::duration>(std::chrono::duration<double>(age));
}

}  // namespace

void WaitingTimes::BeginTurn() {
  const TimePoint now = Now();
  std::lock_guard lock(mutex_);
  if (turns_++ == 0 && now - free_since_ > kBreak) busy_since_ = now;
}

void WaitingTimes::EndTurn() {
  const TimePoint now = Now();
  std::lock_guard lock(mutex_);
  if (--turns_ == 0) free_since_ = now;
}

RequestTimes WaitingTimes::TimesOf(pid_t thread) const {
  const TimePoint start = StartOf(thread);
  std::lock_guard lock(mutex_);
  return {.crowd_since = busy_since_, .asked_after = std::max(busy_since_, start)};
}

}  // namespace platform::tsfuse
