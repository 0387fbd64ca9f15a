#include "ui/browse/drive_directory.h"

#include "common/json_of.h"
#include "ui/drives/drive_edit_repository.h"
#include "ui/drives/drive_exceptions.h"
#include "ui/ffi/agent_channel.h"

namespace ui {
namespace {

Task<int> CodeOf(Task<EditDriveResult> edit) {
  const EditDriveResult result = co_await edit;
  co_return result.code;
}

Task<QString> GuidOf(Task<IpcEnvelope> question) {
  const IpcEnvelope reply = co_await question;
  if (reply.code != 0) throw DriveCommandFailedException("get_device_id", reply.code);
  co_return QString::fromStdString(reply.data.TextAt("data/guid"));
}

}  // namespace

DriveDirectory agentDriveDirectory(AgentChannel& agent, const DriveEditRepository& edits,
                                   std::function<std::optional<QString>()> readToken) {
  return {.loadInfo = [&edits](QString id) { return edits.info(id); },
          .saveDrive = [&edits](Drive drive,
                                JsonObject info) { return CodeOf(edits.edit(drive, info)); },
          .deviceGuid =
              [&agent] {
                return GuidOf(agent.send(JsonOf({{"cmd", "get_device_id"}})));
              },
          .accountToken = [readToken] { return Ready(readToken().value_or("")); }};
}

}  // namespace ui
