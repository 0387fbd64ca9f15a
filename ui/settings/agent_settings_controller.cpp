#include "ui/settings/agent_settings_controller.h"

#include "ui/settings/settings_repository.h"

namespace ui {
namespace {

void applyAppLogLevel(const QString& text) {
  const std::optional<TsLogLevel> level = parseTsLogLevel(text);
  if (!level) {
    return TsLog::w("app", "알 수 없는 loglevel=\"" + text + "\" — 앱 로그 레벨은 그대로 둔다");
  }
  TsLog::setLevel(*level);
  TsLog::m("app", "로그 레벨 반영 loglevel=" + tsLogLevelLabel(*level) + " (set_settings)");
}

}  // namespace

AgentSettingsController::AgentSettingsController(SettingsRepository& repository,
                                                 const StateHolder<BootstrapState>& gate,
                                                 Clock& clock)
    : StoredRecord(clock, Duration(250),
                   {"설정을 저장하지 못했다 — 되돌린다", "설정을 다시 읽지 못했다"}),
      repository_(repository),
      gate_(gate) {
  gate.watch(this, &AgentSettingsController::onGate);
  spawn(load(false));
}

Task<AgentSettings> AgentSettingsController::readRecord() {
  asked_when_ready_ = gate_.state().ready();
  return repository_.getSettings();
}

Task<> AgentSettingsController::writeRecord(AgentSettings record) {
  return repository_.setSettings(std::move(record));
}

void AgentSettingsController::recordWritten(const AgentSettings& before, AgentSettings& written,
                                            AgentSettings&) {
  if (written.logLevel != before.logLevel) applyAppLogLevel(written.logLevel);
}

bool AgentSettingsController::mayWrite() {
  if (!gate_.state().ready()) TsLog::m("ipc", "AGENT_READY 이전이라 set_settings 를 미룬다");
  return gate_.state().ready();
}

// The gate may have got ready while a read that came too early was still under way.
void AgentSettingsController::readFailed() {
  if (!asked_when_ready_) onGate();
}

void AgentSettingsController::onGate() {
  if (!gate_.state().ready()) return;
  if (heldBack()) spawn(flush());
  if (state().error) spawn(reload());
}

}  // namespace ui
