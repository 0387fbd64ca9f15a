#include "filesystem/uploads/server_copy.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>

#include "common/rfc3339.h"
#include "filesystem/item/item_record.h"

bool ServerCopy::IsKnown(const _FS_FILE_V2& found, bool only_whole) const {
  if (found.attr & kAttrFolder) return false;
  return std::ranges::any_of(versions, [&](const FileVersion& known) {
    if (found.size != known.size || (only_whole && known.is_leftover)) return false;
    if (known.mtime.empty() || known.mtime == found.mtime) return true;
    if (known.is_assumed) {
      const auto assumed = ParseRFC3339(known.mtime), stored = ParseRFC3339(found.mtime);
      if (assumed && stored && std::abs(*assumed - *stored) <= 1) return true;
    }
    return known.is_rounded &&
           (SameServerTime(found.mtime, known.mtime) || IsAnHourOff(found.mtime, known.mtime));
  });
}

AERROR ServerCopy::CheckContent(IProtocol_V2& protocol, const std::string& id,
                                const _FS_FILE_V2& found, const std::shared_ptr<_FS_HANDLE>& handle,
                                bool* is_whole) const {
  if (found.attr & kAttrFolder) return AERROR::ALREADY_EXISTS;
  for (const SentContent& content : sent | std::views::reverse) {
    const AERROR result = content.Compare(protocol, id, found.size, handle, is_whole);
    if (result != AERROR::ALREADY_EXISTS) return result;
  }
  return AERROR::ALREADY_EXISTS;
}
