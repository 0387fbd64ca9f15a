// Transfer links and uploads.
#include "common/path.h"
#include "connectors/yandex/yandex.h"

namespace YANDEX {
namespace {
constexpr std::chrono::seconds kLongestFiling{60};
}

AERROR Yandex::FindLink(const char* name, const RequestBuilder& request,
                        const std::function<bool()>& cancelled, Link* link) {
  const auto ask = [&](CURLImpl& curl) {
    curl.SetAbort(cancelled);
    curl.KeepOutOfLog();
    return request(curl);
  };
  return Ask(name, ask, OnJson([&](const JsonObject& answer) {
               *link = {answer.GetObject("href"), answer.GetObject("method")};
             }));
}

AERROR Yandex::FindDownload(const std::string& id, const std::function<bool()>& cancelled,
                            Link* link) {
  return FindLink("Read", Resources("GET", "/download", {{"path", id}}), cancelled, link);
}

AERROR Yandex::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                      _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !source || !record) return AERROR::ACCESS_VIOLATION;
  if (record->name.empty()) return AERROR::FILE_WRITE_FAILED;
  const std::string path = JoinPath(parent, record->name);
  Link link;
  const char* const overwrite = flag == UPLOAD_FLAG::kNewName ? "false" : "true";
  const RequestBuilder ask =
      Resources("GET", "/upload", {{"path", path}, {"overwrite", overwrite}});
  const auto closed = [&] { return handle && !handle->IsOpened(); };
  const AERROR asked = FindLink("Upload", ask, closed, &link);
  if (asked != AERROR::SUCCESS) return asked;
  if (link.url.empty()) return AERROR::FILE_WRITE_FAILED;

  _UPLOADCTX file(handle, source, 0, record->size);
  const auto send = [&](CURLImpl& curl) {
    curl.SetURL(link.url);
    curl.KeepOutOfLog();
    curl.SetRequest(link.method);
    curl.AddHeader("Content-Type", "");
    return SendFile(curl, file);
  };
  const auto stored = [&](_CURLRTN& answer) {
    return answer.status == http::kAccepted ? AwaitFile(path, record) : Refill(path, record);
  };
  return Ask("Upload", send, {{http::k2xx, stored}});
}

// The service has the bytes but has not put them on the disk yet. Until it has, a look-up shows the
// old file or none, and that must not become the upload's result.
AERROR Yandex::AwaitFile(const std::string& path, _FS_FILE_V2* record) {
  const AERROR result = Poll(kLongestFiling, [&] {
    _FS_FILE_V2 found = *record;
    const AERROR asked = GetFileInfo(path.c_str(), &found, nullptr);
    if (asked == AERROR::FILE_NOT_FOUND || found.size != record->size) return AERROR::PENDING;
    if (asked == AERROR::SUCCESS) *record = std::move(found);
    return asked;
  });
  return result == AERROR::PENDING ? AERROR::TIMEDOUT : result;
}

}  // namespace YANDEX
