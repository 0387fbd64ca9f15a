#pragma once

#include <QString>
#include <stdexcept>

#include "ui/state/task.h"

namespace ui {

class AgentChannel;

struct DeviceGuidException : std::runtime_error {
  explicit DeviceGuidException(const QString& message)
      : std::runtime_error("DeviceGuidException: " + message.toStdString()) {}
};

// This device's name at the account server; never empty. Each call asks the agent.
Task<QString> deviceGuid(AgentChannel& agent);

}  // namespace ui
