#include "ui/drives/mount_dialogs.h"

#include "ui/l10n/localization_scope.h"

namespace ui {
namespace {

constexpr char kProduct[] = "Tessara";
constexpr char kExtension[] = "Tessara File System";

// Its keys are `keys` with ".dialog", ".cancel" and ".ok".
struct Question : Alert {
  Question(const QString& keys, QString title) : Alert(keys + ".dialog", title), keys(keys) {}

  Alert& withButtons(const QString& cancel, const QString& ok) {
    return withButton(keys + ".cancel", cancel).withFilled(keys + ".ok", ok);
  }
  Alert& withDangerButtons(const QString& cancel, const QString& ok) {
    return withButton(keys + ".cancel", cancel).withDanger(keys + ".ok", ok);
  }

  QString keys;
};

Task<> tell(Task<AlertAnswer> answer) { co_await answer; }

Task<> openIfPressed(Task<AlertAnswer> asked, std::function<void()> open) {
  const AlertAnswer answer = co_await asked;
  if (answer.button.endsWith(".open")) open();
}

Task<UnmountChoice> asUnmountChoice(Task<AlertAnswer> asked) {
  const AlertAnswer answer = co_await asked;
  const bool confirmed = answer.button.endsWith(".ok");
  const UnmountChoice choice{confirmed, confirmed && answer.checked};
  co_return choice;
}

Task<QString> asText(Task<QVariant> asked) {
  const QVariant answer = co_await asked;
  co_return answer.toString();
}

}  // namespace

Task<UnmountChoice> MountDialogs::confirmUnmount(const QString& name, int failedUploads) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.unmount", texts.unmountConfirmTitle(name));
  question.withText(texts.unmountConfirmBody())
      .withCheck("drives.unmount.skip", texts.skipAskAgain());
  if (failedUploads > 0) {
    question.withText(texts.unmountConfirmFailedUploads(failedUploads), tone::kDanger,
                      "drives.unmount.failedUploads");
  }
  return asUnmountChoice(
      dialogs_.ask(question.withButtons(texts.commonCancel(), texts.unmountConfirmOk())));
}

Task<bool> MountDialogs::confirmForceUnmount(const QString& name, bool openFiles) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.unmountForce",
                    openFiles ? texts.unmountBusyTitle() : texts.unmountForceTitle());
  question.withText(openFiles ? texts.unmountBusyBody(name) : texts.unmountForceBody(name),
                    tone::kDanger);
  return dialogs_.confirm(question.withButtons(
      openFiles ? texts.commonCancel() : texts.unmountForceCancel(), texts.unmountForceOk()));
}

Task<bool> MountDialogs::confirmRestartServices(int mountedDrives) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("settings.restart", texts.serviceRestartTitle());
  question.withText(texts.serviceRestartBody())
      .withBox(mountedDrives ? texts.serviceRestartWarning(mountedDrives)
                             : texts.serviceRestartWarningNone());
  return dialogs_.confirm(
      question.withDangerButtons(texts.commonCancel(), texts.serviceRestartConfirm()));
}

Task<bool> MountDialogs::confirmPublishDrive(const QString& name, bool republish) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.publish",
                    republish ? texts.driveRepublishTitle(name) : texts.drivePublishTitle(name));
  question.withText(texts.drivePublishBody());
  return dialogs_.confirm(question.withButtons(texts.commonNo(), texts.drivePublishOk()));
}

Task<bool> MountDialogs::confirmUnpublishDrive(const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.unpublish", texts.driveUnpublishTitle(name));
  question.withText(
      {.text = texts.driveUnpublishWarning(), .tone = tone::kDanger, .box = tone::kDanger});
  return dialogs_.confirm(
      question.withDangerButtons(texts.commonCancel(), texts.driveUnpublishOk()));
}

Task<bool> MountDialogs::confirmDeleteDrive(const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.delete", texts.driveDeleteTitle(name));
  question.withText(texts.driveDeleteBody())
      .withText({.text = texts.driveDeleteSafeNote(), .bold = true, .gap = 8});
  return dialogs_.confirm(question.withDangerButtons(texts.commonCancel(), texts.driveDeleteOk()));
}

Task<bool> MountDialogs::confirmDuplicateDrive(const QString& newName, const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.duplicate", texts.driveDuplicateTitle(name));
  question.withText(texts.driveDuplicateBody(newName));
  return dialogs_.confirm(question.withButtons(texts.commonCancel(), texts.driveDuplicateOk()));
}

Task<> MountDialogs::showDriveInfoFailed() const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.infoFailed.dialog", texts.driveEditInfoFailedTitle());
  alert.withText(texts.driveEditInfoFailedBody())
      .withFilled("drives.infoFailed.ok", texts.commonClose());
  return tell(dialogs_.ask(alert));
}

Task<bool> MountDialogs::confirmTeamDriveSetup(const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.teamSetup", texts.teamSetupConfirmTitle());
  question.withText(texts.teamSetupConfirmBody(name));
  return dialogs_.confirm(question.withButtons(texts.commonCancel(), texts.teamSetupConfirmOk()));
}

Task<bool> MountDialogs::confirmLocalDriveConvert(const QString& name) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.localConvert", texts.localConvertTitle());
  question.withText(texts.localConvertBody(name));
  return dialogs_.confirm(question.withButtons(texts.commonCancel(), texts.localConvertOk()));
}

Task<QString> MountDialogs::promptDriveTfaCode(const QString& name) const {
  return asText(dialogs_.show("drives/TfaDialog.qml", std::make_shared<DriveTfaModel>(name)));
}

Task<> MountDialogs::showFsExtensionGate(std::function<void()> openSettings,
                                         bool unsupportedOs) const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.fsExtGate.dialog", texts.fsExtGateTitle());
  alert.withText(unsupportedOs ? texts.fsExtGateUnsupportedBody() : texts.fsExtGateBody(kProduct))
      .withButton("drives.fsExtGate.cancel", texts.commonClose());
  if (!unsupportedOs) alert.withFilled("drives.fsExtGate.open", texts.fsExtGateOpenSettings());
  return openIfPressed(dialogs_.ask(alert), std::move(openSettings));
}

Task<> MountDialogs::showFskitEnableDialog(std::function<void()> openSettings) const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.fskitEnable.dialog", texts.fskitEnableTitle());
  alert.withText(texts.fskitEnableBody(kExtension))
      .withButton("drives.fskitEnable.later", texts.commonLater())
      .withFilled("drives.fskitEnable.open", texts.fsExtGateOpenSettings());
  return openIfPressed(dialogs_.ask(alert), std::move(openSettings));
}

Task<> MountDialogs::showFskitNotRegisteredDialog() const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.fskitNotRegistered.dialog", texts.fskitNotRegisteredTitle());
  alert.withText(texts.fskitNotRegisteredBody(kProduct))
      .withButton("drives.fskitNotRegistered.close", texts.commonClose());
  return tell(dialogs_.ask(alert));
}

Task<> MountDialogs::showLocalDiskUnsupported() const {
  const AppLocalizations& texts = l10n_.texts();
  Alert alert("drives.localDiskUnsupported.dialog", QString());
  alert.withText(texts.localDiskUnsupportedBody())
      .withButton("drives.localDiskUnsupported.close", texts.commonClose());
  return tell(dialogs_.ask(alert));
}

Task<bool> MountDialogs::confirmMountPointCleanup(const QString& path) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.mountPoint", texts.mountPointBusyTitle());
  question.withText(texts.mountPointBusyBody(path));
  return dialogs_.confirm(question.withButtons(texts.commonCancel(), texts.mountPointBusyOk()));
}

Task<bool> MountDialogs::confirmMountUnderOtherName(const QString& name,
                                                    const QString& path) const {
  const AppLocalizations& texts = l10n_.texts();
  Question question("drives.mountOtherName", texts.mountUnderOtherNameTitle());
  question.withText(texts.mountUnderOtherNameBody(name, path));
  return dialogs_.confirm(question.withButtons(texts.commonCancel(), texts.driveActionConnect()));
}

void DriveTfaModel::edit(QString text) {
  code_ = text.remove(' ').trimmed();
  emit changed();
}

void DriveTfaModel::submit() {
  if (complete()) close(code_);
}

}  // namespace ui
