// Drive's file resources as item records.
#pragma once

#include <string>
#include <string_view>

#include "common/json_object.h"
#include "common/records.h"

namespace GOOGLE {

inline constexpr char kFolderType[] = "application/vnd.google-apps.folder";

// What to ask for; Drive sends little more than id and name otherwise.
inline const std::string kRecordFields =
    "id,mimeType,createdTime,modifiedTime,size,webViewLink,version,name,shared,parents,"
    "capabilities(canAddChildren,canDelete,canModifyContent)";
inline const std::string kRecordAndTrashFields = kRecordFields + ",trashed,explicitlyTrashed";

// Folders that exist on the drive only. Nothing can be stored in them, and they cannot be changed.
inline constexpr char kVirtualRootId[] = "virtual_root";
inline constexpr char kSharedId[] = "shared";
inline constexpr char kTeamDrivesId[] = "teamdrive";
bool IsVirtualId(std::string_view id);
_FS_FILE_V2 MadeUpFolder(std::string id, std::string name);

// A Google document has no bytes, whatever size is told. It becomes a link file with kAttrVirtual,
// whose content is the record's `ctx`. False, with `out` untouched, for what can be neither file
// nor folder, such as a shortcut.
[[nodiscard]] bool FillData(const JsonObject& item, _FS_FILE_V2* out);

// The search for what lies in the folder, or did before it was put into the bin.
std::string InFolder(std::string id);

// For the files that Drive would otherwise take for ZIP archives; empty for all others.
std::string OfficeTypeOf(std::string_view name);

}  // namespace GOOGLE
