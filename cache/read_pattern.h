#pragma once

#include <vector>

#include "cache/link_meter.h"
#include "cache/space.h"
#include "common/range_set.h"
#include "platform/clock.h"

namespace cache {

// Fetches begin and end at multiples of this, where bytes are missing.
inline constexpr long long kSectorSize = 16 * kKiB;

// Follows how one file is being read and says what is worth fetching unasked. Not thread-safe.
//
// Reads that continue each other, roughly in order, form a run. Once that is longer than a look
// into the file, what lies ahead of it is wanted, the more the longer it is. Other reads are
// scattered. When those keep missing and the waiting costs a fair part of what all the rest of the
// file would, all the rest is wanted: a sweep.
class ReadPattern {
 public:
  // Fetches of `length` bytes that begin in `area`.
  struct Wish {
    Range area;
    long long length;
  };

  ReadPattern(const LinkMeter& link, const Space& space) : link_(link), space_(space) {}

  // `reader` tells the file's readers apart; `missed` says that bytes of the range are missing.
  // Gives the length to which a fetch for this read should be extended.
  long long NoteRead(Range range, const void* reader, bool missed);

  std::vector<Wish> Wishes(long long missing_bytes) const;  // The most urgent first.
  bool WantsSweep(long long missing_bytes) const;
  long long LongRange() const;

  void Reset();

 private:
  struct Run {
    Range span;
    long long bytes = 0;  // What was read of the span.
    const void* reader = nullptr;
    long long reads = 0;
    bool left = false;  // Its reader has jumped elsewhere.
  };

  static bool Continues(const Run& run, Range range);
  Run TakeRunOf(Range range);
  static long long Covered(const Run& run);
  static bool ReadsOn(const Run& run);
  Wish WishOf(const Run& run) const;
  void NoteScattered(bool missed);

  const LinkMeter& link_;
  const Space& space_;

  std::vector<Run> runs_;  // The one read last comes last.
  int scattered_misses_ = 0;
  platform::TimePoint last_scattered_read_;
};

}  // namespace cache
