#include "common/http/query_logger.h"

#include "common/http/curl_impl.h"
#include "common/log.h"
#include "common/masking.h"

namespace {

thread_local std::weak_ptr<IQueryLogger> bound_logger;

std::string HeaderLines(const CURLImpl::Headers& headers) {
  std::string lines;
  for (const auto& [name, value] : headers) lines += name + ": " + value + "\n";
  return lines;
}

}  // namespace

void BindQueryLogger(const std::shared_ptr<IQueryLogger>& logger) { bound_logger = logger; }

std::shared_ptr<IQueryLogger> GetQueryLogger() { return bound_logger.lock(); }

void BodyLog::DoLog(const char* name, _CURLRTN& answer) {
  if (answer.handle) {
    TS_LOG(VERBOSE, kLogProtocol, "%s >> request %s\n%s%s", name, answer.UrlForLog().c_str(),
           MaskHeaders(HeaderLines(answer.handle->headers())).c_str(),
           MaskBody(answer.handle->sent_text()).c_str());
    if (answer.handle->secret()) return;
  }
  TS_LOG(VERBOSE, kLogProtocol, "%s >> reply\n%s%s", name,
         answer.headers ? MaskHeaders(*answer.headers).c_str() : "",
         MaskBody(answer.Body()).c_str());
}
