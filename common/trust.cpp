#include "common/trust.h"

#include "common/servers.h"
#include "common/url.h"
#include "platform/loopback.h"

bool IsLoopbackUrl(const std::string& url) {
  const std::string host = SplitUrl(url).host;
  return host == "localhost" || host == "[::1]" ||
         (host.starts_with("127.") && host.find_first_not_of("0123456789.") == host.npos);
}

bool MaySendSecretsTo(const std::string& url) {
  if (!IsLoopbackUrl(url) || !UsesEmbeddedServer()) return true;
  const int port = GetServerPort();
  return SplitUrl(url).port != std::to_string(port) || IsTrustedUser(platform::ListenerUid(port));
}
