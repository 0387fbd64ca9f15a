// Reading and uploading content. The arguments of these calls travel in a header.
#include "common/rfc3339.h"
#include "connectors/common/part_upload.h"
#include "connectors/dropbox/dropbox.h"

namespace DROPBOX_BIZ {
namespace {

constexpr long long kPieceSize = 10 << 20;

void SetUploadArguments(CURLImpl& curl, const JsonObject& arguments) {
  curl.AddHeader("Content-Type", "application/octet-stream");
  curl.AddHeader("Dropbox-API-Arg", arguments.ToText());
}

JsonObject Cursor(const std::string& session, long long offset) {
  return JsonOf({{"session_id", session}, {"offset", offset}});
}

// Dropbox refuses fractions of a second.
std::string RemoveMilliSecond(time_t time) {
  const std::string text = TimeToRFC3339(time);
  return text.substr(0, text.find('.')) + "Z";
}

}  // namespace

AERROR DropboxBiz::Read(const char* id, long long offset, long long length,
                        std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id) return AERROR::ACCESS_VIOLATION;
  RangedRead read(offset, length, std::move(handle), sink);
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(content_api_ + "/files/download");
    curl.AddHeader("Dropbox-API-Arg", JsonOf({{"path", Records::PathOf(id)}}).ToText());
    SelectRoot(curl);
    Sign(curl);
    return Download(curl, read);
  };
  return read.Result(Query<Backoff>("Read", ask));
}

AERROR DropboxBiz::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                          _FS_FILE_V2* record, UPLOAD_FLAG /*flag*/, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !source || !record) return AERROR::ACCESS_VIOLATION;
  std::string path = records_.StoredPath(Records::PathOf(parent), record->name);
  // Without a revision Dropbox refuses to replace a file, which protects somebody else's.
  std::string revision;
  if (!record->id.empty()) {
    if (const AERROR found = FindRevision(Records::PathOf(record->id), revision)) return found;
  }
  std::string session;
  const AERROR sent = SendContent(std::move(handle), source, record->size, session);
  if (sent != AERROR::SUCCESS) return sent == AERROR::FAILED ? AERROR::FILE_WRITE_FAILED : sent;
  _CURLRTN answer;
  AERROR result = Commit(session, path, revision, record, answer);
  std::string refusal = ErrorTextAt(answer, "error/path/.tag");
  if (refusal == "disallowed_name") {
    const std::string other = records_.OtherPath(Records::PathOf(parent), record->name);
    if (other == path) return result;
    path = other;
    result = Commit(session, path, revision, record, answer);
    refusal = ErrorTextAt(answer, "error/path/.tag");
  }
  if (refusal != "conflict") return result;
  _FS_FILE_V2 holder;
  const AERROR found = GetFileInfo(path.c_str(), &holder, nullptr);
  if (found != AERROR::SUCCESS) return AERROR::FAILED;
  record->id = holder.id;
  return AERROR::ALREADY_EXISTS;
}

// None for a file that was deleted elsewhere while it was edited here: it is created anew.
AERROR DropboxBiz::FindRevision(const std::string& path, std::string& revision) {
  JsonObject metadata;
  _CURLRTN answer;
  const AERROR result = GetMetadata("Upload", path, metadata, answer);
  revision = metadata.TextAt("rev");
  return result == AERROR::FILE_NOT_FOUND ? AERROR::SUCCESS : result;
}

AERROR DropboxBiz::SendContent(std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source, long long size,
                               std::string& session) {
  PartUpload pieces(size, kPieceSize, std::move(handle), source);
  const auto send = [&](CURLImpl& curl) {
    JsonObject arguments = JsonOf({{"close", false}});
    if (!session.empty()) arguments.Insert("cursor", Cursor(session, pieces.offset()));
    curl.SetURL(content_api_ + "/files/upload_session/" +
                (session.empty() ? "start" : "append_v2"));
    SetUploadArguments(curl, arguments);
    Sign(curl);
    return pieces.Send(*this, curl);
  };
  const auto accepted = [&](_CURLRTN& answer) {
    if (session.empty()) session = answer.Json().TextAt("session_id");
    return session.empty() ? AERROR::FAILED : pieces.Accepted();
  };
  // The piece had arrived, and only the answer was lost.
  const auto misplaced = [&](const _CURLRTN& answer) {
    const auto error = JsonObject::Parse(answer.Body());
    const long long arrived = error ? error->NumberAt("error/correct_offset") : 0;
    return arrived == pieces.offset() + pieces.length() ? pieces.Accepted() : AERROR::FAILED;
  };
  return Query<Backoff>("Upload", send, {{http::k2xx, accepted}}, {{http::kConflict, misplaced}});
}

AERROR DropboxBiz::Commit(const std::string& session, const std::string& path,
                          const std::string& revision, _FS_FILE_V2* record, _CURLRTN& answer) {
  JsonObject commit =
      JsonOf({{"path", path}, {"mode", "add"}, {"autorename", false}, {"mute", false}});
  if (!revision.empty()) commit.Insert("mode", JsonOf({{".tag", "update"}, {"update", revision}}));
  if (edition_ == Edition::kPersonal) commit.Insert("strict_conflict", false);
  if (const std::optional<time_t> modified = ParseRFC3339(record->mtime)) {
    commit.Insert("client_modified", RemoveMilliSecond(*modified));
  }
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(content_api_ + "/files/upload_session/finish");
    SetUploadArguments(curl,
                       JsonOf({{"cursor", Cursor(session, record->size)}, {"commit", commit}}));
    SelectRoot(curl);
    Sign(curl);
    return curl.PerformPost({});
  };
  const auto read = [&](const JsonObject& stored) { records_.FillData(stored, record); };
  return Query<Backoff>("Upload", ask, OnJson(read), {}, {}, &answer);
}

}  // namespace DROPBOX_BIZ
