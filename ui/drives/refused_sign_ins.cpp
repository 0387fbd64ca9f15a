#include "ui/drives/refused_sign_ins.h"

#include "ui/util/json_fields.h"

namespace ui {

RefusedSignIns::RefusedSignIns(const DrivesController& drives, const FsChannel& service,
                               const AgentChannel& agent)
    : drives_(drives) {
  connect(&service, &FsChannel::received, this, &RefusedSignIns::onServiceEvent);
  connect(&agent, &AgentChannel::received, this, &RefusedSignIns::onAgentEvent);
  drives.watch(this, &RefusedSignIns::forgetUnmounted);
}

void RefusedSignIns::onServiceEvent(const FsEvent& event) {
  if (event.cmd != "fs_event" || event.method != "error" ||
      textOrEmpty(event.raw, "data/message") != "AERROR::AUTH_FAILED") {
    return;
  }
  const QString volume = textOrEmpty(event.raw, "data/path");
  for (const Drive& drive : drives_.state().value.value_or(DriveList())) {
    if (drive.state != DriveState::connected || drive.mountPath != volume ||
        state().contains(drive.guid)) {
      continue;
    }
    update([&](auto& guids) { guids.insert(drive.guid); });
    emit refused(drive.name);
  }
}

// The agent says so when it has handed the mount another sign-in. If that is no better, the service
// repeats what it has said.
void RefusedSignIns::onAgentEvent(const AgentEvent& event) {
  if (textOrEmpty(event.raw, "op") != "item_updated") return;
  const std::optional<Drive> drive = drives_.find(looseTextOf(event.raw, "item_pk"));
  if (drive) update([&](auto& guids) { guids.remove(drive->guid); });
}

void RefusedSignIns::forgetUnmounted() {
  QSet<QString> mounted;
  for (const Drive& drive : drives_.state().value.value_or(DriveList())) {
    if (drive.state != DriveState::disconnected) mounted.insert(drive.guid);
  }
  update([&](auto& guids) { guids.intersect(mounted); });
}

}  // namespace ui
