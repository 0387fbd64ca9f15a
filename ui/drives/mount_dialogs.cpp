#include "ui/drives/mount_dialogs.h"

#include "ui/l10n/localization_scope.h"

namespace ui {
namespace {

constexpr char kProduct[] = "Tessara";
constexpr char kExtension[] = "Tessara File System";

// Its keys are `keys` with ".dialog", ".cancel" and ".ok".
struct Question : Alert {
  Question(const QString& keys, QString title) : Alert(keys + ".dialog", title), keys(keys) {}

  Alert& Buttons(const QString& cancel, const QString& ok) {
    return Button(keys + ".cancel", cancel).Filled(keys + ".ok", ok);
  }
  Alert& DangerButtons(const QString& cancel, const QString& ok) {
    return Button(keys + ".cancel", cancel).Danger(keys + ".ok", ok);
  }

  QString keys;
};

Task<> Tell(Task<AlertAnswer> answer) { co_await answer; }

Task<> OpenIfPressed(Task<AlertAnswer> asked, std::function<void()> open) {
  const AlertAnswer answer = co_await asked;
  if (answer.button.endsWith(".open")) open();
}

Task<UnmountChoice> AsUnmountChoice(Task<AlertAnswer> asked) {
  const AlertAnswer answer = co_await asked;
  const bool confirmed = answer.button.endsWith(".ok");
  const UnmountChoice choice{confirmed, confirmed && answer.checked};
  co_return choice;
}

Task<QString> AsText(Task<QVariant> asked) {
  const QVariant answer = co_await asked;
  co_return answer.toString();
}

}  // namespace

Task<UnmountChoice> MountDialogs::confirmUnmount(const QString& name, int failedUploads) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.unmount", texts.unmountConfirmTitle(name));
  question.Text(texts.unmountConfirmBody()).Check("drives.unmount.skip", texts.skipAskAgain());
  if (failedUploads > 0) {
    question.Text(texts.unmountConfirmFailedUploads(failedUploads), tone::kDanger,
                  "drives.unmount.failedUploads");
  }
  return AsUnmountChoice(
      dialogs_.Ask(question.Buttons(texts.commonCancel(), texts.unmountConfirmOk())));
}

Task<bool> MountDialogs::confirmForceUnmount(const QString& name, bool openFiles) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.unmountForce",
                    openFiles ? texts.unmountBusyTitle() : texts.unmountForceTitle());
  question.Text(openFiles ? texts.unmountBusyBody(name) : texts.unmountForceBody(name),
                tone::kDanger);
  return dialogs_.Confirm(question.Buttons(
      openFiles ? texts.commonCancel() : texts.unmountForceCancel(), texts.unmountForceOk()));
}

Task<bool> MountDialogs::confirmRestartServices(int mountedDrives) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("settings.restart", texts.serviceRestartTitle());
  question.Text(texts.serviceRestartBody())
      .Box(mountedDrives ? texts.serviceRestartWarning(mountedDrives)
                         : texts.serviceRestartWarningNone());
  return dialogs_.Confirm(
      question.DangerButtons(texts.commonCancel(), texts.serviceRestartConfirm()));
}

Task<bool> MountDialogs::confirmPublishDrive(const QString& name, bool republish) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.publish",
                    republish ? texts.driveRepublishTitle(name) : texts.drivePublishTitle(name));
  question.Text(texts.drivePublishBody());
  return dialogs_.Confirm(question.Buttons(texts.commonNo(), texts.drivePublishOk()));
}

Task<bool> MountDialogs::confirmUnpublishDrive(const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.unpublish", texts.driveUnpublishTitle(name));
  question.Text(
      {.text = texts.driveUnpublishWarning(), .tone = tone::kDanger, .box = tone::kDanger});
  return dialogs_.Confirm(question.DangerButtons(texts.commonCancel(), texts.driveUnpublishOk()));
}

Task<bool> MountDialogs::confirmDeleteDrive(const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.delete", texts.driveDeleteTitle(name));
  question.Text(texts.driveDeleteBody())
      .Text({.text = texts.driveDeleteSafeNote(), .bold = true, .gap = 8});
  return dialogs_.Confirm(question.DangerButtons(texts.commonCancel(), texts.driveDeleteOk()));
}

Task<bool> MountDialogs::confirmDuplicateDrive(const QString& newName, const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.duplicate", texts.driveDuplicateTitle(name));
  question.Text(texts.driveDuplicateBody(newName));
  return dialogs_.Confirm(question.Buttons(texts.commonCancel(), texts.driveDuplicateOk()));
}

Task<> MountDialogs::showDriveInfoFailed() const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.infoFailed.dialog", texts.driveEditInfoFailedTitle());
  alert.Text(texts.driveEditInfoFailedBody()).Filled("drives.infoFailed.ok", texts.commonClose());
  return Tell(dialogs_.Ask(alert));
}

Task<bool> MountDialogs::confirmTeamDriveSetup(const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.teamSetup", texts.teamSetupConfirmTitle());
  question.Text(texts.teamSetupConfirmBody(name));
  return dialogs_.Confirm(question.Buttons(texts.commonCancel(), texts.teamSetupConfirmOk()));
}

Task<bool> MountDialogs::confirmLocalDriveConvert(const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.localConvert", texts.localConvertTitle());
  question.Text(texts.localConvertBody(name));
  return dialogs_.Confirm(question.Buttons(texts.commonCancel(), texts.localConvertOk()));
}

Task<QString> MountDialogs::promptDriveTfaCode(const QString& name) const {
  return AsText(dialogs_.Show("drives/TfaDialog.qml", std::make_shared<DriveTfaModel>(name)));
}

Task<> MountDialogs::showFsExtensionGate(std::function<void()> openSettings,
                                         bool unsupportedOs) const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.fsExtGate.dialog", texts.fsExtGateTitle());
  alert.Text(unsupportedOs ? texts.fsExtGateUnsupportedBody() : texts.fsExtGateBody(kProduct))
      .Button("drives.fsExtGate.cancel", texts.commonClose());
  if (!unsupportedOs) alert.Filled("drives.fsExtGate.open", texts.fsExtGateOpenSettings());
  return OpenIfPressed(dialogs_.Ask(alert), std::move(openSettings));
}

Task<> MountDialogs::showFskitEnableDialog(std::function<void()> openSettings) const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.fskitEnable.dialog", texts.fskitEnableTitle());
  alert.Text(texts.fskitEnableBody(kExtension))
      .Button("drives.fskitEnable.later", texts.commonLater())
      .Filled("drives.fskitEnable.open", texts.fsExtGateOpenSettings());
  return OpenIfPressed(dialogs_.Ask(alert), std::move(openSettings));
}

Task<> MountDialogs::showFskitNotRegisteredDialog() const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.fskitNotRegistered.dialog", texts.fskitNotRegisteredTitle());
  alert.Text(texts.fskitNotRegisteredBody(kProduct))
      .Button("drives.fskitNotRegistered.close", texts.commonClose());
  return Tell(dialogs_.Ask(alert));
}

Task<> MountDialogs::showLocalDiskUnsupported() const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.localDiskUnsupported.dialog", QString());
  alert.Text(texts.localDiskUnsupportedBody())
      .Button("drives.localDiskUnsupported.close", texts.commonClose());
  return Tell(dialogs_.Ask(alert));
}

Task<bool> MountDialogs::confirmMountPointCleanup(const QString& path) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.mountPoint", texts.mountPointBusyTitle());
  question.Text(texts.mountPointBusyBody(path));
  return dialogs_.Confirm(question.Buttons(texts.commonCancel(), texts.mountPointBusyOk()));
}

Task<bool> MountDialogs::confirmMountUnderOtherName(const QString& name,
                                                    const QString& path) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.mountOtherName", texts.mountUnderOtherNameTitle());
  question.Text(texts.mountUnderOtherNameBody(name, path));
  return dialogs_.Confirm(question.Buttons(texts.commonCancel(), texts.driveActionConnect()));
}

void DriveTfaModel::edit(QString text) {
  code_ = text.remove(' ').trimmed();
  emit changed();
}

void DriveTfaModel::submit() {
  if (complete()) close(code_);
}

}  // namespace ui
