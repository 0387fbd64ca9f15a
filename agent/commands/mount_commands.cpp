// The commands that go on to the mount service.
#include "agent/commands/commands.h"
#include "agent/mounts/mount_request.h"
#include "common/control/result_codes.h"

namespace agent {
namespace {

// Longer than the service waits for a drive's process.
constexpr int kUploadCommandLimitMs = 90'000;

// What the user has typed and does not want saved, as sign-in values.
JsonObject TypedValues(const Request& request) {
  JsonObject values = JsonOf({});
  const auto put = [&](const std::string& name, const JsonObject& value) {
    values.Insert(name.c_str(), JsonOf({{"id", name}, {"value", value}, {"will_delete", true}}));
  };
  const auto sign_in = request.OptionalObject("data/userpassword");
  if (sign_in && request.Flag("data/userpassword/save") != true) {
    for (const std::string& name : sign_in->GetKeys()) {
      if (name != "save") put(name, (*sign_in)[name]);
    }
  }
  const auto key = request.OptionalObject("data/keyfile_passphrase");
  if (request.OptionalText("data/keyfile_passphrase/passphrase") &&
      request.Flag("data/keyfile_passphrase/save") != true) {
    put("passphrase", (*key)["passphrase"]);
  }
  return values;
}

}  // namespace

JsonObject Connect(const Request& request) {
  const std::string id = request.Id("data/id"), path = request.Text("data/drive");
  const JsonObject typed = TypedValues(request);
  const AccountPtr account = request.Owner();
  const Drive drive = request.DriveOf(*account, id);
  const auto other_name = request.json().Find("data/mount_name_override");
  if (other_name && !(other_name->IsText() && IsMountName(*other_name))) {
    return JsonOf({{"code", ret_code::kBadArgument}, {"message", "Invalid mount_name_override."}});
  }
  const auto [code, message] = request.agent.mounts.Connect(*account, drive, path, typed);
  JsonObject reply = Result(code);
  if (!message.empty()) reply.Insert("message", Shortened(message));
  if (other_name) reply.Insert("mount_name_override", *other_name);
  return reply;
}

JsonObject Disconnect(const Request& request) {
  const std::string id = request.Id("data/id");
  const std::string path = request.OptionalText("data/drive").value_or("");
  const bool force = request.Flag("force").value_or(false);
  const AccountPtr account = request.Owner(agent_code::kFailed);
  const Drive drive = request.DriveOf(*account, id);
  return Result(request.agent.mounts.Disconnect(*account, drive, path, force));
}

// At a log-in without an interface nobody has a token: an empty "owner" stands for all who are
// signed in.
JsonObject MountAtStart(const Request& request) {
  const bool for_all = request.OptionalText("owner") == "";
  for (const AccountPtr& account :
       for_all ? request.agent.accounts.All() : std::vector{request.Owner()}) {
    request.agent.mounts.MountAtStart(account);
  }
  return Result(agent_code::kSuccess);
}

JsonObject UploadAPICommand(const Request& request) {
  const JsonObject data =
      JsonOf({{"cmd", request.Text("data/cmd")},
              {"id", request.Id("data/id")},
              {"mount_point", request.OptionalText("data/mount_point").value_or("")},
              {"target_path", request.OptionalText("data/target_path").value_or("")}});
  const JsonObject command = JsonOf({{"cmd", "upload_api_command"}, {"data", data}});
  return Result(mount_service::Send(command, kUploadCommandLimitMs).code);
}

}  // namespace agent
