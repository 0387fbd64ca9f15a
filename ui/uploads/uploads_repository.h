// The agent's command for one failed upload.
#pragma once

#include "ui/ffi/agent_channel.h"

namespace ui {

class UploadCommandException : public std::runtime_error {
 public:
  explicit UploadCommandException(const QString& message, std::optional<int> code = std::nullopt)
      : std::runtime_error("UploadCommandException: " + message.toStdString()), code(code) {}

  // Whether the drive no longer has the file, or its unsent content.
  bool contentIsGone() const;

  const std::optional<int> code;  // The service's; nothing when it was not reached.
};

// `cmd` is "cancel", "retry" or "save_as". What comes of it is told by the service's events. Throws
// UploadCommandException.
Task<> uploadCommand(AgentChannel& agent, QString cmd, QString id, QString mountPoint,
                     QString targetPath = QString());

}  // namespace ui
