// The agent's commands for its settings. Event loop only.
#pragma once

#include "ui/ffi/agent_channel.h"
#include "ui/ipc/bootstrap.h"
#include "ui/settings/agent_proxy_settings.h"
#include "ui/settings/agent_settings.h"

namespace ui {

class AppProxy;
class TokenStore;

struct SettingsIpcException : std::runtime_error {
  explicit SettingsIpcException(const QString& message, std::exception_ptr cause = nullptr,
                                int code = 0)
      : std::runtime_error("SettingsIpcException: " + message.toStdString()),
        cause(std::move(cause)),
        code(code) {}

  const std::exception_ptr cause;  // Of a command that could not be sent.
  const int code;                  // The agent's refusal; 0 without an answer.
};

// Each call throws SettingsIpcException.
class SettingsRepository : public QObject {
 public:
  SettingsRepository(AgentChannel& agent, const TokenStore& tokens, AppProxy& proxy)
      : agent_(agent), tokens_(tokens), proxy_(proxy) {}

  Task<AgentSettings> getSettings();
  Task<> setSettings(AgentSettings settings);
  // The mounts that follow are told by the agent's events.
  Task<> mountAtStart();

  // Both also make the interface's own requests follow the setting.
  Task<AgentProxySettings> getProxySettings();
  Task<> setProxySettings(AgentProxySettings settings);

 private:
  AgentChannel& agent_;
  const TokenStore& tokens_;
  AppProxy& proxy_;
};

// Reads the proxy setting each time the gate has reached the agent, while `repository` lives.
void followProxySettings(const StateHolder<BootstrapState>& gate, SettingsRepository& repository);

}  // namespace ui
