#include "common/trust.h"

#include <curl/curl.h>

#include <memory>

#include "common/servers.h"
#include "common/text.h"
#include "platform/loopback.h"

namespace {

// Empty when it is missing. libcurl writes a numeric host in one way, however it was spelt.
std::string PartOf(const std::string& url, CURLUPart part) {
  const std::unique_ptr<CURLU, void (*)(CURLU*)> parsed(curl_url(), curl_url_cleanup);
  char* text = nullptr;
  if (curl_url_set(parsed.get(), CURLUPART_URL, url.c_str(),
                   CURLU_NON_SUPPORT_SCHEME | CURLU_DEFAULT_SCHEME) == CURLUE_OK) {
    curl_url_get(parsed.get(), part, &text, 0);
  }
  const std::unique_ptr<char, void (*)(void*)> owner(text, curl_free);
  return AsciiLower(OrEmpty(text));
}

}  // namespace

bool IsLoopbackUrl(const std::string& url) {
  const std::string host = PartOf(url, CURLUPART_HOST);
  return host == "localhost" || host == "[::1]" ||
         (host.starts_with("127.") && host.find_first_not_of("0123456789.") == host.npos);
}

bool MaySendSecretsTo(const std::string& url) {
  if (!IsLoopbackUrl(url) || !UsesEmbeddedServer()) return true;
  const int port = GetServerPort();
  return PartOf(url, CURLUPART_PORT) != std::to_string(port) ||
         IsTrustedUser(platform::ListenerUid(port));
}
