// Byte ranges of a file, and sets of them.
#pragma once

#include <algorithm>
#include <map>
#include <vector>

inline constexpr long long kKiB = 1024;
inline constexpr long long kMiB = 1024 * kKiB;

// From `begin` up to, but without, `end`.
struct Range {
  long long begin = 0;
  long long end = 0;

  bool empty() const { return end <= begin; }
  long long length() const { return empty() ? 0 : end - begin; }
  bool Contains(long long offset) const { return begin <= offset && offset < end; }
  bool Overlaps(Range other) const { return !Within(other).empty(); }
  Range Within(Range other) const {
    return {std::max(begin, other.begin), std::min(end, other.end)};
  }
  bool operator==(const Range&) const = default;
};

// Ends far enough below the largest number that a fetch's length can be added to any offset.
inline constexpr Range kAnyFile = {0, 1LL << 62};

// Exact to the byte, and its size follows the number of pieces, not their length.
class RangeSet {
 public:
  void Add(Range range);
  void Remove(Range range);

  long long total() const { return total_; }

  // What of `within` is not in the set, and what is; in ascending order.
  Range FirstGap(Range within) const;
  std::vector<Range> Gaps(Range within) const;
  std::vector<Range> Parts(Range within) const;

 private:
  using Pieces = std::map<long long, long long>;  // Begin to end; no two touch.

  Pieces::const_iterator FirstEndingAfter(long long offset) const;

  Pieces pieces_;
  long long total_ = 0;
};
