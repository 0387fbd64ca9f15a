// Many services delete a folder with all that is in it, also with what no listing shows. So whoever
// has a folder deleted says whether its content is meant too.
#pragma once

#include "common/records.h"

// Of DeleteDirectory's record. Without it only an empty folder goes (DIR_NOT_EMPTY): the service
// says whether it is, wherever it can.
inline constexpr unsigned kAttrWithContent = 0x800;

inline bool GoesWithContent(const _FS_FILE_V1& folder) { return folder.attr & kAttrWithContent; }
