// Box takes no more than 50 MB in one request. A larger file goes up in parts, of a size that Box
// chooses, and stands in its folder once it is committed. What isn't committed goes after a week.
#include "common/crypto.h"
#include "connectors/box/box.h"
#include "connectors/box/records.h"
#include "connectors/common/content_digest.h"
#include "connectors/common/part_upload.h"

namespace BOX {
namespace {

// Box may take minutes to put the parts together, and answers 202 until then.
struct CommitBackoff : ExponentialBackoff {
  CommitBackoff()
      : ExponentialBackoff({http::kAccepted, http::kTooManyRequests, http::kServiceUnavailable},
                           /*attempts=*/9) {}
};

void AddDigest(CURLImpl& curl, const std::string& digest) {
  curl.AddHeader("Digest", "sha=" + Base64Encode(digest));
}

}  // namespace

AERROR Box::UploadInParts(const Target& target, std::shared_ptr<_FS_HANDLE> handle,
                          ICacheIO* source, _FS_FILE_V2* record, _CURLRTN& answer) {
  UploadSession session;
  AERROR result = OpenSession(target, *record, session, answer);
  if (result != AERROR::SUCCESS) return result;

  PartUpload parts(record->size, session.part_size, handle, source);
  ContentDigest whole(EVP_sha1());
  JsonObject sent = JsonObject::GetEmptyArray();
  std::string digest;
  long long digested = -1;  // Each part is added to the whole but once, however often it goes out.
  const auto send = [&](CURLImpl& curl) {
    if (std::exchange(digested, parts.index()) != parts.index()) {
      ContentDigest part(EVP_sha1());
      AddContent(*source, parts.offset(), parts.length(), {&part, &whole});
      digest = part.Finish();
    }
    curl.SetURL(session.part_url);
    curl.SetRequest("PUT");
    curl.AddHeader("Content-Type", "application/octet-stream");
    curl.AddHeader("Content-Range", parts.ContentRange());
    AddDigest(curl, digest);
    Sign(curl);
    return parts.Send(*this, curl);
  };
  const auto accept = [&](const JsonObject& part) {
    sent.InsertArrayItem(part);
    return parts.Accepted();
  };
  const auto accepted = [&](const JsonObject& stored) { return accept(stored.GetObject("part")); };
  // The part had arrived, and only the answer was lost.
  const auto overlaps = [&](_CURLRTN&) {
    JsonObject part;
    const AERROR found = FindPart(session, parts.index(), part);
    return found == AERROR::SUCCESS && part.NumberAt("offset", -1) == parts.offset()
               ? accept(part)
               : AERROR::FAILED;
  };
  result = Query<BusyBackoff>("Upload", send, OnJson(accepted), {{http::kConflict, overlaps}},
                              {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}});
  if (result != AERROR::SUCCESS) return result;

  const std::string content = whole.Finish();
  const auto commit = [&](CURLImpl& curl) {
    curl.BindHandle(handle);
    curl.SetProgressRange(record->size, record->size);
    AddDigest(curl, content);
    if (!target.tag.empty()) curl.AddHeader("If-Match", target.tag);
    return Perform(curl, "POST", session.commit_url, JsonOf({{"parts", sent}}));
  };
  const auto read = [&](const JsonObject& stored) { return TakeStored(stored, target.id, record); };
  return Query<CommitBackoff>("Upload", commit, OnJson(read), {}, {}, &answer);
}

AERROR Box::OpenSession(const Target& target, const _FS_FILE_V2& record, UploadSession& session,
                        _CURLRTN& answer) {
  const std::string& id = target.id;
  JsonObject file = JsonOf({{"file_size", record.size}});
  if (id.empty()) {
    file.Insert("folder_id", target.parent);
    file.Insert("file_name", record.name);
  }
  const auto ask = [&](CURLImpl& curl) {
    return Perform(curl, "POST",
                   upload_api_ + "/files/" + (id.empty() ? "" : CURLImpl::Escape(id) + "/") +
                       "upload_sessions",
                   file);
  };
  const auto read = [&](const JsonObject& opened) {
    session = {opened.TextAt("session_endpoints/upload_part"),
               opened.TextAt("session_endpoints/list_parts"),
               opened.TextAt("session_endpoints/commit"), opened.NumberAt("part_size")};
    return session.part_size > 0 ? AERROR::SUCCESS : AERROR::FAILED;
  };
  return Query<BusyBackoff>("Upload", ask, OnJson(read), {}, {}, &answer);
}

AERROR Box::FindPart(const UploadSession& session, long long index, JsonObject& part) {
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("offset", index);
    curl.AddQuery("limit", 1);
    return Get(curl, session.list_url);
  };
  const auto read = [&](const JsonObject& page) { part = page["entries"][0].Copy(); };
  return Query<BusyBackoff>("Upload", ask, OnJson(read));
}

}  // namespace BOX
