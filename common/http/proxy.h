#pragma once

#include <string>
#include <string_view>

enum class ProxyKind {
  kNone = 0,  // not set: that of the environment, if there is one
  kSocks4 = 1,
  kSocks5 = 2,
  kHttpTunnel = 3,
  kHttp = 4,
  kDirect = 5,  // never one
};

struct ProxySettings {
  bool NamesProxy() const {
    return kind != ProxyKind::kNone && kind != ProxyKind::kDirect && !host.empty();
  }

  ProxyKind kind = ProxyKind::kNone;
  std::string host;  // may begin with a scheme; empty = no proxy
  int port = 0;      // 0 = the kind's default
  std::string user;
  std::string password;
};

namespace ProtocolUtil {

// The kind that a type word of the option "proxy" names; kNone for every unknown word.
constexpr ProxyKind curlProxyType(std::string_view word) {
  if (word == "SOCKS4") return ProxyKind::kSocks4;
  if (word == "SOCKS5") return ProxyKind::kSocks5;
  if (word == "HTTP with TUNNEL") return ProxyKind::kHttpTunnel;
  if (word == "HTTP without TUNNEL") return ProxyKind::kHttp;
  return ProxyKind::kNone;
}

}  // namespace ProtocolUtil
