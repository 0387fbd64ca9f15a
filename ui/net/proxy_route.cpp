#include "ui/net/proxy_route.h"

#include <algorithm>

#include "common/http/environment_proxy.h"
#include "ui/net/proxy_rules.h"

namespace ui {
namespace {

ProxyChoice fromEnvironment(const QUrl& url) {
  const ::ProxySettings proxy = ProxyFromEnvironment(url.toEncoded().toStdString());
  if (proxy.kind == ProxyKind::kNone) return {};
  const QString host = QString::fromStdString(proxy.host),
                user = QString::fromStdString(proxy.user),
                password = QString::fromStdString(proxy.password);
  if (proxy.kind == ProxyKind::kHttp) return HttpProxy{host, proxy.port, user, password};
  if (!socks5AuthUsable(user, password)) return Socks5Proxy{host, proxy.port};
  return Socks5Proxy{host, proxy.port, user, password};
}

}  // namespace

AppProxyRoute AppProxyRoute::direct() {
  AppProxyRoute route;
  route.kind_ = Kind::direct;
  return route;
}

AppProxyRoute AppProxyRoute::proxy(SystemProxy proxies, std::optional<QString> auth) {
  AppProxyRoute route;
  route.kind_ = Kind::proxy;
  route.proxies_ = std::move(proxies);
  route.auth_ = std::move(auth);
  return route;
}

AppProxyRoute AppProxyRoute::socks5(Socks5Proxy proxy) {
  AppProxyRoute route;
  route.kind_ = Kind::socks5;
  route.socks_ = std::move(proxy);
  return route;
}

ProxyChoice AppProxyRoute::resolve(const QUrl& url) const {
  if (kind_ == Kind::direct || isLoopback(url.host())) return {};
  if (kind_ == Kind::socks5) return socks_;
  return kind_ == Kind::proxy ? resolveProxy(url) : fromEnvironment(url);
}

ProxyChoice AppProxyRoute::resolveProxy(const QUrl& url) const {
  const auto& address = isSecure(url) && proxies_.https ? proxies_.https : proxies_.http;
  const auto matches = [&](const QString& entry) { return bypassMatches(entry, url.host()); };
  if (!address || std::ranges::any_of(proxies_.bypass, matches)) return {};
  const QString auth = auth_.value_or(QString());
  return HttpProxy{bareHost(address->section(':', 0, -2)), address->section(':', -1).toInt(),
                   auth.section(':', 0, 0), auth.section(':', 1)};
}

QString AppProxyRoute::toString() const {
  if (kind_ == Kind::environment) return "environment";
  if (kind_ == Kind::direct) return "direct";
  if (kind_ == Kind::socks5) return socks_.toString();
  return QString("proxy http=%1 https=%2 bypass=%3 인증=%4")
      .arg(proxies_.http.value_or("-"), proxies_.https.value_or("-"),
           QString::number(proxies_.bypass.size()), auth_ ? "있음" : "없음");
}

}  // namespace ui
