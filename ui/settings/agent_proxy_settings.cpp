#include "ui/settings/agent_proxy_settings.h"

#include "common/json_of.h"
#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"

namespace ui {

int portOrZero(qint64 number) {
  return number > 0 && number <= 65535 ? static_cast<int>(number) : 0;
}

AgentProxySettings AgentProxySettings::fromJson(const JsonObject& map) {
  AgentProxySettings settings;
  settings.useSystemProxy = boolOf(map, "use_system_proxy");
  settings.type = static_cast<int>(looseIntegerOf(map, "type"));
  settings.address = looseTextOf(map, "address");
  settings.port = portOrZero(looseIntegerOf(map, "port"));
  settings.user = looseTextOf(map, "user");
  if (map.HasObject("password_set")) {
    settings.passwordSet = boolOf(map, "password_set");
  } else if (map.HasObject("password")) {
    settings.legacyPassword = looseTextOf(map, "password");
    settings.passwordSet = !settings.legacyPassword->isEmpty();
  }
  return settings;
}

JsonObject AgentProxySettings::toWire() const {
  JsonObject map = JsonOf({{"use_system_proxy", useSystemProxy},
                           {"type", type},
                           {"address", address.toStdString()},
                           {"port", port},
                           {"user", user.toStdString()}});
  if (!password.isEmpty()) {
    map.Insert("password", password.toStdString());
  } else if (clearPassword) {
    map.Insert("password", "");
    map.Insert("password_clear", true);
  } else if (legacyPassword) {
    map.Insert("password", legacyPassword->toStdString());
  }
  return map;
}

AgentProxySettings AgentProxySettings::committed() const {
  AgentProxySettings result = *this;
  if (password.isEmpty() && !clearPassword) return result;
  result.passwordSet = !password.isEmpty();
  if (legacyPassword) result.legacyPassword = password;
  return result;
}

QString AgentProxySettings::toString() const {
  return QString(
             "AgentProxySettings(useSystemProxy: %1, type: %2, address: %3, port: %4, user: %5, "
             "password: %6, passwordSet: %7, clearPassword: %8, legacyPassword: %9)")
      .arg(boolText(useSystemProxy), QString::number(type), address, QString::number(port), user,
           QString(password.isEmpty() ? "" : "***"), boolText(passwordSet), boolText(clearPassword),
           QString(legacyPassword ? "***" : "null"));
}

}  // namespace ui
