// The proxy setting while it is edited.
#pragma once

#include "ui/settings/agent_proxy_settings.h"
#include "ui/settings/stored_record.h"

namespace ui {

class SettingsRepository;

using ProxySettingsState = EditedRecord<AgentProxySettings>;

// An edit is written after 600 ms.
class AgentProxyController : public StoredRecord<AgentProxySettings> {
 public:
  AgentProxyController(SettingsRepository& repository, Clock& clock);

  // For typed text: it is written with the next edit or flushNow().
  void draft(const Change& change) { show(change); }

 private:
  Task<AgentProxySettings> readRecord() override;
  Task<> writeRecord(AgentProxySettings record) override;
  void recordWritten(const AgentProxySettings& before, AgentProxySettings& written,
                     AgentProxySettings& shown) override;

  SettingsRepository& repository_;
};

}  // namespace ui
