// Asks for the account and password of a drive that keeps none, or whose saved ones were rejected,
// with the connector's own sign-in form. Nothing of the answer is stored.
#pragma once

#include <QPointer>

#include "common/json_object.h"
#include "ui/drives/drive.h"
#include "ui/protocols/protocol_loader.h"
#include "ui/shell/dialogs.h"
#include "ui/wizard/dynamic_form.h"

namespace ui {

class Drives;

class DriveCredentialsModel : public DialogModel {
  Q_OBJECT
  Q_PROPERTY(QString driveName MEMBER drive_name_ CONSTANT)
  Q_PROPERTY(bool savedRejected MEMBER saved_rejected_ CONSTANT)
  Q_PROPERTY(QObject* form READ form CONSTANT)

 public:
  // With `saved` values, only the account and the password can be changed.
  DriveCredentialsModel(const Drives& drives, QString drive_name,
                        std::shared_ptr<const ProtocolForm> form,
                        const std::optional<FormValues>& saved, bool saved_rejected);

  QObject* form() { return &form_; }
  const FormValues& values() const { return values_; }

 private:
  const QString drive_name_;
  const bool saved_rejected_;
  FormValues values_;
  DynamicForm form_;
};

// The sign-in values that are stored with the drive; nothing when they can't be read within 3 s.
Task<std::optional<FormValues>> readSavedAuthValues(const Drives& drives, Drive drive,
                                                    const char* logTag);

struct CredentialQuestion {
  Drive drive;
  std::shared_ptr<const ProtocolForm> form;
  QPointer<QObject> asker;  // Not asked once it has gone.
  const char* logTag = "ui";
  bool savedRejected = false;  // Then no saved password is offered again.
};

// The account and password by their fields' keys; nothing when the user cancels.
Task<std::optional<JsonObject>> promptDriveCredentials(const Drives& drives,
                                                       CredentialQuestion question);

}  // namespace ui
