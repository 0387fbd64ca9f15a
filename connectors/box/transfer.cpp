// Reading and uploading content.
#include "connectors/box/box.h"
#include "connectors/box/records.h"

namespace BOX {
namespace {

constexpr long long kLargestRequest = 50'000'000;

// Box answers 202 while a file that has just been uploaded is not ready yet.
using ReadBackoff = BackoffOn<http::kAccepted, http::kTooManyRequests, http::kServiceUnavailable>;

using Form = std::unique_ptr<curl_mime, decltype(&curl_mime_free)>;

Form UploadForm(CURLImpl& curl, const JsonObject& attributes, const std::string& name,
                _UPLOADCTX& content) {
  Form form(curl_mime_init(curl.GetCURL()), curl_mime_free);
  curl_mimepart* const head = curl_mime_addpart(form.get());
  curl_mimepart* const file = curl_mime_addpart(form.get());
  for (const CURLcode result : {
           curl_mime_name(head, "attributes"),
           curl_mime_data(head, attributes.ToText().c_str(), CURL_ZERO_TERMINATED),
           curl_mime_name(file, "file"),
           curl_mime_filename(file, name.c_str()),
           curl_mime_type(file, "application/octet-stream"),
           curl.SetPartContent(file, content),
       }) {
    if (result != CURLE_OK) throw AERROR::FAILED;
  }
  return form;
}

// The file that has the name, from a 409; nothing for a folder or a link. Box names one item or a
// list of them.
std::string ConflictingFile(const _CURLRTN& answer) {
  const std::optional<JsonObject> error = JsonObject::Parse(answer.Body());
  if (!error) return {};
  const std::optional<JsonObject> conflicts = error->Find("context_info/conflicts");
  if (!conflicts) return {};
  const JsonObject item = conflicts->IsArray() ? (*conflicts)[0] : *conflicts;
  return item.TextAt("type") == "file" ? item.TextAt("id") : std::string();
}

}  // namespace

AERROR Box::Read(const char* id, long long offset, long long length,
                 std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id) return AERROR::ACCESS_VIOLATION;
  RangedRead read(offset, length, std::move(handle), sink);
  return read.Result(Query<ReadBackoff>("Read", [&](CURLImpl& curl) {
    curl.SetURL(ItemUrl(/*folder=*/false, id) + "/content");
    curl.KeepOutOfLog();  // it is redirected to a link that needs no sign-in
    Sign(curl);
    return Download(curl, read);
  }));
}

AERROR Box::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                   _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  const ExplainRefusals explain(msg);
  if (!source || !record) return AERROR::INVALID_PARAMETER;
  const std::string folder = parent ? parent : kInfo.root_id;
  _CURLRTN answer;
  Target old = {folder, record->id};
  // What somebody saves while this goes up stays.
  const AERROR found = old.id.empty()                     ? AERROR::FILE_NOT_FOUND
                       : flag == UPLOAD_FLAG::kFileSystem ? FindTag(old.id, old.tag)
                                                          : AERROR::SUCCESS;
  if (found != AERROR::SUCCESS && found != AERROR::FILE_NOT_FOUND) return found;
  if (found == AERROR::SUCCESS) {
    const AERROR result = Store(old, handle, source, record, answer);
    // A file that was deleted elsewhere while it was edited here is created anew. What a repeated
    // request doesn't find may be the upload that the first one has finished.
    if (answer.status != http::kNotFound || answer.repeated) return result;
  }
  const AERROR result = Store({folder}, handle, source, record, answer);
  if (result == AERROR::SUCCESS) tracker_.shown().Placed(folder, *record);
  const bool is_taken = ErrorTextAt(answer, "code") == "item_name_in_use";
  if (is_taken) record->id = ConflictingFile(answer);
  // It may be this very file, and only the answer have been lost: the host compares them.
  const bool is_lost = answer.code == CURLE_GOT_NOTHING || answer.code == CURLE_RECV_ERROR ||
                       answer.status >= http::k5xx;
  if (is_lost) record->id = FindHolder(folder, record->name);
  return is_taken || (is_lost && !record->id.empty()) ? AERROR::ALREADY_EXISTS : result;
}

// The id of the file that has the name; empty without one.
std::string Box::FindHolder(const std::string& folder, const std::string& name) {
  const ExplainRefusals quiet(nullptr);
  const JsonObject wish = JsonOf({{"name", name}, {"parent", JsonOf({{"id", folder}})}});
  const auto ask = [&](CURLImpl& curl) {
    return Perform(curl, "OPTIONS", api_ + "/files/content", wish);
  };
  _CURLRTN answer;
  Query<BusyBackoff>("Upload", ask, {}, {}, {}, &answer);
  return ConflictingFile(answer);
}

AERROR Box::FindTag(const std::string& id, std::string& tag) {
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("fields", "etag");
    return Get(curl, ItemUrl(/*folder=*/false, id));
  };
  return Query<BusyBackoff>("Upload", ask,
                            OnJson([&](const JsonObject& file) { tag = file.TextAt("etag"); }),
                            {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

AERROR Box::Store(const Target& target, const std::shared_ptr<_FS_HANDLE>& handle, ICacheIO* source,
                  _FS_FILE_V2* record, _CURLRTN& answer) {
  if (record->size > kLargestRequest) return UploadInParts(target, handle, source, record, answer);
  _UPLOADCTX content(handle, source, 0, record->size);
  return PostContent(target, content, record, answer);
}

AERROR Box::TakeStored(const JsonObject& answer, const std::string& id, _FS_FILE_V2* record) {
  const std::string name = record->name;
  if (!FillData(answer["entries"][0], record)) return AERROR::FAILED;
  if (!id.empty()) record->name = name;  // a rename elsewhere comes as an event of its own
  return AERROR::SUCCESS;
}

AERROR Box::PostContent(const Target& target, _UPLOADCTX& content, _FS_FILE_V2* record,
                        _CURLRTN& answer) {
  const std::string name = record->name, &id = target.id;
  JsonObject attributes = JsonOf({{"parent", JsonOf({{"id", target.parent}})}});
  if (id.empty()) attributes.Insert("name", name);
  const auto send = [&](CURLImpl& curl) {
    const Form form = UploadForm(curl, attributes, name, content);
    curl.SetURL(upload_api_ + "/files/" + (id.empty() ? "" : CURLImpl::Escape(id) + "/") +
                "content");
    if (!target.tag.empty()) curl.AddHeader("If-Match", target.tag);
    Sign(curl);
    curl.SetPost(form.get());
    curl.SetSpeedLimit(speed_limit());
    curl.BindHandle(content.handle());
    return curl.PerformPost({});
  };
  const auto read = [&](const JsonObject& stored) { return TakeStored(stored, id, record); };
  return Query("Upload", send, OnJson(read), {}, {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}},
               &answer);
}

}  // namespace BOX
