#pragma once

#include <string>

#include "connectors/tests/fake/push_server.h"
#include "connectors/tests/fake/service.h"

namespace fake {

// Our own side of change notifications: the API server that hands a drive its web hook, and the
// push server. Use it as Running<WebHooks>, and store Configuration() for the drive.
class WebHooks : public Service {
 public:
  static constexpr char kChannel[] = "channel-1";

  WebHooks();

  // "api_server_url", "user_token", "drive_id" and "device_id".
  Fields Configuration() const;
  // The address that a connector must give to its storage service.
  std::string webhook_url() const { return url() + "/hook/"; }
  // What happens when the storage service calls that address.
  void Notify() { push_.Send(kChannel, R"({"changed":true})"); }
  PushServer& push() { return push_; }

 private:
  PushServer push_;
};

}  // namespace fake
