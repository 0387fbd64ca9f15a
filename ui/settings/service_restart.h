// Restarts the agent and the mount service on the user's word, and connects to the new ones.
#pragma once

#include <QPointer>

#include "ui/platform/service_control.h"
#include "ui/state/clock.h"

namespace ui {

class Dialogs;

class ServiceRestart : public QObject {
 public:
  struct Needs {
    Clock& clock;
    Dialogs& dialogs;
    std::function<Task<bool>()> confirm;  // Tells how many drives it unmounts.
    std::function<void()> reconnect;
    std::function<Task<KillServicesResult>(QString instance_name)> kill = [](QString name) {
      return killBackgroundServices(std::move(name));
    };
  };

  explicit ServiceRestart(Needs needs) : needs_(std::move(needs)) {}

  // Nothing when the user declines, or `screen` goes meanwhile. `failed` also after 40 s; the
  // services may still come back then. `beforeKill` may be empty.
  Task<std::optional<KillServicesResult>> runServiceRestartFlow(QPointer<QObject> screen,
                                                                std::function<Task<>()> beforeKill);

 private:
  Task<KillServicesResult> killBehindDialog();

  const Needs needs_;
};

}  // namespace ui
