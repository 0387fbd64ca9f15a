// Download links and uploads.
#include "common/log.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "connectors/pcloud/pcloud.h"

namespace PCLOUD {
namespace {

constexpr char kOctetStream[] = "application/octet-stream";

using Form = std::unique_ptr<curl_mime, decltype(&curl_mime_free)>;

// The service takes a bare file only when it has content.
Form FormWithEmptyFile(CURLImpl& curl, const std::string& name) {
  Form form(curl_mime_init(curl.GetCURL()), curl_mime_free);
  curl_mimepart* const file = curl_mime_addpart(form.get());
  for (const CURLcode result :
       {curl_mime_name(file, "file"), curl_mime_filename(file, name.c_str()),
        curl_mime_data(file, "", 0), curl_mime_type(file, kOctetStream)}) {
    if (result != CURLE_OK) throw AERROR::FAILED;
  }
  return form;
}

}  // namespace

AERROR PCloud::FindDownload(const std::string& id, const std::function<bool()>& cancelled,
                            Link* link) {
  constexpr char kFunction[] = "getfilelink";
  if (std::optional<std::string> url = links_.Find(id); url && !servers_.HasFailed(*url)) {
    TS_LOG(DEBUG, kLogProtocol, "%s [%s] download link (cache): ***", kFunction, id.c_str());
    link->url = std::move(*url);
    return AERROR::SUCCESS;
  }

  const auto epoch = links_.epoch();
  const auto ask = [&](CURLImpl& curl) {
    curl.SetAbort(cancelled);
    curl.KeepOutOfLog();
    return Call(curl, "GET", api_base_ + "/" + kFunction, {{"path", id}});
  };
  const auto read = [&](const JsonObject& answer) {
    const std::string path = answer.GetObject("path");
    const std::string expires = answer.GetObject("expires");
    const std::time_t expiry = RFC3339ToLocalTM(convert_last_modified_to_rfc3339(expires));
    TS_LOG(DEBUG, kLogProtocol, "%s [%s] expires: %s", kFunction, id.c_str(), expires.c_str());
    TS_LOG(DEBUG, kLogProtocol, "%s [%s] expires_unix: %lld", kFunction, id.c_str(),
           static_cast<long long>(expiry));
    TS_LOG(DEBUG, kLogProtocol, "%s [%s] download link: ***", kFunction, id.c_str());
    const std::string scheme = api_base_.substr(0, api_base_.find(':'));
    std::vector<std::string> urls;
    for (const JsonObject& host : answer.ItemsAt("hosts"))
      urls.push_back(scheme + "://" + static_cast<std::string>(host) + path);
    link->url = servers_.Choose(urls);
    links_.Put(id, link->url, expiry, epoch);
  };
  return Ask("Read", ask, OnJson(read));
}

// A link serves only the network address that asked for it, and fails now and then even there.
AERROR PCloud::Read(const char* id, long long offset, long long length,
                    std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  const AERROR result = PathService::Read(id, offset, length, handle, sink, msg);
  if (result != AERROR::FILE_READ_FAILED) return result;  // The host repeats a time-out.
  links_.Drop(id);
  return PathService::Read(id, offset, length, std::move(handle), sink, msg);
}

AERROR PCloud::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                      _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !source || !record) return AERROR::ACCESS_VIOLATION;
  if (record->name.empty()) return AERROR::FILE_WRITE_FAILED;
  const std::string path = JoinPath(parent, record->name);
  const bool must_be_new = flag == UPLOAD_FLAG::kNewName;
  _UPLOADCTX file(std::move(handle), source, 0, record->size);
  const auto send = [&](CURLImpl& curl) {
    curl.SetURL(api_base_ + "/uploadfile");
    if (*parent) curl.AddQuery("path", parent);
    curl.AddQuery("filename", record->name);
    curl.AddQuery("nopartial", 1);  // or a broken upload's stump replaces the file
    if (must_be_new) curl.AddQuery("renameifexists", 1);
    if (file.length() > 0) {
      curl.SetRequest("PUT");
      curl.AddHeader("Content-Type", kOctetStream);
      return SendFile(curl, file);
    }
    const Form form = FormWithEmptyFile(curl, record->name);
    curl.SetPost(form.get());
    return SendFile(curl, file);
  };
  // "No error" is also the answer to a request in which the service has found no file; the look-up
  // would then describe the old one.
  std::string renamed_file;
  const auto stored = [&](_CURLRTN& answer) {
    const AERROR result = OnResult().at(http::k2xx)(answer);
    const JsonObject json = answer.Json();
    const std::vector<JsonObject> ids = json.ItemsAt("fileids");
    if (json.Find("fileids") && ids.empty()) return AERROR::FAILED;
    const std::string name = json["metadata"][0].TextAt("name", record->name);
    if (result == AERROR::SUCCESS && must_be_new && name != record->name)
      renamed_file = std::to_string(static_cast<long long>(ids.at(0)));
    return result;
  };
  const AERROR result = Ask("Upload", send, {{http::k2xx, stored}});
  links_.Drop(path);
  if (!renamed_file.empty()) {
    const AERROR removed =
        Ask("Upload", Api("POST", "/deletefile", {{"fileid", renamed_file}}), OnResult());
    if (removed != AERROR::SUCCESS) {
      TS_LOG(WARNING, kLogProtocol, "Upload [%s] the name is taken, and a copy stays beside it",
             path.c_str());
    }
    return AERROR::ALREADY_EXISTS;
  }
  return result == AERROR::SUCCESS ? Refill(path, record) : result;
}

}  // namespace PCLOUD
