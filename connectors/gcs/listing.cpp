// Listing buckets and folders, and looking items up.
#include <ranges>
#include <set>

#include "common/log.h"
#include "connectors/gcs/gcs.h"

namespace GOOGLECLOUDSTORAGE {

AERROR GoogleCloudStorage::GetFileList(const char* id, IFileList* sink, char** msg) {
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  const ExplainRefusals explain(msg);
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, id);
  const Location folder(id);
  return folder.bucket.empty() ? GetBucketList(*sink) : GetObjectList(folder, *sink);
}

AERROR GoogleCloudStorage::ListPages(const char* name, const std::string& url,
                                     const CURLImpl::Arguments& arguments, const PageReader& read) {
  std::string token;
  const auto ask = [&](CURLImpl& curl) {
    for (const auto& [key, value] : arguments) curl.AddQuery(key, value);
    if (!token.empty()) curl.AddQuery("pageToken", token);
    return Get(curl, url);
  };
  return Ask(name, ask, OnJson([&](const JsonObject& page) {
               token = page.TextAt("nextPageToken");
               return read(page) && !token.empty() ? AERROR::RETRY : AERROR::SUCCESS;
             }));
}

AERROR GoogleCloudStorage::GetBucketList(IFileList& sink) {
  const auto read = [&](const JsonObject& page) {
    const std::vector<JsonObject> buckets = page.ItemsAt("items");
    for (const JsonObject& bucket : std::views::reverse(buckets)) {
      if (!bucket.Find("name") || !bucket.Find("timeCreated")) continue;
      _FS_FILE_V2 record;
      FillDataBucket(bucket, &record);
      sink.AddFile(&record);
    }
    return true;
  };
  return ListPages("GetBucketList", api_ + "/b", {{"project", project_id_}}, read);
}

// A marker comes as an item and as a prefix, maybe on different pages, so the folders without one
// are known only at the end.
AERROR GoogleCloudStorage::GetObjectList(const Location& folder, IFileList& sink) {
  const std::string prefix = folder.Prefix();
  std::set<std::string> prefixes;
  std::set<std::string> taken = {prefix, prefix + "/"};  // neither would have a name
  const auto read = [&](const JsonObject& page) {
    for (const JsonObject& each : page.ItemsAt("prefixes")) prefixes.insert(each);
    const std::vector<JsonObject> objects = page.ItemsAt("items");
    for (const JsonObject& object : std::views::reverse(objects)) {
      const std::string name = object.GetObject("name");
      if (name == prefix || name == prefix + "/") continue;
      _FS_FILE_V2 record;
      FillData(folder.bucket, object, &record);
      sink.AddFile(&record);
      taken.insert(name.ends_with('/') ? name : name + "/");  // a file hides its namesake
    }
    return true;
  };
  const AERROR result = ListPages(
      "GetObjectList", UrlOf(Location(folder.bucket)) + "/o",
      {{"prefix", prefix}, {"delimiter", "/"}, {"includeTrailingDelimiter", "true"}}, read);
  if (result != AERROR::SUCCESS) return result;
  for (const std::string& name : prefixes) {
    if (taken.contains(name)) continue;
    const std::string id = folder.bucket + "/" + name;
    _FS_FILE_V2 record;
    FillFolder(id, folder_times_.TimeOf(id), &record);
    sink.AddFile(&record);
  }
  return AERROR::SUCCESS;
}

// At any depth, and with the folder's own marker.
AERROR GoogleCloudStorage::ListTree(const Location& folder, std::vector<StoredObject>& objects) {
  const auto read = [&](const JsonObject& page) {
    for (const JsonObject& object : page.ItemsAt("items")) {
      const std::string name = object.GetObject("name");
      objects.push_back({folder.bucket + "/" + name, name.ends_with('/')});
    }
    return true;
  };
  return ListPages("GetObjectList", UrlOf(Location(folder.bucket)) + "/o",
                   {{"prefix", folder.Prefix()}}, read);
}

AERROR GoogleCloudStorage::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id) return AERROR::INVALID_NAME;
  if (!out) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s]", __func__, id);
  const Location location(id);
  if (location.bucket.empty()) {
    out->id = out->name = "";
    out->attr = kAttrFolder;
    out->size = 0;
    return AERROR::SUCCESS;
  }
  const bool may_be_folder = location.name.ends_with('/') || !(out->attr & kAttrFile);
  const AERROR result = LookUp(location, out);
  return result == AERROR::FILE_NOT_FOUND && location.IsObject() && may_be_folder
             ? LookUpFolder(location, out)
             : result;
}

AERROR GoogleCloudStorage::LookUp(const Location& location, _FS_FILE_V2* out) {
  const auto read = [&](const JsonObject& resource) {
    location.IsObject() ? FillData(location.bucket, resource, out) : FillDataBucket(resource, out);
  };
  return Ask("GetFileInfo", [&](CURLImpl& curl) { return Get(curl, UrlOf(location)); },
             OnJson(read), {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

// A folder without a marker exists for as long as anything lies in it.
AERROR GoogleCloudStorage::LookUpFolder(const Location& folder, _FS_FILE_V2* out) {
  bool empty = true;
  const auto read = [&](const JsonObject& page) { return empty = page.ItemsAt("items").empty(); };
  const Location bucket(folder.bucket);
  const AERROR result = ListPages("GetFileInfo", UrlOf(bucket) + "/o",
                                  {{"prefix", folder.Prefix()}, {"maxResults", "1"}}, read);
  if (result != AERROR::SUCCESS) {
    _FS_FILE_V2 record;
    return LookUp(bucket, &record) == AERROR::FILE_NOT_FOUND ? AERROR::FILE_NOT_FOUND : result;
  }
  if (empty) return AERROR::FILE_NOT_FOUND;
  const std::string id = folder.bucket + "/" + folder.Prefix();
  FillFolder(id, folder_times_.TimeOf(id), out);
  return AERROR::SUCCESS;
}

}  // namespace GOOGLECLOUDSTORAGE
