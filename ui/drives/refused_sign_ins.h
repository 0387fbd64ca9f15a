// The mounted drives whose servers refuse the sign-in, by guid, as the service's events tell. Each
// stays until it has another sign-in, or is off.
#pragma once

#include <QSet>

#include "ui/drives/drives_controller.h"
#include "ui/ffi/agent_channel.h"
#include "ui/ffi/fs_channel.h"

namespace ui {

class RefusedSignIns : public StateHolder<QSet<QString>> {
  Q_OBJECT

 public:
  RefusedSignIns(const DrivesController& drives, const FsChannel& service,
                 const AgentChannel& agent);

 signals:
  // Once for each sign-in, however often the service repeats it.
  void refused(const QString& driveName);

 private:
  void onServiceEvent(const FsEvent& event);
  void onAgentEvent(const AgentEvent& event);
  void forgetUnmounted();

  const DrivesController& drives_;
};

}  // namespace ui
