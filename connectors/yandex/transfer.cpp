// Transfer links and uploads.
#include "common/crypto.h"
#include "common/path.h"
#include "connectors/common/content_digest.h"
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

// The GET for the link only asks, and the request after it is the whole change. So nothing here
// sees to a busy or slow service: the drive looks again whose the file is, and repeats the call.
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

  DigestedSource sent(*source, EVP_md5());
  _UPLOADCTX file(handle, &sent, 0, record->size);
  const auto send = [&](CURLImpl& curl) {
    curl.SetURL(link.url);
    curl.KeepOutOfLog();
    curl.SetRequest(link.method);
    curl.AddHeader("Content-Type", "");
    return SendFile(curl, file);
  };
  const auto stored = [&](_CURLRTN& answer) {
    return answer.status == http::kAccepted ? AwaitFile(path, HexEncode(sent.Finish()), record)
                                            : Refill(path, record);
  };
  return Ask("Upload", send, {{http::k2xx, stored}});
}

// The service has the bytes but has not put them on the disk yet. Until it has, a look-up shows the
// old file, somebody else's or none, and that must not become the upload's result.
AERROR Yandex::AwaitFile(const std::string& path, const std::string& md5, _FS_FILE_V2* record) {
  const RequestBuilder look_up = Resources("GET", "", {{"path", path}});
  const auto read = [&](const JsonObject& item) {
    return item.TextAt("md5") == md5 ? AERROR::SUCCESS : AERROR::PENDING;
  };
  const AERROR result = Poll(kLongestFiling, [&] {
    return Ask("Upload", look_up, OnJson(read), {{http::kNotFound, AERROR::PENDING}});
  });
  if (result == AERROR::PENDING) return AERROR::TIMEDOUT;
  return result == AERROR::SUCCESS ? Refill(path, record) : result;
}

}  // namespace YANDEX
