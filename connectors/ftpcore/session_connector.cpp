#include "connectors/ftpcore/session_connector.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

#include "common/http/download_context.h"
#include "common/http/http_error_message.h"
#include "common/log.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "common/text.h"
#include "connectors/common/options.h"

namespace _FTP {
namespace {

// A running drive takes these anew.
constexpr std::pair<const char*, std::string Settings::*> kSignInOptions[] = {
    {"password", &Settings::password},
    {"key_file", &Settings::key_file},
    {"passphrase", &Settings::passphrase}};

void LogFailure(const char* operation, const std::string& id, const Reply& reply) {
  TS_LOG(ERROR, kLogProtocol, "%s id: [%s] , exec error: [%d]", operation, id.c_str(), reply.code);
}

}  // namespace

bool SaysNoRight(const Reply& reply) {
  // SFTP has a code for it, and no other status. Of FTP it is any folder that can't be entered.
  if (reply.code == CURLE_REMOTE_ACCESS_DENIED && reply.status == 0) return true;
  std::string words = AsciiLower(reply.words);
  if (words.ends_with('.')) words.pop_back();
  constexpr std::array kReasons = {"permission denied", "operation not permitted",
                                   "access is denied"};
  return !reply.ok() &&
         std::ranges::any_of(kReasons, [&](const char* reason) { return words.ends_with(reason); });
}

AERROR Failure(const Reply& reply, AERROR refusal) {
  constexpr std::array kTold = {AERROR::AUTH_FAILED, AERROR::AUTH_RETRY, AERROR::CERT_INVALID,
                                AERROR::CERT_NEED_CONFIRM};
  if (std::ranges::count(kTold, reply.sign_in)) return reply.sign_in;
  if (reply.code == Reply::kTooLate) return AERROR::PENDING;
  // Pure-FTPd says that with a code for trouble which passes.
  const bool is_answer = reply.sign_in == AERROR::SUCCESS && reply.status >= kFirstRefusal;
  if ((is_answer || !reply.IsUnanswered()) && SaysNoRight(reply)) return AERROR::ACCESS_DENIED;
  return reply.IsUnanswered() ? AERROR::TIMEDOUT : refusal;
}

AERROR UploadFailure(const Reply& reply, char** msg) {
  // The server has got it, and can't write: mostly its disk is full. Where only the line breaks, it
  // has other codes.
  constexpr long kLocalError = 451, kNoSpace = 452;
  const bool is_unwritten =
      reply.sign_in == AERROR::SUCCESS && (reply.status == kLocalError || reply.status == kNoSpace);
  const AERROR result =
      is_unwritten ? AERROR::FILE_WRITE_FAILED : Failure(reply, AERROR::FILE_WRITE_FAILED);
  const bool has_no_session = reply.sign_in != AERROR::SUCCESS && result != reply.sign_in;
  // Where it just hung up, its last words were friendly.
  if (has_no_session || reply.status >= kFirstRefusal) http_error_message::Put(msg, reply.words);
  return result;
}

AERROR FileIsGone(char** msg) {
  http_error_message::Put(msg, kGoneOnArrival);
  return AERROR::FILE_NOT_FOUND;
}

bool LeadsBack(const ListedItem& link, const std::string& id,
               const std::function<bool(const std::string& id, std::vector<ListedItem>&)>& list) {
  if (link.leads_up) return true;
  const std::string name = get_file_name(id);
  for (std::string passed = ParentPath(id); !IsRootId(passed); passed = ParentPath(passed)) {
    if (get_file_name(passed) != name) continue;
    std::vector<ListedItem> there, here;
    if (list(passed, there) && list(id, here) && there == here) return true;
  }
  return false;
}

SessionConnector::SessionConnector(IProtocolManager* manager, const ConnectorInfo& info,
                                   Settings::Type type)
    : Connector(manager, info), settings_{.type = type} {}

AERROR SessionConnector::SetOpt(const char* key, const char* value) {
  if (key && value && EqualsIgnoreCase(key, "verbose")) verbose_ = EqualsIgnoreCase(value, "on");
  const std::shared_ptr<pool> current = sessions();
  for (const auto& [name, setting] : kSignInOptions) {
    if (!key || !value || !EqualsIgnoreCase(key, name)) continue;
    ChangeSettings([&](Settings& settings) { settings.*setting = value; });
  }
  if (current && key && value && EqualsIgnoreCase(key, "unmounting")) {
    current->line().Abandon(EqualsIgnoreCase(value, "on"));
  }
  return Connector::SetOpt(key, value);
}

void SessionConnector::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name != "max_sessions") return;
  const long long limit = ParseInteger(Trimmed(TextValue(entry))).value_or(Settings().max_sessions);
  ChangeSettings([&](Settings& settings) {
    settings.max_sessions = std::clamp<long long>(limit, 0, std::numeric_limits<int>::max());
  });
}

void SessionConnector::OnConnectTimeout(int seconds) {
  ChangeSettings([&](Settings& settings) { settings.connect_timeout = seconds; });
}

void SessionConnector::OnProxy(const ProxySettings& proxy) {
  ChangeSettings([&](Settings& settings) { settings.proxy = proxy; });
}

Settings SessionConnector::settings() const {
  const std::lock_guard lock(mutex_);
  return settings_;
}

void SessionConnector::ChangeSettings(const std::function<void(Settings&)>& change) {
  const std::lock_guard lock(mutex_);
  change(settings_);
  if (pool_) pool_->SetInfo(settings_);
}

bool SessionConnector::ReadSignIn(const char* text,
                                  void (*read)(Settings&, const std::string&, JsonObject&)) {
  set_sign_in_text(OrEmpty(text));
  const std::lock_guard lock(mutex_);
  if (ForEachFormValue(OrEmpty(text), std::bind_front(read, std::ref(settings_)))) return true;
  // Not the text itself: it holds the password.
  TS_LOG(ERROR, kLogProtocol, "Failed to parse the sign-in text");
  return false;
}

AERROR SessionConnector::SignIn() {
  const auto fresh = std::make_shared<pool>(settings());
  std::shared_ptr<pool> replaced;  // closes its sessions outside the lock
  {
    const std::lock_guard lock(mutex_);
    replaced = std::exchange(pool_, fresh);
  }
  replaced.reset();
  return fresh->TestConnect();
}

bool SessionConnector::LineMoves() const {
  const std::shared_ptr<pool> current = sessions();
  return current && current->line().HasJustMoved();
}

std::shared_ptr<pool> SessionConnector::sessions() const {
  const std::lock_guard lock(mutex_);
  return pool_;
}

Reply SessionConnector::Run(const Request& request) {
  const std::shared_ptr<pool> current = sessions();
  if (!current) return {};
  if (sign_in_refused()) return {.sign_in = AERROR::AUTH_FAILED};
  Reply reply = current->Run(request);
  if (reply.sign_in == AERROR::ACCESS_DENIED && current == sessions())
    reply.sign_in = RefuseSignIn();
  return reply;
}

Reply SessionConnector::Run(const char* operation, const std::string& id, const Request& request) {
  const Reply reply = Run(request);
  if (!reply.ok()) LogFailure(operation, id, reply);
  return reply;
}

AERROR SessionConnector::Download(const std::string& id, std::string path, long long offset,
                                  long long length, std::shared_ptr<_FS_HANDLE> handle,
                                  IFetchCallback* sink, time_t time_offset) {
  TS_LOG(DEBUG, kLogProtocol, "Read [%s] offset %lld, length %lld", id.c_str(), offset, length);
  // libcurl would count it from the end of the file.
  if (offset < 0) return AERROR::FILE_READ_FAILED;
  _RAWRITECTX range(handle, sink, offset, length);
  const auto receive = [&](std::string_view bytes) {
    return range.Write(bytes.data(), bytes.size()) && !range.overrun();
  };
  const auto hear_time = [&](time_t time) { sink->FetchTime(TimeToRFC3339(time + time_offset)); };
  const bool wants_time = sink->WantsTime();
  const Reply reply = Run({.path = std::move(path),
                           .want_time = wants_time,
                           .receive = receive,
                           .hear_size = [sink](long long size) { sink->FetchVersion(size, ""); },
                           .hear_time = hear_time,
                           .hear_answer = [&] { sink->FetchWrite(offset, "", 0, nullptr); },
                           .offset = offset,
                           .length = length,
                           .handle = handle,
                           .speed_limit = speed_limit()});
  const bool has_begun = reply.ok() || reply.code == CURLE_WRITE_ERROR;
  if (wants_time && has_begun && !(reply.time && reply.size))
    SetFeature(kFeatureDownloadsTellLess, true);
  if (reply.ok() || range.overrun()) return FlushRest(range);
  if (handle && !handle->IsOpened()) return ReadResult(range, AERROR::READ_CANCELED);
  LogFailure("Read", id, reply);
  return ReadResult(range, Failure(reply, AERROR::FILE_READ_FAILED));
}

Reply SessionConnector::Store(const std::string& id, Request request, ICacheIO* source,
                              _FS_FILE_V2& record, UPLOAD_FLAG flag) {
  TS_LOG(DEBUG, kLogProtocol, "Upload id [%s], size %lld", id.c_str(), record.size);
  _UPLOADCTX body(request.handle, source, 0, record.size);
  request.upload = &body;
  request.only_soon = flag != UPLOAD_FLAG::kBrowser;
  request.speed_limit = speed_limit();
  const Reply reply = Run("Upload", id, request);
  if (!reply.ok() && body.begun()) record.id = id;
  if (reply.code == Reply::kTooLate && body.handle())
    body.handle()->position = _FS_HANDLE::kNothingStored;
  return reply;
}

std::string SessionConnector::ServerPath(const std::string& id) const {
  const std::lock_guard lock(mutex_);
  return settings_.root_path + AbsoluteId(id);
}

void SessionConnector::LogListing(const std::string& id, std::string_view text) const {
  if (!verbose_) return;
  TS_LOG(DEBUG, kLogProtocol, "GetFileList id: [%s] , dir data : [%.*s] ", id.c_str(),
         static_cast<int>(text.size()), text.data());
}

void SessionConnector::LogListed(const _FS_FILE_V2& record) const {
  if (!verbose_) return;
  TS_LOG(DEBUG, kLogProtocol, "GetFileList AddFile: [%s] name[%s] attr[%d] time[%s]",
         record.id.c_str(), record.name.c_str(), record.attr, record.mtime.c_str());
}

}  // namespace _FTP
