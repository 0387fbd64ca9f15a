#pragma once

#include <ctime>
#include <string>
#include <utility>

#include "common/records.h"
#include "common/rfc3339.h"
#include "common/virtual_item.h"

// For the look-up of a root of which the service has no record: a nameless folder of this moment.
inline void DescribeRoot(_FS_FILE_V2* out) {
  out->name.clear();
  out->attr = kAttrFolder;
  out->ctime = out->atime = out->mtime = TimeToRFC3339(std::time(nullptr));
}

// A made-up folder of this moment.
inline _FS_FILE_V2 VirtualFolder(std::string id, std::string name) {
  _FS_FILE_V2 folder;
  DescribeRoot(&folder);
  folder.id = std::move(id);
  folder.name = std::move(name);
  folder.attr |= kAttrVirtual;
  return folder;
}
