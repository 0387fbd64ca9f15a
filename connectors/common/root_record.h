#pragma once

#include <ctime>

#include "common/records.h"
#include "common/rfc3339.h"

// Beside kAttrFolder: the connector has made the folder up. No host reads it.
inline constexpr unsigned kAttrVirtual = 0x40;

// For the look-up of a root of which the service has no record: a nameless folder of this moment.
inline void DescribeRoot(_FS_FILE_V2* out) {
  out->name.clear();
  out->attr = kAttrFolder;
  out->ctime = out->atime = out->mtime = TimeToRFC3339(std::time(nullptr));
}
