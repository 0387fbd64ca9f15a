// The commands that list and change an account's drives.
#include "agent/commands/commands.h"

namespace agent {
namespace {

JsonObject EntryOf(const Agent& agent, const Account& account, const Drive& drive) {
  JsonObject entry = JsonOf({{"owner", account.token},
                             {"id", drive.id},
                             {"guid", drive.guid},
                             {"data", JsonOf({{"info", drive.record}})}});
  if (const auto mount = agent.mounts.Find(account, drive)) {
    entry.Insert("state", mount->State());
    entry.Insert("mounted", mount->path);
  }
  return entry;
}

JsonObject RecordIn(const Request& request) {
  request.Text("data/info/type");
  request.Text("data/info/mount_info/name");
  request.OptionalObject("data/info/protocol_info");
  return request.Object("data/info");
}

// The reply to a change, for which the server may have refused the token.
JsonObject ResultOfChange(const Request& request, const AccountPtr& account, int code) {
  if (code == agent_code::kNotSignedIn) request.agent.sessions.TokenRefused(account);
  return Result(code);
}

JsonObject SetPublished(const Request& request, bool published) {
  const std::string id = request.Id("data/id");
  const AccountPtr account = request.Owner();
  return ResultOfChange(request, account,
                        request.agent.editor.SetPublished(*account, id, published));
}

}  // namespace

JsonObject GetDrivesList(const Request& request) {
  const AccountPtr account = request.Owner();
  request.agent.sessions.AskServer(account);
  JsonObject list = JsonObject::GetEmptyArray();
  for (const Drive& drive : request.agent.store.DrivesOf(account->Email())) {
    list.InsertArrayItem(EntryOf(request.agent, *account, drive));
  }
  return Success("body", JsonOf({{"list", list}}));
}

JsonObject GetDriveInfo(const Request& request) {
  const std::string id = request.Id("data/id");
  const AccountPtr account = request.Owner();
  const JsonObject entry = EntryOf(request.agent, *account, request.DriveOf(*account, id));
  return JsonOf({{"code", agent_code::kSuccess}, {"ret_string", entry.ToText()}});
}

JsonObject AddDrive(const Request& request) {
  const JsonObject info = RecordIn(request);
  const bool local = request.Flag("data/local_item").value_or(false);
  const AccountPtr account = request.Owner();
  const auto [code, id, guid] = request.agent.editor.Add(*account, info, local);
  if (code != agent_code::kSuccess) return ResultOfChange(request, account, code);
  return Success("data", JsonOf({{"id", id}, {"guid", guid}}));
}

JsonObject EditDrive(const Request& request) {
  const JsonObject info = RecordIn(request);
  const std::string id = request.Id("data/id");
  const std::optional<bool> local = request.Flag("data/local_item");
  const AccountPtr account = request.Owner();
  const DriveEditor::Outcome outcome = request.agent.editor.Edit(*account, id, info, local);
  if (outcome.code != agent_code::kSuccess) return ResultOfChange(request, account, outcome.code);
  return Success("data", outcome.id == id ? JsonOf({}) : JsonOf({{"new_id", outcome.id}}));
}

JsonObject DeleteDrive(const Request& request) {
  const std::string id = request.Id("data/id");
  const AccountPtr account = request.Owner();
  return ResultOfChange(request, account, request.agent.editor.Delete(*account, id));
}

JsonObject Publish(const Request& request) { return SetPublished(request, true); }

JsonObject Unpublish(const Request& request) { return SetPublished(request, false); }

}  // namespace agent
