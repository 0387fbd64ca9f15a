#pragma once

#include "ui/browse/drive_directory.h"
#include "ui/browse/drive_lock_state.h"
#include "ui/state/state_holder.h"
#include "ui/state/turn_queue.h"

namespace ui {

class Clock;

// The locks of the drive that the browser shows. The list is fetched on demand only, and a failure
// to get it becomes a state. Nothing else waits for it: while locks are unknown, none blocks.
class DriveLockController : public StateHolder<DriveLockState> {
 public:
  DriveLockController(Clock& clock, TflsCalls& calls, const DriveDirectory& drives)
      : clock_(clock), calls_(calls), drives_(drives) {}

  // Loads only for another drive than before. Without one, the lock session is closed.
  Task<> syncTo(std::optional<Drive> drive);
  Task<> refresh();
  // The same for who is about to change something: not for long, and only if that drive is shown.
  // A colleague may have locked a file since the page was opened.
  Task<> refreshFor(QString driveGuid);
  // Of any drive, as of now. False when that can't be had.
  Task<bool> isLocked(QString driveGuid, QString path);

  // These throw as TflsCalls does. A success shows in the state at once.
  Task<> lockFile(QString serverPath, QString fileId);
  Task<> unlockFile(QString serverPath, bool force);

 private:
  Task<> load();
  Task<> openSession(int generation, QString channel, QString token);
  Task<> closeSession();
  // After a restart of the service, which has forgotten the session.
  Task<> rejoin();
  Task<> refreshToTheEnd();
  Task<> awaitService();
  Task<bool> isLockedElsewhere(Drive drive, QString path);
  Task<QString> myDeviceGuid();
  Task<QString> userToken();
  Task<std::optional<QString>> remotePathOf(QString driveId);
  Task<std::vector<LockedFile>> fetchList(QString channel, int driveId);
  // Keeps the mount path, which may have changed during a load.
  void publish(DriveLockState next);
  void publishFiles(const std::vector<LockedFile>& files);
  // Throws without a session.
  Task<DriveLockState> sendable();

  Clock& clock_;
  TflsCalls& calls_;
  const DriveDirectory& drives_;
  int generation_ = 0;
  std::optional<Drive> drive_;
  QString my_device_guid_;
  // All personal drives have one channel, so a late close must not come after the next open.
  TurnQueue session_changes_;
  QString open_channel_;
  QString joined_service_;  // Where that was opened.
};

// The side panel that lists the locks.
struct LockedFilesPanelState {
  bool operator==(const LockedFilesPanelState&) const = default;

  bool open = false;
  QString driveGuid;      // That `missing` is about.
  QSet<QString> missing;  // Keys of byServerPath whose files the mounted drive lacks.
};

class LockedFilesPanelController : public StateHolder<LockedFilesPanelState> {
 public:
  explicit LockedFilesPanelController(DriveLockController& locks) : locks_(locks) {}

  void toggle();
  Task<> open();
  void close();
  // The locks too.
  Task<> refresh();
  // Only while it is open.
  Task<> recheck();

 private:
  Task<> checkMissing();

  DriveLockController& locks_;
  int generation_ = 0;
};

}  // namespace ui
