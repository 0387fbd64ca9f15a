#pragma once

#include <QString>
#include <memory>
#include <string>

#include "common/json_object.h"
#include "common/protocol.h"
#include "platform/export.h"

class ConnectorLibrary;
class TSCore;
struct IAuth;
struct IAuthCallback_V2;
struct IOAuth2_V3;

// The names and labels of the user-name and password controls of a sign-in form. What the form
// doesn't have stays as it was.
TS_VISIBLE void GetAccountPwdKeyLabel(JsonObject form, std::string& account, QString& account_label,
                                      std::string& password, QString& password_label);

// {"auth", "token"}: where an OAuth sign-in starts and gets its tokens, by the host's settings.
JsonObject OAuthAddresses();

// One storage type and, once loaded, its connector library. Between Load and Free any thread may
// use it. Nothing here throws; what needs the library gives nothing while it is not loaded.
class TS_VISIBLE ProtocolDll {
 public:
  ProtocolDll(std::string type, std::string name, QString help);
  virtual ~ProtocolDll();

  const std::string& type() const { return type_; }
  const std::string& name() const { return name_; }
  QString GetHelpMsg() const;  // May be markup.

  // True when an intact library serves the type and has the exports that a browser needs. It gets
  // the host's logger until the last of its users in this process has freed it.
  bool Load();
  void Free();

  PT_AUTH GetAuthType() const;
  // The descriptions of the sign-in and option forms; empty for a connector without that form.
  std::string GetAuthFields() const;
  std::string GetOptFields() const;
  void GetAccountPwdKeyLabel(std::string& account, QString& account_label, std::string& password,
                             QString& password_label) const;

  // A new connector, for the caller to release before `manager` goes; null on failure.
  IProtocol_V2* GetProtocol(IProtocolManager* manager) const;

  // A new sign-in object of the kind that the connector asks for; null when that is no OAuth.
  std::shared_ptr<IOAuth2_V3> MakeOAuth() const;
  // Sets `auth` up for this type and starts it; true when the callback will be told the outcome.
  // Waits for one request to the account service. GUI thread only.
  bool DoOAuth(TSCore* core, std::shared_ptr<IAuth> auth, IAuthCallback_V2* callback,
               bool show) const;

 private:
  const std::string type_, name_;
  const QString help_;
  std::unique_ptr<ConnectorLibrary> library_;
};
