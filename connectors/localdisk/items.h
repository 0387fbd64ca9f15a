// Between ids and records on one side, and the disk on the other.
#pragma once

#include <string>

#include "common/aerror.h"
#include "common/records.h"
#include "platform/unique_fd.h"

namespace LOCALDISK {

// The id without empty components, "." and "..".
std::string GetPath(const std::string& id);

// What an errno from reaching an item means. Only an item that is truly absent is "not found".
AERROR LookUpError(int error);

// Fills the record of the item whose name it has, in the folder with the id `parent`.
AERROR FillData(const std::string& parent, _FS_FILE_V2* record);

// Succeeds for a regular file or a folder; devices, pipes and sockets count as missing.
AERROR CheckItem(const std::string& path);

// In a folder that users share, another's link may lead to this user's own files, which would go
// when he deletes what looks like the other's folder, or saves over what looks like his file.
bool IsAnothers(const std::string& link);

// Whether he who has made the link, in the open folder, can read the open file to which it leads:
// then it tells him and those around nothing that he couldn't have copied there. Where that isn't
// known, and for root, whose drives others may read, the file must be open to all.
bool IsOpenToItsMaker(const std::string& link, const platform::UniqueFd& folder,
                      const platform::UniqueFd& file);

}  // namespace LOCALDISK
