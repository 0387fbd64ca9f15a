#include "cache/link_meter.h"

#include <algorithm>

#include "common/range_set.h"

namespace cache {
namespace {

// One slow answer is mostly a log-in or a busy moment, so the latency falls at once but rises
// slowly.
constexpr double kLatencyRise = 1.25;
constexpr double kWeightOfThePast = 0.5;
constexpr long long kLeastMeasurable = 512 * kKiB;

// Some servers limit each connection, and there several are faster: at twice this rate, copies from
// them would take twice as long.
constexpr double kSlowRate = 128 * kKiB;

constexpr Seconds kLongRangeTime{0.25};
constexpr double kLongRangeLatencies = 10;
constexpr long long kLongestUnmeasuredRange = 4 * kMiB;
constexpr Seconds kSlowDownload{1};
constexpr double kShortestLongRange = kMiB;
constexpr double kLongestRange = 32 * kMiB;

}  // namespace

void LinkMeter::NoteFirstPiece(Seconds wait) {
  std::lock_guard lock(mutex_);
  latency_ = latency_ > 0 ? std::min(wait.count(), latency_ * kLatencyRise) : wait.count();
}

void LinkMeter::NoteRest(long long bytes, Seconds time) {
  if (bytes < kLeastMeasurable || time <= Seconds::zero()) return;
  std::lock_guard lock(mutex_);
  recent_bytes_ = recent_bytes_ * kWeightOfThePast + static_cast<double>(bytes);
  recent_time_ = recent_time_ * kWeightOfThePast + time;
  rate_ = recent_bytes_ / recent_time_.count();
}

void LinkMeter::NoteWhole(long long bytes, Seconds time) {
  std::lock_guard lock(mutex_);
  const auto size = static_cast<double>(bytes);
  // So much the line carries at least.
  if (rate_ > 0 && size > rate_ * time.count() && time > Seconds::zero()) {
    recent_bytes_ = size;
    recent_time_ = time;
    rate_ = size / time.count();
  }
  if (rate_ > 0 || bytes < unmeasured_range_ / 2) return;
  if (time >= kSlowDownload) {
    rate_ = size / time.count();  // Until NoteRest knows better.
  } else {
    unmeasured_range_ = std::min(unmeasured_range_ * 2, kLongestUnmeasuredRange);
  }
}

std::optional<double> LinkMeter::bytes_per_second() const {
  const double rate = rate_;
  return rate > 0 ? std::optional(rate) : std::nullopt;
}

bool LinkMeter::IsSlow() const { return bytes_per_second().value_or(kSlowRate) < kSlowRate; }

long long LinkMeter::LongRange() const {
  const auto rate = bytes_per_second();
  if (!rate) return unmeasured_range_;
  const Seconds time = std::max(kLongRangeTime, latency() * kLongRangeLatencies);
  return static_cast<long long>(
      std::clamp(*rate * time.count(), kShortestLongRange, kLongestRange));
}

}  // namespace cache
