#include "ui/wizard/wizard.h"

#include "ui/drives/drives.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/form_translations.h"
#include "ui/shell/shell.h"
#include "ui/wizard/credential_prompt.h"
#include "ui/wizard/drive_settings_builder.h"
#include "ui/wizard/oauth_latest_tokens.h"

namespace ui {

Wizard::Wizard(Drives& all_drives, DriveOAuth sign_in)
    : drives(all_drives), oauth(std::move(sign_in)), repository(oauth.clock, oauth.deviceId) {
  loadSchemas = [this](QString type) {
    return loadProtocolSchemas(type, oauth.product, formTranslatorFor(drives.needs.l10n.locale()));
  };
  Shell& shell = drives.needs.shell;
  shell.signedIn.watch(this, [&shell] { shell.driveEditorOpen.set(false); });
  // From the loop: it is the run itself that closes the editor.
  const auto drop_closed_run = [this, &shell] {
    if (!shell.driveEditorOpen.state()) run_.reset();
  };
  connect(&shell.driveEditorOpen, &Observable::changed, this, drop_closed_run,
          Qt::QueuedConnection);
}

DriveAddController& Wizard::newRun() {
  run_ = std::make_shared<DriveAddController>(
      DriveAddController::Needs{drives, repository, oauth, loadSchemas, oauth.product,
                                drives.needs.shell.driveEditorOpen, driveEdited});
  return *run_;
}

bool Wizard::mayBegin(const QPointer<QObject>& screen) const {
  return screen && !drives.needs.shell.driveEditorOpen.state();
}

Task<> Wizard::startAddDrive(QPointer<QObject> screen) {
  const QPointer alive(this);
  const AccountRole role = drives.links.role.state();
  DriveItemType type = DriveItemType::personal;
  if (role.multiUser && role.maintainer) {
    const QVariant answer = co_await drives.needs.shell.dialogs.show(
        "wizard/DriveTypeDialog.qml", std::make_shared<DialogModel>());
    if (!answer.isValid()) co_return;
    type = driveItemTypeFromWire(answer.toString());
  }
  if (alive && mayBegin(screen)) newRun().begin(role, type);
}

Task<> Wizard::startEditDrive(QPointer<QObject> screen, Drive drive) {
  const QPointer alive(this);
  const AccountRole role = drives.links.role.state();
  std::optional<JsonObject> record;
  try {
    record = co_await drives.edits.info(drive.id);
  } catch (const std::exception& error) {
    TsLog::w("ipc", "드라이브 설정을 읽지 못했다 id=" + drive.id, error);
  }
  if (!alive || !mayBegin(screen)) co_return;
  if (!record) co_return co_await drives.dialogs.showDriveInfoFailed();
  DriveFormValues values = parseDriveInfo(*record);
  if (values.mount.mountType == kLocalDrive) values.mount.mountType = kNetworkDrive;
  co_await newRun().beginEdit(role, drive, *record, values);
}

Task<bool> Wizard::confirmLeave() {
  const QPointer run(run_.get());
  if (!run) co_return true;
  if (!run->state().dirty) {
    co_await run->cancel();
    co_return true;
  }
  const AppLocalizations texts = drives.needs.l10n.texts();
  Alert question("driveAdd.discard.dialog", texts.driveAddDiscardTitle());
  question.withText(texts.driveAddDiscardBody())
      .withButton("driveAdd.discard.keep", texts.driveAddKeepEditing())
      .withFilled("driveAdd.discard.ok", texts.driveAddDiscard());
  const bool discard = co_await drives.needs.shell.dialogs.confirm(question);
  if (discard && run) co_await run->discard();
  co_return discard;
}

Task<ProtocolSchemas> Wizard::schemasOrNone(QString type, const char* log_tag) {
  try {
    co_return co_await loadSchemas(type);
  } catch (const std::exception& error) {
    TsLog::w(log_tag, "인증 폼을 얻지 못했다 type=" + type, error);
  }
  co_return ProtocolSchemas();
}

Task<std::optional<JsonObject>> Wizard::askCredentials(Drive drive, QPointer<QObject> asker) {
  const QPointer alive(this);
  const ProtocolSchemas schemas = co_await schemasOrNone(drive.type, "ui");
  if (!alive || !asker || !schemas.authForm) co_return JsonObject::GetEmptyObject();
  const CredentialQuestion question{drive, schemas.authForm, asker};
  co_return co_await promptDriveCredentials(drives, question);
}

Task<bool> Wizard::usesOAuth(Drive drive) {
  const ProtocolSchemas schemas = co_await schemasOrNone(drive.type, "browse");
  co_return isOAuth(schemas.authType);
}

Task<std::optional<JsonObject>> Wizard::askBrowseCredentials(Drive drive, bool savedRejected) {
  // Stands for the page, and ends when another is shown.
  auto page = std::make_unique<QObject>();
  const QPointer<QObject> asker(page.get());
  drives.needs.shell.navigation.watch(page.get(), [&page] { page.reset(); });
  drives.needs.shell.signedIn.watch(page.get(), [&page] { page.reset(); });
  connect(this, &QObject::destroyed, page.get(), [&page] { page.reset(); });

  const ProtocolSchemas schemas = co_await schemasOrNone(drive.type, "browse");
  if (!asker || !schemas.authForm) co_return std::nullopt;
  const CredentialQuestion question{drive, schemas.authForm, asker, "browse", savedRejected};
  co_return co_await promptDriveCredentials(drives, question);
}

Task<std::optional<JsonObject>> Wizard::silentRefresh(Drive drive, JsonObject info) {
  try {
    co_return co_await oauth.silentRefresh(connectInfoWithLatestTokens(info), drive.type);
  } catch (const DriveOAuthRefreshNotApplicable&) {
  } catch (const DriveOAuthRefreshInvalid&) {
  }
  co_return std::nullopt;
}

Task<std::optional<JsonObject>> Wizard::signInInBrowser(Drive drive, Completer<> cancel) {
  try {
    co_return co_await oauth.signIn(cancel, drive.type);
  } catch (const DriveOAuthCancelled&) {
  }
  co_return std::nullopt;
}

}  // namespace ui
