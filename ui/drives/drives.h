// The drives without their screens: one for the application.
#pragma once

#include "ui/drives/drive_prefs.h"
#include "ui/drives/drives_controller.h"
#include "ui/drives/drives_links.h"
#include "ui/drives/fskit_guidance.h"
#include "ui/drives/mount_dialogs.h"
#include "ui/drives/refused_sign_ins.h"
#include "ui/drives/slow_unmounts.h"

namespace ui {

struct Shell;

class Drives : public QObject {
 public:
  struct Needs {
    Clock& clock;
    AgentChannel& agent;
    FsChannel& service;
    const StateHolder<BootstrapState>& gate;
    Shell& shell;
    const LocalizationScope& l10n;
    const Desktop& desktop;
    QString mobileAppSite;  // Without one, the mobile app is not offered.
  };

  explicit Drives(Needs needs);

  // The unmount with its questions, for the row and for the edit page. The first question needs
  // `asker` to be there still; for the one about force, the drives page will do.
  Task<> runDisconnectFlow(QPointer<QObject> asker, Drive drive);

  const Needs needs;
  DrivesLinks links;
  DriveProbes probes;

  // From the bottom up.
  const MountDialogs dialogs;
  DrivesRepository repository;
  const DriveEditRepository edits;
  MountErrors errors;
  RecentDrives recent;
  SkipUnmountConfirm skipUnmountConfirm;
  FskitGuidanceDialog guidance;
  FskitInstallSettling settling;
  DrivesController controller;
  SlowUnmounts slowUnmounts;
  RefusedSignIns refusedSignIns;

  // What outlives a visit of the page.
  Value<QString> query;
  bool onboardingDone = false;
  bool onboardingInFlight = false;
  bool mobileNoticeTried = false;
  QPointer<QObject> page;  // While it is shown.

 private:
  Task<int> failedUploadsLostOnRemount(Drive drive);
  Task<std::optional<UnmountResult>> sendDisconnect(Drive drive, bool force);
};

}  // namespace ui
