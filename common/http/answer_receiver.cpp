#include "common/http/answer_receiver.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <utility>

#include "common/http/http_status.h"
#include "common/http/query_logger.h"
#include "common/text.h"
#include "common/url.h"

namespace {

// Of an error page in answer to a download; it only serves for a message.
constexpr size_t kMostErrorBytes = 512 * 1024;

// Another port may be another party's server, unless it is the step up to TLS.
bool StaysOnHost(const std::string& from, const std::string& location) {
  const UrlParts before = SplitUrl(from), after = SplitRedirect(from, location);
  if (after.host.empty() || after.host != before.host) return false;
  return (after.scheme == before.scheme && after.port == before.port) ||
         (before.scheme == "http" && after.scheme == "https");
}

bool MayFollow(CURLImpl::Redirects allowed, const std::string& from, const std::string& location) {
  if (SplitUrl(from).scheme == "https" && SplitRedirect(from, location).scheme != "https") {
    return false;
  }
  return allowed != CURLImpl::Redirects::kSameHost || StaysOnHost(from, location);
}

// Where in the file the body of a 2xx answer begins.
long long FirstByte(int status, const std::string& headers, long long asked) {
  const std::string range = FindHeader(headers, "Content-Range");  // "bytes 5-9/10"
  const size_t digits = range.find_first_of("0123456789*");
  if (digits != std::string::npos && range[digits] != '*') {
    return std::strtoll(range.c_str() + digits, nullptr, 10);
  }
  return status == http::kPartialContent ? asked : 0;
}

// Something on the way may have packed what the server sent: then the body isn't what the headers
// speak of. Mostly its length is missing, which files that are stored packed do have. Only Google
// leaves it out for large ones, and tells how it stores them.
bool IsPackedOnTheWay(const std::string& headers) {
  const auto length = ParseInteger(FindHeader(headers, "Content-Length"));
  const std::string encoding = FindHeader(headers, "Content-Encoding");
  if (!length) {
    return !encoding.empty() && encoding != FindHeader(headers, "X-Goog-Stored-Content-Encoding");
  }
  const std::string range = FindHeader(headers, "Content-Range");
  long long first = 0, last = 0;
  const bool is_range = std::sscanf(range.c_str(), "bytes %lld-%lld", &first, &last) == 2;
  return is_range && *length != last - first + 1;
}

}  // namespace

AnswerReceiver::AnswerReceiver(CURLImpl& request, CURLImpl::WriteFunction write, void* context)
    : request_(request),
      curl_(request.GetCURL()),
      write_(write),
      context_(context),
      range_(write == write_callback_cache_func ? static_cast<_RAWRITECTX*>(context) : nullptr) {
  if (range_) range_->Restart();
  curl_easy_setopt(curl_, CURLOPT_FOLLOWLOCATION,
                   long{request_.redirects_ != CURLImpl::Redirects::kNone});
  curl_easy_setopt(curl_, CURLOPT_HEADERFUNCTION, OnHeader);
  curl_easy_setopt(curl_, CURLOPT_HEADERDATA, this);
  curl_easy_setopt(curl_, CURLOPT_WRITEFUNCTION, OnBody);
  curl_easy_setopt(curl_, CURLOPT_WRITEDATA, this);
}

void AnswerReceiver::Finish(_CURLRTN& result) {
  curl_easy_setopt(curl_, CURLOPT_HEADERFUNCTION, nullptr);
  curl_easy_setopt(curl_, CURLOPT_HEADERDATA, nullptr);
  curl_easy_setopt(curl_, CURLOPT_WRITEFUNCTION, nullptr);
  curl_easy_setopt(curl_, CURLOPT_WRITEDATA, stdout);
  if (stopped_) {
    result.code = outcome_;
    result.error.clear();
  }
  result.status = Status();
  result.headers = std::make_shared<const std::string>(std::move(headers_));
  result.body = std::make_shared<const std::string>(std::move(body_));
}

size_t AnswerReceiver::OnHeader(char* data, size_t size, size_t count, void* self) {
  try {
    return static_cast<AnswerReceiver*>(self)->TakeHeader({data, size * count}) ? size * count : 0;
  } catch (...) {
    return 0;
  }
}

size_t AnswerReceiver::OnBody(char* data, size_t size, size_t count, void* self) {
  try {
    return static_cast<AnswerReceiver*>(self)->TakeBody(data, size * count) ? size * count : 0;
  } catch (...) {
    return 0;
  }
}

bool AnswerReceiver::TakeHeader(std::string_view line) {
  if (line.starts_with("HTTP/")) {  // A redirect or a challenge came before.
    headers_.clear();
    body_.clear();
    body_begun_ = false;
    read_ = 0;
  }
  headers_ += line;
  const bool block_ended = line == "\r\n" || line == "\n";
  if (block_ended && RedirectsAstray()) return Stop(CURLE_OK);
  if (block_ended && !IsGenuine()) return Stop(CURLE_OPERATION_TIMEDOUT);
  if (block_ended && range_) TellVersion();
  return true;
}

// Not with the body, which an answer about an empty file lacks.
void AnswerReceiver::TellVersion() const {
  const int status = Status();
  if (!http::HasContent(status) && status != http::kRangeNotSatisfiable) return;
  const std::string range = FindHeader(headers_, "Content-Range");  // "bytes 5-9/10", "bytes */10"
  const size_t slash = range.find('/');
  std::optional<long long> size;
  if (slash != std::string::npos) {
    size = ParseInteger(range.substr(slash + 1));
  } else if (status == http::kOk) {
    size = ParseInteger(FindHeader(headers_, "Content-Length"));
  }
  std::string tag = FindHeader(headers_, "ETag");
  // Some servers call a tag weak only for the first second after a change.
  if (tag.starts_with("W/")) tag.erase(0, 2);
  range_->TellVersion(size.value_or(-1), tag);
}

bool AnswerReceiver::TakeBody(char* data, size_t size) {
  if (!body_begun_ && !BeginBody()) return false;
  request_.progress().PaceReceived(size);
  if (successful_ && request_.reader_) {
    read_ += size;
    if (read_ > kMostAnswerBytes) return Stop(CURLE_FILESIZE_EXCEEDED);
    request_.reader_({data, size});
    if (GetQueryLogger()) body_.append(data, std::min(size, kMostCollectedBytes - body_.size()));
    return true;
  }
  if (!successful_ || !write_) {
    const size_t room = (write_ ? kMostErrorBytes : kMostCollectedBytes) - body_.size();
    if (size > room && !write_) return Stop(CURLE_FILESIZE_EXCEEDED);
    body_.append(data, std::min(size, room));
    return true;
  }
  if (write_(data, 1, size, context_) != size) return false;
  // A server that ignores the range would send the rest of the file.
  return range_ && range_->overrun() ? Stop(CURLE_OK) : true;
}

bool AnswerReceiver::BeginBody() {
  body_begun_ = true;
  const int status = Status();
  successful_ = range_ ? http::HasContent(status) : http::ClassOf(status) == http::k2xx;
  if (!successful_ || !range_) return true;
  if (IsPackedOnTheWay(headers_)) return Stop(CURLE_RANGE_ERROR);
  // It may be a page in the file's place, which shows when it ends too early.
  if (status != http::kPartialContent) range_->HoldBack();
  return range_->BeginAt(FirstByte(status, headers_, range_->start())) || Stop(CURLE_RANGE_ERROR);
}

bool AnswerReceiver::RedirectsAstray() const {
  if (http::ClassOf(Status()) != http::k3xx) return false;
  const char* from = nullptr;
  curl_easy_getinfo(curl_, CURLINFO_EFFECTIVE_URL, &from);
  // Every one counts: of several, libcurl follows the first.
  return std::ranges::any_of(tokenize(headers_, '\n'), [&](const std::string& line) {
    const std::string location = FindHeader(line, "Location");
    return !location.empty() && !MayFollow(request_.redirects_, OrEmpty(from), location);
  });
}

bool AnswerReceiver::IsGenuine() const {
  if (!request_.is_genuine_) return true;
  _CURLRTN answer;
  answer.status = Status();
  answer.headers = std::make_shared<const std::string>(headers_);
  answer.handle = &request_;
  return request_.is_genuine_(answer);
}

int AnswerReceiver::Status() const {
  long status = 0;
  curl_easy_getinfo(curl_, CURLINFO_RESPONSE_CODE, &status);
  return static_cast<int>(status);
}

bool AnswerReceiver::Stop(CURLcode outcome) {
  stopped_ = true;
  outcome_ = outcome;
  return false;
}
