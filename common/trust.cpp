#include "common/trust.h"

#include "common/files.h"
#include "common/log.h"
#include "common/path.h"
#include "common/places.h"
#include "common/servers.h"
#include "common/text.h"
#include "common/url.h"
#include "platform/loopback.h"
#include "platform/profile.h"

namespace {

constexpr char kLogTrust[] = "[TRUST     ]", kSection[] = "OWNERS";

std::string OwnersPath() { return GetSettingsPath("port_owners.ini"); }

bool IsFirstOwner(const std::string& port, std::optional<uid_t> owner) {
  const auto first = ReadProfileValue(kSection, port, OwnersPath());
  if (first) return owner && (*first == std::to_string(*owner) || IsTrustedUser(owner));
  // Nobody listens where a container's port is led elsewhere; or the server is down.
  return !owner ||
         (CreateDirectoryRecursively(ParentPath(OwnersPath())) &&
          WritePrivateProfileString(kSection, port, std::to_string(*owner), OwnersPath()));
}

}  // namespace

bool IsLoopbackUrl(const std::string& url) {
  const std::string host = SplitUrl(url).host;
  return host == "localhost" || host == "[::1]" ||
         (host.starts_with("127.") && host.find_first_not_of("0123456789.") == host.npos);
}

bool MaySendSecretsTo(const std::string& url) {
  if (!IsLoopbackUrl(url)) return true;
  const std::string server = GetServerUrl(), port = SplitUrl(url).port;
  const bool is_ours = IsLoopbackUrl(server) && SplitUrl(server).port == port;
  const int number = ParseInteger(port).value_or(0);
  std::optional<uid_t> owner = platform::ListenerUid(number);
  if (is_ours && UsesEmbeddedServer()) return IsTrustedUser(owner);
  // "localhost" has two addresses, and some servers listen only on the second.
  if (!owner) owner = platform::Ip6ListenerUid(number);
  const bool is_one_users = !owner || platform::IsOnlyListener(*owner, number);
  if (is_one_users && IsFirstOwner(port, owner)) return true;
  if (owner) {
    TS_LOG(WARNING, kLogTrust, "Another user than at first (%s) holds port %s: nothing is sent",
           OwnersPath().c_str(), port.c_str());
  }
  return false;
}
