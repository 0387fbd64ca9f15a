#include "ui/settings/agent_proxy_controller.h"

#include "ui/settings/settings_repository.h"

namespace ui {

AgentProxyController::AgentProxyController(SettingsRepository& repository, Clock& clock)
    : StoredRecord(clock, Duration(600),
                   {"프록시 설정을 저장하지 못했다 — 되돌린다", "프록시 설정을 다시 읽지 못했다"}),
      repository_(repository) {
  Spawn(Load(false));
}

Task<AgentProxySettings> AgentProxyController::Read() { return repository_.getProxySettings(); }

Task<> AgentProxyController::Write(AgentProxySettings record) {
  return repository_.setProxySettings(std::move(record));
}

void AgentProxyController::Written(const AgentProxySettings&, AgentProxySettings& written,
                                   AgentProxySettings& shown) {
  written = written.committed();
  shown.passwordSet = written.passwordSet;
  shown.legacyPassword = written.legacyPassword;
}

}  // namespace ui
