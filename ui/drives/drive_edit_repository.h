// The agent's commands that read and change one stored drive. Each sends one request.
#pragma once

#include "ui/drives/drives_repository.h"

namespace ui {

struct IpcEnvelope;

struct EditDriveResult {
  int code = 0;
  std::optional<QString> newId;  // When the server has given the drive another.
};

class DriveEditRepository {
 public:
  DriveEditRepository(AgentChannel& agent, TokenReader read_token)
      : agent_(agent), read_token_(std::move(read_token)) {}

  // An agent_code; kNameTaken is one. Throws AddDriveSendException.
  Task<int> add(JsonObject record, bool localItem) const;

  // The others throw DrivesAuthException and DriveEditSendException. This one gives any other code,
  Task<EditDriveResult> edit(Drive drive, JsonObject record,
                             std::optional<bool> localItem = std::nullopt) const;
  // and these throw it as DriveCommandFailedException.
  Task<JsonObject> info(QString id) const;  // The drive record.
  Task<> setPublished(QString id, bool published) const;
  Task<> remove(QString id) const;

 private:
  std::string requireToken() const;
  Task<IpcEnvelope> send(std::string command, JsonObject data) const;

  AgentChannel& agent_;
  const TokenReader read_token_;
};

}  // namespace ui
