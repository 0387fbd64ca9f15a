// How the interface's own requests and web sockets leave the machine.
#pragma once

#include <QUrl>
#include <variant>

#include "ui/net/socks5.h"
#include "ui/net/system_proxy.h"
#include "ui/state/state_holder.h"

namespace ui {

struct HttpProxy {
  bool operator==(const HttpProxy&) const = default;

  QString host;  // Without brackets.
  int port = 0;
  QString user, password;  // Empty for none.
};

// The way of one connection; std::monostate is the direct one.
using ProxyChoice = std::variant<std::monostate, HttpProxy, Socks5Proxy>;

class AppProxyRoute {
 public:
  AppProxyRoute() = default;  // Follows http_proxy, https_proxy, all_proxy and no_proxy.
  static AppProxyRoute environment() { return {}; }
  static AppProxyRoute direct();
  // `auth` as authOf() gives it.
  static AppProxyRoute proxy(SystemProxy proxies, std::optional<QString> auth = std::nullopt);
  static AppProxyRoute socks5(Socks5Proxy proxy);

  // A loopback host is always reached directly.
  ProxyChoice resolve(const QUrl& url) const;

  QString toString() const;  // For the log: no password.
  bool operator==(const AppProxyRoute&) const = default;

 private:
  enum class Kind { environment, direct, proxy, socks5 };

  ProxyChoice resolveProxy(const QUrl& url) const;

  Kind kind_ = Kind::environment;
  SystemProxy proxies_;
  std::optional<QString> auth_;
  Socks5Proxy socks_;
};

// The process's current route. The proxy settings set it; the clients read it at each request.
using ProxyRouteHolder = Value<AppProxyRoute>;

}  // namespace ui
