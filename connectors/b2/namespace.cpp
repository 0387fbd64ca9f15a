// Making and deleting buckets, folders and files.
#include <algorithm>
#include <ranges>

#include "common/folder_content.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/b2/b2.h"
#include "connectors/common/tree_move.h"

using b2::Place;

AERROR BackBlazeB2::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** /*msg*/) {
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], target [%s] file->filename[%s]", __func__, OrEmpty(id),
         OrEmpty(folder), record ? record->name.c_str() : "");
  return AERROR::NOT_SUPPORTED;
}

AERROR BackBlazeB2::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  if (!parent || !record || record->name.empty()) return AERROR::FAILED;
  const ExplainRefusals explain(msg);
  const Place folder = Place::Of(JoinPath(parent, record->name));
  TS_LOG(DEBUG, kLogProtocol, "%s bucket_id [%s], object_name [%s]", __func__,
         folder.bucket.c_str(), folder.rest.c_str());
  if (folder.rest.empty()) return CreateBucket(record);
  const Place placeholder_place = {folder.bucket, folder.prefix() + b2::kPlaceholder};
  if (const AERROR refusal = CheckNewName(placeholder_place.rest); refusal != AERROR::SUCCESS) {
    return refusal;
  }

  const auto read = [&](const JsonObject& placeholder) {
    b2::DescribeFolder(folder.id(), record->name, record);
    b2::TakeSizeAndTimes(placeholder, record);
  };
  _UPLOADCTX nothing(nullptr, nullptr, 0, 0);
  return UploadUsingPost(placeholder_place, get_mime_type_from_ext(record->name), nothing, read);
}

// B2 says of each of these no more than that the request is bad.
AERROR BackBlazeB2::CheckNewName(const std::string& name) const {
  if (!b2::IsStorable(name)) return AERROR::INVALID_NAME;
  return name.starts_with(session().only_prefix) ? AERROR::SUCCESS : AERROR::ACCESS_DENIED;
}

AERROR BackBlazeB2::CreateBucket(_FS_FILE_V2* record) {
  const JsonObject request =
      JsonOf({{"accountId", session().account_id},
              {"bucketName", URLEncode(record->name, /*encode_slash=*/false)},
              {"bucketType", "allPrivate"}});
  return Call("CreateDirectory", "b2_create_bucket", request, OnJson([&](const JsonObject& bucket) {
                b2::DescribeFolder(bucket.GetObject("bucketId"), record->name, record);
              }));
}

AERROR BackBlazeB2::Delete(_FS_FILE_V2* record, char** msg) {
  if (!record) return AERROR::FAILED;
  const ExplainRefusals explain(msg);
  TS_LOG(DEBUG, kLogProtocol, "%s filename [%s], id [%s]", __func__, record->name.c_str(),
         record->id.c_str());
  const Place item = Place::Of(record->id);
  if (item.bucket.empty()) return AERROR::FAILED;
  std::vector<Version> versions;
  const AERROR listed = ListVersions(item, !(record->attr & kAttrFolder), &versions);
  if (listed != AERROR::SUCCESS) return listed;
  if (record->attr & kAttrFolder && MustStay(item.prefix(), versions, GoesWithContent(*record)))
    return AERROR::DIR_NOT_EMPTY;

  // Oldest first: a delete that breaks off must not leave an old version in the file's place.
  for (const Version& version : std::views::reverse(versions)) {
    const AERROR result = Call("DeleteVersion", "b2_delete_file_version",
                               JsonOf({{"fileId", version.id}, {"fileName", version.name}}));
    if (result != AERROR::SUCCESS && result != AERROR::FILE_NOT_FOUND) return result;
  }
  return AERROR::SUCCESS;
}

// The newest version of a name, which comes first, tells whether there is such a file.
bool BackBlazeB2::MustStay(const std::string& prefix, const std::vector<Version>& versions,
                           bool with_content) {
  const std::string* seen = nullptr;
  return std::ranges::any_of(versions, [&](const Version& version) {
    const bool newest = !seen || *seen != version.name;
    seen = &version.name;
    const std::string_view name = std::string_view(version.name).substr(prefix.size());
    const bool is_mark =
        version.empty && (version.name.ends_with('/') || version.name.ends_with(b2::kPlaceholder));
    const bool is_meant = (with_content || is_mark) && IsReachable(name, version.empty);
    return newest && !version.hidden && !is_meant;
  });
}

AERROR BackBlazeB2::DeleteDirectory(_FS_FILE_V2* record, char** msg) {
  const Place folder = Place::Of(record ? record->id : "");
  if (folder.bucket.empty()) return AERROR::FAILED;
  if (folder.rest == TopFolder()) {
    // A limited key has no right to its bucket, and this would empty all that it sees of it.
    if (!folder.rest.empty()) return AERROR::ACCESS_DENIED;
    const ExplainRefusals explain(msg);
    TS_LOG(DEBUG, kLogProtocol, "%s id [%s]", "DeleteBucket", folder.bucket.c_str());
    return Call("DeleteBucket", "b2_delete_bucket",
                JsonOf({{"bucketId", folder.bucket}, {"accountId", session().account_id}}));
  }
  if (GetFeature() & kFeatureKeepsFolders) {
    TS_LOG(WARNING, kLogProtocol, "%s not allowed by user", "DeleteFolder");
    return AERROR::ACCESS_DENIED;
  }
  return Delete(record, msg);
}
