// One showing of the drives page: what its buttons do, and what it does by itself. Its flows go on
// while it lives and their drive is listed, wherever the row has been scrolled or moved to.
#pragma once

#include <QSet>

#include "ui/drives/drive_menu.h"
#include "ui/drives/drives.h"

namespace ui {

class DrivesVisit : public QObject {
  Q_OBJECT

 public:
  explicit DrivesVisit(Drives& drives);

  // Each does nothing for a drive that is not listed.
  Task<> run(QString id, DriveAction action);
  Task<> run(QString id, DriveMenuAction action);
  Task<> connectUnderOtherName(QString id) { return connectDrive(id, true); }
  Task<> restartServices(QString id);
  Task<> openExtensionSettings() const;

  // False until it is known.
  const StateHolder<bool>& localDiskUnsupported() const { return local_disk_unsupported_; }

 signals:
  // A drive moves to the top of the list when its mount starts, and back when that fails.
  void mountStarted(const QString& id);
  void mountFailed(const QString& id);

 private:
  Task<> greet();
  Task<> maybeShowFskitOnboarding();
  Task<> maybeShowMobileNotice();
  Task<> showGuidance(FsExtensionStatus status, bool reveal_window);
  Task<> onResume();
  void measureNewlyMounted();

  Task<> connectDrive(QString id, bool underOtherName);
  Task<> connectGated(QString id, bool underOtherName);
  Task<bool> passDriveGates(Drive drive);
  Task<bool> passSystemGates(Drive drive);
  Task<bool> passMountPointGate(Drive drive);
  Task<bool> convertToNetworkDrive(Drive drive);
  Task<> sendConnect(Drive drive, bool underOtherName, std::optional<JsonObject> credentials);
  Task<> duplicateDrive(Drive drive);
  Task<> openMountPath(Drive drive);
  void openLog(const Drive& drive);
  bool listed(const Drive& drive) const { return drives_.controller.find(drive.id).has_value(); }

  Drives& drives_;
  QSet<QString> connecting_;
  QSet<QString> measured_;
  Value<bool> local_disk_unsupported_;
};

}  // namespace ui
