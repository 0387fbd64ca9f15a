#include "fileview/forms/connection_helper.h"

#include <QNetworkProxy>
#include <algorithm>

#include "common/json_of.h"

namespace {

struct TypeWord {
  QNetworkProxy::ProxyType type;
  std::string_view word;
};
constexpr TypeWord kTypeWords[] = {{QNetworkProxy::Socks5Proxy, "SOCKS5"},
                                   {QNetworkProxy::NoProxy, "No proxy"},
                                   {QNetworkProxy::HttpProxy, "HTTP with TUNNEL"}};
constexpr const char* kSettings[] = {"type", "host", "port", "user", "password"};

std::string FieldOf(const char* setting) { return std::string("proxy_") + setting; }

JsonObject SettingsOf(const QNetworkProxy& proxy) {
  const auto* known = std::ranges::find(kTypeWords, proxy.type(), &TypeWord::type);
  return JsonOf({{"type", std::string(known == std::end(kTypeWords) ? "default" : known->word)},
                 {"host", proxy.hostName().toStdString()},
                 {"port", proxy.port()},
                 {"user", proxy.user().toStdString()},
                 {"password", proxy.password().toStdString()}});
}

}  // namespace

JsonObject ConnectionHelper::FillProxy(QNetworkProxy* proxy) {
  return JsonOf({{"id", "proxy"}, {"value", SettingsOf(*proxy)}});
}

void ConnectionHelper::FillProxy(QNetworkProxy* proxy, JsonObject& options) try {
  *proxy = QNetworkProxy::applicationProxy();
  if (!options.HasObject("values/proxy")) return;
  const JsonObject value = options.GetObject("values/proxy/value");
  const auto text = [&](const char* name) { return QString::fromStdString(value[name]); };
  if (value.HasObject("type")) {
    const auto* known = std::ranges::find(kTypeWords, std::string(value["type"]), &TypeWord::word);
    if (known == std::end(kTypeWords)) return;
    proxy->setType(known->type);
  }
  if (value.HasObject("host")) proxy->setHostName(text("host"));
  if (value.HasObject("port"))
    proxy->setPort(static_cast<quint16>(static_cast<int>(value["port"])));
  if (value.HasObject("user")) proxy->setUser(text("user"));
  if (value.HasObject("password")) proxy->setPassword(text("password"));
} catch (AERROR) {
  proxy->setType(QNetworkProxy::NoProxy);
}

void ConnectionHelper::FillProxyTo(QNetworkProxy* proxy, JsonObject& fields) {
  const JsonObject settings = SettingsOf(*proxy);
  for (const char* name : kSettings) fields[FieldOf(name)].Insert("value", settings.TextAt(name));
}

std::unordered_map<std::string, JsonObject> ConnectionHelper::GetProxyNodes(JsonObject& groups) {
  std::unordered_map<std::string, JsonObject> nodes;
  for (const JsonObject& group : groups.ItemsAt("")) {
    for (const JsonObject& fields : group.ItemsAt("data")) {
      for (const char* setting : kSettings) {
        const std::string name = FieldOf(setting);
        if (const auto field = fields.Find(name.c_str())) nodes[name] = field->Copy();
      }
    }
  }
  return nodes;
}
