#include "common/range_set.h"

#include <iterator>

void RangeSet::Add(Range range) {
  if (range.empty()) return;
  auto piece = FirstEndingAfter(range.begin - 1);
  while (piece != pieces_.end() && piece->first <= range.end) {
    range = {std::min(range.begin, piece->first), std::max(range.end, piece->second)};
    total_ -= piece->second - piece->first;
    piece = pieces_.erase(piece);
  }
  pieces_.emplace_hint(piece, range.begin, range.end);
  total_ += range.length();
}

void RangeSet::Remove(Range range) {
  if (range.empty()) return;
  auto piece = FirstEndingAfter(range.begin);
  while (piece != pieces_.end() && piece->first < range.end) {
    const Range old = {piece->first, piece->second};
    piece = pieces_.erase(piece);
    if (old.begin < range.begin) pieces_.emplace_hint(piece, old.begin, range.begin);
    if (old.end > range.end) pieces_.emplace_hint(piece, range.end, old.end);
    total_ -= old.Within(range).length();
  }
}

Range RangeSet::FirstGap(Range within) const {
  auto piece = FirstEndingAfter(within.begin);
  if (piece != pieces_.end() && piece->first <= within.begin) within.begin = (piece++)->second;
  if (piece != pieces_.end()) within.end = std::min(within.end, piece->first);
  return within.empty() ? Range{} : within;
}

std::vector<Range> RangeSet::Gaps(Range within) const {
  std::vector<Range> gaps;
  for (Range gap = FirstGap(within); !gap.empty(); gap = FirstGap({gap.end, within.end})) {
    gaps.push_back(gap);
  }
  return gaps;
}

std::vector<Range> RangeSet::Parts(Range within) const {
  std::vector<Range> parts;
  for (auto piece = FirstEndingAfter(within.begin); piece != pieces_.end(); ++piece) {
    const Range part = within.Within({piece->first, piece->second});
    if (part.empty()) break;
    parts.push_back(part);
  }
  return parts;
}

RangeSet::Pieces::const_iterator RangeSet::FirstEndingAfter(long long offset) const {
  const auto next = pieces_.upper_bound(offset);
  if (next != pieces_.begin() && std::prev(next)->second > offset) return std::prev(next);
  return next;
}
