#pragma once

#include "common/rfc3339.h"
#include "connectors/ftpcore/listing_line.h"

namespace _FTP {

// "name|kind|size|time", or "-" for a line that is no entry.
inline std::string AsText(const std::optional<ListedItem>& item) {
  if (!item) return "-";
  const char* kinds[] = {"file", "folder", "link"};
  const std::string time = TimeToRFC3339(item->time);
  return item->name + "|" + kinds[static_cast<int>(item->kind)] + "|" + std::to_string(item->size) +
         "|" + time.substr(0, time.find('.'));
}

}  // namespace _FTP
