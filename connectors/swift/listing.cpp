// Listing and looking up.
#include <functional>
#include <unordered_set>
#include <utility>

#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/swift/swift.h"

namespace SWIFT {
namespace {

// What the names of the entries below the folder at `path` begin with.
std::string PrefixOf(const std::string& path) { return FolderId(ObjectOf(path)); }

// The name by which a folder shows the entry; nothing for the folder's own marker, and for names
// such as "a//b" that no path of a drive leads to.
std::optional<std::string> ShownName(const Entry& entry, const std::string& prefix) {
  if (!entry.name.starts_with(prefix)) return std::nullopt;
  std::string name = entry.name.substr(prefix.size());
  if (entry.folder && name.ends_with('/')) name.pop_back();
  return IsPlainName(name) ? std::optional(name) : std::nullopt;
}

}  // namespace

AERROR Swift::GetFileList(const char* id, IFileList* sink, char** /*msg*/) {
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  if (const AERROR result = session_.RenewIfDue(); result != AERROR::SUCCESS) return result;
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, id);

  const std::string path = PathOf(id), prefix = PrefixOf(path);
  // A placeholder and the prefix of its folder's content may be pages apart.
  std::unordered_set<std::string> shown;
  std::vector<EmptyLooking> empty;
  const auto show = [&](const Entry& entry) {
    const std::optional<std::string> name = ShownName(entry, prefix);
    if (!name || (entry.subdir && !process_subdir_) || !shown.insert(*name).second) return true;
    const std::string child = FolderId(path) + *name;
    _FS_FILE_V2 record;
    record.name = *name;
    record.size = entry.size;
    const auto describe = entry.folder ? DescribeFolder : DescribeFile;
    describe(child, entry.time.empty() ? seen_times_.TimeOf(child) : entry.time, &record);
    if (!entry.folder && entry.size == 0) {
      empty.push_back({std::move(record), entry.stamp});
    } else {
      sink->AddFile(&record);
    }
    return true;
  };
  AERROR result = Enumerate(path, {{"delimiter", "/"}}, show);
  if (result == AERROR::SUCCESS)
    result = ForEachAtOnce(empty, std::bind_front(&Swift::FindContent, this));
  if (result != AERROR::SUCCESS) return NotFoundAsFailure(result);
  for (const EmptyLooking& file : empty) {
    if (!file.gone) sink->AddFile(&file.record);
  }
  return AERROR::SUCCESS;
}

// Listings tell the size of the object itself, which is 0 for the manifest of a large object and
// for a link, whatever they lead to.
AERROR Swift::FindContent(EmptyLooking& file) {
  _FS_FILE_V2& record = file.record;
  std::optional<TrueSizes::Content> content = true_sizes_.Find(record.id, file.stamp);
  if (!content) {
    _CURLRTN answer;
    AERROR result = Ask("GetFileList", {"HEAD", record.id}, &answer);
    if (result == AERROR::SUCCESS) {
      const std::optional<long long> size = ContentSize(answer);
      if (!size) return AERROR::FAILED;
      content = {*size, LastModified(answer)};
    } else if (http::ClassOf(answer.status) == http::k4xx) {
      // A link that leads nowhere, say.
      result = Ask("GetFileList", {"HEAD", record.id, ObjectItself()});
      file.gone = result == AERROR::FILE_NOT_FOUND;
      if (file.gone) return AERROR::SUCCESS;
      content = {kUnreadableSize, record.mtime};
    }
    if (result != AERROR::SUCCESS) return result;
    true_sizes_.Learn(record.id, file.stamp, *content);
  }
  record.size = content->size;
  DescribeFile(record.id, content->time, &record);
  return AERROR::SUCCESS;
}

// Servers differ in the length of a page, so only an empty one ends the listing.
AERROR Swift::Enumerate(const std::string& path, CURLImpl::Arguments query,
                        const std::function<bool(const Entry&)>& visit) {
  Request request = {"GET", ContainerOf(path), std::move(query)};
  request.query.insert({{"format", "json"}, {"prefix", PrefixOf(path)}});
  const auto get_page = [&](CURLImpl& curl) {
    Prepare(curl, request);
    return curl.PerformGet();
  };
  const auto read_page = [&](_CURLRTN& answer) {
    if (answer.status == http::kNoContent) return AERROR::SUCCESS;
    const JsonObject page = answer.Json();
    if (!page.IsArray()) return AERROR::FAILED;
    if (page.GetArraySize() == 0) return AERROR::SUCCESS;
    std::string last;
    for (const JsonObject& member : page.ItemsAt("")) {
      const Entry entry(member);
      if (entry.name.empty()) continue;
      if (!visit(entry)) return AERROR::SUCCESS;
      last = entry.name;
    }
    // A server that gets no further would be asked for ever.
    if (last.empty() || last == std::exchange(request.query["marker"], last)) return AERROR::FAILED;
    return AERROR::RETRY;
  };
  return Query<Backoff>("GetFileListInternal", get_page, {{http::k2xx, read_page}},
                        {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

// The server doesn't add up a manifest that leads to very many segments.
std::optional<long long> Swift::ContentSize(const _CURLRTN& answer) {
  if (const auto told = ParseInteger(answer.Header("Content-Length"))) return told;
  const std::string segments = URLDecode(answer.Header("X-Object-Manifest"));
  if (segments.empty()) return std::nullopt;
  long long size = 0;
  const AERROR result = Enumerate(ContainerOf(segments), {{"prefix", ObjectOf(segments)}},
                                  [&](const Entry& segment) { return size += segment.size, true; });
  return result == AERROR::SUCCESS ? std::optional(size) : std::nullopt;
}

AERROR Swift::ListTree(const std::string& prefix, std::vector<StoredObject>& objects) {
  const std::string container = FolderId(ContainerOf(prefix));
  return Enumerate(PathOf(prefix), {}, [&](const Entry& entry) {
    const bool marker = entry.size == 0 && (entry.folder || entry.name.ends_with('/'));
    objects.push_back({container + entry.name, marker});
    return true;
  });
}

AERROR Swift::GetFileInfo(const char* id, _FS_FILE_V2* out, char** /*msg*/) {
  if (!id || !out) return AERROR::INVALID_PARAMETER;
  if (const AERROR result = session_.RenewIfDue(); result != AERROR::SUCCESS) return result;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s]", __func__, id);
  const Kind kind = ends_with(id, "/") || (out->attr & kAttrFolder) ? Kind::kFolder
                    : out->attr & kAttrFile                         ? Kind::kFile
                                                                    : Kind::kEither;
  return LookUp(PathOf(id), kind, out);
}

AERROR Swift::LookUp(const std::string& path, Kind kind, _FS_FILE_V2* record) {
  _CURLRTN answer;
  const AERROR result = Ask("GetFileInfo", {"HEAD", path}, &answer);
  const bool found = result == AERROR::SUCCESS;
  if (found && (!IsObject(path) || IsPlaceholder(answer))) {
    const std::string time = LastModified(answer);
    DescribeFolder(path, time.empty() ? seen_times_.TimeOf(path) : time, record);
    return AERROR::SUCCESS;
  }
  if (found && kind != Kind::kFolder) {
    DescribeFile(path, LastModified(answer), record);
    const std::optional<long long> size = ContentSize(answer);
    if (!size) return AERROR::FAILED;
    record->size = *size;
    true_sizes_.Update(path, {record->size, record->mtime});
    return AERROR::SUCCESS;
  }
  if (path.empty()) return NotFoundAsFailure(result);
  if (!found && (result != AERROR::FILE_NOT_FOUND || kind == Kind::kFile || !IsObject(path))) {
    return result;
  }
  // No placeholder: the folder exists as long as something lies in it.
  const AERROR below = FindAnyBelow(path);
  if (below == AERROR::SUCCESS) DescribeFolder(path, seen_times_.TimeOf(path), record);
  return below;
}

AERROR Swift::FindAnyBelow(const std::string& path) {
  bool found = false;
  const AERROR result = Enumerate(path, {{"limit", "1"}}, [&](const Entry&) {
    found = true;
    return false;
  });
  return result == AERROR::SUCCESS && !found ? AERROR::FILE_NOT_FOUND : result;
}

}  // namespace SWIFT
