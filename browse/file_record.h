// One remote item as JSON, the form in which the caller gets it and gives it back.
#pragma once

#include <string>

#include "common/json_object.h"
#include "common/records.h"

namespace tsbr {

inline bool IsDirectory(const _FS_FILE_V2& file) { return file.attr & kAttrFolder; }

JsonObject FileToJson(const _FS_FILE_V2& file);
// False unless the text is an object with an id.
[[nodiscard]] bool JsonToFile(const char* json, _FS_FILE_V2* file);
char* NotAFileEntry();

// The member when it is a text, else empty.
std::string TextOnly(const JsonObject& object, const char* path);

}  // namespace tsbr
