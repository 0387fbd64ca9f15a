// The questions about drives and the background service. None acts: the caller does, with
// the answer. A dismissal is a no.
#pragma once

#include <functional>

#include "ui/shell/dialogs.h"

namespace ui {

class LocalizationScope;

struct UnmountChoice {
  bool confirmed = false;
  bool dontAskAgain = false;
};

// Cheap to make and to copy.
class MountDialogs {
 public:
  MountDialogs(Dialogs& dialogs, const LocalizationScope& l10n) : dialogs_(dialogs), l10n_(l10n) {}

  Task<UnmountChoice> confirmUnmount(const QString& name, int failedUploads) const;
  Task<bool> confirmForceUnmount(const QString& name, bool openFiles) const;
  Task<bool> confirmRestartServices(int mountedDrives) const;
  Task<bool> confirmPublishDrive(const QString& name, bool republish) const;
  Task<bool> confirmUnpublishDrive(const QString& name) const;
  Task<bool> confirmDeleteDrive(const QString& name) const;
  Task<bool> confirmDuplicateDrive(const QString& newName, const QString& name) const;
  Task<> showDriveInfoFailed() const;
  Task<bool> confirmTeamDriveSetup(const QString& name) const;
  Task<bool> confirmLocalDriveConvert(const QString& name) const;

  // Without blanks; empty when the user cancels.
  Task<QString> promptDriveTfaCode(const QString& name) const;

  // The opener is called once the dialog has closed.
  Task<> showFsExtensionGate(std::function<void()> openSettings, bool unsupportedOs) const;
  Task<> showFskitEnableDialog(std::function<void()> openSettings) const;
  Task<> showFskitNotRegisteredDialog() const;
  Task<> showLocalDiskUnsupported() const;
  Task<bool> confirmMountPointCleanup(const QString& path) const;
  Task<bool> confirmMountUnderOtherName(const QString& name, const QString& path) const;

 private:
  Dialogs& dialogs_;
  const LocalizationScope& l10n_;
};

class DriveTfaModel : public DialogModel {
  Q_OBJECT
  Q_PROPERTY(QString driveName MEMBER drive_name_ CONSTANT)
  Q_PROPERTY(bool complete READ complete NOTIFY changed)

 public:
  explicit DriveTfaModel(QString drive_name) : drive_name_(std::move(drive_name)) {}

  bool complete() const { return !code_.isEmpty(); }
  Q_INVOKABLE void edit(QString text);
  Q_INVOKABLE void submit();

 signals:
  void changed();

 private:
  const QString drive_name_;
  QString code_;
};

}  // namespace ui
