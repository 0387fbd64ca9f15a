#include <utility>

#include "common/content_comparison.h"
#include "common/http/host_call.h"
#include "common/http/http_error_message.h"
#include "common/log.h"
#include "connectors/webdav/webdav.h"

namespace WEBDAV {
namespace {

constexpr long kConnectSeconds = 30;
constexpr long kStallSeconds = 120;
constexpr long long kLongestTrial = 64 << 10;  // It may have to be sent again.

void SetTransferLimits(CURLImpl& curl) {
  curl.SetConnectionTimeout(kConnectSeconds);
  curl.SetLowSpeedTimeout(kStallSeconds);
}

// Whether this answer means that nothing was stored. A gateway's 502 and a 500 don't tell that.
bool HasRefused(const _CURLRTN& answer) {
  // After a 401 the body is sent again, and only that answer may be lost.
  if (answer.repeated) return false;
  if (answer.status == http::kUnauthorized) return answer.code == CURLE_OK;
  return http::ClassOf(answer.status) == http::k4xx || answer.status == http::kServiceUnavailable ||
         answer.status == http::kInsufficientStorage;
}

}  // namespace

AERROR WebDAV::Read(const char* id, long long offset, long long length,
                    std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "B1-READ-ENTRY id=%s off=%lld len=%lld", id, offset, length);

  SizeListener listener(*sink, true_sizes_, id);
  const AERROR result = Fetch(id, offset, length, handle, &listener, msg);
  if (!listener.untold()) return result;
  long long size = 0;
  bool packed = false;
  if (MeasureContent(id, &size, &packed) != AERROR::SUCCESS) return AERROR::FILE_READ_FAILED;
  listener.set_measured(size);
  return Fetch(id, offset, length, handle, &listener, msg);
}

AERROR WebDAV::Fetch(const char* id, long long offset, long long length,
                     const std::shared_ptr<_FS_HANDLE>& handle, IFetchCallback* sink, char** msg) {
  RangedRead read(offset, length, handle, sink);
  const auto fetch = [&](CURLImpl& curl) {
    curl.SetURL(address().UrlOf(id));
    SetTransferLimits(curl);
    return Download(curl, read);
  };
  const auto refused = [msg](_CURLRTN& answer) {
    http_error_message::PutFromBody(msg, answer.Body().data(), answer.Body().size());
    return AERROR::FAILED;
  };
  const AERROR result = Query<WebDAVReadBackoff>("Read", fetch, {{http::k4xx, refused}}, {},
                                                 {{CURLE_WRITE_ERROR, AERROR::READ_CANCELED}});
  return read.ResultOrReadFailed(result);
}

AERROR WebDAV::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                      _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  if (!parent || !source || !record) return AERROR::INVALID_PARAMETER;
  const std::optional<std::string> id = ChildId(parent, record->name);
  if (!id) return AERROR::INVALID_NAME;

  _UPLOADCTX body(std::move(handle), source, 0, record->size);
  bool must_be_new = flag == UPLOAD_FLAG::kNewName;
  std::string replaced_tag = flag == UPLOAD_FLAG::kFileSystem ? record->ctx : "";
  if (must_be_new && !spares_taken_names_.load().value_or(false)) {
    _FS_FILE_V2 theirs;
    const AERROR look = _GetFileInfo(*id, &theirs);
    if (look != AERROR::FILE_NOT_FOUND) {
      if (body.handle()) body.handle()->position = _FS_HANDLE::kNothingStored;
      if (look == AERROR::SUCCESS) return AERROR::ALREADY_EXISTS;
      return look == AERROR::RETRY ? look : AERROR::TIMEDOUT;
    }
  }
  // Many servers tell tags and yet don't compare them, which shows by one that no version has. It
  // does no harm: without a tag the host has looked at the file itself.
  bool is_trial = flag == UPLOAD_FLAG::kFileSystem && !record->id.empty() && replaced_tag.empty() &&
                  !sharepoint_ && !compares_tags_.load() && record->size <= kLongestTrial;
  if (is_trial) replaced_tag = "\"none\"";
  bool has_condition = false, may_be_stored = false;
  const auto put = [&](CURLImpl& curl) {
    has_condition = must_be_new || !replaced_tag.empty();
    if (flag != UPLOAD_FLAG::kBrowser) curl.LeaveRepeatingToCaller();
    if (must_be_new) curl.AddHeader("If-None-Match", "*");
    if (!replaced_tag.empty()) curl.AddHeader("If-Match", replaced_tag.c_str());
    _CURLRTN answer = Put(curl, *id, body);
    may_be_stored |= !HasRefused(answer);
    return answer;
  };
  bool by_page = false;
  const auto stored = [&](const _CURLRTN& answer) {
    LearnWays(answer);
    by_page = MayBePage(answer);
    return AERROR::SUCCESS;
  };
  const auto refused = [&](_CURLRTN& answer) {
    if (!has_condition) return AERROR::FAILED;
    if (std::exchange(is_trial, false)) {
      const bool has_compared = answer.status == http::kPreconditionFailed;
      compares_tags_ = has_compared;
      replaced_tag.clear();
      return has_compared ? AERROR::PENDING : AERROR::RETRY;  // The host's next look has the tag.
    }
    const bool is_heard = answer.status != http::kBadRequest;
    if (is_heard && (must_be_new || !IsRefusedInVain(*id, replaced_tag)))
      return AERROR::ALREADY_EXISTS;
    must_be_new = false;  // Some servers don't know the condition.
    replaced_tag.clear();
    return AERROR::RETRY;
  };
  const auto full = [&](_CURLRTN& answer) {
    http_error_message::PutFromBody(msg, answer.Body().data(), answer.Body().size());
    const bool too_large = answer.status == http::kContentTooLarge;
    http_error_message::Put(msg, too_large ? "413 Content Too Large" : "507 Insufficient Storage");
    return AERROR::FAILED;
  };
  TransportErrors errors = UnreachableServer();
  errors.insert({{CURLE_ABORTED_BY_CALLBACK, AERROR::TIMEDOUT},
                 {CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED},
                 {CURLE_SEND_FAIL_REWIND, AERROR::RETRY_UPLOAD}});

  _CURLRTN last;
  AERROR result = Query<WebDAVUploadBackoff>(__func__, put, {{http::k2xx, stored}},
                                             {{http::kBadRequest, refused},
                                              {http::kPreconditionFailed, refused},
                                              {http::kContentTooLarge, full},
                                              {http::kInsufficientStorage, full}},
                                             std::move(errors), &last);
  // The line broke: that is no busy server, and may have been a long way.
  if (HostCall::OrGoneBack(result) == AERROR::RETRY && last.code != CURLE_OK)
    result = AERROR::TIMEDOUT;
  // The next attempt must find the name free too.
  const bool is_refused = flag == UPLOAD_FLAG::kNewName || result == AERROR::ALREADY_EXISTS ||
                          result == AERROR::RETRY || result == AERROR::PENDING;
  if (is_refused && !may_be_stored && body.handle())
    body.handle()->position = _FS_HANDLE::kNothingStored;
  const bool is_forbidden = last.code == CURLE_OK && last.status == http::kForbidden;
  const bool is_for_now = IsForbiddenForNow(parent, is_forbidden) && result == AERROR::RETRY;
  if (is_forbidden && !is_for_now) result = AERROR::ACCESS_DENIED;
  if (result == AERROR::SUCCESS) {
    if (is_trial) compares_tags_ = false;
    record->ctx.clear();  // That was the replaced version's.
    true_sizes_.NoteRead(*id, body.length());
    const bool is_untried = must_be_new && !by_page && !spares_taken_names_.load();
    if (is_untried && !TryTakenName(*id, body, *source)) return AERROR::TIMEDOUT;
    result = by_page ? ConfirmContent(*id, body, *source, record) : ConfirmStored(*id, record);
    const bool worth_repeating = result == AERROR::ALREADY_EXISTS && flag != UPLOAD_FLAG::kNewName;
    if (worth_repeating) result = AERROR::TIMEDOUT;
  }
  ExplainLock(last, msg);
  if (result != AERROR::FAILED) return result;
  const bool is_refused_write =
      last.code == CURLE_OK && !last.Succeeded() && !IsUnanswered(last.status);
  return is_refused_write ? AERROR::FILE_WRITE_FAILED : AERROR::TIMEDOUT;
}

// A server that defends itself against many requests refuses all for some seconds. A folder that
// has taken no upload for longer is closed to us, and no further file waits for it.
bool WebDAV::IsForbiddenForNow(const std::string& folder, bool is_forbidden) {
  constexpr std::chrono::seconds kLongestDefence{20};
  const auto now = std::chrono::steady_clock::now();
  const std::lock_guard lock(mutex_);
  if (is_forbidden)
    return now <
           forbidden_since_.try_emplace(folder, now).first->second + RetryPause(kLongestDefence);
  forbidden_since_.erase(folder);
  return false;
}

// Nextcloud and ownCloud give each file an id, by which its shares and versions know it. They tell
// it after an upload.
void WebDAV::LearnWays(const _CURLRTN& stored) {
  const bool has_ids = !stored.Header("OC-FileId").empty() || !stored.Header("OC-ETag").empty();
  if (has_ids) SetFeature(kFeatureMoveDropsReplaced, true);
}

// Many servers ignore the condition that a name be new. That shows when a file that has just been
// stored is sent again.
bool WebDAV::TryTakenName(const std::string& id, const _UPLOADCTX& sent, ICacheIO& source) {
  if (sent.length() > kLongestTrial) return true;
  _UPLOADCTX body(sent.handle(), &source, 0, sent.length());
  const auto put = [&](CURLImpl& curl) {
    curl.AddHeader("If-None-Match", "*");
    return Put(curl, id, body);
  };
  _CURLRTN answer;
  const AERROR result = Query<NoBackoff>("Upload", put, {}, {}, {}, &answer);
  const bool is_spared = answer.status == http::kPreconditionFailed;
  const bool has_ended = result == AERROR::SUCCESS || is_spared || HasRefused(answer);
  if (has_ended) spares_taken_names_ = is_spared;
  return has_ended;
}

_CURLRTN WebDAV::Put(CURLImpl& curl, const std::string& id, _UPLOADCTX& body) {
  curl.SetRequest("PUT");
  curl.SetURL(address().UrlOf(id));
  curl.AddHeader("Content-Type", "");
  curl.AddHeader("Expect", "");  // It costs a round trip, and some servers never answer it.
  SetTransferLimits(curl);
  return Send(curl, body);
}

bool WebDAV::IsRefusedInVain(const std::string& id, const std::string& tag) {
  _FS_FILE_V2 found;
  const AERROR look = _GetFileInfo(id, &found);
  if (look != AERROR::SUCCESS) return look == AERROR::FILE_NOT_FOUND;
  if (found.ctx != tag) return false;
  compares_tags_ = false;
  return true;
}

// A proxy may answer a PUT that never reaches the server.
AERROR WebDAV::ConfirmStored(const std::string& id, _FS_FILE_V2* record) {
  _FS_FILE_V2 stored = *record;
  stored.attr |= kAttrFile;
  if (const AERROR result = Confirm(id, &stored)) return result;
  // SharePoint rewrites the documents that it is given.
  if (stored.size < record->size && !sharepoint_) {
    TS_LOG(ERROR, kLogProtocol, "Upload id: [%s] , only %lld of %lld bytes arrived", id.c_str(),
           stored.size, record->size);
    return AERROR::TIMEDOUT;
  }
  *record = std::move(stored);
  return AERROR::SUCCESS;
}

// The page may have come in the middle, or only for the PUT, as from a proxy that lets no file out.
AERROR WebDAV::ConfirmContent(const std::string& id, const _UPLOADCTX& sent, ICacheIO& source,
                              _FS_FILE_V2* record) {
  TS_LOG(WARNING, kLogProtocol, "Upload id: [%s] , the answer may be a login page; comparing",
         id.c_str());
  _FS_FILE_V2 stored = *record;
  stored.attr |= kAttrFile;
  AERROR result = _GetFileInfo(id, &stored) == AERROR::SUCCESS ? AERROR::SUCCESS : AERROR::TIMEDOUT;
  if (result == AERROR::SUCCESS) {
    ContentComparison ours(source, sent.handle(), sent.length());
    const bool arrived = stored.size == sent.length() &&
                         (stored.size == 0 || Read(id.c_str(), 0, stored.size, sent.handle(), &ours,
                                                   nullptr) == AERROR::SUCCESS);
    if (!arrived) result = AERROR::ALREADY_EXISTS;
  }
  if (result == AERROR::SUCCESS) {
    *record = std::move(stored);
  } else if (sent.handle()) {
    sent.handle()->position = _FS_HANDLE::kNothingStored;
  }
  return result;
}

}  // namespace WEBDAV
