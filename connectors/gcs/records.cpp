#include "connectors/gcs/records.h"

#include "common/path.h"
#include "connectors/common/item_path.h"

namespace GOOGLECLOUDSTORAGE {

Location::Location(std::string_view id) { split_container_name(id, bucket, name); }

Location Inside(std::string_view folder, std::string_view name) {
  return Location(remove_duplicated_slashes(JoinPath(folder, name)));
}

void FillData(const std::string& bucket, const JsonObject& object, _FS_FILE_V2* out) {
  const std::string name = object.GetObject("name");
  // Of this generation. "updated" also changes with its labels and its storage class.
  const std::string time = object.GetObject("timeCreated");
  const bool marker = name.ends_with('/');
  FillFolder(bucket + "/" + name, time, out);
  if (marker) return;
  out->attr = kAttrFile;
  out->size = object.NumberAt("size");  // An empty object may lack it.
}

void FillDataBucket(const JsonObject& bucket, _FS_FILE_V2* out) {
  FillFolder(bucket.GetObject("name"), bucket.GetObject("timeCreated"), out);
}

void FillFolder(const std::string& id, const std::string& time, _FS_FILE_V2* out) {
  out->id = id;
  out->name = LeafName(id);
  out->attr = kAttrFolder;
  out->size = 0;
  out->ctime = out->atime = out->mtime = time;
}

}  // namespace GOOGLECLOUDSTORAGE
