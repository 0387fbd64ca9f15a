#pragma once

#include "ui/browse/action_availability.h"
#include "ui/browse/browse_prefs.h"
#include "ui/browse/browse_transfer_controller.h"
#include "ui/browse/drive_lock_controller.h"
#include "ui/browse/protocol_file_repository.h"

namespace ui {

// The file browser without its screens: one for the application. Its parts are made and destroyed
// together, which their flows rely on (flow.h).
class Browser {
 public:
  Browser(Clock& clock, const LocalizationScope& l10n, DriveDirectory directory);

  // Leaves nothing of the account: transfers, sessions, locks, the recent drives.
  Task<> resetForSignOut();
  // At shutdown, after transfers.cancelAll().
  Task<> closeAll();

  // From the bottom up.
  const DriveDirectory drives;
  BrowseRecentDrives recent;
  BrowseDownloadDirController downloadDir;
  BrowseResumeLastPathController resumeLastPath;
  TsbrCalls calls;
  TsbrEvents events;
  TflsCalls lockCalls;
  BrowseLocalFs local;
  TsbrSessionManager sessions;
  ProtocolFileRepository repository;
  TsbrTransferBackend backend;
  BrowseController controller;
  DriveLockController locks;
  BrowseTransferController transfers;
  LockedFilesPanelController lockPanel;

  const StateHolder<ActionAvailability>& actions() const { return actions_; }

 private:
  Clock& clock_;
  Value<ActionAvailability> actions_;
};

}  // namespace ui
