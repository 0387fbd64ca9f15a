// The SOCKS 5 proxy and what goes wrong with it. The handshake itself is libcurl's for requests
// and Qt's for web sockets; both leave the resolving of names to the proxy.
#pragma once

#include <QString>
#include <chrono>
#include <optional>
#include <stdexcept>

namespace ui {

inline constexpr int kLongestSocks5Text = 255;  // In bytes: a user, a password or a host name.
inline constexpr std::chrono::seconds kSocks5HandshakeLimit(30);

struct Socks5Proxy {
  bool hasAuth() const { return user && password; }
  QString toString() const;  // For the log.
  bool operator==(const Socks5Proxy&) const = default;

  QString host;  // Without brackets.
  int port = 0;
  std::optional<QString> user, password;
};

class Socks5Exception : public std::runtime_error {
 public:
  Socks5Exception(const QString& message, int port)
      : std::runtime_error(message.toStdString()), port(port) {}

  const int port;  // The proxy's.
};

// The proxy wants credentials that we don't have, or has refused ours.
class Socks5AuthException : public Socks5Exception {
 public:
  explicit Socks5AuthException(const Socks5Proxy& proxy);
};

// Each gives the exception for that failure.

// Null when the name can be sent.
std::exception_ptr socks5TargetFailure(const Socks5Proxy& proxy, const QString& target_host);
std::exception_ptr socks5Timeout(const Socks5Proxy& proxy);
// From CURLINFO_PROXY_ERROR and libcurl's text.
std::exception_ptr socks5Failure(const Socks5Proxy& proxy, long curl_proxy_code,
                                 const QString& detail);

}  // namespace ui
