// FTP, SFTP and the local folder list a link to a folder as a folder. Whoever deletes a tree must
// not descend into one, not even when the link itself refuses to go: that would empty its target.
// Some FTP servers don't tell a link at all. So there a folder is emptied only after
// DeleteDirectory has failed, and not with ACCESS_DENIED: what may not go even when empty can be
// such a link. A new file must not take the place of a link to a file either: its target would stay
// as it was.
#pragma once

#include "common/records.h"

// The `ctx` of such an item in a listing: the only one that a host reads.
inline constexpr char kLinkContext[] = "link";

inline void MarkAsLink(_FS_FILE_V1& item) { item.ctx = kLinkContext; }
