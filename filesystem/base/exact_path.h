// The one spelling of a path on the drive that lookups, locks and the negative cache use.
#pragma once

#include <string>
#include <string_view>

#include "platform/export.h"

// Lower-cased (unless `keep_case`), with backslashes as slashes, without empty, "." and ".."
// components and without a leading or trailing slash. The root, and null, give the empty text.
std::string ToExactPath(const char* path, bool keep_case = false);
std::string ToExactPath(std::wstring_view path, bool keep_case = false);  // In UTF-8.

// The text after the last slash.
std::string_view GetObjectName(std::string_view path);
// The text after the last of any of `separators`; empty when either is null.
std::string GetObjectName(const char* path, const char* separators);
std::wstring GetObjectName(const wchar_t* path, const wchar_t* separators);
// The text before the last slash; empty without one.
std::string_view GetParentPath(std::string_view path);

// The desktop's trash folder in the root, and what lies below it.
TS_VISIBLE bool IsMountTrashPath(std::string_view exact_path);
// That, and the desktop's event log: no operation shows or makes these.
TS_VISIBLE bool IsHiddenMountPath(std::string_view exact_path);
