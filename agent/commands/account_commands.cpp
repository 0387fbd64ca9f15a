// The commands by which an interface signs in, signs out and takes its leave.
#include "agent/base/events.h"
#include "agent/commands/commands.h"

namespace agent {

JsonObject QueryTSCore(const Request& request) {
  const long long process_id = request.Number("process_id");
  const AccountPtr account = request.Owner(agent_code::kBadRequest);
  account->processes.Add(process_id);
  return Success("data", account->core.GetUserInfo().ToJson());
}

JsonObject SetTSCore(const Request& request) {
  const long long process_id = request.Number("process_id");
  const auto [code, account] =
      request.agent.sessions.SignIn({.token = request.Text("data/token"),
                                     .session = request.OptionalText("data/session").value_or(""),
                                     .remember = request.Flag("data/remember").value_or(false),
                                     .force = request.Flag("data/force").value_or(false)});
  if (code == agent_code::kOtherAccountSignedIn) {
    const std::string question = "Another personal account (" + Shortened(account->Email(), 128) +
                                 ") is signed in on this computer. Sign it out and continue?";
    return JsonOf({{"code", code}, {"err_msg", JsonOf({{"message", question}}).ToText()}});
  }
  if (code != agent_code::kSuccess) return Result(code);
  account->processes.Add(process_id);
  PublishSignIn(account->token);
  return Success("data", account->core.GetUserInfo().ToJson());
}

JsonObject LogoutTSCore(const Request& request) {
  const long long process_id = request.Number("data/process_id");
  request.agent.sessions.Logout(request.Owner(), process_id);
  const JsonObject message = JsonOf({{"op", "logout"}, {"to_process", process_id}});
  return JsonOf({{"code", agent_code::kSuccess}, {"ret_string", message.ToText()}});
}

JsonObject QuitUI(const Request& request) {
  const long long process_id = request.Number("data/process_id");
  request.agent.sessions.Quit(request.Owner(agent_code::kSuccess), process_id);
  return Result(agent_code::kSuccess);
}

}  // namespace agent
