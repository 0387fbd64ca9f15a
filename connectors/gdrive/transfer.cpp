// Reading and uploading content.
#include "common/log.h"
#include "common/text.h"
#include "connectors/gdrive/gdrive.h"

namespace GOOGLE {
namespace {

constexpr long long kLargeFrom = 4 << 20;
constexpr long long kPieceUnit = 256 << 10;  // All pieces but the last are multiples of it.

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
  return read.ResultOrReadFailed(result);
}

// Drive takes content for an item in the bin without a word, and there it would be purged.
AERROR GoogleDrive::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                           _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !source || !record) return AERROR::INVALID_PARAMETER;
  // A link file's text would replace the document that it leads to.
  if (!record->ctx.empty()) return AERROR::ACCESS_DENIED;
  const std::string name = record->name;
  const Content content = {std::move(handle), source, record->size,
                           flag == UPLOAD_FLAG::kFileSystem ? record->id : ""};
  JsonObject item;
  AERROR result =
      record->id.empty() ? AERROR::FILE_NOT_FOUND : UploadOver(record->id, name, content, item);
  if (result == AERROR::SUCCESS && item.BoolAt("explicitlyTrashed")) {
    TS_LOG(MESSAGE, kLogProtocol, "GDRIVE-TRASHED-RECREATE old=%s parent=%s name=%s (#1339)",
           record->id.c_str(), parent, name.c_str());
    result = AERROR::FILE_NOT_FOUND;
  }
  const bool is_new = result == AERROR::FILE_NOT_FOUND;
  if (is_new) result = UploadNewFile(parent, name, {content.handle, source, content.size}, item);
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
                                  const Content& content, JsonObject& item) {
  if (IsVirtualId(parent)) return AERROR::ACCESS_DENIED;
  const auto create = [&](const std::string& id, JsonObject& made) {
    JsonObject metadata = JsonOf({{"id", id}, {"name", name}});
    metadata["parents"].InsertArrayItem(parent);
    return UploadOnce("POST", upload_url_, WithOfficeType(metadata, name), content, made);
  };
  const AERROR result = CreateOnce({parent, name}, create, item);
  return result == AERROR::FILE_NOT_FOUND ? AERROR::FILE_WRITE_FAILED : result;
}

AERROR GoogleDrive::UploadOver(const std::string& id, const std::string& name,
                               const Content& content, JsonObject& item) {
  return UploadOnce("PATCH", upload_url_ + "/" + CURLImpl::Escape(id),
                    WithOfficeType(JsonOf({}), name), content, item);
}

// FILE_NOT_FOUND when the file or its folder is gone, ALREADY_EXISTS when a new file's id is taken.
AERROR GoogleDrive::UploadOnce(const char* method, const std::string& url,
                               const JsonObject& metadata, const Content& content,
                               JsonObject& item) {
  const bool is_large = content.size > kLargeFrom && !content.spared.empty();
  ReplacedVersion replaced(
      [&](std::string& checksum) { return FetchChecksum(content.spared, checksum); },
      [&] { return unmounting() || (content.handle && !content.handle->IsOpened()); });
  if (const AERROR noted = is_large ? replaced.Note() : AERROR::SUCCESS) return noted;
  const auto ask = [&](CURLImpl& curl) {
    curl.OnlyAsk();  // Only the content that follows changes anything.
    AskFor(curl, kRecordAndTrashFields);
    curl.AddQuery("uploadType", "resumable");
    curl.AddHeader("X-Upload-Content-Length", content.size);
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
  return SendContent(session, content, item, is_large ? &replaced : nullptr);
}

AERROR GoogleDrive::FetchChecksum(const std::string& id, std::string& checksum) {
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, "md5Checksum");
    return Get(curl, FileUrl(id));
  };
  const auto read = [&](const JsonObject& file) { checksum = file.TextAt("md5Checksum"); };
  return Ask("UploadOnce", ask, OnJson(read), {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

// A 404 here means no more than that the session has ended. With `replaced` the last bytes go by
// themselves: they take the old version's place, minutes after anybody has looked at it.
AERROR GoogleDrive::SendContent(const std::string& session, const Content& content,
                                JsonObject& item, ReplacedVersion* replaced) {
  long long stored = 0, end = content.size;
  if (replaced) end = (content.size - 1) / kPieceUnit * kPieceUnit;
  const auto send = [&](CURLImpl& curl) {
    curl.SetURL(session);
    curl.SetRequest("PUT");
    curl.AddQuery("fields", kRecordAndTrashFields);
    curl.AddHeader("Content-Type", "");  // Drive finds the type out; libcurl would call it a form
    if (replaced) {
      curl.AddHeader("Content-Range",
                     string_format("bytes %lld-%lld/%lld", stored, end - 1, content.size));
    }
    Sign(curl);
    curl.SetProgressRange(stored, content.size);
    _UPLOADCTX piece(content.handle, content.source, stored, end - stored);
    return Send(curl, piece);
  };
  // Drive may have kept less of the piece than it was sent.
  const auto waits_for_more = [&](const _CURLRTN& answer) {
    const std::string range = answer.Header("Range");  // "bytes=0-99"
    const long long count = ParseInteger(range.substr(range.rfind('-') + 1)).value_or(-1) + 1;
    if (count <= stored || count > end || end == content.size) return AERROR::FILE_WRITE_FAILED;
    stored = count;
    if (stored < end) return AERROR::RETRY;
    end = content.size;
    return AERROR::SUCCESS;
  };
  size_t answer_size = 0;
  const auto read = [&](_CURLRTN& answer) {
    answer_size = answer.Body().size();
    item = JsonObject::Parse(answer.Body()).value_or(JsonObject());
    return item.TextAt("id").empty() ? AERROR::FILE_WRITE_FAILED : AERROR::SUCCESS;
  };
  const auto send_piece = [&] {
    return Ask(
        "UploadOnce", send, {{http::k2xx, read}},
        {{http::kConflict, AERROR::ALREADY_EXISTS}, {http::kPermanentRedirect, waits_for_more}},
        {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}});
  };
  AERROR result = send_piece();
  if (result == AERROR::SUCCESS && replaced) result = replaced->Replace(send_piece);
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
