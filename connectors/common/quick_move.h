#pragma once

#include "common/records.h"

// Whether a server should rename the item within moments. Some have to copy what they move, and
// must not be asked again while they do.
inline bool IsQuickMove(const _FS_FILE_V2& item) {
  constexpr long long kLargest = 16 * 1024 * 1024;
  return !(item.attr & kAttrFolder) && item.size <= kLargest;
}
