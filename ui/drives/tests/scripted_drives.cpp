#include "ui/drives/tests/scripted_drives.h"

#include "ui/drives/mount_targets.h"

namespace test {

using namespace ui;

ScriptedDrives::ScriptedDrives(Clock& clock, Shell& shell, const LocalizationScope& l10n,
                               const Desktop& desktop)
    : drives({clock, agent, service, gate, shell, l10n, desktop}) {
  agent.on_send = [this](const JsonObject& request) { return Reply(request); };
  drives.links.read_token = [] { return "token"; };
  DriveProbes& probes = drives.probes;
  probes.fskit_status = [this] { return Ready(status); };
  probes.mounted_volumes = [this] { return Ready(volumes); };
  probes.mount_status = [this](QString) {
    return Ready(mounts_are_real ? MountPointStatus::mounted : MountPointStatus::notMounted);
  };
  probes.disk_space = [this](QString) { return Ready(space); };
  probes.needs_cleanup = [](QString, bool) { return Ready(false); };
  probes.install_time = [] { return std::nullopt; };
}

void ScriptedDrives::List(const std::string& id, const std::string& name, DriveState state,
                          const JsonObject& info) {
  JsonObject record = info.Copy();
  if (!record.Find("type")) record.Insert("type", "dav");
  record["mount_info"].Insert("name", name);
  entries_[id] = JsonOf({{"id", id}, {"guid", "guid-" + id}, {"data", JsonOf({{"info", record}})}});
  SetState(id, state);
}

void ScriptedDrives::SetState(const std::string& id, DriveState state) {
  JsonObject& entry = entries_.at(id);
  const QString name = QString::fromStdString(entry.TextAt("data/info/mount_info/name"));
  entry.Insert("state", static_cast<int>(state));
  entry.Insert("mounted", state == DriveState::connected
                              ? osxMountPath(name, currentOsUser()).toStdString()
                              : std::string());
}

Completer<IpcEnvelope> ScriptedDrives::AnswerLater(const std::string& command) {
  return answers_[command].emplace_back();
}

void ScriptedDrives::Answer(const std::string& command, int code, JsonObject data) {
  AnswerLater(command).Complete(test::Reply(code, data));
}

void ScriptedDrives::Lose(const std::string& command) {
  AnswerLater(command).Fail(std::make_exception_ptr(AgentChannelException("lost")));
}

void ScriptedDrives::PushMountResult(const std::string& name, int code, const std::string& reason) {
  const JsonObject data = JsonOf(
      {{"method", "connected"}, {"name", name}, {"ret_code", code}, {"failure_reason", reason}});
  service.Publish(JsonOf({{"cmd", "fs_event"}, {"data", data}}));
}

std::vector<JsonObject> ScriptedDrives::Sent(const std::string& command) const {
  std::vector<JsonObject> requests = agent.sent;
  std::erase_if(requests, [&](const JsonObject& one) { return one.TextAt("cmd") != command; });
  return requests;
}

Task<IpcEnvelope> ScriptedDrives::Reply(const JsonObject& request) {
  const std::string command = request.TextAt("cmd"), id = request.TextAt("data/id");
  if (auto& answers = answers_[command]; !answers.empty()) {
    const Completer<IpcEnvelope> answer = answers.front();
    answers.pop_front();
    return answer.Wait();
  }
  JsonObject data = JsonOf({{"data", JsonOf({})}});
  if (command == "connect") SetState(id, DriveState::connected);
  if (command == "disconnect") SetState(id, DriveState::disconnected);
  if (command == "get_drive_info") data.Insert("ret_string", entries_.at(id).ToText());
  if (command == "get_drives_list") {
    JsonObject list = JsonObject::GetEmptyArray();
    for (const auto& [key, entry] : entries_) list.InsertArrayItem(entry);
    data.Insert("body", JsonOf({{"list", list}}));
  }
  return Ready(test::Reply(0, data));
}

}  // namespace test
