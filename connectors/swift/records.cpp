#include "connectors/swift/records.h"

#include "common/path.h"
#include "common/rfc3339.h"

namespace SWIFT {
namespace {

// Listings tell microseconds, headers the next whole second. Were the two to differ, the file
// system would take every look-up after a listing for a change.
std::string RoundedUp(const std::string& time) {
  const std::optional<time_t> seconds = ParseRFC3339(time);
  if (!seconds) return {};
  const size_t point = time.find('.');
  const bool fraction = point != time.npos && time.find_first_not_of('0', point + 1) <
                                                  time.find_first_not_of("0123456789", point + 1);
  return TimeToRFC3339(*seconds + (fraction ? 1 : 0));
}

void SetTimes(const std::string& time, _FS_FILE_V2* record) {
  if (!time.empty()) record->ctime = record->atime = record->mtime = time;
}

}  // namespace

std::string PathOf(std::string_view id) {
  std::string path = remove_duplicated_slashes(id);
  if (path.starts_with('/')) path.erase(0, 1);
  if (path.ends_with('/')) path.pop_back();
  return path;
}

std::optional<std::string> PathIn(std::string_view folder_id, std::string_view name) {
  if (name.ends_with('/')) name.remove_suffix(1);
  if (!IsPlainName(name)) return std::nullopt;
  return FolderId(PathOf(folder_id)).append(name);
}

std::string FolderId(const std::string& path) { return path.empty() ? path : path + "/"; }

std::string ContainerOf(const std::string& path) { return path.substr(0, path.find('/')); }

std::string ObjectOf(const std::string& path) {
  const size_t slash = path.find('/');
  return slash == path.npos ? std::string() : path.substr(slash + 1);
}

Entry::Entry(const JsonObject& member)
    : name(member.TextAt("name")),
      subdir(name.empty()),
      folder(member.TextAt("content_type", kDirectoryType) == kDirectoryType),
      size(member.NumberAt("bytes")),
      time(RoundedUp(member.TextAt("last_modified"))),
      stamp(member.TextAt("last_modified")) {
  if (subdir) name = member.TextAt("subdir");
}

bool IsPlaceholder(const _CURLRTN& answer) {
  return answer.Header("Content-Type") == kDirectoryType;
}

std::string LastModified(const _CURLRTN& answer) {
  return convert_last_modified_to_rfc3339(answer.Header("Last-Modified"));
}

void DescribeFile(const std::string& path, const std::string& time, _FS_FILE_V2* record) {
  record->id = path;
  record->attr = kAttrFile;
  SetTimes(time, record);
}

void DescribeFolder(const std::string& path, const std::string& time, _FS_FILE_V2* record) {
  record->id = FolderId(path);
  record->attr = kAttrFolder;
  record->size = 0;
  SetTimes(time, record);
}

}  // namespace SWIFT
