#include "connectors/b2/place.h"

#include <algorithm>

#include "common/path.h"
#include "common/rfc3339.h"
#include "common/text.h"

namespace b2 {

Place Place::Of(std::string_view id) {
  const std::string clean = remove_duplicated_slashes(id);
  Place place;
  if (clean != "/") split_container_name(clean, place.bucket, place.rest);
  if (place.rest.ends_with('/')) place.rest.pop_back();
  return place;
}

bool IsStorable(std::string_view name) {
  constexpr size_t kLongestPath = 1024, kLongestStep = 250;  // In bytes.
  constexpr unsigned char kDelete = 0x7F;
  return name.size() <= kLongestPath &&
         std::ranges::none_of(name, [](unsigned char c) { return c < ' ' || c == kDelete; }) &&
         std::ranges::all_of(tokenize(name, '/'), [](const std::string& step) {
           return !step.empty() && step.size() <= kLongestStep;
         });
}

void DescribeFolder(std::string id, std::string name, _FS_FILE_V2* record) {
  record->id = std::move(id);
  record->name = std::move(name);
  record->attr = kAttrFolder;
  record->size = 0;
  record->ctime = record->atime = record->mtime = GetSystemTimeRfc3339();
}

void DescribeFile(const std::string& bucket, const JsonObject& version, _FS_FILE_V2* record) {
  const std::string file_id = version["fileId"];
  if (file_id.empty()) throw AERROR::JSON_ERROR;  // the id would be the whole bucket's
  TakeSizeAndTimes(version, record);
  record->id = Place{bucket, file_id}.id();
  record->attr = kAttrFile;
}

void TakeSizeAndTimes(const JsonObject& version, _FS_FILE_V2* record) {
  constexpr long long kMillisecondsPerSecond = 1000;
  const long long uploaded = version["uploadTimestamp"];
  record->size = version["contentLength"];
  record->ctime = record->atime = record->mtime = TimeToRFC3339(uploaded / kMillisecondsPerSecond);
}

}  // namespace b2
