#pragma once

#include <memory>
#include <optional>
#include <string>

#include "common/connector_library.h"
#include "common/protocol.h"
#include "service/connector/credential_refresh.h"
#include "service/connector/protocol_manager.h"

// One drive's connector and what it needs of its host: its library, its stored state, and somebody
// who renews its sign-in. Whoever shares the connector lets go of it before the host ends.
// After `GetProtocol`, any thread. Nothing that the connector throws gets through.
class ConnectorHost final : public IProtocolAuth {
 public:
  enum class Use {
    kMount,   // A file system takes the listings that arrive in the background.
    kBrowse,  // Every listing is complete when the call returns.
  };

  // `drive` is the drive record; the connector's write-backs go to `send`.
  ConnectorHost(const JsonObject& drive, EventSender send, Use use);
  ~ConnectorHost();

  // Loads the library of the drive's type, makes the connector and signs it in. Call it once.
  // Answers a code of common/control/result_codes.h; the operations below need kSuccess.
  int GetProtocol();

  const std::shared_ptr<IProtocol_V2>& connector() const { return connector_; }
  ProtocolManager& manager() { return manager_; }

  AERROR SetOpt(const std::string& key, const std::string& value);
  std::optional<std::string> GetUserInfo();
  std::optional<std::string> GetRootID();

  char* ValidateCredential(IProtocol_V2* connector, const char* sign_in_json) override;
  void FreeBuffer(char* text) override;

 private:
  int LoadModule();
  int CreateConnector();
  AERROR Connect();
  std::optional<std::string> AskText(AERROR (IProtocol_V2::*ask)(char*, int*));
  std::optional<std::string> RenewSignIn(IProtocol_V2& connector, const char* sign_in_json);

  const JsonObject drive_;
  const Use use_;
  ProtocolManager manager_;
  CredentialRefresh refresh_;  // The connector runs one refresh at a time.
  std::unique_ptr<ConnectorLibrary> library_;
  int auth_type_ = kAuthNone;
  std::shared_ptr<IProtocol_V2> connector_;
};
