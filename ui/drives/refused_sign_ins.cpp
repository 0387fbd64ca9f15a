#include "ui/drives/refused_sign_ins.h"

#include "ui/util/json_fields.h"

namespace ui {

RefusedSignIns::RefusedSignIns(const DrivesController& drives, MountErrors& errors,
                               const FsChannel& service, const AgentChannel& agent)
    : drives_(drives), errors_(errors) {
  connect(&service, &FsChannel::received, this, &RefusedSignIns::onEvent);
  // The agent says so when it has handed the mount another sign-in. If that is no better, the
  // service repeats what it has said.
  connect(&agent, &AgentChannel::received, this, [this](const AgentEvent& event) {
    const QString id = looseTextOf(event.raw, "item_pk");
    if (textOrEmpty(event.raw, "op") == "item_updated" &&
        errors_.has(id, MountFailureKind::signInRefused)) {
      errors_.clear(id);
    }
  });
}

void RefusedSignIns::onEvent(const FsEvent& event) {
  if (event.cmd != "fs_event" || event.method != "error" ||
      textOrEmpty(event.raw, "data/message") != "AERROR::AUTH_FAILED") {
    return;
  }
  const QString volume = textOrEmpty(event.raw, "data/path");
  for (const Drive& drive : drives_.state().value.value_or(DriveList())) {
    if (drive.state != DriveState::connected || drive.mountPath != volume ||
        errors_.has(drive.id, MountFailureKind::signInRefused)) {
      continue;
    }
    errors_.record(drive.id, MountFailure::of(MountFailureKind::signInRefused));
    emit refused(drive.name);
  }
}

}  // namespace ui
