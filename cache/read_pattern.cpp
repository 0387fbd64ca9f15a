#include "cache/read_pattern.h"

#include <algorithm>
#include <ranges>

namespace cache {
namespace {

constexpr size_t kMostRuns = 32;

// The kernel has several reads under way on different threads, so they overtake each other.
constexpr long long kReadsOutOfOrder = 2;
constexpr long long kLongestStride = 128 * kKiB;
constexpr long long kReadsThatShowAStride = 4;  // Fewer may lie close together by chance.
constexpr long long kLongestStepBack = 512 * kKiB;

// As a file manager takes of a photo for its small picture. The kernel makes several reads of it,
// and asks for about twice as much.
constexpr long long kGlance = 512 * kKiB;
constexpr long long kHeadSize = 64 * kKiB;  // Who reads a file's first bytes mostly reads on.
constexpr long long kAheadPerByteCovered = 4;
constexpr long long kLongRangesAhead = 3;

constexpr int kLeastMissesForSweep = 4;
constexpr std::chrono::seconds kScatterPause{2};  // After this the reader counts as gone.
constexpr long long kSweepShareOfLimit = 4;
// A sweep may take this many times the bytes, or else the time, that the misses have cost so far.
constexpr long long kSweepBytesFactor = 8;
constexpr double kSweepTimeFactor = 16;
// A nearer server answers single reads about as fast as a sweep would get to them.
constexpr Seconds kDistantServer{0.0005};
// Hopeful on purpose: a sweep's first range measures the link, and a slow one ends the sweep.
constexpr double kUnmeasuredRate = 256 * kMiB;

}  // namespace

long long ReadPattern::NoteRead(Range range, const void* reader, bool missed) {
  Run run = TakeRunOf(range);
  run.span = {std::min(run.span.begin, range.begin), std::max(run.span.end, range.end)};
  run.bytes = std::min(run.bytes + range.length(), run.span.length());
  ++run.reads;
  run.reader = reader;
  run.left = false;
  for (Run& other : runs_) other.left |= other.reader == reader;
  if (runs_.size() == kMostRuns) runs_.erase(runs_.begin());
  runs_.push_back(run);

  if (ReadsOn(run)) return WishOf(run).length;
  if (run.reads > 1) return 0;
  NoteScattered(missed);
  return range.begin == 0 ? kHeadSize : 0;
}

std::vector<ReadPattern::Wish> ReadPattern::Wishes(long long missing_bytes) const {
  std::vector<Wish> wishes;
  for (const Run& run : runs_ | std::views::reverse) {
    if (ReadsOn(run) && !run.left) wishes.push_back(WishOf(run));
  }
  if (WantsSweep(missing_bytes)) wishes.push_back({kAnyFile, LongRange()});
  return wishes;
}

bool ReadPattern::WantsSweep(long long missing_bytes) const {
  if (scattered_misses_ < kLeastMissesForSweep ||
      missing_bytes > space_.limit() / kSweepShareOfLimit ||
      platform::Now() - last_scattered_read_ > kScatterPause) {
    return false;
  }
  if (missing_bytes <= scattered_misses_ * kSectorSize * kSweepBytesFactor) return true;
  const Seconds latency = link_.latency();
  const Seconds sweep_time(static_cast<double>(missing_bytes) /
                           link_.bytes_per_second().value_or(kUnmeasuredRate));
  return latency >= kDistantServer && sweep_time <= latency * scattered_misses_ * kSweepTimeFactor;
}

// All that is fetched ahead of a reader must fit where an eviction has just made room, or it would
// be evicted before it is read.
long long ReadPattern::LongRange() const {
  return std::max(kSectorSize,
                  std::min(link_.LongRange(), space_.slack() / (kLongRangesAhead + 1)));
}

void ReadPattern::Reset() {
  runs_.clear();
  scattered_misses_ = 0;
}

bool ReadPattern::Continues(const Run& run, Range range) {
  const long long disorder = kReadsOutOfOrder * range.length();
  return range.begin <= run.span.end + std::max(disorder, kLongestStride) &&
         range.end >= run.span.end - std::max(disorder, kLongestStepBack) &&
         range.end >= run.span.begin - disorder;
}

// The longest run that the range continues, taken off the list, or else a new one.
ReadPattern::Run ReadPattern::TakeRunOf(Range range) {
  auto best = runs_.end();
  for (auto run = runs_.begin(); run != runs_.end(); ++run) {
    if (Continues(*run, range) && (best == runs_.end() || run->bytes > best->bytes)) best = run;
  }
  if (best == runs_.end()) return {.span = range};
  Run run = *best;
  runs_.erase(best);
  return run;
}

long long ReadPattern::Covered(const Run& run) {
  return run.reads < kReadsThatShowAStride ? run.bytes : run.span.length();
}

bool ReadPattern::ReadsOn(const Run& run) { return run.reads > 1 && Covered(run) > kGlance; }

ReadPattern::Wish ReadPattern::WishOf(const Run& run) const {
  const long long long_range = LongRange();
  const long long ahead =
      std::min(Covered(run) * kAheadPerByteCovered, long_range * kLongRangesAhead);
  // At least two fetches cover it, so that one is under way while the other is being read.
  return {{run.span.end, run.span.end + ahead}, std::min(ahead / 2, long_range)};
}

void ReadPattern::NoteScattered(bool missed) {
  const platform::TimePoint now = platform::Now();
  if (now - last_scattered_read_ > kScatterPause) scattered_misses_ = 0;
  last_scattered_read_ = now;
  if (missed) ++scattered_misses_;
}

}  // namespace cache
