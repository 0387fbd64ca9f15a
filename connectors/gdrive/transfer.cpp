// Reading and uploading content.
#include "common/log.h"
#include "connectors/gdrive/gdrive.h"

namespace GOOGLE {
namespace {

AERROR ReadLink(const std::string& text, long long offset, long long length, IFetchCallback& sink) {
  if (offset < 0) return AERROR::INVALID_PARAMETER;
  if (offset >= std::ssize(text)) return AERROR::SUCCESS;
  const std::string piece = text.substr(offset, length > 0 ? length : std::string::npos);
  long written = 0;
  return sink.FetchWrite(offset, piece.data(), std::ssize(piece), &written);
}

// Untold, Drive looks into each new version for its type, and finds a ZIP archive.
JsonObject WithOfficeType(JsonObject metadata, const std::string& name) {
  if (const std::string type = OfficeTypeOf(name); !type.empty()) metadata.Insert("mimeType", type);
  return metadata;
}

}  // namespace

AERROR GoogleDrive::Read(const char* id, long long offset, long long length,
                         std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  if (handle && !handle->context.empty()) return ReadLink(handle->context, offset, length, *sink);
  RangedRead read(offset, length, std::move(handle), sink);
  const AERROR result = Ask("Read", [&](CURLImpl& curl) {
    curl.SetURL(FileUrl(id));
    AskFor(curl, "");
    curl.AddQuery("alt", "media");
    Sign(curl);
    return Download(curl, read);
  });
  return read.Result(result == AERROR::SUCCESS ? result : AERROR::FILE_READ_FAILED);
}

// Drive takes content for an item in the bin without a word, and there it would be purged.
AERROR GoogleDrive::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                           _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !source || !record) return AERROR::INVALID_PARAMETER;
  // A link file's text would replace the document that it leads to.
  if (!record->ctx.empty()) return AERROR::ACCESS_DENIED;
  const std::string name = record->name;
  _UPLOADCTX content(std::move(handle), source, 0, record->size);
  JsonObject item;
  AERROR result = record->id.empty() ? AERROR::FILE_NOT_FOUND
                                     : UploadOver(record->id, name, content, item,
                                                  flag == UPLOAD_FLAG::kFileSystem);
  if (result == AERROR::SUCCESS && item.BoolAt("explicitlyTrashed")) {
    TS_LOG(MESSAGE, kLogProtocol, "GDRIVE-TRASHED-RECREATE old=%s parent=%s name=%s (#1339)",
           record->id.c_str(), parent, name.c_str());
    result = AERROR::FILE_NOT_FOUND;
  }
  const bool is_new = result == AERROR::FILE_NOT_FOUND;
  if (is_new) result = UploadNewFile(parent, name, content, item);
  if (is_new && result == AERROR::ALREADY_EXISTS) record->id = item.TextAt("id");
  if (result != AERROR::SUCCESS) return result;
  if (!is_new) new_ids_.Forget({parent, name});  // An unanswered attempt may have made this file.
  if (item.BoolAt("trashed")) {
    TS_LOG(MESSAGE, kLogProtocol, "GDRIVE-TRASHED-PARENT id=%s parent=%s name=%s (#1339)",
           item.TextAt("id").c_str(), parent, name.c_str());
    return AERROR::PATH_NOT_FOUND;
  }
  // The content is stored, so a poor description of it is no failure.
  if (!FillData(item, record)) record->id = item.TextAt("id");
  if (is_new) {
    tracker_.shown().Placed(parent, *record);
    record->name = name;
  }
  return AERROR::SUCCESS;
}

AERROR GoogleDrive::UploadNewFile(const std::string& parent, const std::string& name,
                                  _UPLOADCTX& content, JsonObject& item) {
  if (IsVirtualId(parent)) return AERROR::ACCESS_DENIED;
  const auto create = [&](const std::string& id, JsonObject& made) {
    JsonObject metadata = JsonOf({{"id", id}, {"name", name}});
    metadata["parents"].InsertArrayItem(parent);
    return UploadOnce("POST", upload_url_, WithOfficeType(metadata, name), content, made);
  };
  const AERROR result = CreateOnce({parent, name}, create, item);
  return result == AERROR::FILE_NOT_FOUND ? AERROR::FILE_WRITE_FAILED : result;
}

AERROR GoogleDrive::UploadOver(const std::string& id, const std::string& name, _UPLOADCTX& content,
                               JsonObject& item, bool caller_repeats) {
  return UploadOnce("PATCH", upload_url_ + "/" + CURLImpl::Escape(id),
                    WithOfficeType(JsonOf({}), name), content, item, caller_repeats);
}

// FILE_NOT_FOUND when the file or its folder is gone, ALREADY_EXISTS when a new file's id is taken.
AERROR GoogleDrive::UploadOnce(const char* method, const std::string& url,
                               const JsonObject& metadata, _UPLOADCTX& content, JsonObject& item,
                               bool caller_repeats) {
  const auto ask = [&](CURLImpl& curl) {
    if (caller_repeats) curl.LeaveRepeatingToCaller();
    AskFor(curl, kRecordAndTrashFields);
    curl.AddQuery("uploadType", "resumable");
    curl.AddHeader("X-Upload-Content-Length", content.length());
    if (metadata.Find("mimeType")) {
      curl.AddHeader("X-Upload-Content-Type", metadata.TextAt("mimeType"));
    }
    return SendJson(curl, method, url, metadata);
  };
  std::string session;
  const auto read = [&](_CURLRTN& answer) {
    session = answer.Header("Location");
    return AERROR::SUCCESS;
  };
  const AERROR opened =
      Ask("UploadOnce", ask, {{http::k2xx, read}},
          {{http::kNotFound, AERROR::FILE_NOT_FOUND}, {http::kConflict, AERROR::ALREADY_EXISTS}});
  if (opened != AERROR::SUCCESS && opened != AERROR::FAILED) return opened;
  if (session.empty()) return AERROR::FILE_WRITE_FAILED;
  return SendContent(session, content, item, caller_repeats);
}

// A 404 here means no more than that the session has ended.
AERROR GoogleDrive::SendContent(const std::string& session, _UPLOADCTX& content, JsonObject& item,
                                bool caller_repeats) {
  const auto send = [&](CURLImpl& curl) {
    if (caller_repeats) curl.LeaveRepeatingToCaller();
    curl.SetURL(session);
    curl.SetRequest("PUT");
    curl.AddQuery("fields", kRecordAndTrashFields);
    curl.AddHeader("Content-Type", "");  // Drive finds the type out; libcurl would call it a form
    Sign(curl);
    return Send(curl, content);
  };
  size_t answer_size = 0;
  const auto read = [&](_CURLRTN& answer) {
    answer_size = answer.Body().size();
    item = JsonObject::Parse(answer.Body()).value_or(JsonObject());
    return item.TextAt("id").empty() ? AERROR::FILE_WRITE_FAILED : AERROR::SUCCESS;
  };
  const AERROR result =
      Ask("UploadOnce", send, {{http::k2xx, read}}, {{http::kConflict, AERROR::ALREADY_EXISTS}},
          {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}});
  if (result != AERROR::SUCCESS || item.Find("trashed")) return result;

  const std::string id = item.TextAt("id");
  const bool told = LookUp(id, item) == AERROR::SUCCESS && item.Find("trashed");
  TS_LOG(MESSAGE, kLogProtocol,
         "GDRIVE-TRASH-FLAGS-FROM-INFO id=%s put_bytes=%u info=%d trashed=%d explicit=%d (#1339)",
         id.c_str(), static_cast<unsigned>(answer_size), told, item.BoolAt("trashed"),
         item.BoolAt("explicitlyTrashed"));
  return AERROR::SUCCESS;
}

}  // namespace GOOGLE
