#include "common/http/curl_impl.h"

#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <new>
#include <utility>

#include "common/http/answer_receiver.h"
#include "common/http/curl_runtime.h"
#include "common/http/host_call.h"
#include "common/http/shared_dns_cache.h"
#include "common/text.h"
#include "common/trust.h"
#include "platform/system.h"

namespace {

constexpr long kDefaultConnectSeconds = 10;
// By this alone a server that has lost its power tells, once it is back, that it has forgotten what
// it was asked. Programs wait for 20 s.
constexpr long kKeepAliveIdleSeconds = 5;
constexpr long kKeepAliveIntervalSeconds = 5;
constexpr long kMostRedirects = 32;
constexpr curl_off_t kNoSize = -1;

// Large buffers save system calls; under a speed limit they would turn the flow into bursts.
constexpr long kLargeBuffer = 512 * 1024;
constexpr long kSmallBuffer = 16 * 1024;

CURL* NewEasyHandle() {
  StartCurlOnce();
  CURL* curl = curl_easy_init();
  if (!curl) throw std::bad_alloc();
  return curl;
}

bool HasLineBreak(const std::string& text) { return text.find_first_of("\r\n") != text.npos; }

double Speed(CURL* curl, CURLINFO kind) {
  curl_off_t speed = 0;
  curl_easy_getinfo(curl, kind, &speed);
  return static_cast<double>(speed);
}

curl_proxytype ProxyType(ProxyKind kind) {
  if (kind == ProxyKind::kSocks4) return CURLPROXY_SOCKS4;
  return kind == ProxyKind::kSocks5 ? CURLPROXY_SOCKS5 : CURLPROXY_HTTP;
}

const char* OrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

}  // namespace

bool HeaderNameLess::operator()(const std::string& a, const std::string& b) const {
  return strcasecmp(a.c_str(), b.c_str()) < 0;
}

CURLImpl::CURLImpl(int connect_timeout) : curl_(NewEasyHandle()) {
  LogCurlRuntimeInfoOnce();
  Set(CURLOPT_ERRORBUFFER, error_);
  Set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
  Set(CURLOPT_NOSIGNAL, 1L);
  // A server may name the address of what comes next. libcurl would also open local files, and send
  // bytes of the server's choice to any port of this machine.
  Set(CURLOPT_PROTOCOLS_STR, "http,https");
  Set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  sockets_.Watch(curl_);
  Set(CURLOPT_PREREQFUNCTION, BeforeSending);
  Set(CURLOPT_PREREQDATA, this);
  progress_.line = std::make_shared<ServerLine>();
  Set(CURLOPT_TCP_KEEPALIVE, 1L);
  Set(CURLOPT_TCP_KEEPIDLE, kKeepAliveIdleSeconds);
  Set(CURLOPT_TCP_KEEPINTVL, kKeepAliveIntervalSeconds);
  Set(CURLOPT_FOLLOWLOCATION, 1L);
  Set(CURLOPT_MAXREDIRS, kMostRedirects);
  Set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  Set(CURLOPT_USERAGENT, "Tessara(gzip)");
  SetConnectionTimeout(connect_timeout != 0 ? connect_timeout : kDefaultConnectSeconds);
  SetSSLDefaults();
  CURLImpl::Clear();
}

CURLImpl::~CURLImpl() { curl_easy_cleanup(curl_); }

void CURLImpl::Clear() {
  url_.clear();
  method_.clear();
  headers_.clear();
  query_.clear();
  mime_ = nullptr;
  reader_ = nullptr;
  is_genuine_ = nullptr;
  redirects_ = Redirects::kAnyHost;
  progress_ = {.curl = curl_, .line = std::move(progress_.line), .sockets = &sockets_};
  secret_ = false;
  caller_repeats_ = is_question_ = false;

  ResetBody();
  SetPostFileSize(kNoSize);
  Set(CURLOPT_CUSTOMREQUEST, nullptr);
  Set(CURLOPT_HEADERFUNCTION, nullptr);
  Set(CURLOPT_HEADERDATA, nullptr);
  Set(CURLOPT_WRITEFUNCTION, nullptr);
  Set(CURLOPT_WRITEDATA, stdout);
  WatchProgress(false);
  SetOperationTimeout(0);
  SetSpeedLimit(0);
  SetProxy({});
  Set(CURLOPT_NOPROXY, nullptr);
}

void CURLImpl::SetServerURL(std::string url) {
  url_ = std::move(url);
  Set(CURLOPT_NOPROXY, IsLoopbackUrl(url_) ? "*" : nullptr);
}

void CURLImpl::ResetBody() {
  body_ = std::string();
  Set(CURLOPT_POSTFIELDS, nullptr);
  Set(CURLOPT_POSTFIELDSIZE_LARGE, kNoSize);
  Set(CURLOPT_MIMEPOST, nullptr);
  // Never libcurl's default, which would send the process's standard input.
  Set(CURLOPT_READFUNCTION, ReadFunction([](char*, size_t, size_t, void*) { return size_t{0}; }));
  Set(CURLOPT_READDATA, nullptr);
  Set(CURLOPT_SEEKFUNCTION, nullptr);
  Set(CURLOPT_SEEKDATA, nullptr);
  Set(CURLOPT_HTTPGET, 1L);  // Last: the body options above switch to POST.
}

_CURLRTN CURLImpl::PerformGet(WriteFunction write, void* context) {
  ResetBody();
  return Perform(UrlWithQuery(), write, context);
}

_CURLRTN CURLImpl::PerformHead() {
  ResetBody();
  Set(CURLOPT_NOBODY, 1L);
  return Perform(UrlWithQuery(), nullptr, nullptr);
}

_CURLRTN CURLImpl::PerformPost(std::string_view body) {
  return PostText(UrlWithQuery(), std::string(body));
}

_CURLRTN CURLImpl::PerformPost(ReadFunction read, void* context, long long size) {
  if (!read) return mime_ ? PostText(UrlWithQuery(), {}) : PostText(url_, BuildQueryString(true));
  ResetBody();
  Set(CURLOPT_POST, 1L);
  Set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t{size});
  read_ = read;
  read_context_ = context;
  Set(CURLOPT_READFUNCTION, SendPaced);
  Set(CURLOPT_READDATA, this);
  Set(CURLOPT_SEEKDATA, context);
  if (read == read_callback_cache_func) Set(CURLOPT_SEEKFUNCTION, read_callback_cache_seek_func);
  if (read == read_callback_buf_func) Set(CURLOPT_SEEKFUNCTION, read_callback_buf_seek_func);
  return Post(UrlWithQuery());
}

size_t CURLImpl::SendPaced(char* buffer, size_t size, size_t count, void* self) {
  const auto& request = *static_cast<CURLImpl*>(self);
  return request.progress_.SendPaced(request.read_, request.read_context_, buffer, size * count);
}

_CURLRTN CURLImpl::PerformPost(_UPLOADCTX& body) {
  body.Seek(0);
  ExpectLateAnswer();
  return PerformPost(read_callback_cache_func, &body, body.length());
}

CURLcode CURLImpl::SetPartContent(curl_mimepart* part, _UPLOADCTX& body) {
  body.Seek(0);
  ExpectLateAnswer();
  read_ = read_callback_cache_func;
  read_context_ = &body;
  return curl_mime_data_cb(part, body.length(), SendPaced, nullptr, nullptr, this);
}

_CURLRTN CURLImpl::PostText(const std::string& url, std::string body) {
  ResetBody();
  body_ = std::move(body);
  Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body_.size()));
  Set(CURLOPT_POSTFIELDS, body_.c_str());
  return Post(url);
}

_CURLRTN CURLImpl::Post(const std::string& url) {
  if (mime_) Set(CURLOPT_MIMEPOST, mime_);
  _CURLRTN result = Perform(url, nullptr, nullptr);
  if (std::exchange(mime_, nullptr)) Set(CURLOPT_MIMEPOST, nullptr);
  if (result.code != CURLE_OK) reusable_ = false;
  return result;
}

_CURLRTN CURLImpl::Perform(const std::string& url, WriteFunction write, void* context) {
  _CURLRTN result;
  result.handle = this;
  result.code = Refusal();
  if (result.code != CURLE_OK) return result;

  // Asked to compress, servers ignore the range and send the whole file.
  if (write && decode_) headers_.erase("Accept-Encoding");
  Set(CURLOPT_ACCEPT_ENCODING, !write && decode_ ? "" : nullptr);
  Set(CURLOPT_HTTP_CONTENT_DECODING, long{!write && decode_});
  // Without this libcurl follows a 301 or 302 with the same method but without the body, and an
  // empty file is stored with success.
  Set(CURLOPT_POSTREDIR, long{method_.empty() ? 0 : CURL_REDIR_POST_ALL});
  Set(CURLOPT_CUSTOMREQUEST, OrNull(method_));
  Set(CURLOPT_URL, url.c_str());
  const CurlList headers = BuildHeader();
  Set(CURLOPT_HTTPHEADER, headers.get());
  // A surplus answer, or a balancer's farewell to an idle client, would pass for this request's.
  const bool outspoken = sockets_.HaveUnreadBytes();
  Set(CURLOPT_FRESH_CONNECT, long{outspoken});
  if (outspoken) reusable_ = false;

  AnswerReceiver receiver(*this, write, context);
  result.code = Exchange();
  result.error = error_;
  result.repeated = sent_again_ && IsChange();
  receiver.Finish(result);
  Set(CURLOPT_HTTPHEADER, nullptr);

  if (result.code == CURLE_ABORTED_BY_CALLBACK) result.code = CodeForAbort();
  result.upload_speed = Speed(curl_, CURLINFO_SPEED_UPLOAD_T);
  result.download_speed = Speed(curl_, CURLINFO_SPEED_DOWNLOAD_T);
  return result;
}

// Sends the request and receives the answer.
CURLcode CURLImpl::Exchange() {
  sockets_.EndStranded();
  heard_before_sending_.reset();
  sent_again_ = kept_back_ = false;
  asked_ = platform::Now();
  CURLcode code = CURLE_OK;
  bool again = false;
  do {
    const bool fresh_names = again || (dns_ && dns_->outdated());
    Set(CURLOPT_DNS_CACHE_TIMEOUT, fresh_names ? 0 : DnsCacheTimeout());
    error_[0] = '\0';
    progress_.Begin();
    progress_.connecting = true;
    code = curl_easy_perform(curl_);
    const bool silent = code == CURLE_OPERATION_TIMEDOUT && progress_.connecting;
    if (silent) progress_.line->NoteSilence(progress_.begun);
    const bool away = code == CURLE_COULDNT_CONNECT || silent;
    if (dns_) dns_->set_outdated(away || progress_.connecting || progress_.line_cut);
    // The server may have another address by now. One that has answered is there, and has only
    // redirected us to one that isn't: it would do so each time.
    long heard = 0;
    curl_easy_getinfo(curl_, CURLINFO_HEADER_SIZE, &heard);
    again = away && heard == 0 && dns_ && !fresh_names;
  } while (again);
  has_lost_line_ = progress_.connecting || progress_.line_cut || progress_.stalled || sent_again_ ||
                   code == CURLE_SEND_ERROR || code == CURLE_RECV_ERROR;
  return code;
}

// libcurl calls it again for a redirect or a challenge, which are answers, and when a connection
// that it has used before ends without one.
int CURLImpl::BeforeSending(void* self, char*, char*, int, int) {
  constexpr std::chrono::seconds kLongWait{3};
  auto& request = *static_cast<CURLImpl*>(self);
  long heard = 0;
  curl_easy_getinfo(request.curl_, CURLINFO_HEADER_SIZE, &heard);
  const char* method = nullptr;
  curl_easy_getinfo(request.curl_, CURLINFO_EFFECTIVE_METHOD, &method);
  constexpr std::string_view kQuestions[] = {"GET", "HEAD", "OPTIONS", "PROPFIND"};
  request.progress_.only_asks =
      request.is_question_ || std::ranges::count(kQuestions, OrEmpty(method)) > 0;
  request.sent_again_ |= request.heard_before_sending_ == heard;
  request.heard_before_sending_ = heard;
  const bool is_late =
      request.progress_.connecting && platform::Now() - request.asked_ >= kLongWait;
  request.kept_back_ =
      request.IsSentOnce() && (request.sent_again_ || HostCall::Current().GoesBack(is_late));
  request.progress_.connecting = false;
  request.progress_.last_moved = TransferProgress::Clock::now();
  return request.kept_back_ ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
}

// What a second DELETE doesn't find is gone, as it should be. But it may find what somebody else
// has saved there meanwhile.
bool CURLImpl::IsChange() const {
  const char* method = nullptr;
  curl_easy_getinfo(curl_, CURLINFO_EFFECTIVE_METHOD, &method);
  return !progress_.only_asks && (caller_repeats_ || std::string_view(OrEmpty(method)) != "DELETE");
}

// Why the request must not even begin, or CURLE_OK.
CURLcode CURLImpl::Refusal() const {
  if (progress_.Cancelled()) return CodeForCancel();
  const bool broken = std::ranges::any_of(headers_, [](const auto& header) {
    return HasLineBreak(header.first) || HasLineBreak(header.second);
  });
  return broken ? CURLE_BAD_FUNCTION_ARGUMENT : CURLE_OK;
}

CURLcode CURLImpl::CodeForAbort() const {
  if (progress_.stalled) return CURLE_OPERATION_TIMEDOUT;
  return kept_back_ && !progress_.Cancelled() ? CURLE_GOT_NOTHING : CodeForCancel();
}

// A cancelled download has one code, whether bytes were flowing or the server was silent.
CURLcode CURLImpl::CodeForCancel() const {
  return downloading_ && progress_.HandleClosed() ? CURLE_WRITE_ERROR : CURLE_ABORTED_BY_CALLBACK;
}

void CURLImpl::SetPostFileSize(long long size) { Set(CURLOPT_INFILESIZE_LARGE, curl_off_t{size}); }

void CURLImpl::SetProxy(const ProxySettings& proxy) {
  const bool used = proxy.NamesProxy();
  const char* const without = proxy.kind == ProxyKind::kDirect ? "" : nullptr;
  Set(CURLOPT_PROXY, used ? proxy.host.c_str() : without);
  Set(CURLOPT_PROXYTYPE, long{ProxyType(proxy.kind)});
  Set(CURLOPT_PROXYPORT, long{used ? std::max(proxy.port, 0) : 0});
  Set(CURLOPT_PROXYUSERNAME, used ? OrNull(proxy.user) : nullptr);
  Set(CURLOPT_PROXYPASSWORD, used ? OrNull(proxy.password) : nullptr);
  const bool tunnel = used && proxy.kind == ProxyKind::kHttpTunnel;
  Set(CURLOPT_HTTPPROXYTUNNEL, long{tunnel});
  Set(CURLOPT_PROXYAUTH, tunnel ? CURLAUTH_ANY : CURLAUTH_BASIC);
}

void CURLImpl::SetSpeedLimit(long long bytes_per_second) {
  progress_.speed_limit = std::max(bytes_per_second, 0LL);
  Set(CURLOPT_BUFFERSIZE, bytes_per_second > 0 ? kSmallBuffer : kLargeBuffer);
  Set(CURLOPT_UPLOAD_BUFFERSIZE, bytes_per_second > 0 ? kSmallBuffer : kLargeBuffer);
}

void CURLImpl::SetOperationTimeout(long seconds) { Set(CURLOPT_TIMEOUT, seconds); }

void CURLImpl::SetLowSpeedTimeout(long seconds) {
  progress_.stall_limit = std::chrono::seconds(seconds);
}

void CURLImpl::BindHandle(std::shared_ptr<_FS_HANDLE> handle) {
  progress_.handle = std::move(handle);
  WatchProgress(false);
}

void CURLImpl::BindHandleForDownload(std::shared_ptr<_FS_HANDLE> handle) {
  progress_.handle = std::move(handle);
  WatchProgress(true);
}

void CURLImpl::SetProgressRange(long long done_before, long long total) {
  progress_.done_before = done_before;
  progress_.total = total;
}

void CURLImpl::SetAbort(std::function<bool()> abort) {
  progress_.abort = std::move(abort);
  WatchProgress(downloading_);
}

void CURLImpl::WatchProgress(bool download) {
  downloading_ = download;
  Set(CURLOPT_XFERINFOFUNCTION, download ? _CURL_PROGRESS_DOWNLOAD : _CURL_PROGRESS);
  Set(CURLOPT_XFERINFODATA, &progress_);
  Set(CURLOPT_NOPROGRESS, 0L);
}

void CURLImpl::SetSSLDefaults() {
  Set(CURLOPT_CAINFO, platform::CertificateFile());
  Set(CURLOPT_CAPATH, nullptr);  // Holds the same, and keeps libcurl from caching the parsed file.
  Set(CURLOPT_SSL_VERIFYPEER, 1L);
  Set(CURLOPT_SSL_VERIFYHOST, 2L);
  Set(CURLOPT_SSLCERTTYPE, "PEM");
  Set(CURLOPT_SSL_CTX_FUNCTION, AddBundledAuthorities);
}

void CURLImpl::SkipCertificateChecks() {
  Set(CURLOPT_CAINFO, nullptr);
  Set(CURLOPT_SSL_VERIFYPEER, 0L);
  Set(CURLOPT_SSL_VERIFYHOST, 0L);
  Set(CURLOPT_SSL_CTX_FUNCTION, nullptr);
}

void CURLImpl::SetConnectionTimeout(long seconds) {
  if (seconds != 0) Set(CURLOPT_CONNECTTIMEOUT, seconds);
}

void CURLImpl::AttachSharedDns(std::shared_ptr<SharedDnsCache> dns) {
  if (!dns || !dns->share()) return;
  Set(CURLOPT_SHARE, dns->share());
  dns_ = std::move(dns);
}

std::string CURLImpl::UrlWithQuery() const {
  if (query_.empty()) return url_;
  return url_ + (url_.find('?') == url_.npos ? '?' : '&') + BuildQueryString(true);
}

std::string CURLImpl::BuildQueryString(bool escape) const {
  std::string text;
  for (const auto& [name, value] : query_) {
    if (!text.empty()) text += '&';
    text += name + '=' + (escape ? Escape(value) : value);
  }
  return text;
}

CurlList CURLImpl::BuildHeader() const {
  CurlList list;
  for (const auto& [name, value] : headers_) {
    curl_slist* head = curl_slist_append(list.get(), (name + ": " + value).c_str());
    if (!head) throw std::bad_alloc();
    if (!list) list.reset(head);
  }
  return list;
}

std::string CURLImpl::Escape(std::string_view text) { return URLEncode(text, true); }

std::string CURLImpl::Unescape(std::string_view text) { return URLDecode(text).c_str(); }
