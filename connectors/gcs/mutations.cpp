// Creating, moving and deleting. The service cannot rename: it copies, and then the source goes.
#include "common/folder_content.h"
#include "common/log.h"
#include "common/path.h"
#include "connectors/gcs/gcs.h"

namespace GOOGLECLOUDSTORAGE {

ObjectStore GoogleCloudStorage::Store() {
  return {
      .list =
          [this](const std::string& prefix, std::vector<StoredObject>& objects) {
            return ListTree(Location(prefix), objects);
          },
      .copy =
          [this](const StoredObject& source, const std::string& target) {
            _FS_FILE_V2 copy;
            return CopyObject(Location(source.path), Location(target), &copy, !source.marker);
          },
      .remove =
          [this](const StoredObject& object) {
            return Remove(Location(object.path), object.version);
          },
      .look_up =
          [this](const StoredObject& object) {
            _FS_FILE_V2 record;
            return LookUp(Location(object.path), &record);
          },
      .checksum =
          [this](const std::string& path) {
            std::string checksum;
            const auto ask = [&](CURLImpl& curl) { return Get(curl, UrlOf(Location(path))); };
            const auto read = [&](const JsonObject& object) {
              // Composite objects have no MD5 hash.
              checksum = std::string(object.GetObject("crc32c")) + " " + object.TextAt("size");
            };
            return Ask("Move", ask, OnJson(read)) == AERROR::SUCCESS ? checksum : "";
          },
      .version = [this](const std::string& path,
                        std::string& version) { return FindGeneration(Location(path), version); },
      .compares_versions = true,
  };
}

AERROR GoogleCloudStorage::Rename(const char* id, const char* folder, _FS_FILE_V2* record,
                                  char** msg) {
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], target [%s], filename [%s]", __func__, id, folder,
         record->name.c_str());
  return std::string_view(id).ends_with('/') ? MoveDir(id, folder, record, msg)
                                             : Move(id, folder, record, msg);
}

AERROR GoogleCloudStorage::Move(const char* id, const char* folder, _FS_FILE_V2* record,
                                char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::ACCESS_DENIED;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s] target [%s], filename [%s]", __func__, id, folder,
         record->name.c_str());
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  const Location source(id), target = Inside(folder, record->name);
  if (!source.IsObject() || !target.IsObject()) return AERROR::ACCESS_DENIED;
  _FS_FILE_V2 moved = *record;
  moved.id = target.Id();
  AERROR copied = AERROR::SUCCESS;
  ObjectStore store = Store();
  store.copy = [&](const StoredObject&, const std::string&) {
    return copied = CopyObject(source, target, &moved, /*is_file=*/true);
  };
  AERROR result = MoveObject(store, {source.Id()}, target.Id());
  // An earlier attempt had made the copy, and its answer was lost.
  if (result == AERROR::SUCCESS && copied != AERROR::SUCCESS)
    result = GetFileInfo(target.Id().c_str(), &moved, msg);
  if (result == AERROR::SUCCESS) *record = std::move(moved);
  return result;
}

// Either end may be a bucket, which is why the folder itself is made and removed apart from what it
// holds.
AERROR GoogleCloudStorage::MoveDir(const char* id, const char* folder, _FS_FILE_V2* record,
                                   char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], target [%s] file->filename[%s]", __func__, id, folder,
         record->name.c_str());
  if (!allow_move_) {
    TS_LOG(WARNING, kLogProtocol, "%s move not allowed by user", __func__);
    return AERROR::ACCESS_DENIED;
  }
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  if (Location(id).bucket.empty()) return AERROR::ACCESS_DENIED;
  const std::string from = JoinPath(Location(id).Id(), "");
  const std::string to = JoinPath(Inside(folder, record->name).Id(), "");
  if (from == to) return AERROR::SUCCESS;
  if (to.starts_with(from)) return AERROR::INVALID_PARAMETER;

  std::vector<StoredObject> content;
  AERROR result = ListTree(Location(from), content);
  std::erase_if(content, [&](const StoredObject& object) { return object.path == from; });
  ObjectStore store = Store();
  store.list = [&](const std::string&, std::vector<StoredObject>& objects) {
    objects = std::move(content);
    return AERROR::SUCCESS;
  };
  _FS_FILE_V2 moved = *record;
  if (result == AERROR::SUCCESS) result = CreateDirectory(folder, &moved, msg);
  if (result == AERROR::SUCCESS) result = MoveTree(store, from, to);
  if (result == AERROR::SUCCESS) result = DeleteOne(Location(from));
  if (result == AERROR::SUCCESS) *record = std::move(moved);
  return result;
}

// A large object that changes its region or storage class takes several requests.
AERROR GoogleCloudStorage::CopyObject(const Location& source, const Location& target,
                                      _FS_FILE_V2* out, bool is_file) {
  std::string token;
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(UrlOf(source) + "/rewriteTo" + PathOf(target));
    if (!token.empty()) curl.AddQuery("rewriteToken", token);
    if (is_file) curl.AddQuery("ifGenerationMatch", 0);  // What has the name stays.
    curl.AddHeader("Content-Type", "");                  // libcurl's own would become the copy's
    curl.ExpectLateAnswer();
    Sign(curl);
    return curl.PerformPost("");
  };
  const auto read = [&](const JsonObject& progress) {
    token = progress.TextAt("rewriteToken");
    if (!progress.BoolAt("done")) return token.empty() ? AERROR::FAILED : AERROR::RETRY;
    FillData(target.bucket, progress["resource"], out);
    return AERROR::SUCCESS;
  };
  _CURLRTN answer;
  const AERROR result = Ask("CopyObject", ask, OnJson(read),
                            {{http::kNotFound, AERROR::FILE_NOT_FOUND}}, {}, &answer);
  // Also when the request went out twice: whose the copy is shows by its content.
  return answer.status == http::kPreconditionFailed ? AERROR::ALREADY_EXISTS : result;
}

AERROR GoogleCloudStorage::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !record) return AERROR::INVALID_PARAMETER;
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  Location folder = Inside(parent, record->name);
  TS_LOG(DEBUG, kLogProtocol, "%s bucket_name [%s], key [%s]", __func__, folder.bucket.c_str(),
         folder.name.c_str());
  if (!folder.IsObject()) return CreateDirectoryBucket(folder.bucket, record);
  folder.name = folder.Prefix();
  _UPLOADCTX nothing(nullptr, nullptr, 0, 0);
  return PutObject("CreateDirectoryMarker", folder, "application/octet-stream", nothing, record);
}

AERROR GoogleCloudStorage::CreateDirectoryBucket(const std::string& bucket, _FS_FILE_V2* out) {
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("project", project_id_);
    return SendJson(curl, "POST", api_ + "/b", JsonOf({{"name", bucket}}));
  };
  return Ask("CreateDirectoryBucket", ask,
             OnJson([&](const JsonObject& made) { FillDataBucket(made, out); }));
}

AERROR GoogleCloudStorage::Delete(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  return record ? DeleteOne(Location(record->id)) : AERROR::INVALID_PARAMETER;
}

AERROR GoogleCloudStorage::DeleteDirectory(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!record) return AERROR::INVALID_PARAMETER;
  const Location folder(record->id);
  const bool has_tree = folder.IsObject() && folder.name.ends_with('/');
  return has_tree ? DeleteTree(Store(), folder.Id(), GoesWithContent(*record)) : DeleteOne(folder);
}

AERROR GoogleCloudStorage::DeleteOne(const Location& location) {
  if (location.bucket.empty()) return AERROR::ACCESS_DENIED;
  TS_LOG(DEBUG, kLogProtocol, "%s bucket_name [%s], key [%s]", "Delete", location.bucket.c_str(),
         location.name.c_str());
  const AERROR result = Remove(location);
  if (result != AERROR::FILE_NOT_FOUND) return result;
  if (!location.name.ends_with('/')) return AERROR::FAILED;
  TS_LOG(DEBUG, kLogProtocol, "DeleteObject no directory marker to delete (implicit folder): %s",
         location.Id().c_str());
  return AERROR::SUCCESS;
}

AERROR GoogleCloudStorage::Remove(const Location& location, const std::string& generation) {
  const auto ask = [&](CURLImpl& curl) {
    if (!generation.empty()) curl.AddQuery("ifGenerationMatch", generation);
    return Perform(curl, "DELETE", UrlOf(location));
  };
  return Ask(location.IsObject() ? "DeleteObject" : "DeleteBucket", ask, {},
             {{http::kNotFound, AERROR::FILE_NOT_FOUND},
              {http::kPreconditionFailed, AERROR::ALREADY_EXISTS}});
}

}  // namespace GOOGLECLOUDSTORAGE
