#include "ui/settings/agent_proxy_controller.h"

#include "ui/settings/settings_repository.h"

namespace ui {

AgentProxyController::AgentProxyController(SettingsRepository& repository, Clock& clock)
    : StoredRecord(clock, Duration(600),
                   {"프록시 설정을 저장하지 못했다 — 되돌린다", "프록시 설정을 다시 읽지 못했다"}),
      repository_(repository) {
  spawn(load(false));
}

Task<AgentProxySettings> AgentProxyController::readRecord() {
  return repository_.getProxySettings();
}

Task<> AgentProxyController::writeRecord(AgentProxySettings record) {
  return repository_.setProxySettings(std::move(record));
}

void AgentProxyController::recordWritten(const AgentProxySettings&, AgentProxySettings& written,
                                         AgentProxySettings& shown) {
  written = written.committed();
  shown.passwordSet = written.passwordSet;
  shown.legacyPassword = written.legacyPassword;
}

}  // namespace ui
