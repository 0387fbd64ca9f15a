#pragma once

#include <functional>
#include <optional>

#include "common/json_object.h"
#include "ui/drives/drive.h"
#include "ui/state/task.h"

namespace ui {

class AgentChannel;
class DriveEditRepository;

// What the browser asks about the account and its drives. A failure is thrown.
struct DriveDirectory {
  // From the drives list, once that is loaded. The guid's case does not count.
  std::function<Task<std::optional<Drive>>(QString guid)> driveOf;
  // The stored record: get_drive_info.
  std::function<Task<JsonObject>(QString driveId)> loadInfo;
  // edit_drive; gives the agent's code.
  std::function<Task<int>(Drive drive, JsonObject info)> saveDrive;
  // A team drive for which this member has entered no credentials yet.
  std::function<bool(const Drive& drive)> needsTeamSetup;
  std::function<Task<QString>()> deviceGuid;
  // Empty when nobody is signed in.
  std::function<Task<QString>()> accountToken;
};

// With what the agent knows: all but `driveOf` and `needsTeamSetup`.
DriveDirectory agentDriveDirectory(AgentChannel& agent, const DriveEditRepository& edits,
                                   std::function<std::optional<QString>()> readToken);

}  // namespace ui
