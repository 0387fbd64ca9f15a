#include "agent/settings/proxy.h"

#include <QLocale>
#include <QNetworkProxy>

#include "agent/base/mount_service.h"
#include "common/control/agent_codes.h"
#include "common/http/environment_proxy.h"
#include "common/json_of.h"
#include "common/passphrase.h"
#include "common/servers.h"
#include "common/text.h"
#include "common/trust.h"
#include "push/socket_setup.h"

namespace agent {
namespace {

enum ProxyType { kSocks5 = 1, kNoProxy = 2, kHttp = 3 };
constexpr char kPassphraseName[] = "agent_proxy";
constexpr int kLastPort = 65535;

// With SOCKS it is the proxy that looks the server's name up.
std::string UriOf(const ProxySettings& route) {
  if (route.kind == ProxyKind::kNone) return {};
  const bool is_ipv6 = route.host.find(':') != std::string::npos && !route.host.starts_with('[');
  return (route.kind == ProxyKind::kSocks5 ? "socks5h://" : "http://") +
         (is_ipv6 ? "[" + route.host + "]" : route.host) + ":" + std::to_string(route.port);
}

std::string ApiServer() {
  return vivovoz::AccessSetting("APIServer", QString::fromStdString(GetServerUrl())).toStdString();
}

}  // namespace

Proxy::Proxy()
    : group_("proxy", JsonOf({{"use_system", true},
                              {"type", int{kNoProxy}},
                              {"address", ""},
                              {"port", 0},
                              {"user", ""},
                              {"password", ""}})) {
  ApplyToQt();
}

JsonObject Proxy::Get() const {
  JsonObject choice = group_.Get();
  choice.Insert("use_system_proxy", choice.BoolAt("use_system"));
  choice.Insert("password_set", !choice.TextAt("password").empty());
  choice.Remove("use_system");
  choice.Remove("password");
  return choice;
}

int Proxy::Set(const JsonObject& changes) {
  JsonObject model = Get();
  model.Insert("password", "");
  model.Insert("password_clear", false);
  if (!HasKindsOf(changes, model) || changes.NumberAt("port") > kLastPort) {
    return agent_code::kBadRequest;
  }
  JsonObject stored = changes.Copy();
  stored.Insert("use_system", changes["use_system_proxy"]);
  if (const std::string password = changes.TextAt("password"); !password.empty()) {
    const auto passphrase = GetPassphrase(kPassphraseName);
    if (!passphrase) return agent_code::kFailed;
    stored.Insert("password", TSCore::Crypt(password, *passphrase));
  } else if (changes.BoolAt("password_clear")) {
    stored.Insert("password", "");
  } else {
    stored.Remove("password");
  }
  if (!group_.Set(stored)) return agent_code::kFailed;
  ApplyToQt();
  SendToService();
  return agent_code::kSuccess;
}

TSCore::Host Proxy::AccountService() const {
  const std::string server = ApiServer();
  const QString language = QLocale::system().name().section('_', 0, 0);
  const std::string locale = language == "C" ? "en" : language.toStdString();
  return {.api_server = server,
          .locale = [locale] { return locale; },
          .proxy =
              [this, server] {
                ProxySettings route = RouteTo(server);
                route.host = UriOf(route);
                return route;
              }};
}

void Proxy::SendToService() const {
  const ProxySettings route = RouteTo(ApiServer());
  const JsonObject data =
      JsonOf({{"uri", UriOf(route)}, {"user", route.user}, {"pwd", route.password}});
  mount_service::Send(JsonOf({{"cmd", "tfls_set_proxy"}, {"data", data}}),
                      mount_service::kShortLimitMs);
}

ProxySettings Proxy::RouteTo(const std::string& url) const {
  if (IsLoopbackUrl(url)) return {};
  const JsonObject choice = group_.Get();
  if (choice.BoolAt("use_system")) return ProxyFromEnvironment(url);
  const long long type = choice.NumberAt("type");
  if ((type != kSocks5 && type != kHttp) || choice.TextAt("address").empty()) return {};
  std::string password = choice.TextAt("password");
  if (!password.empty()) {
    password = TSCore::Decrypt(password, GetPassphrase(kPassphraseName).value_or(""));
  }
  const int port = static_cast<int>(choice.NumberAt("port"));
  return {type == kSocks5 ? ProxyKind::kSocks5 : ProxyKind::kHttp, choice.TextAt("address"),
          port ? port : kUsualProxyPort, choice.TextAt("user"), password};
}

void Proxy::ApplyToQt() const {
  const ProxySettings route = RouteTo(vivovoz::PushServerAddress().toStdString());
  const auto type = route.kind == ProxyKind::kNone     ? QNetworkProxy::NoProxy
                    : route.kind == ProxyKind::kSocks5 ? QNetworkProxy::Socks5Proxy
                                                       : QNetworkProxy::HttpProxy;
  QNetworkProxy::setApplicationProxy(
      {type, QString::fromStdString(route.host), static_cast<quint16>(route.port),
       QString::fromStdString(route.user), QString::fromStdString(route.password)});
}

}  // namespace agent
