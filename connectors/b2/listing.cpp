// Listing and looking up buckets, folders, files and versions.
#include "common/log.h"
#include "common/path.h"
#include "connectors/b2/b2.h"

using b2::Place;

namespace {

constexpr int kNamesPerPage = 1000;

// Throws when the answer has no such list: it must not pass for an empty one.
std::vector<JsonObject> ListAt(const JsonObject& answer, const char* member) {
  if (!answer[member].IsArray()) throw AERROR::JSON_ERROR;
  return answer.ItemsAt(member);
}

JsonObject FirstPage(const std::string& bucket, const std::string& prefix, int names) {
  return JsonOf({{"bucketId", bucket}, {"prefix", prefix}, {"maxFileCount", names}});
}

// Makes `request` ask for what follows `page`. RETRY, or SUCCESS after the last page.
AERROR TurnPage(const JsonObject& page, JsonObject& request) {
  const std::string name = page["nextFileName"], id = page["nextFileId"];
  request.Insert("startFileName", name);
  request.Remove("startFileId");
  if (!id.empty()) request.Insert("startFileId", id);
  return name.empty() ? AERROR::SUCCESS : AERROR::RETRY;
}

// False for what is not shown: placeholders, and entries without a name, such as the "a/" with
// which other tools mark a folder.
bool DescribeEntry(const Place& folder, const JsonObject& entry, _FS_FILE_V2* record) {
  const std::string prefix = folder.prefix(), path = entry["fileName"], origin = entry["action"];
  std::string name = path.substr(prefix.size());
  if (name.ends_with('/')) name.pop_back();
  if (name.empty()) return false;
  if (origin == "folder") {  // a file may have come about by "upload", "copy" or yet another way
    b2::DescribeFolder(Place{folder.bucket, prefix + name}.id(), name, record);
    return true;
  }
  b2::DescribeFile(folder.bucket, entry, record);
  record->name = name;
  return !name.ends_with(b2::kPlaceholder) || record->size > 0;
}

}  // namespace

AERROR BackBlazeB2::GetFileList(const char* id, IFileList* sink, char** msg) {
  if (!id || !sink) return AERROR::FAILED;
  const ExplainRefusals explain(msg);
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, id);
  const Place folder = Place::Of(id);
  if (!folder.bucket.empty()) return ListFolder(folder, sink);
  return ListBuckets([sink](const _FS_FILE_V2& bucket) { sink->AddFile(&bucket); });
}

AERROR BackBlazeB2::ListBuckets(const std::function<void(const _FS_FILE_V2&)>& visit) {
  const std::vector<std::string> only_buckets = session().only_buckets;
  if (only_buckets.empty()) return ListBucketsOf("", visit);
  // A limited key is refused unless it asks for one of its buckets.
  for (const std::string& bucket : only_buckets) {
    const AERROR result = ListBucketsOf(bucket, visit);
    if (result != AERROR::SUCCESS) return result;
  }
  return AERROR::SUCCESS;
}

AERROR BackBlazeB2::ListBucketsOf(const std::string& only_bucket,
                                  const std::function<void(const _FS_FILE_V2&)>& visit) {
  JsonObject request = JsonOf({{"accountId", session().account_id}});
  request["bucketTypes"].InsertArrayItem("all");
  if (!only_bucket.empty()) request.Insert("bucketId", only_bucket);
  const auto read = [&](const JsonObject& answer) {
    for (const JsonObject& bucket : ListAt(answer, "buckets")) {
      _FS_FILE_V2 record;
      b2::DescribeFolder(Place{bucket["bucketId"], TopFolder()}.id(), bucket["bucketName"],
                         &record);
      visit(record);
    }
  };
  return Call("GetFileList_BucketList", "b2_list_buckets", request, OnJson(read));
}

// The key's own prefix can be longer than that of the folder in which it ends.
std::string BackBlazeB2::ListedPrefix(const Place& folder) const {
  const std::string prefix = folder.prefix(), only_prefix = session().only_prefix;
  return only_prefix.starts_with(prefix) ? only_prefix : prefix;
}

AERROR BackBlazeB2::ListFolder(const Place& folder, IFileList* sink) {
  JsonObject request = FirstPage(folder.bucket, ListedPrefix(folder), kNamesPerPage);
  request.Insert("delimiter", "/");
  const auto read = [&](const JsonObject& page) {
    for (const JsonObject& entry : ListAt(page, "files")) {
      if (_FS_FILE_V2 record; DescribeEntry(folder, entry, &record)) sink->AddFile(&record);
    }
    return TurnPage(page, request);
  };
  return Call("GetFileList_ObjectList", "b2_list_file_names", request, OnJson(read));
}

AERROR BackBlazeB2::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  if (!id || !out) return AERROR::FAILED;
  const ExplainRefusals explain(msg);
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s]", "_GetFileInfo", id);
  if (!*id) {
    b2::DescribeFolder("", "", out);
    return AERROR::SUCCESS;
  }
  const Place item = Place::Of(id);
  if (item.bucket.empty()) return AERROR::FAILED;
  if (item.rest == TopFolder()) return FindBucket(item.id(), out);
  return out->attr & kAttrFolder ? FindFolder(item, out) : FindNewest(item, out);
}

AERROR BackBlazeB2::FindBucket(const std::string& id, _FS_FILE_V2* out) {
  bool found = false;
  const AERROR result = ListBuckets([&](const _FS_FILE_V2& bucket) {
    if (bucket.id != id) return;
    b2::DescribeFolder(bucket.id, bucket.name, out);
    found = true;
  });
  return result == AERROR::SUCCESS && !found ? AERROR::FILE_NOT_FOUND : result;
}

// Any name below the folder proves it, whether or not that is its placeholder.
AERROR BackBlazeB2::FindFolder(const Place& folder, _FS_FILE_V2* out) {
  JsonObject request = FirstPage(folder.bucket, folder.prefix(), 1);
  bool found = false;
  const auto read = [&](const JsonObject& page) {
    if (ListAt(page, "files").empty()) return TurnPage(page, request);
    b2::DescribeFolder(folder.id(), get_file_name(folder.rest), out);
    found = true;
    return AERROR::SUCCESS;
  };
  const AERROR result = Call("GetFileList_ObjectList", "b2_list_file_names", request, OnJson(read));
  return result == AERROR::SUCCESS && !found ? AERROR::FILE_NOT_FOUND : result;
}

// The host asks about the file, of which somebody may have stored a newer version than the id's.
AERROR BackBlazeB2::FindNewest(const Place& file, _FS_FILE_V2* out) {
  std::string name;
  const AERROR result =
      FindFile(file.rest, [&](const JsonObject& known) { name = known.GetObject("fileName"); });
  return result == AERROR::SUCCESS ? FindNamed({file.bucket, name}, out) : result;
}

AERROR BackBlazeB2::FindNamed(const Place& object, _FS_FILE_V2* out) {
  JsonObject request = FirstPage(object.bucket, object.rest, 1);
  bool found = false;
  const auto read = [&](const JsonObject& page) {
    const std::vector<JsonObject> files = ListAt(page, "files");
    if (files.empty()) return TurnPage(page, request);
    found = files[0].TextAt("fileName") == object.rest;
    if (found) b2::DescribeFile(object.bucket, files[0], out);
    return AERROR::SUCCESS;
  };
  const AERROR result = Call("_GetFileInfo", "b2_list_file_names", request, OnJson(read));
  return result == AERROR::SUCCESS && !found ? AERROR::FILE_NOT_FOUND : result;
}

AERROR BackBlazeB2::FindFile(const std::string& file_id, const Reader& read) {
  return Call("_GetFileInfo", "b2_get_file_info", JsonOf({{"fileId", file_id}}), OnJson(read),
              {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

// By name, and the newest version of each name first.
AERROR BackBlazeB2::ListVersions(const Place& item, bool is_file, std::vector<Version>* versions) {
  std::string prefix = item.prefix();
  if (is_file) {
    const auto read = [&](const JsonObject& file) { prefix = file.GetObject("fileName"); };
    const AERROR result = FindFile(item.rest, read);
    if (result != AERROR::SUCCESS) return result;
  }
  const auto wanted = [&](const std::string& name) { return !is_file || name == prefix; };
  JsonObject request = FirstPage(item.bucket, prefix, kNamesPerPage);
  const auto read = [&](const JsonObject& page) {
    for (const JsonObject& version : ListAt(page, "files")) {
      if (wanted(version["fileName"]))
        versions->push_back({.id = version["fileId"],
                             .name = version["fileName"],
                             .hidden = version.TextAt("action") == "hide",
                             .empty = version.NumberAt("contentLength") == 0});
    }
    return wanted(page["nextFileName"]) ? TurnPage(page, request) : AERROR::SUCCESS;
  };
  return Call("GetFileList_ObjectVersions", "b2_list_file_versions", request, OnJson(read),
              {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}
