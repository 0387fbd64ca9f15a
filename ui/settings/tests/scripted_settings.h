#pragma once

#include "ui/auth/tests/scripted_backend.h"
#include "ui/settings/agent_settings_controller.h"
#include "ui/settings/app_proxy.h"
#include "ui/settings/settings_repository.h"

namespace test {

// The settings' holders over a scripted agent.
struct ScriptedSettings : ScriptedBackend {
  using ScriptedBackend::ScriptedBackend;

  ui::ProxyRouteHolder route;
  ui::AppProxy proxy{route};
  ui::SettingsRepository repository{channels.agent(), account.tokens, proxy};
  ui::AgentSettingsController settings{repository, gate, clock};
};

}  // namespace test
