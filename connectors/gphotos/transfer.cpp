// Reading and uploading photos and videos.
#include "common/http/http_error_message.h"
#include "common/path.h"
#include "connectors/gphotos/gphotos.h"

namespace GOOGLEPHOTO {
namespace {

// The service answers 2xx also when it has refused the item.
bool IsAccepted(const JsonObject& outcome, const std::string& name) {
  const std::string message = outcome.TextAt("status/message");
  return !outcome.TextAt("mediaItem/id").empty() &&
         (message == "OK" || message == "Success" || outcome.TextAt("mediaItem/filename") == name);
}

}  // namespace

// Content addresses expire, so each read asks for its own.
AERROR GooglePhoto::Read(const char* id, long long offset, long long length,
                         std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !sink) return AERROR::ACCESS_VIOLATION;
  std::string url;
  const AERROR found = Ask(
      "Read", [&](CURLImpl& curl) { return GetJson(curl, UrlOf(kMediaItems, get_file_name(id))); },
      OnJson([&](const JsonObject& item) { url = ContentUrl(item); }));
  if (found != AERROR::SUCCESS || url.empty()) return AERROR::FAILED;
  RangedRead read(offset, length, std::move(handle), sink);
  const AERROR result = Ask("Read", [&](CURLImpl& curl) {
    curl.SetURL(url);
    curl.KeepOutOfLog();
    Sign(curl);
    return Download(curl, read);
  });
  return read.ResultOrReadFailed(result);
}

// Outside an album the file joins the library only.
AERROR GooglePhoto::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                           _FS_FILE_V2* record, UPLOAD_FLAG /*flag*/, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent) return AERROR::ACCESS_VIOLATION;
  if (!source || !record) return AERROR::INVALID_PARAMETER;
  if (record->name.empty()) return AERROR::FILE_WRITE_FAILED;
  _UPLOADCTX content(std::move(handle), source, 0, record->size);
  std::string token;
  const AERROR result = UploadBytes(record->name, content, token);
  return result == AERROR::SUCCESS ? CreateMediaItem(AlbumIdOf(parent), token, record, msg)
                                   : result;
}

AERROR GooglePhoto::UploadBytes(const std::string& name, _UPLOADCTX& content, std::string& token) {
  const auto send = [&](CURLImpl& curl) {
    curl.SetURL(api_ + "uploads");
    curl.AddHeader("X-Goog-Upload-Protocol", "raw");
    curl.AddHeader("X-Goog-Upload-Content-Type", get_mime_type_from_ext(name));
    curl.AddHeader("X-Goog-Upload-File-Name", name);
    curl.AddHeader("Content-Type", "application/octet-stream");
    Sign(curl);
    return Send(curl, content);
  };
  const auto read = [&](_CURLRTN& answer) {
    token = answer.Body();
    return token.empty() ? AERROR::FAILED : AERROR::SUCCESS;
  };
  return Ask("Upload", send, {{http::k2xx, read}},
             {{http::kBadRequest, Refusal("upload token failed", AERROR::INVALID_PARAMETER)},
              {http::kForbidden, Refusal("upload token denied", AERROR::ACCESS_DENIED)}});
}

AERROR GooglePhoto::CreateMediaItem(const std::string& album, const std::string& token,
                                    _FS_FILE_V2* record, char** msg) {
  JsonObject batch;
  batch["newMediaItems"].InsertArrayItem(
      JsonOf({{"simpleMediaItem", JsonOf({{"fileName", record->name}, {"uploadToken", token}})}}));
  if (!album.empty()) batch.Insert("albumId", album);
  const auto read = [&](_CURLRTN& answer) {
    const JsonObject json = JsonObject::Parse(answer.Body()).value_or(JsonObject());
    const std::vector<JsonObject> outcomes = json.ItemsAt("newMediaItemResults");
    if (outcomes.empty()) return AERROR::FILE_WRITE_FAILED;
    if (!IsAccepted(outcomes[0], record->name)) {
      http_error_message::Put(msg, outcomes[0].TextAt("status/message"));
      return AERROR::FILE_WRITE_FAILED;
    }
    FillData(outcomes[0]["mediaItem"], record);
    return AERROR::SUCCESS;
  };
  return Ask(
      "Upload",
      [&](CURLImpl& curl) { return Perform(curl, "POST", api_ + "mediaItems:batchCreate", batch); },
      {{http::k2xx, read}},
      {{http::kBadRequest, Refusal("batchCreate failed", AERROR::INVALID_PARAMETER)},
       {http::kForbidden, Refusal("batchCreate denied", AERROR::ACCESS_DENIED)}},
      {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}});
}

}  // namespace GOOGLEPHOTO
