#include "agent/commands/msg_processor.h"

#include <algorithm>
#include <string_view>

#include "agent/base/log.h"
#include "agent/commands/commands.h"
#include "common/control/serving.h"

namespace agent {
namespace {

JsonObject GetAgentStatus(const Request& request) {
  // Whoever is answered has found the server listening.
  return Result(std::max(request.agent.status.load(), AGENT_LISTENING));
}

JsonObject CancelInitProxy(const Request& request) {
  request.agent.network_check_cancelled = true;
  return Result(agent_code::kSuccess);
}

JsonObject GetDeviceId(const Request&) {
  const std::string guid = TSCore::QueryDeviceID();
  return guid.empty() ? Result(agent_code::kFailed) : Success("data", JsonOf({{"guid", guid}}));
}

JsonObject GetSettings(const Request& request) {
  return Success("data", request.agent.settings.Get());
}

JsonObject SetSettings(const Request& request) {
  return Result(request.agent.settings.Set(request.Object("data")));
}

JsonObject GetProxySettings(const Request& request) {
  return Success("data", request.agent.proxy.Get());
}

JsonObject SetProxySettings(const Request& request) {
  return Result(request.agent.proxy.Set(request.Object("data")));
}

constexpr struct {
  std::string_view word;
  JsonObject (*handler)(const Request& request);
  int malformed_code = agent_code::kBadRequest;
} kCommands[] = {
    {"get_agent_status", GetAgentStatus},
    {"cancel_init_proxy", CancelInitProxy},
    {"get_device_id", GetDeviceId},
    {"get_settings", GetSettings},
    {"set_settings", SetSettings},
    {"get_proxy_settings", GetProxySettings},
    {"set_proxy_settings", SetProxySettings},
    {"query_tscore", QueryTSCore},
    {"set_tscore", SetTSCore},
    {"logout_tscore", LogoutTSCore},
    {"quit_ui", QuitUI, agent_code::kSuccess},
    {"get_drives_list", GetDrivesList},
    {"get_drive_info", GetDriveInfo},
    {"add_drive", AddDrive},
    {"edit_drive", EditDrive},
    {"delete_drive", DeleteDrive},
    {"publish", Publish},
    {"unpublish", Unpublish},
    {"connect", Connect, agent_code::kFailed},
    {"disconnect", Disconnect, agent_code::kFailed},
    {"mount_at_start", MountAtStart},
    {"upload_api_command", UploadAPICommand},
};

JsonObject Handle(Agent& agent, const std::string& word, const JsonObject& json) try {
  for (const auto& command : kCommands) {
    if (command.word != word) continue;
    const Request request(agent, json, command.malformed_code);
    request.OptionalObject("data");
    return command.handler(request);
  }
  return Result(agent_code::kFailed);
} catch (const Refusal& refusal) {
  return Result(refusal.code);
} catch (...) {
  TS_LOG(ERROR, kLogAgent, "Exception occurred in cmd [%s]", word.c_str());
  return Result(agent_code::kFailed);
}

}  // namespace
}  // namespace agent

std::string MsgProcessor::Process(agent::Agent& agent, const std::string& text) try {
  const JsonObject request(text);
  const std::string word = request.TextAt("cmd");
  if (word.empty()) {
    TS_LOG(ERROR, kLogAgent, "There is no cmd in msg");
    return kUnusableRequest;
  }
  const JsonObject data = agent::Handle(agent, word, request);
  TS_LOG(DEBUG, kLogAgent, "cmd [%.40s] gives %lld", word.c_str(), data.NumberAt("code"));
  return MakeReturnString(word, data);
} catch (...) {
  TS_LOG(ERROR, kLogAgent, "A request cannot be read");
  return kUnusableRequest;
}
