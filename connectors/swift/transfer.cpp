// Reading and uploading content.
#include <ctime>

#include "common/crypto.h"
#include "common/http/host_call.h"
#include "common/json_of.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/common/part_upload.h"
#include "connectors/common/replaced_version.h"
#include "connectors/swift/swift.h"

namespace SWIFT {
namespace {

constexpr char kSegmentPolicy[] = "Policy-1";
constexpr char kLargeUpload[] = "UploadLargeObject";
constexpr long long kLongestTrial = 64 << 10;  // It is sent twice.

TransportErrors UploadErrors() { return {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}}; }

StatusHandlers NameIsTaken() { return {{http::kPreconditionFailed, AERROR::ALREADY_EXISTS}}; }

std::string SegmentContainerOf(const std::string& path) { return ContainerOf(path) + "_segments"; }

// The random part keeps apart files of one name and size that go up in the same second.
std::string NewSegmentPrefix(const std::string& path, long long size, long long segment_size) {
  return string_format("%s/%s/slo/%lld%lld-%.8s/%lld/", SegmentContainerOf(path).c_str(),
                       get_file_name(path).c_str(), static_cast<long long>(std::time(nullptr)),
                       size, NewUUID().c_str(), segment_size);
}

Segments ListedIn(const JsonObject& manifest) {
  Segments segments;
  for (const JsonObject& member : manifest.ItemsAt("")) segments.push_back(member.TextAt("path"));
  return segments;
}

// The server's text tells which of its limits was hit.
AERROR LogRefusal(_CURLRTN& answer) {
  TS_LOG(ERROR, kLogProtocol, "%s failed(%d) : %s : %s", kLargeUpload, answer.status,
         answer.handle->url().c_str(), std::string(answer.Body()).c_str());
  return AERROR::FAILED;
}

}  // namespace

AERROR Swift::Read(const char* id, long long offset, long long length,
                   std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** /*msg*/) {
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  if (const AERROR result = session_.RenewIfDue(); result != AERROR::SUCCESS) return result;
  TS_LOG(DEBUG, kLogProtocol, "%s [%s] offset %lld, length %lld", __func__, id, offset, length);
  const std::string path = PathOf(id);
  if (!IsObject(path)) return AERROR::FILE_READ_FAILED;

  RangedRead read(offset, length, std::move(handle), sink);
  return read.Result(Query<Backoff>(__func__, [&](CURLImpl& curl) {
    Prepare(curl, {"GET", path});
    return Download(curl, read);
  }));
}

AERROR Swift::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                     _FS_FILE_V2* record, UPLOAD_FLAG flag, char** /*msg*/) {
  if (!parent || !handle || !source || !record) return AERROR::INVALID_PARAMETER;
  if (const AERROR result = session_.RenewIfDue(); result != AERROR::SUCCESS) return result;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], name [%s]", __func__, parent, record->name.c_str());
  const std::optional<std::string> path = PathIn(parent, record->name);
  if (!path) return AERROR::INVALID_NAME;
  if (!IsObject(*path)) return AERROR::ACCESS_DENIED;  // the root holds no files

  const Content content = {std::move(handle), source, record->size, flag == UPLOAD_FLAG::kNewName};
  const bool must_look = content.must_be_new && !spares_taken_names_.load().value_or(false);
  const HostCall::FreshLook look(must_look);
  if (must_look) {
    const AERROR found = Ask(__func__, {"HEAD", *path});
    if (found != AERROR::FILE_NOT_FOUND) {
      content.handle->position = _FS_HANDLE::kNothingStored;
      return found == AERROR::SUCCESS ? AERROR::ALREADY_EXISTS : found;
    }
  }
  _CURLRTN answer;
  const AERROR result = content.size < segment_size_ ? UploadSmallObject(*path, content, answer)
                                                     : UploadLargeObject(*path, content, answer);
  if (result != AERROR::SUCCESS) return result;
  if (content.must_be_new && !spares_taken_names_.load()) TryTakenName(*path, content, answer);
  DescribeFile(*path, LastModified(answer), record);
  return result;
}

// Some servers that speak Swift's language ignore the condition that a name be new. That shows when
// a file that has just been stored is sent again.
void Swift::TryTakenName(const std::string& path, const Content& content, _CURLRTN& answer) {
  if (content.size > kLongestTrial) return;
  _CURLRTN again;
  const AERROR result = UploadSmallObject(path, content, again);
  if (result == AERROR::ALREADY_EXISTS) spares_taken_names_ = true;
  if (result != AERROR::SUCCESS) return;
  spares_taken_names_ = false;
  answer = std::move(again);  // The file has a new time.
}

AERROR Swift::UploadSmallObject(const std::string& path, const Content& content, _CURLRTN& answer) {
  _UPLOADCTX body(content.handle, content.source, 0, content.size);
  const auto put = [&](CURLImpl& curl) {
    PreparePut(curl, {"PUT", path}, content);
    return Send(curl, body);
  };
  return Query<Backoff>(__func__, put, {}, NameIsTaken(), UploadErrors(), &answer);
}

void Swift::PreparePut(CURLImpl& curl, Request put, const Content& content) const {
  if (content.must_be_new) put.headers.emplace("If-None-Match", "*");
  Prepare(curl, put);
}

// The object keeps its old content until the manifest is stored.
AERROR Swift::UploadLargeObject(const std::string& path, const Content& content, _CURLRTN& answer) {
  const auto look = [&](std::string& version) {
    _CURLRTN found;
    const AERROR result = Ask(kLargeUpload, {"HEAD", path, {}, Newest()}, &found);
    version = found.Header("ETag");
    return result;
  };
  ReplacedVersion replaced(look, [&] { return unmounting() || !content.handle->IsOpened(); });
  if (const AERROR noted = content.must_be_new ? AERROR::SUCCESS : replaced.Note()) return noted;
  CreateSegmentContainer(SegmentContainerOf(path));
  JsonObject manifest;
  const AERROR sent = UploadSegments(path, content, manifest);
  const Segments segments = ListedIn(manifest);
  if (sent != AERROR::SUCCESS) {
    segments_.Release(segments);
    return sent;
  }

  // Only now: in the hours since the start, the old version may have been moved to another name.
  Segments previous;
  segments_.Find(path, previous);  // what is not found is left behind
  const auto put = [&](CURLImpl& curl) {
    PreparePut(curl,
               {"PUT",
                path,
                {{"multipart-manifest", "put"}},
                {{"Content-Type", "application/json; charset=UTF-8"}}},
               content);
    curl.BindHandle(content.handle);
    curl.SetProgressRange(content.size, content.size);
    return curl.PerformPost(manifest.ToText());
  };
  const AERROR result = replaced.Replace([&] {
    return Query<Backoff>(kLargeUpload, put, {{http::k4xx, LogRefusal}}, NameIsTaken(),
                          UploadErrors(), &answer);
  });
  if (result == AERROR::SUCCESS) segments_.Release(previous);
  if (result == AERROR::ALREADY_EXISTS) {
    // The name may be our own file's, if the answer to an earlier attempt was lost.
    Segments found;
    const AERROR known = segments_.Find(path, found);
    if (known == AERROR::SUCCESS && found != segments) segments_.Release(segments);
  }
  return result;
}

AERROR Swift::UploadSegments(const std::string& path, const Content& content,
                             JsonObject& manifest) {
  const std::string prefix = NewSegmentPrefix(path, content.size, segment_size_);
  PartUpload parts(content.size, segment_size_, content.handle, content.source);
  const auto segment = [&] { return prefix + string_format("%08lld", parts.index()); };
  const auto put = [&](CURLImpl& curl) {
    Prepare(curl, {"PUT", segment()});
    return parts.Send(*this, curl);
  };
  const auto stored = [&](_CURLRTN&) {
    manifest.InsertArrayItem(JsonOf({{"path", segment()}, {"size_bytes", parts.length()}}));
    return parts.Accepted();
  };
  return Query<Backoff>(kLargeUpload, put, {{http::k2xx, stored}, {http::k4xx, LogRefusal}}, {},
                        UploadErrors());
}

// A failure proves nothing: the container may exist already. The first segment will show.
void Swift::CreateSegmentContainer(const std::string& name) {
  _CURLRTN answer;
  AERROR result =
      Ask("CreateContainer", {"PUT", name, {}, {{"X-Storage-Policy", kSegmentPolicy}}}, &answer);
  // Not every server has that policy.
  if (answer.status == http::kBadRequest) result = Ask("CreateContainer", {"PUT", name});
  TS_LOG(DEBUG, kLogProtocol, "%s container name [%s] : %s", __func__, name.c_str(),
         GetAERRORA(result));
}

}  // namespace SWIFT
