#include "filesystem/uploads/server_copy.h"

#include <algorithm>
#include <ranges>

#include "common/records.h"

bool ServerCopy::IsKnown(const _FS_FILE_V2& found, bool only_whole) const {
  if (found.attr & kAttrFolder) return false;
  return std::ranges::any_of(versions, [&](const FileVersion& known) {
    if (only_whole && known.is_leftover) return false;
    // What the server tells no time of is known only by its content.
    if (found.mtime.empty() && !known.mtime.empty()) return false;
    return known.Matches({found.size, found.mtime});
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
