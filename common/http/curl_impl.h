#pragma once

#include <curl/curl.h>

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "common/http/curl_result.h"
#include "common/http/download_context.h"
#include "common/http/progress.h"
#include "common/http/proxy.h"
#include "common/http/upload_context.h"
#include "platform/clock.h"

class SharedDnsCache;

// Orders header names without regard to case.
struct HeaderNameLess {
  bool operator()(const std::string& a, const std::string& b) const;
};

struct CurlListDeleter {
  void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using CurlList = std::unique_ptr<curl_slist, CurlListDeleter>;

// One libcurl easy handle with the request that it sends next. Its connections stay open from one
// request to the next, unless the server has gone on talking. Certificates are verified unless
// SkipCertificateChecks says otherwise. No redirect leads from https back to http. An answer that
// is not a download has a limit (kMostAnswerBytes). Used by one thread at a time.
class CURLImpl {
 public:
  using WriteFunction = size_t (*)(char* data, size_t size, size_t count, void* context);
  using ReadFunction = size_t (*)(char* buffer, size_t size, size_t count, void* context);
  using AnswerReader = std::function<void(std::string_view bytes)>;
  using AnswerCheck = std::function<bool(const _CURLRTN& answer)>;
  using Headers = std::map<std::string, std::string, HeaderNameLess>;
  using Arguments = std::map<std::string, std::string>;

  enum class Redirects {
    kAnyHost,
    kSameHost,  // for secrets in headers that libcurl doesn't know to hold back
    kNone,
  };

  // `connect_timeout` in seconds; 0 means 10. Throws std::bad_alloc.
  explicit CURLImpl(int connect_timeout = 0);
  CURLImpl(const CURLImpl&) = delete;
  CURLImpl& operator=(const CURLImpl&) = delete;
  virtual ~CURLImpl();

  // Forgets the request and all that is marked "per request" below.
  virtual void Clear();

  // ---- Sending. The method is that of SetRequest when there is one. ----

  // Without a function the body is collected in the result. With one, the body of a 2xx answer
  // goes to it as the server stores it (no compression is asked for, none is undone), and that of
  // any other answer is collected, up to 512 KiB.
  virtual _CURLRTN PerformGet(WriteFunction write = nullptr, void* context = nullptr);

  // Downloads into `range`, from its start, whatever an earlier attempt left in it. The caller adds
  // the "Range" header; a server that ignores it does no harm.
  _CURLRTN PerformGet(_RAWRITECTX& range) { return PerformGet(write_callback_cache_func, &range); }

  virtual _CURLRTN PerformPost(std::string_view body);

  // The body is `size` bytes pulled from `read`. Without a function it is the query arguments in
  // form encoding, and the URL carries none.
  virtual _CURLRTN PerformPost(ReadFunction read, void* context, long long size);

  // Uploads `body` from its start; libcurl can rewind it after a redirect or a sign-in challenge.
  _CURLRTN PerformPost(_UPLOADCTX& body);

  _CURLRTN PerformForm() { return PerformPost(nullptr, nullptr, -1); }

  virtual _CURLRTN PerformHead();

  // ---- Per request ----

  // An impostor, by the rules of common/trust.h, gives CURLE_COULDNT_CONNECT.
  void SetURL(std::string url) { url_ = std::move(url); }
  // The same for one of our own servers: on this machine no proxy is used, whatever is set.
  void SetServerURL(std::string url);
  void SetRequest(std::string method) { method_ = std::move(method); }

  // One value a name. An empty value removes libcurl's own header of that name. A line break in
  // either makes the request fail with CURLE_BAD_FUNCTION_ARGUMENT.
  void AddHeader(const std::string& name, std::string value) { headers_[name] = std::move(value); }
  template <class Number>
  requires std::is_arithmetic_v<Number>
  void AddHeader(const std::string& name, Number value) { AddHeader(name, std::to_string(value)); }

  // One value a name; escaped and appended to the URL when the request is sent.
  void AddQuery(const std::string& name, std::string value) { query_[name] = std::move(value); }
  template <class Number>
  requires std::is_arithmetic_v<Number>
  void AddQuery(const std::string& name, Number value) { AddQuery(name, std::to_string(value)); }

  // The body of the next PerformPost, whatever that is given. The caller frees it afterwards.
  void SetPost(curl_mime* mime) { mime_ = mime; }
  // Makes `body` the content of one part of that form. The part has no way to go back on purpose:
  // with one, libcurl would silently send the file again when the connection dies after it, and
  // nobody would learn that the first one may be stored.
  CURLcode SetPartContent(curl_mimepart* part, _UPLOADCTX& body);
  // Hands the unpacked body of a 2xx answer to `reader` as it arrives instead of collecting it,
  // whatever the method.
  void StreamAnswer(AnswerReader reader) { reader_ = std::move(reader); }
  // Asks `is_genuine` of each answer as soon as its headers are here. What it denies gives
  // CURLE_OPERATION_TIMEDOUT, and no byte of the body is used.
  void CheckAnswers(AnswerCheck is_genuine) { is_genuine_ = std::move(is_genuine); }
  void SetPostFileSize(long long size);
  void SetProxy(const ProxySettings& proxy);
  // Each way, for all requests on one ServerLine together; 0 = none.
  void SetSpeedLimit(long long bytes_per_second);
  // These give CURLE_OPERATION_TIMEDOUT; see TransferProgress. A request that somebody waits for
  // needs only the first, as it is: it ends for lack of progress, not for its length.
  void SetLowSpeedTimeout(long seconds);   // without a byte moved; 60 at first, 0 = none
  void SetOperationTimeout(long seconds);  // the whole request; 0 = none
  // For a request that has the server copy something. An uploaded file is one without this.
  void ExpectLateAnswer() { progress_.may_answer_late = true; }

  // For what deletes or replaces a file: when the service is too busy for it, or its answer leaves
  // open whether it was done, that is RETRY. Somebody may save the file meanwhile, so only who can
  // look at it again may repeat that, after a pause of his own. Nor does libcurl send it again when
  // the connection ends without an answer, which is RETRY, too: a rename may have been done, and a
  // second one would delete the renamed file and find nothing to put in its place. So is what has
  // waited for its connection for long, and was not sent (see HostCall::GoesBack).
  void LeaveRepeatingToCaller() { caller_repeats_ = true; }

  // For a request that changes no item of the user's, although it isn't a GET: it asks, or opens a
  // session, or leaves a note. The change itself is still to come (see HostCall).
  void OnlyAsk() { is_question_ = true; }

  // A redirect that is not followed comes back as the 3xx answer that it is; one from https to http
  // never is.
  void SetRedirects(Redirects redirects) { redirects_ = redirects; }

  // For a link that works without a sign-in, and for the request that asks for one: no log shows
  // more of the URL than its host, nor the answer.
  void KeepOutOfLog() { secret_ = true; }

  // Reports progress to `handle`, and ends the transfer when it is closed: an upload with
  // CURLE_ABORTED_BY_CALLBACK, a download with CURLE_WRITE_ERROR.
  void BindHandle(std::shared_ptr<_FS_HANDLE> handle);
  void BindHandleForDownload(std::shared_ptr<_FS_HANDLE> handle);

  // Makes the progress of one part count on from `done_before` towards the whole file's `total`.
  void SetProgressRange(long long done_before, long long total);

  // Ends the request (CURLE_ABORTED_BY_CALLBACK, within a second) and any back-off wait after it
  // once `abort` answers true. For long polls and other requests that Release must not wait for.
  void SetAbort(std::function<bool()> abort);

  // ---- Kept by Clear ----

  // Verification against the system's authorities and those that the product brings along.
  void SetSSLDefaults();
  void SkipCertificateChecks();
  void SetConnectionTimeout(long seconds);  // 0 changes nothing
  // Off: no body is ever unpacked, and the caller's own "Accept-Encoding" is always sent.
  void SetDecoding(bool decode) { decode_ = decode; }
  void AttachSharedDns(std::shared_ptr<SharedDnsCache> dns);
  void AttachLine(std::shared_ptr<ServerLine> line) { progress_.line = std::move(line); }

  // ---- State ----

  CURL* GetCURL() const { return curl_; }
  const std::string& url() const { return url_; }
  const std::string& method() const { return method_; }
  const Headers& headers() const { return headers_; }
  const Arguments& query() const { return query_; }
  const TransferProgress& progress() const { return progress_; }
  const std::string& sent_text() const { return body_; }  // the last body that was sent as text
  bool reusable() const { return reusable_; }
  bool caller_repeats() const { return caller_repeats_; }
  // Whether the last request, sent twice, may be refused for what the first has done.
  bool IsChange() const;
  bool IsSentOnce() const { return caller_repeats_ && IsChange(); }
  OpenSockets& sockets() { return sockets_; }
  // Whether the last request has lost its connection. Others to its server may be as dead.
  bool has_lost_line() const { return has_lost_line_; }
  bool secret() const { return secret_; }

  std::string BuildQueryString(bool escape) const;
  CurlList BuildHeader() const;  // null without headers

  // Percent-encodes all but letters, digits and "-._~".
  static std::string Escape(std::string_view text);
  // The reverse; "+" stays, and the text ends at its first zero byte.
  static std::string Unescape(std::string_view text);

 protected:
  // Runs the request whose method and body are set up.
  virtual _CURLRTN Perform(const std::string& url, WriteFunction write, void* context);

 private:
  friend class AnswerReceiver;

  template <class Value>
  void Set(CURLoption option, Value value) {
    curl_easy_setopt(curl_, option, value);
  }
  static size_t SendPaced(char* buffer, size_t size, size_t count, void* self);
  static int BeforeSending(void* self, char* peer, char* local, int peer_port, int local_port);

  CURLcode Exchange();
  void ResetBody();
  void WatchProgress(bool download);
  std::string UrlWithQuery() const;
  _CURLRTN PostText(const std::string& url, std::string body);
  _CURLRTN Post(const std::string& url);
  CURLcode Refusal() const;
  CURLcode CodeForAbort() const;
  CURLcode CodeForCancel() const;

  OpenSockets sockets_;
  CURL* const curl_;
  std::shared_ptr<SharedDnsCache> dns_;
  char error_[CURL_ERROR_SIZE] = {};
  bool decode_ = true;
  bool reusable_ = true;
  bool has_lost_line_ = false;

  std::string url_;
  std::string method_;
  Headers headers_;
  Arguments query_;
  std::string body_;
  curl_mime* mime_ = nullptr;
  ReadFunction read_ = nullptr;
  void* read_context_ = nullptr;
  std::optional<long> heard_before_sending_;
  bool sent_again_ = false;
  platform::TimePoint asked_;
  bool kept_back_ = false;  // What only the caller may send now.
  AnswerReader reader_;
  AnswerCheck is_genuine_;
  Redirects redirects_ = Redirects::kAnyHost;
  TransferProgress progress_;
  bool downloading_ = false;
  bool secret_ = false;
  bool caller_repeats_ = false;
  bool is_question_ = false;
};
