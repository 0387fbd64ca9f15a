// Ids, paths and records. A path is a container's name, then "/" and an object's name exactly as
// the server has it; the account's is empty. A file's id is its path, a folder's its path and "/".
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "common/http/curl_result.h"
#include "common/json_object.h"
#include "common/records.h"

namespace SWIFT {

// The content type of a placeholder: the empty object that stands for the folder of its name.
inline constexpr char kDirectoryType[] = "application/directory";

// An id from the host, without the slashes around it and with none doubled. A backslash is a
// character like any other.
std::string PathOf(std::string_view id);
// Nothing when `name` cannot be one step of a path.
std::optional<std::string> PathIn(std::string_view folder_id, std::string_view name);
// Empty for the account.
std::string FolderId(const std::string& path);
std::string ContainerOf(const std::string& path);
// Empty for the account and for a container.
std::string ObjectOf(const std::string& path);
inline bool IsObject(const std::string& path) { return !ObjectOf(path).empty(); }

// One member of a listing: a container, an object, or the prefix that deeper objects share.
struct Entry {
  explicit Entry(const JsonObject& member);

  std::string name;  // as sent
  bool subdir = false;
  bool folder = false;
  long long size = 0;
  std::string time;   // as the item's own "Last-Modified" tells it; empty for a prefix
  std::string stamp;  // the same as sent, to the microsecond
};

// These read the answer to a request for one item.
bool IsPlaceholder(const _CURLRTN& answer);
std::string LastModified(const _CURLRTN& answer);  // empty when it has none

// Sets id, kind and times; an empty `time` leaves the times alone.
void DescribeFile(const std::string& path, const std::string& time, _FS_FILE_V2* record);
void DescribeFolder(const std::string& path, const std::string& time, _FS_FILE_V2* record);

}  // namespace SWIFT
