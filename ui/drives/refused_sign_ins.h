// Which mounted drives' servers refuse the sign-in, as the service's events tell. Each has a record
// in the MountErrors until the user has signed in again.
#pragma once

#include "ui/drives/drives_controller.h"
#include "ui/ffi/agent_channel.h"
#include "ui/ffi/fs_channel.h"

namespace ui {

class RefusedSignIns : public QObject {
  Q_OBJECT

 public:
  RefusedSignIns(const DrivesController& drives, MountErrors& errors, const FsChannel& service,
                 const AgentChannel& agent);

 signals:
  // Once for each sign-in, however often the service repeats it.
  void refused(const QString& driveName);

 private:
  void onEvent(const FsEvent& event);

  const DrivesController& drives_;
  MountErrors& errors_;
};

}  // namespace ui
