#include "agent/base/events.h"

#include "common/control/server_session.h"
#include "common/json_of.h"

namespace agent {
namespace {

void Publish(const JsonObject& event) { CZServerSession::GetInstance().Publish(event.ToText()); }

void PublishMountChange(JsonObject data, const std::string& path, const char* reason) {
  data.Insert("drive", path);
  data.Insert("origin", "agent_reconcile");
  data.Insert("reason", reason);
  Publish(JsonOf({{"cmd", "fs_event"}, {"data", data}}));
}

}  // namespace

void PublishSignIn(const std::string& token) {
  Publish(JsonOf({{"cmd", "core_msg"}, {"op", "login"}, {"ovuser_token", token}}));
}

void PublishAdopted(const std::string& name, const std::string& path, const char* reason) {
  PublishMountChange(JsonOf({{"method", "connected"}, {"name", name}, {"ret_code", 0}}), path,
                     reason);
}

void PublishVanished(const std::string& path, const char* reason) {
  PublishMountChange(JsonOf({{"method", "disconnected"}, {"state", "unexpected"}}), path, reason);
}

void PublishDriveChanged(const std::string& token, const std::string& id, const std::string& guid,
                         const JsonObject& record) {
  Publish(JsonOf({{"cmd", "protocol_msg"},
                  {"op", "item_updated"},
                  {"item_pk", id},
                  {"item_guid", guid},
                  {"item_settings", record},
                  {"from", "agent"},
                  {"ovuser_token", token}}));
}

void PublishPushMessage(const std::string& token, const JsonObject& message) {
  JsonObject event = message.Copy();
  event.Insert("cmd", "push_msg");
  event.Insert("ovuser_token", token);
  Publish(event);
}

}  // namespace agent
