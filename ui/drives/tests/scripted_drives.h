// The drives over an agent and a system that answer as a test says: for what the real ones can't be
// brought to on this machine.
#pragma once

#include <deque>

#include "ui/drives/drives.h"
#include "ui/ffi/tests/fake_channels.h"
#include "ui/ipc/bootstrap.h"

namespace test {

class ScriptedDrives {
 public:
  ScriptedDrives(ui::Clock& clock, ui::Shell& shell, const ui::LocalizationScope& l10n,
                 const ui::Desktop& desktop);

  // Puts a drive into the agent's list. `info` are further members of its record.
  void list(const std::string& id, const std::string& name,
            ui::DriveState state = ui::DriveState::disconnected,
            const JsonObject& info = JsonOf({}));
  void setState(const std::string& id, ui::DriveState state);

  // The next replies to `command`, in order. Without one it succeeds, and a mount or an unmount
  // shows in the list.
  void answer(const std::string& command, int code, JsonObject data = JsonOf({}));
  ui::Completer<ui::IpcEnvelope> answerLater(const std::string& command);
  void lose(const std::string& command);

  // The service's event about a mount's end.
  void pushMountResult(const std::string& name, int code, const std::string& reason = "");

  std::vector<JsonObject> sent(const std::string& command) const;

  FakeAgentChannel agent;
  FakeFsChannel service;
  ui::Value<ui::BootstrapState> gate{{ui::BootstrapStage::ready}};
  ui::FskitStatusResult status{.effective = ui::FskitEffective::unknown};
  QSet<QString> volumes;  // Mounted beside those that the agent knows.
  bool mountsAreReal = true;
  std::optional<ui::DriveUsage> space;
  ui::Drives drives;

 private:
  ui::Task<ui::IpcEnvelope> reply(const JsonObject& request);

  std::map<std::string, JsonObject> entries_;
  std::map<std::string, std::deque<ui::Completer<ui::IpcEnvelope>>> answers_;
};

}  // namespace test
