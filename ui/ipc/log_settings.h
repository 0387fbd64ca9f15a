#pragma once

#include "ui/ipc/bootstrap.h"

namespace ui {

class AgentChannel;

// Takes over the agent's log level. A failure is a warning, and the level stays.
Task<> applyLogSettings(AgentChannel& agent);

// Does that each time the gate is through, while `agent` lives.
void followLogSettings(const StateHolder<BootstrapState>& gate, AgentChannel& agent);

}  // namespace ui
