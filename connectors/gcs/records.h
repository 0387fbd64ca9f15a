// Ids, and the service's resources as item records.
#pragma once

#include <string>
#include <string_view>

#include "common/json_object.h"
#include "common/records.h"

namespace GOOGLECLOUDSTORAGE {

// An id taken apart. The name stays exactly as it is: "a//b" and "a/b" are two objects.
struct Location {
  explicit Location(std::string_view id);

  bool IsObject() const { return !bucket.empty() && !name.empty(); }
  std::string Id() const { return name.empty() ? bucket : bucket + "/" + name; }
  // What the names of all objects in this folder begin with.
  std::string Prefix() const { return name.empty() || name.ends_with('/') ? name : name + "/"; }

  std::string bucket;
  std::string name;  // empty for the bucket itself
};

// Where something new called `name` goes. In the root that is a bucket.
Location Inside(std::string_view folder, std::string_view name);

// These throw an AERROR, with `out` untouched, for a resource that lacks a member.
void FillData(const std::string& bucket, const JsonObject& object, _FS_FILE_V2* out);
void FillDataBucket(const JsonObject& bucket, _FS_FILE_V2* out);

void FillFolder(const std::string& id, const std::string& time, _FS_FILE_V2* out);

}  // namespace GOOGLECLOUDSTORAGE
