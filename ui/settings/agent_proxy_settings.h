// The one global proxy setting, which the agent keeps.
#pragma once

#include <QString>
#include <optional>

class JsonObject;

namespace ui {

// 0 for a number that is no port.
int portOrZero(qint64 number);

struct AgentProxySettings {
  static constexpr char kStateName[] = "ProxySettingsState";
  // Any other type is kept as it comes, and counts as none.
  static constexpr int kSocks5 = 1, kNone = 2, kHttp = 3;

  static AgentProxySettings fromJson(const JsonObject& map);
  JsonObject toWire() const;
  // As it stands once the agent has taken it.
  AgentProxySettings committed() const;
  QString toString() const;  // Without a password.
  bool operator==(const AgentProxySettings&) const = default;

  bool useSystemProxy = false;
  int type = kNone;
  QString address;
  int port = 0;
  QString user;
  QString password;          // A new one; empty leaves the stored one.
  bool passwordSet = false;  // The agent holds one.
  bool clearPassword = false;
  // An older agent reports the password, and expects it back with every write.
  std::optional<QString> legacyPassword;
};

}  // namespace ui
