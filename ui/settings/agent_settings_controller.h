// The agent's settings, for every screen. Read them with settings() or `co_await loaded()`.
#pragma once

#include "ui/ipc/bootstrap.h"
#include "ui/settings/agent_settings.h"
#include "ui/settings/stored_record.h"

namespace ui {

class SettingsRepository;

using SettingsState = EditedRecord<AgentSettings>;

// Reads at once, and again when the gate is ready and nothing is loaded. Writes 250 ms after the
// last edit, but not before the gate is ready.
class AgentSettingsController : public StoredRecord<AgentSettings> {
 public:
  AgentSettingsController(SettingsRepository& repository, const StateHolder<BootstrapState>& gate,
                          Clock& clock);

 private:
  Task<AgentSettings> readRecord() override;
  Task<> writeRecord(AgentSettings record) override;
  void recordWritten(const AgentSettings& before, AgentSettings& written,
                     AgentSettings& shown) override;
  bool mayWrite() override;
  void readFailed() override;
  void onGate();

  SettingsRepository& repository_;
  const StateHolder<BootstrapState>& gate_;
  bool asked_when_ready_ = false;
};

}  // namespace ui
