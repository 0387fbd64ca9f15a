// The drive wizard without its screens: one for the application. It begins the runs
// (drive_add_controller.h), and lends its forms and its sign-in to mounting and to the browser.
#pragma once

#include "ui/wizard/drive_add_controller.h"
#include "ui/wizard/drive_oauth.h"

namespace ui {

class Wizard : public QObject {
 public:
  // `drives` brings the clock, the shell, the texts and the desktop.
  Wizard(Drives& drives, DriveOAuth sign_in);

  // They open the page, unless `screen` goes while a question or the record is waited for.
  Task<> startAddDrive(QPointer<QObject> screen);
  Task<> startEditDrive(QPointer<QObject> screen, Drive drive);

  // Not null while the shell's drive editor is open. It ends with that, or with the session.
  std::shared_ptr<DriveAddController> run() const { return run_; }

  // Asks before changes are thrown away. True when the run has been left.
  Task<bool> confirmLeave();

  // For a mount: an empty object when the storage has no form, nothing when the user cancels.
  Task<std::optional<JsonObject>> askCredentials(Drive drive, QPointer<QObject> asker);

  // For the browser; see StorageSignIn.
  Task<bool> usesOAuth(Drive drive);
  Task<std::optional<JsonObject>> askBrowseCredentials(Drive drive, bool savedRejected);
  Task<std::optional<JsonObject>> silentRefresh(Drive drive, JsonObject info);
  Task<std::optional<JsonObject>> signInInBrowser(Drive drive, Completer<> cancel);

  Drives& drives;
  DriveOAuth oauth;
  DriveAddRepository repository;
  ProtocolSchemaLoader loadSchemas;
  DriveAddController::EditObserver driveEdited = [](auto&&...) {};

 private:
  DriveAddController& newRun();
  bool mayBegin(const QPointer<QObject>& screen) const;
  // Without a form and of no known kind when the connector can't be asked.
  Task<ProtocolSchemas> schemasOrNone(QString type, const char* log_tag);

  std::shared_ptr<DriveAddController> run_;
};

}  // namespace ui
