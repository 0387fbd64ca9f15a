#include "ui/drives/refused_sign_ins.h"

#include "ui/util/json_fields.h"

namespace ui {

RefusedSignIns::RefusedSignIns(const FsChannel& service) {
  connect(&service, &FsChannel::received, this, &RefusedSignIns::onEvent);
}

void RefusedSignIns::onEvent(const FsEvent& event) {
  if (event.cmd != "fs_event") return;
  if (event.method == "connected") told_.remove(textOrEmpty(event.raw, "data/name"));
  if (event.method != "error" || textOrEmpty(event.raw, "data/message") != "AERROR::AUTH_FAILED")
    return;
  const QString drive = textOrEmpty(event.raw, "data/drive_label");
  if (drive.isEmpty() || told_.contains(drive)) return;
  told_.insert(drive);
  emit refused(drive);
}

}  // namespace ui
