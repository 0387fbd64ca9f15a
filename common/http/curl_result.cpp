#include "common/http/curl_result.h"

#include <algorithm>

#include "common/http/curl_impl.h"
#include "common/http/http_status.h"
#include "common/masking.h"
#include "common/text.h"

bool _CURLRTN::Succeeded() const { return code == CURLE_OK && http::ClassOf(status) == http::k2xx; }

bool _CURLRTN::IsCutOff() const {
  switch (code) {
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_OPERATION_TIMEDOUT:
    case CURLE_GOT_NOTHING:
    case CURLE_PARTIAL_FILE:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
      return true;
    default:
      return false;
  }
}

std::string_view _CURLRTN::Body() const { return body ? *body : std::string_view(""); }

JsonObject _CURLRTN::Json() const { return JsonObject(Body().data(), Body().size()); }

std::string _CURLRTN::Header(std::string_view name) const {
  return headers ? FindHeader(*headers, name) : std::string();
}

std::string _CURLRTN::Info(CURLINFO kind) const {
  const char* text = nullptr;
  if (handle) curl_easy_getinfo(handle->GetCURL(), kind, &text);
  return OrEmpty(text);
}

std::string _CURLRTN::UrlForLog() const {
  const std::string url = MaskUrl(Info(CURLINFO_EFFECTIVE_URL));
  if (!handle || !handle->secret()) return url;
  return url.substr(0, url.find_first_of("/?", url.find("//") + 2)) + "/***";
}

std::string FindHeader(std::string_view block, std::string_view name) {
  std::string_view value;
  while (!block.empty()) {
    const std::string_view line = block.substr(0, block.find('\n'));
    block.remove_prefix(std::min(line.size() + 1, block.size()));
    if (line.find(':') == name.size() && EqualsIgnoreCase(line.substr(0, name.size()), name)) {
      value = line.substr(name.size() + 1);
    }
  }
  return Trimmed(value);
}
