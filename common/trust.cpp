#include "common/trust.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include <algorithm>
#include <utility>
#include <vector>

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

using Users = std::vector<std::optional<uid_t>>;

// The listeners are those that a connection to the port may reach. The others have it at addresses
// to which the server's name may lead as well.
bool MayHearSecrets(Users listeners, const Users& others, const std::string& port) {
  std::erase(listeners, std::nullopt);
  const std::string server = GetServerUrl();
  const bool is_ours = IsLoopbackUrl(server) && SplitUrl(server).port == port;
  if (is_ours && UsesEmbeddedServer())
    return !listeners.empty() && std::ranges::all_of(listeners, IsTrustedUser);

  const std::optional<std::string> noted = ReadProfileValue(kSection, port, OwnersPath());
  // Nobody listens where a container's port is led elsewhere; or the server is down.
  if (listeners.empty()) return !noted;
  const std::string first = noted.value_or(std::to_string(*listeners.front()));
  const auto is_his = [&](std::optional<uid_t> user) {
    return !user || std::to_string(*user) == first || (noted && IsTrustedUser(user));
  };
  // Of a stranger and somebody else nobody knows at first whose the server is.
  const bool are_believed =
      std::ranges::all_of(listeners, IsTrustedUser) ||
      (std::ranges::all_of(listeners, is_his) && (noted || std::ranges::all_of(others, is_his)));
  if (!are_believed) {
    TS_LOG(WARNING, kLogTrust, "Another user than at first (%s) holds port %s: he is sent nothing",
           OwnersPath().c_str(), port.c_str());
  }
  return are_believed &&
         (noted || (CreateDirectoryRecursively(ParentPath(OwnersPath())) &&
                    WritePrivateProfileString(kSection, port, first, OwnersPath())));
}

// As it stands in an address.
std::string HostOf(const sockaddr& address) {
  char host[INET6_ADDRSTRLEN] = {};
  if (address.sa_family == AF_INET) {
    inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in&>(address).sin_addr, host, sizeof host);
    return host;
  }
  inet_ntop(AF_INET6, &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr, host, sizeof host);
  return "[" + std::string(host) + "]";
}

}  // namespace

bool IsLoopbackUrl(const std::string& url) {
  const std::string host = SplitUrl(url).host;
  return host == "localhost" || host == "[::1]" ||
         (host.starts_with("127.") && host.find_first_not_of("0123456789.") == host.npos);
}

bool MaySendSecretsTo(const std::string& url) {
  if (!IsLoopbackUrl(url)) return true;
  const std::string host = SplitUrl(url).host, port = SplitUrl(url).port;
  const int number = ParseInteger(port).value_or(0);
  if (host.starts_with("127.")) {
    const sockaddr_in address = {.sin_family = AF_INET,
                                 .sin_port = htons(static_cast<uint16_t>(number)),
                                 .sin_addr = {inet_addr(host.c_str())}};
    return MaySendSecretsTo(reinterpret_cast<const sockaddr&>(address), url);
  }
  Users listeners = {platform::Ip6ListenerUid(number)};
  if (host == "localhost") listeners.push_back(platform::ListenerUid(number));  // It has both.
  return MayHearSecrets(std::move(listeners), {}, port);
}

bool MaySendSecretsTo(const sockaddr& address, const std::string& url) {
  if (!platform::IsOwnAddress(address)) return true;
  // It lies where that of IPv6 does.
  const int port = ntohs(reinterpret_cast<const sockaddr_in&>(address).sin_port);
  Users others;
  if (SplitUrl(url).host != HostOf(address))
    others = {platform::ListenerUid(port), platform::Ip6ListenerUid(port)};
  return MayHearSecrets({platform::ListenerUid(address)}, others, std::to_string(port));
}
