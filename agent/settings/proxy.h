#pragma once

#include <string>

#include "agent/settings/settings_group.h"
#include "agent/tscore/tscore.h"

namespace agent {

// The user's choice of a proxy for the account, push and lock servers. Any thread.
class Proxy {
 public:
  // Also makes it the application's proxy, for the push client.
  Proxy();

  // Without the password.
  JsonObject Get() const;
  // Stores and applies the members that `changes` has. Gives an agent_code.
  int Set(const JsonObject& changes);

  // For a client of the account service that always goes the way that is chosen at the time.
  TSCore::Host AccountService() const;
  // Tells the mount service, which forgets it when it ends. A failure is logged.
  void SendToService() const;

 private:
  ProxySettings RouteTo(const std::string& url) const;
  void ApplyToQt() const;

  SettingsGroup group_;
};

}  // namespace agent
