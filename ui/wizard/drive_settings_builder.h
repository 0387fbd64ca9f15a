// The drive record, the JSON object that the agent stores: written from the form's values, and read
// back into them. Writing checks nothing; in reading, a member of the wrong kind is a missing one.
#pragma once

#include "ui/wizard/drive_add_state.h"

namespace ui {

struct DriveRecordInputs {
  DriveFormValues values;
  std::shared_ptr<const ProtocolForm> authForm;
  PtAuth authType = PtAuth::unknown;
  QString deviceId;
  DriveItemType itemType = DriveItemType::personal;
  std::optional<JsonObject> connectInfo;  // Of a sign-in in the browser.
  JsonObject protocolInfo = JsonObject::GetEmptyObject();
  std::optional<QString> userInfo;
  bool isMounted = false;
};

// It holds no password and no token that the user did not want saved, but for a mounted drive's:
// marked "will_delete", they are kept only until that mount has them.
JsonObject buildDriveInfo(const DriveRecordInputs& inputs);
DriveFormValues parseDriveInfo(const JsonObject& record);

JsonObject buildOptionInfo(const FormValues& options, const ProxySettings& proxy);
// {key: {"id": key, "value": value}, ...}, and back from an object that holds those as "values".
JsonObject protocolValueNodes(const FormValues& values);
FormValues unwrapValueNodes(const JsonObject& part);

// The keys of the account and password fields, and their values as texts.
QStringList credentialKeys(const ProtocolForm& form);
JsonObject credentialsFor(const ProtocolForm& form, const FormValues& values);

// A local folder's drive must not show the whole disk.
bool localDiskNeedsRemotePath(const QString& type, const QString& remotePath);

}  // namespace ui
