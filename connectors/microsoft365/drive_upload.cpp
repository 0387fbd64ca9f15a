// Storing a file: in one request, or in the pieces of an upload session.
#include "common/log.h"
#include "common/text.h"
#include "connectors/common/replaced_version.h"
#include "connectors/microsoft365/drive_api.h"

namespace microsoft365 {
namespace {

constexpr long long kGraphSessionsFrom = 4 << 20;
constexpr long long kLargestRequest = 250'000'000;
constexpr long long kPieceSize = 10 << 20;  // the service wants a multiple of 320 KiB
constexpr long kCancelTimeoutSeconds = 5;
constexpr char kConflictOption[] = "@microsoft.graph.conflictBehavior";

// The answer 202: the service has the piece and waits for more.
AERROR CheckWaitsForMore(const PartUpload& parts, const _CURLRTN& answer) {
  // After the last piece that means that nothing is stored, and the old version still stands.
  if (parts.last()) return AERROR::FILE_WRITE_FAILED;
  const JsonObject status = answer.Json();
  if (!status.HasObject("nextExpectedRanges")) return AERROR::FAILED;
  for (const std::string range : status.ItemsAt("nextExpectedRanges")) {
    TS_LOG(DEBUG, kLogProtocol, "%s nextExpectedRanges: %s", "UploadLargeItem", range.c_str());
  }
  return AERROR::SUCCESS;
}

// What the answer to the request that names the file means. What has failed as a write is sent
// anew: by then whoever has the file open may have closed it.
StatusHandlers Refusals(bool must_be_new) {
  StatusHandlers refusals = {{http::kLocked, AERROR::FILE_WRITE_FAILED}};
  if (must_be_new) {
    refusals.emplace(http::kNotFound, AERROR::FILE_WRITE_FAILED);  // the folder
  } else {
    refusals.emplace(http::kNotFound, AERROR::FILE_NOT_FOUND);
    refusals.emplace(http::kConflict, AERROR::FILE_WRITE_FAILED);  // another upload of it is open
  }
  return refusals;
}

}  // namespace

DriveApi::UploadSession DriveApi::SessionFor(const std::string& /*name*/) const {
  return {kGraphSessionsFrom, "createUploadSession", kConflictOption, JsonOf({})};
}

AERROR DriveApi::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                        _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  const ExplainRefusals explain(msg);
  if (!source || !record) return AERROR::INVALID_PARAMETER;
  const std::string name = record->name;
  TS_LOG(DEBUG, kLogProtocol, "%s file [%s] length [%lld]", __func__, name.c_str(), record->size);
  if (!record->id.empty()) {
    const std::optional<std::string> url = GetUrl(record->id.c_str());
    if (!url) return AERROR::FAILED;
    const Target target = {
        .url = *url + "/", .id = record->id, .in_any_version = flag == UPLOAD_FLAG::kBrowser};
    AERROR result = Store(target, parent, handle, *source, record);
    if (result == AERROR::SHARING_VIOLATION)
      result = StoreAtOnce(target, parent, handle, *source, record);
    record->name = name;  // A rename elsewhere comes as a notice of its own.
    // A file that was deleted elsewhere while it was edited here is created anew.
    if (result != AERROR::FILE_NOT_FOUND) return result;
  }

  if (const AERROR refusal = CheckParent(__func__, parent, *record); refusal != AERROR::SUCCESS) {
    return refusal;
  }
  const std::string file = GetUrl(parent).value() + ":/" + CURLImpl::Escape(name);
  const Target target = {.url = file + ":/"};
  const AERROR result = Store(target, parent, handle, *source, record);
  const bool is_cancelled = handle && !handle->IsOpened();
  if (result != AERROR::ALREADY_EXISTS && (result != AERROR::FAILED || is_cancelled)) return result;
  // It may be this very file, and only the answer have been lost: the host compares them.
  const AERROR look = FindHolder(file, parent, record);
  if (look == AERROR::SUCCESS) return AERROR::ALREADY_EXISTS;
  if (result == AERROR::FAILED) return result;
  if (look != AERROR::FILE_NOT_FOUND) return AERROR::FILE_WRITE_FAILED;
  return StoreAtOnce(target, parent, std::move(handle), *source, record);
}

// Gives `record` the id of what has its name, if anything has.
AERROR DriveApi::FindHolder(const std::string& url, const char* parent, _FS_FILE_V2* record) {
  const ExplainRefusals quiet(nullptr);
  _FS_FILE_V2 holder;
  const auto read = [&](const JsonObject& item) { FillData(parent, item, &holder); };
  const AERROR result = GetJson("Upload", url, read);
  record->id = holder.id;
  return result;
}

// For a file that gets no session, or none that lasts. One that nobody can end, as after a crash or
// when the answer with its address was lost, keeps others out for days, but not a single request.
AERROR DriveApi::StoreAtOnce(Target target, const char* parent, std::shared_ptr<_FS_HANDLE> handle,
                             ICacheIO& source, _FS_FILE_V2* record) {
  if (record->size > kLargestRequest) return AERROR::FILE_WRITE_FAILED;
  target.at_once = true;
  const AERROR result = Store(target, parent, std::move(handle), source, record);
  return result == AERROR::ALREADY_EXISTS ? AERROR::FILE_WRITE_FAILED : result;
}

AERROR DriveApi::Store(const Target& target, const char* parent, std::shared_ptr<_FS_HANDLE> handle,
                       ICacheIO& source, _FS_FILE_V2* record) {
  const StatusHandlers stored = OnJson([=, this](const JsonObject& item) {
    FillData(parent, item, record);
    if (!target.id.empty()) record->id = target.id;
  });
  CancelBrokenSession(target.url);  // if that could not be done at once
  UploadSession session = SessionFor(record->name);
  session.item.Insert(session.conflict_option, target.must_be_new() ? "fail" : "replace");
  if (record->size < session.from_size || target.at_once) {
    _UPLOADCTX content(std::move(handle), &source, 0, record->size);
    return Remember(UploadSimpleItem(target, session, content, stored), parent, *record);
  }
  PartUpload parts(record->size, kPieceSize, std::move(handle), &source);
  return Remember(UploadLargeItem(target, session, parts, stored.at(http::k2xx)), parent, *record);
}

AERROR DriveApi::UploadSimpleItem(const Target& target, const UploadSession& session,
                                  _UPLOADCTX& content, const StatusHandlers& stored) {
  const auto send = [&](CURLImpl& curl) {
    if (target.caller_repeats()) curl.LeaveRepeatingToCaller();
    curl.SetURL(target.url + "content");
    if (target.must_be_new()) curl.AddQuery(session.conflict_option, "fail");
    curl.SetRequest("PUT");
    curl.AddHeader("Content-Type", "application/octet-stream");  // libcurl would call it a form
    Sign(curl);
    return Send(curl, content);
  };
  StatusHandlers refusals = Refusals(target.must_be_new());
  bool is_taken = false;
  if (target.must_be_new()) {
    refusals.emplace(http::kConflict, [&](_CURLRTN&) {
      is_taken = true;
      return AERROR::ALREADY_EXISTS;
    });
  }
  const AERROR result = Query("UploadSimpleItem", send, stored, std::move(refusals));
  return is_taken ? AERROR::ALREADY_EXISTS : result;  // Also where it went out twice.
}

// Personal accounts know files only by name here, and refuse the id. Somebody else's file may lie
// in a folder that isn't shared, so the id comes first. SHARING_VIOLATION where neither will do.
AERROR DriveApi::OpenSession(const Target& target, const UploadSession& session,
                             std::string& upload_url) {
  std::string file = target.url;
  const auto open = [&](CURLImpl& curl) {
    curl.OnlyAsk();  // Only the content that follows changes anything.
    return SendJson(curl, "POST", file + session.action, JsonOf({{"item", session.item}}));
  };
  const auto read = [&](const JsonObject& opened) {
    upload_url = opened.TextAt("uploadUrl");
    return !upload_url.empty() && opened.HasObject("expirationDateTime") ? AERROR::SUCCESS
                                                                         : AERROR::FAILED;
  };
  StatusHandlers refusals = Refusals(target.must_be_new());
  if (!target.must_be_new()) {
    refusals.emplace(http::kBadRequest, AERROR::NOT_SUPPORTED);
    refusals.insert_or_assign(http::kConflict, AERROR::SHARING_VIOLATION);  // another is open
  }
  const AERROR result = Query("UploadLargeItem", open, OnJson(read), refusals);
  if (result != AERROR::NOT_SUPPORTED) return result;

  const std::string item_url = target.item_url();
  const auto name_it = [&](const JsonObject& item) {
    const std::string folder = item.TextAt("parentReference/id"), name = item.GetObject("name");
    if (folder.empty()) return AERROR::SHARING_VIOLATION;
    file =
        item_url.substr(0, item_url.rfind('/') + 1) + folder + ":/" + CURLImpl::Escape(name) + ":/";
    return AERROR::SUCCESS;
  };
  const AERROR named = GetJson("UploadLargeItem", item_url, name_it);
  if (named != AERROR::SUCCESS) return named;
  for (const int status : {http::kBadRequest, http::kForbidden, http::kNotFound}) {
    refusals.insert_or_assign(status, AERROR::SHARING_VIOLATION);  // the folder isn't shared
  }
  return Query("UploadLargeItem", open, OnJson(read), refusals);
}

AERROR DriveApi::UploadLargeItem(const Target& target, const UploadSession& session,
                                 PartUpload& parts, const StatusHandler& stored) {
  // The last piece takes the old version's place, minutes after anybody has looked at it.
  const bool spares_others = target.caller_repeats() && !parts.last();
  const auto look = [&](std::string& tag) {  // Which only another content changes.
    const auto read = [&](const JsonObject& item) { tag = item.TextAt("cTag"); };
    return GetJson("UploadLargeItem", target.item_url(), read);
  };
  ReplacedVersion replaced(look, [this] { return unmounting(); });
  if (const AERROR noted = spares_others ? replaced.Note() : AERROR::SUCCESS) return noted;
  const auto go_on = [&] {
    const AERROR result = parts.Accepted();
    return spares_others && parts.last() ? AERROR::SUCCESS : result;
  };

  std::string upload_url;
  const AERROR opened = OpenSession(target, session, upload_url);
  if (opened == AERROR::FAILED) return AERROR::FILE_WRITE_FAILED;
  if (opened != AERROR::SUCCESS) return opened;

  // The address carries its own permission, and is refused together with a token.
  const auto send = [&](CURLImpl& curl) {
    curl.SetURL(upload_url);
    curl.KeepOutOfLog();
    curl.SetRequest("PUT");
    curl.AddHeader("Content-Range", parts.ContentRange());
    curl.AddHeader("Content-Type", "application/octet-stream");
    return parts.Send(*this, curl);
  };
  const auto on_success = [&](_CURLRTN& answer) {
    if (answer.status == http::kAccepted) {
      const AERROR result = CheckWaitsForMore(parts, answer);
      return result == AERROR::SUCCESS ? go_on() : result;
    }
    const bool complete = answer.status == http::kOk || answer.status == http::kCreated;
    return complete && parts.last() ? stored(answer) : AERROR::FILE_WRITE_FAILED;
  };
  StatusHandlers refusals = Refusals(target.must_be_new());
  // Libraries drop the sessions of Office documents at once. Else the file is stored, and the
  // answer that said so was lost. A session that ends midway has taken minutes, in which somebody
  // may have saved another version: the host looks before it sends the file again.
  bool has_ended = false;
  refusals.insert_or_assign(http::kNotFound, [&](_CURLRTN&) {
    has_ended = true;
    return parts.offset() == 0 ? AERROR::SHARING_VIOLATION : AERROR::FILE_WRITE_FAILED;
  });
  // It may be the answer to a piece that has been sent again.
  refusals.emplace(http::kRangeNotSatisfiable, [&](_CURLRTN&) {
    const bool goes_on = !parts.last() && HasPiece(upload_url, parts);
    return goes_on ? go_on() : AERROR::FILE_WRITE_FAILED;
  });
  const auto send_rest = [&] {
    return Query("UploadLargeItem", send, {{http::k2xx, on_success}}, refusals);
  };
  AERROR result = send_rest();
  // The service has all but the last piece.
  if (result == AERROR::SUCCESS && spares_others) result = replaced.Replace(send_rest);
  // Whoever sends a new file then looks what has the name.
  if (has_ended && target.must_be_new()) result = AERROR::ALREADY_EXISTS;
  if (result != AERROR::SUCCESS) {
    {
      const std::lock_guard lock(sessions_mutex_);
      broken_sessions_[target.url] = upload_url;
    }
    CancelBrokenSession(target.url);
  }
  return result;
}

// Whether the service waits for the next one.
bool DriveApi::HasPiece(const std::string& upload_url, const PartUpload& parts) {
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(upload_url);
    curl.KeepOutOfLog();
    return curl.PerformGet();
  };
  const std::string next = std::to_string(parts.offset() + parts.length()) + "-";
  const auto read = [&](const JsonObject& session) {
    const std::vector<JsonObject> missing = session.ItemsAt("nextExpectedRanges");
    const bool has_piece = !missing.empty() && std::string(missing[0]).starts_with(next);
    return has_piece ? AERROR::SUCCESS : AERROR::FAILED;
  };
  return Query("UploadLargeItem", ask, OnJson(read)) == AERROR::SUCCESS;
}

// A business account or a library refuses every other session for a file until the one that was
// begun is cancelled or, after days, expires.
void DriveApi::CancelBrokenSession(const std::string& url) {
  std::unique_lock lock(sessions_mutex_);
  const auto broken = broken_sessions_.find(url);
  if (broken == broken_sessions_.end()) return;
  const std::string upload_url = broken->second;
  lock.unlock();
  const ExplainRefusals quiet(nullptr);  // The user must know why the upload has failed.
  const auto ask = [&](CURLImpl& curl) {
    curl.OnlyAsk();
    curl.SetAbort({});  // also while the drive is being released
    curl.SetOperationTimeout(kCancelTimeoutSeconds);
    curl.SetURL(upload_url);
    curl.KeepOutOfLog();
    curl.SetRequest("DELETE");
    return curl.PerformGet();
  };
  // Any refusal but the request to wait says that there is no such session any more.
  const AERROR result = Query<NoBackoff>(
      "CancelUpload", ask, {{http::k4xx, AERROR::SUCCESS}},
      {{http::kUnauthorized, AERROR::SUCCESS}, {http::kTooManyRequests, AERROR::FAILED}});
  lock.lock();
  if (result == AERROR::SUCCESS) broken_sessions_.erase(url);
}

}  // namespace microsoft365
