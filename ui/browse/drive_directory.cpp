#include "ui/browse/drive_directory.h"

#include "ui/auth/device_guid.h"
#include "ui/drives/drive_edit_repository.h"

namespace ui {
namespace {

Task<int> codeOf(Task<EditDriveResult> edit) {
  const EditDriveResult result = co_await edit;
  co_return result.code;
}

}  // namespace

DriveDirectory agentDriveDirectory(AgentChannel& agent, const DriveEditRepository& edits,
                                   std::function<std::optional<QString>()> readToken) {
  return {.loadInfo = [&edits](QString id) { return edits.info(id); },
          .saveDrive = [&edits](Drive drive,
                                JsonObject info) { return codeOf(edits.edit(drive, info)); },
          .deviceGuid = [&agent] { return deviceGuid(agent); },
          .accountToken = [readToken] { return readyTask(readToken().value_or("")); }};
}

}  // namespace ui
