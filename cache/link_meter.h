#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>
#include "common/range_set.h"

namespace cache {

using Seconds = std::chrono::duration<double>;

// What a drive's downloads have shown of the way to its server. Thread-safe.
class LinkMeter {
 public:
  using Clock = std::chrono::steady_clock;

  void NoteArrival() { last_arrival_ = Clock::now(); }  // Of bytes, in any download.
  void NoteFirstPiece(Seconds wait);
  void NoteRest(long long bytes, Seconds time);  // What followed the first piece.
  // All of a download. Until the rate is known, that says whether a longer one may be tried.
  void NoteWhole(long long bytes, Seconds time);

  Clock::time_point last_arrival() const { return last_arrival_; }

  // What a request costs before anything arrives; zero until one was made.
  Seconds latency() const { return Seconds(latency_); }

  // Of one download; nothing until a long one was made.
  std::optional<double> bytes_per_second() const;
  bool IsSlow() const;  // So that one download more would only slow down the others.

  // Long enough to make the latency count for little, short enough that a reader who needs its last
  // byte is not kept long.
  long long LongRange() const;

 private:
  std::atomic<double> latency_ = 0;
  std::atomic<double> rate_ = 0;
  std::atomic<long long> unmeasured_range_ = 256 * kKiB;

  std::atomic<Clock::time_point> last_arrival_{Clock::time_point()};

  std::mutex mutex_;
  double recent_bytes_ = 0;
  Seconds recent_time_{0};
};

}  // namespace cache
