#include "common/url.h"

#include <curl/curl.h>

#include <memory>

#include "common/text.h"

namespace {

using Handle = std::unique_ptr<CURLU, decltype(&curl_url_cleanup)>;

bool Set(const Handle& url, const std::string& text, unsigned flags) {
  return url && curl_url_set(url.get(), CURLUPART_URL, text.c_str(), flags) == CURLUE_OK;
}

UrlParts PartsOf(const Handle& url) {
  const auto get = [&url](CURLUPart part, unsigned flags = 0) -> std::string {
    char* text = nullptr;
    curl_url_get(url.get(), part, &text, flags);
    const std::unique_ptr<char, decltype(&curl_free)> owner(text, curl_free);
    return OrEmpty(text);
  };
  return {.scheme = AsciiLower(get(CURLUPART_SCHEME)),
          .host = AsciiLower(get(CURLUPART_HOST)),
          .written_port = get(CURLUPART_PORT),
          .port = get(CURLUPART_PORT, CURLU_DEFAULT_PORT),
          .user = get(CURLUPART_USER, CURLU_URLDECODE),
          .password = get(CURLUPART_PASSWORD, CURLU_URLDECODE)};
}

}  // namespace

UrlParts SplitUrl(const std::string& url) {
  const Handle parsed(curl_url(), curl_url_cleanup);
  return Set(parsed, url, CURLU_NON_SUPPORT_SCHEME | CURLU_DEFAULT_SCHEME) ? PartsOf(parsed)
                                                                           : UrlParts();
}

UrlParts SplitRedirect(const std::string& url, const std::string& location) {
  const Handle parsed(curl_url(), curl_url_cleanup);
  return Set(parsed, url, 0) && Set(parsed, location, CURLU_ALLOW_SPACE) ? PartsOf(parsed)
                                                                         : UrlParts();
}
