// FTP, SFTP and the local folder list a link to a folder as a folder. Whoever deletes a tree must
// not descend into one, not even when the link itself refuses to go: that would empty its target.
#pragma once

#include "common/records.h"

// The `ctx` of such an item in a listing: the only one that a host reads.
inline constexpr char kFolderLinkContext[] = "link";

inline void MarkAsLink(_FS_FILE_V1& item) {
  if (item.attr & kAttrFolder) item.ctx = kFolderLinkContext;
}
