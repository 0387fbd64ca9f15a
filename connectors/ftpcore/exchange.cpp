#include "connectors/ftpcore/exchange.h"

#include <algorithm>

#include "common/text.h"

namespace _FTP {

CurlList MakeCurlList(const std::vector<std::string>& texts) {
  CurlList list;
  for (const std::string& text : texts) {
    curl_slist* longer = curl_slist_append(list.get(), text.c_str());
    if (!longer) throw std::bad_alloc();
    if (!list) list.reset(longer);
  }
  return list;
}

Exchange::Exchange(CURLImpl& handle, const Settings& settings, const Request& request)
    : curl_(handle.GetCURL()),
      connect_timeout_(std::chrono::seconds(settings.connect_timeout)),
      request_(request),
      // libcurl ends an FTP session after every range, even one that reaches the end of the file.
      // So FTP is asked for all the rest, and the receiver breaks off when it has enough.
      ranged_(settings.type == Settings::Type::kSftp && request.length > 0),
      commands_(MakeCurlList(request.commands)),
      progress_{.curl = curl_,
                .line = handle.progress().line,
                .sockets = &handle.sockets(),
                .handle = request.handle,
                .stall_limit = request.stall_limit,
                .may_answer_late = request.may_answer_late || request.upload,
                .counts_answered = settings.type == Settings::Type::kSftp,
                .only_asks = request.OnlyAsks(),
                .speed_limit = request.speed_limit} {
  progress_.Begin();
  Set(CURLOPT_CONNECTTIMEOUT_MS, long{connect_timeout_.count()});
  SetTarget(settings.url);
  SetContent();
  Set(CURLOPT_HEADERFUNCTION, &Exchange::Hear);
  Set(CURLOPT_HEADERDATA, this);
  Set(CURLOPT_XFERINFOFUNCTION, &Exchange::Watch);
  Set(CURLOPT_XFERINFODATA, this);
  Set(CURLOPT_NOPROGRESS, 0L);
}

Exchange::~Exchange() {
  Set(CURLOPT_HEADERFUNCTION, nullptr);
  Set(CURLOPT_HEADERDATA, nullptr);
  Set(CURLOPT_POSTQUOTE, nullptr);
  Set(CURLOPT_NOPROGRESS, 1L);
}

void Exchange::SetTarget(const std::string& server_url) {
  const std::string& list_command = request_.list_command;
  Set(CURLOPT_URL, (server_url + URLEncode(request_.path, false)).c_str());
  Set(CURLOPT_POSTQUOTE, commands_.get());
  Set(CURLOPT_CUSTOMREQUEST, list_command.empty() ? nullptr : list_command.c_str());
  Set(CURLOPT_DIRLISTONLY, long{request_.names_only});
  Set(CURLOPT_FILETIME, long{request_.want_time});
  Set(CURLOPT_NEW_FILE_PERMS, request_.new_file_mode);
  Set(CURLOPT_NEW_DIRECTORY_PERMS, request_.new_folder_mode);
  // A file is named by its path, which saves a round trip for each folder on the way. A folder is
  // entered, since LIST takes an argument for options and wildcards.
  Set(CURLOPT_FTP_FILEMETHOD,
      long{request_.path.ends_with('/') ? CURLFTPMETHOD_SINGLECWD : CURLFTPMETHOD_NOCWD});
}

void Exchange::SetContent() {
  _UPLOADCTX* const upload = request_.upload;
  Set(CURLOPT_NOBODY, long{!upload && !request_.receive});
  Set(CURLOPT_UPLOAD, long{upload != nullptr});
  Set(CURLOPT_WRITEFUNCTION, &Exchange::Receive);
  Set(CURLOPT_WRITEDATA, this);
  Set(CURLOPT_READFUNCTION, &Exchange::Give);
  Set(CURLOPT_READDATA, this);
  Set(CURLOPT_INFILESIZE_LARGE, curl_off_t{upload ? upload->length() : -1});

  // With the byte after it, which only a longer file has.
  const std::string range =
      string_format("%lld-%lld", request_.offset, request_.offset + request_.length);
  Set(CURLOPT_RANGE, ranged_ ? range.c_str() : nullptr);
  Set(CURLOPT_RESUME_FROM_LARGE, curl_off_t{ranged_ ? 0 : request_.offset});
}

// libcurl counts its limit from the beginning of the request, and up to the end of the sign-in. An
// FTP transfer's own connection has the same.
void Exchange::GiveTime(bool is_signed_in) {
  constexpr std::chrono::milliseconds kLongestSignIn = std::chrono::minutes(2);
  const auto time = TransferProgress::Clock::now() - progress_.begun;
  auto limit = duration_cast<std::chrono::milliseconds>(time) + connect_timeout_;
  if (!is_signed_in) limit = std::min(limit, std::max(kLongestSignIn, connect_timeout_));
  Set(CURLOPT_CONNECTTIMEOUT_MS, long{limit.count()});
  // Also a frozen server accepts connections.
  const bool is_answer = !is_signed_in && KnownNumber(CURLINFO_CONNECT_TIME_T).value_or(0) > 0;
  if (!is_answer) return;
  progress_.line->NoteHeard();
  progress_.last_moved = TransferProgress::Clock::now();
}

Reply Exchange::Finish(CURLcode code) const {
  if (code == CURLE_OPERATION_TIMEDOUT) progress_.line->NoteSilence(progress_.last_moved);
  if (progress_.stalled) code = CURLE_OPERATION_TIMEDOUT;
  if (is_broken_) code = CURLE_RECV_ERROR;
  Reply reply{.code = code,
              .words = answer_.words(),
              .size = KnownNumber(CURLINFO_CONTENT_LENGTH_DOWNLOAD_T),
              .time = KnownNumber(CURLINFO_FILETIME_T)};
  curl_easy_getinfo(curl_, CURLINFO_RESPONSE_CODE, &reply.status);
  return reply;
}

std::optional<long long> Exchange::KnownNumber(CURLINFO what) const {
  curl_off_t number = -1;
  curl_easy_getinfo(curl_, what, &number);
  if (number < 0) return std::nullopt;
  return number;
}

// Somebody may save the file between FTP's question for its size and the download, which most
// servers tell the size of, too.
std::optional<long long> Exchange::WholeSize() const {
  const auto left = KnownNumber(CURLINFO_CONTENT_LENGTH_DOWNLOAD_T);
  if (!left || (ranged_ && *left > request_.length)) return std::nullopt;
  const auto told = request_.offset == 0 ? answer_.TransferSize() : std::nullopt;
  return told.value_or(request_.offset + *left);
}

// When an SFTP server does not tell the file's size, libcurl silently reads from the start.
std::string_view Exchange::WithinRange(std::string_view bytes) const {
  if (!ranged_) return bytes;
  if (KnownNumber(CURLINFO_CONTENT_LENGTH_DOWNLOAD_T))
    return bytes.substr(0, request_.length - received_);
  return bytes.substr(std::min<size_t>(bytes.size(), std::max(request_.offset - received_, 0LL)));
}

size_t Exchange::Give(char* buffer, size_t size, size_t count, void* self) {
  const auto& exchange = *static_cast<Exchange*>(self);
  return exchange.progress_.SendPaced(read_callback_cache_func, exchange.request_.upload, buffer,
                                      size * count);
}

size_t Exchange::Receive(char* data, size_t size, size_t count, void* self) try {
  auto& exchange = *static_cast<Exchange*>(self);
  const Request& request = exchange.request_;
  const bool begins = exchange.received_ == 0;
  const auto time = begins ? exchange.KnownNumber(CURLINFO_FILETIME_T) : std::nullopt;
  if (time && request.hear_time) request.hear_time(*time);
  const auto whole = begins ? exchange.WholeSize() : std::nullopt;
  if (whole && request.hear_size) request.hear_size(*whole);
  const std::string_view bytes = exchange.WithinRange({data, size * count});
  exchange.received_ += size * count;
  exchange.progress_.PaceReceived(size * count);
  // Without a receiver this is libcurl's own description of a file.
  return !request.receive || request.receive(bytes) ? size * count : 0;
} catch (...) {  // nothing may unwind through libcurl
  return 0;
}

size_t Exchange::Hear(char* line, size_t size, size_t count, void* self) try {
  static_cast<Exchange*>(self)->answer_.Hear({line, size * count});
  return size * count;
} catch (...) {
  return 0;
}

// An FTP server that has not got the data connection waits for it, and libcurl for the server's
// word. What else breaks, libcurl notices at once.
bool Exchange::IsLeftBroken() {
  constexpr std::chrono::milliseconds kNoticedWithin{500};
  const auto now = TransferProgress::Clock::now();
  if (!progress_.sockets->HaveBroken()) {
    broken_since_.reset();
    return false;
  }
  if (!broken_since_) broken_since_ = now;
  return now - *broken_since_ >= kNoticedWithin;
}

// libcurl watches the speed only while a file flows, and counts no bytes of an SFTP listing.
int Exchange::Watch(void* self, curl_off_t to_receive, curl_off_t, curl_off_t to_send,
                    curl_off_t sent) {
  auto& exchange = *static_cast<Exchange*>(self);
  const _UPLOADCTX* const upload = exchange.request_.upload;
  exchange.progress_.source_ended = upload && upload->left() == 0;
  exchange.is_broken_ = exchange.IsLeftBroken();
  if (exchange.is_broken_) return 1;
  const auto watch = upload ? _CURL_PROGRESS : _CURL_PROGRESS_DOWNLOAD;
  return watch(&exchange.progress_, to_receive, exchange.received_, to_send, sent);
}

}  // namespace _FTP
