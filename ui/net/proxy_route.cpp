#include "ui/net/proxy_route.h"

#include <algorithm>

#include "ui/net/proxy_rules.h"

namespace ui {
namespace {

constexpr int kUsualProxyPort = 1080;

QString Variable(const QByteArray& name) {
  const QString value = qEnvironmentVariable(name).trimmed();
  return value.isEmpty() ? qEnvironmentVariable(name.toUpper()).trimmed() : value;
}

bool IsExempt(const QString& host) {
  return std::ranges::any_of(Variable("no_proxy").split(','), [&](const QString& written) {
    QString entry = bareHost(written.trimmed());
    if (entry.startsWith('.')) entry.remove(0, 1);
    return !entry.isEmpty() && (bypassMatches(entry, host) || bypassMatches("*." + entry, host));
  });
}

ProxyChoice FromEnvironment(const QUrl& url) {
  QString address = Variable(isSecure(url) ? "https_proxy" : "http_proxy");
  if (address.isEmpty()) address = Variable("all_proxy");
  if (address.isEmpty() || IsExempt(url.host())) return {};
  const QUrl proxy(address.contains("://") ? address : "http://" + address);
  const int port = proxy.port(kUsualProxyPort);
  if (!proxy.scheme().startsWith("socks")) {
    return HttpProxy{proxy.host(), port, proxy.userName(), proxy.password()};
  }
  if (!socks5AuthUsable(proxy.userName(), proxy.password())) return Socks5Proxy{proxy.host(), port};
  return Socks5Proxy{proxy.host(), port, proxy.userName(), proxy.password()};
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
  return kind_ == Kind::proxy ? ResolveProxy(url) : FromEnvironment(url);
}

ProxyChoice AppProxyRoute::ResolveProxy(const QUrl& url) const {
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
