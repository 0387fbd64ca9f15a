#pragma once

#include "ui/browse/browse_commands.h"
#include "ui/browse/browse_reauth.h"
#include "ui/browse/browser.h"

namespace ui {

struct Shell;

// Those that are not kept on this device only and whose name or storage has `query` in it, by name.
std::vector<Drive> browsableDrives(const std::vector<Drive>& drives, const QString& query);

// The browser in the main window: what its page needs beyond Browser, and the ways into it from the
// rest of the application. One for the application.
class BrowseHost : public QObject {
 public:
  // The directory's `driveOf` and `needsTeamSetup` are left out: they come from the members below.
  BrowseHost(Clock& clock, Shell& shell, const Desktop& desktop, const LocalizationScope& l10n,
             DriveDirectory directory);

  // Shows the page, which then opens the drive.
  void requestBrowseOpen(const QString& driveGuid, bool lockPanel = false);
  // The same for the mounted drive that holds the local path, with its locks, once `drives` is
  // loaded.
  void requestFileLockList(const QString& path);

  const StateHolder<std::optional<Drive>>& currentDrive() const { return current_drive_; }

  // The other features fill these in.
  Value<AsyncValue<std::vector<Drive>>> drives;
  std::function<bool(const Drive&)> needsTeamSetup = [](const Drive&) { return false; };
  StorageSignIn signIn;
  // Whether the user wants to hear of finished downloads.
  std::function<Task<bool>()> announcesDownloads = [] { return readyTask(false); };

  // Kept by the page's view model.
  Value<bool> pageShown;
  Value<QString> launcherQuery;

 private:
  struct OpenRequest {
    QString driveGuid;
    bool lockPanel = false;
  };

  DriveDirectory withDrivesList(DriveDirectory directory);
  Task<std::optional<Drive>> driveOf(QString guid);
  void findCurrentDrive();
  void lookForServer();
  void leaveLostDrive();
  Task<> syncLocks();
  Task<> consumeOpenRequest();
  void consumeFileLockListRequest();
  Task<> announceDownload(QString localPath);

  Clock& clock_;
  Shell& shell_;
  const Desktop& desktop_;
  const LocalizationScope& l10n_;
  Value<std::optional<Drive>> current_drive_;
  OpenRequest open_request_;
  QString lock_list_path_;
  Timer look_for_server_;

 public:
  Browser browser;
  BrowseCommands commands;
  BrowseReauth reauth;
};

}  // namespace ui
