#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "fileview/connector/protocol_dll.h"
#include "fileview/connector/protocol_manager.h"
#include "fileview/connector/protocol_map.h"

// What must be had from the user before a drive can be connected.
enum NEED_AUTH_INFO : int { NEED_USER_PASSWORD = 1, NEED_PASSPHRASE = 2, NEED_OAUTH = 4 };

// The bits for a drive's "info" record. `account` and `password` name the controls of its form.
TS_VISIBLE int NeedAuthInfo(PT_AUTH type, JsonObject drive, std::string account,
                            std::string password);

// Told all that the connector stores, as JSON text, after each write and on the writer's thread.
struct IProtocolInfoSink {
  virtual void WriteProtocolInfo(const char* json) = 0;

 protected:
  ~IProtocolInfoSink() = default;
};

// Turns a drive's "info" record into a connector that is signed in, renews its tokens, and keeps
// the record's "protocol_info" up to date. It must outlive the connector. Load and ConnectProtocol
// run on one thread at a time; the rest on any.
class TS_VISIBLE ProtocolConnecter final : public IProtocolAuth {
 public:
  enum Result : int {
    kConnected = 0,
    kDenied = -1,  // Or no connector could be made.
    kPathNotFound = -2,
    kFailed = -3,
    kCodeRequired = -16,  // Connect again with the second factor's code as "passphrase".
  };

  // `core` and `sink` stay the caller's; the sink may be null.
  ProtocolConnecter(TSCore* core, std::string drive, IProtocolInfoSink* sink);

  bool Load();  // The library of the drive's type.
  // Null before Load, and after a connector has failed to sign in: then Load again.
  std::shared_ptr<ProtocolDll> GetProtocol() const { return current_; }
  JsonObject GetProtocolInfo() const;  // A copy of the record.

  // Waits for the server. With kConnected the caller owns `*out`; else that is null.
  int ConnectProtocol(IProtocol_V2** out, JsonObject connect_info);
  AERROR Connect(IProtocol_V2* connector, JsonObject connect_info);

  void WriteProtocolInfo(const char* json);  // What is no JSON changes nothing.

  char* ValidateCredential(IProtocol_V2* connector, const char* sign_in_json) override;
  void FreeBuffer(char* text) override;

 private:
  JsonObject RenewalSetup(const JsonObject& sign_in) const;

  IProtocolInfoSink* const sink_;
  mutable std::mutex drive_mutex_;
  JsonObject drive_;
  ProtocolManager manager_;
  const ProtocolMap<ProtocolDll> types_;
  std::shared_ptr<ProtocolDll> current_;
};
