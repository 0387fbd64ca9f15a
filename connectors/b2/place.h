// Ids, and the records of the items that they name:
//
//   ""                 the root
//   bucketId           a bucket
//   bucketId/a/b       a folder, which exists only through the names that begin with "a/b/"
//   bucketId/fileId    a version of a file
#pragma once

#include <string>
#include <string_view>

#include "common/json_object.h"
#include "common/records.h"

namespace b2 {

// The empty object that keeps a folder in existence.
inline constexpr char kPlaceholder[] = ".bzEmpty";

struct Place {
  static Place Of(std::string_view id);

  std::string id() const { return rest.empty() ? bucket : bucket + '/' + rest; }
  // Of a bucket or folder: how the names in it begin.
  std::string prefix() const { return rest.empty() ? rest : rest + '/'; }

  std::string bucket;
  std::string rest;
};

// Whether a file in a bucket may have this name, all of its path.
bool IsStorable(std::string_view name);

// Buckets and folders have no times of their own; they get the present one.
void DescribeFolder(std::string id, std::string name, _FS_FILE_V2* record);
// From the service's description of a version. Throws when that is unreadable.
void DescribeFile(const std::string& bucket, const JsonObject& version, _FS_FILE_V2* record);
void TakeSizeAndTimes(const JsonObject& version, _FS_FILE_V2* record);

}  // namespace b2
