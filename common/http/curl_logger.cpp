#include "common/http/curl_logger.h"

#include <chrono>
#include <string_view>

#include "common/log.h"
#include "common/masking.h"
#include "common/text.h"

namespace {

// The first line of a request holds its query, the others its headers.
std::string MaskLine(const std::string& line) {
  const size_t version = line.rfind(" HTTP/");
  const bool request_line = version != line.npos && line.find(": ") > version;
  return request_line ? MaskUrl(line.substr(0, version)) + line.substr(version) : MaskHeaders(line);
}

void LogLines(const char* direction, std::string_view text) {
  if (!LogEnabled(LOGLEVEL::DEBUG)) return;
  for (const std::string& line : tokenize(text, '\n', Trimmed)) {
    if (line.empty() || line.starts_with("PASS ")) continue;
    TS_LOG(DEBUG, kLogNetwork, "%s %s", direction, MaskLine(line).c_str());
  }
}

}  // namespace

_CURLRTN CURLLogger::Perform(const std::string& url, WriteFunction write, void* context) {
  TS_LOG(DEBUG, kLogNetwork, "request %s %s", method().c_str(), MaskUrl(url).c_str());
  const auto begun = std::chrono::steady_clock::now();
  _CURLRTN result = CURLImpl::Perform(url, write, context);
  const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - begun;
  TS_LOG(DEBUG, kLogNetwork, "response %d (%s) after %.0fms", result.status,
         curl_easy_strerror(result.code), took.count());
  if (result.headers) LogLines("<", *result.headers);
  return result;
}

int CURLDebug(CURL*, curl_infotype kind, char* data, size_t size, void*) {
  const std::string_view text(data, size);
  if (kind == CURLINFO_TEXT) {  // It quotes the addresses of redirects.
    TS_LOG(MESSAGE, kLogNetwork, "[INFORMATION] %s", MaskUrl(Trimmed(text)).c_str());
  } else if (kind == CURLINFO_HEADER_IN || kind == CURLINFO_HEADER_OUT) {
    LogLines(kind == CURLINFO_HEADER_IN ? "<" : ">", text);
  }
  return 0;
}
