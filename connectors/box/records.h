#pragma once

#include <string>

#include "common/json_object.h"
#include "common/records.h"

namespace BOX {

// What FillData needs of an item besides its type and id, which Box always sends.
inline constexpr char kRecordFields[] =
    "content_created_at,content_modified_at,size,name,permissions";

// Fills `out` from one of Box's items. False for what is neither file nor folder, such as a web
// link. Throws when a member is missing. In both cases `out` stays as it was.
bool FillData(const JsonObject& item, _FS_FILE_V2* out);

// A time in the one form that Box takes, "2024-03-10T09:30:00+00:00"; any other text unchanged.
std::string BoxTimestamp(const std::string& text);

}  // namespace BOX
