// Reading and uploading content.
#include "common/log.h"
#include "common/path.h"
#include "connectors/gcs/gcs.h"

namespace GOOGLECLOUDSTORAGE {

AERROR GoogleCloudStorage::Read(const char* id, long long offset, long long length,
                                std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink,
                                char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !sink) return AERROR::FILE_READ_FAILED;
  TS_LOG(DEBUG, kLogProtocol, "%s [%s] offset %lld, length %lld", __func__, id, offset, length);
  const Location object(id);
  if (!object.IsObject()) return AERROR::FILE_READ_FAILED;
  RangedRead read(offset, length, std::move(handle), sink);
  return read.Result(Ask("Read", [&](CURLImpl& curl) {
    curl.SetURL(UrlOf(object));
    curl.AddQuery("alt", "media");
    // Without it the service unpacks an object that is stored compressed, and ignores the range.
    curl.AddHeader("Accept-Encoding", "gzip");
    Sign(curl);
    return Download(curl, read);
  }));
}

AERROR GoogleCloudStorage::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle,
                                  ICacheIO* source, _FS_FILE_V2* record, UPLOAD_FLAG flag,
                                  char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !source || !record) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], name [%s]", __func__, parent, record->name.c_str());
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  const Location object = Inside(parent, record->name);
  if (!object.IsObject()) return AERROR::ACCESS_DENIED;
  // What somebody saves while this goes up stays.
  std::string replaced = flag == UPLOAD_FLAG::kNewName ? "0" : "";
  if (flag == UPLOAD_FLAG::kFileSystem) {
    if (const AERROR found = FindGeneration(object, replaced)) return found;
  }
  _UPLOADCTX content(std::move(handle), source, 0, record->size);
  return PutObject("Upload", object, get_mime_type_from_ext(object.name), content, record,
                   replaced);
}

AERROR GoogleCloudStorage::FindGeneration(const Location& object, std::string& generation) {
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("fields", "generation");
    return Get(curl, UrlOf(object));
  };
  const auto read = [&](const JsonObject& found) { generation = found.GetObject("generation"); };
  const AERROR result =
      Ask("Upload", ask, OnJson(read), {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
  if (result != AERROR::FILE_NOT_FOUND) return result;
  generation = "0";
  return AERROR::SUCCESS;
}

AERROR GoogleCloudStorage::PutObject(const char* name, const Location& location,
                                     const std::string& type, _UPLOADCTX& content, _FS_FILE_V2* out,
                                     const std::string& replaced) {
  const auto send = [&](CURLImpl& curl) {
    curl.SetURL(upload_api_ + PathOf(Location(location.bucket)) + "/o");
    curl.AddQuery("uploadType", "media");
    curl.AddQuery("name", location.name);
    if (!replaced.empty()) curl.AddQuery("ifGenerationMatch", replaced);
    curl.AddHeader("Content-Type", type);
    Sign(curl);
    return Send(curl, content);
  };
  return Ask(name, send,
             OnJson([&](const JsonObject& stored) { FillData(location.bucket, stored, out); }),
             {{http::kPreconditionFailed, AERROR::ALREADY_EXISTS}},
             {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}});
}

}  // namespace GOOGLECLOUDSTORAGE
