// Makes the interface's own requests follow the agent's proxy setting. Event loop only.
#pragma once

#include "ui/net/proxy_route.h"
#include "ui/settings/agent_proxy_settings.h"

namespace ui {

// The agent never hands the proxy's password back, so the interface keeps a copy. A failure is only
// logged.
class ProxyPasswordStore {
 public:
  std::optional<QString> read() const;
  void write(const QString& password) const;  // The empty one clears it.
  void clear() const;
};

class AppProxy : public QObject {
 public:
  using SystemReader = std::function<Task<std::optional<SystemProxy>>()>;

  explicit AppProxy(ProxyRouteHolder& route, SystemReader read_system = readSystemProxy)
      : route_(route), read_system_(std::move(read_system)) {}

  // Sets the route; of calls that overlap, the last one started decides. Never throws.
  Task<> apply(AgentProxySettings settings);

  const ProxyPasswordStore passwordStore{};

 private:
  void syncPassword(const AgentProxySettings& settings);
  AppProxyRoute ownRoute(const AgentProxySettings& settings) const;

  ProxyRouteHolder& route_;
  const SystemReader read_system_;
  std::optional<QString> password_;
  int applies_ = 0;
};

}  // namespace ui
