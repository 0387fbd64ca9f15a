#include "ui/drives/tests/scripted_drives.h"

#include "ui/drives/mount_targets.h"

namespace test {

using namespace ui;

ScriptedDrives::ScriptedDrives(Clock& clock, Shell& shell, const LocalizationScope& l10n,
                               const Desktop& desktop)
    : drives({clock, agent, service, gate, shell, l10n, desktop}) {
  agent.onSend = [this](const JsonObject& request) { return reply(request); };
  drives.links.readToken = [] { return "token"; };
  DriveProbes& probes = drives.probes;
  probes.fskitStatus = [this] { return readyTask(status); };
  probes.mountedVolumes = [this] { return readyTask(volumes); };
  probes.mountStatus = [this](QString) {
    return readyTask(mountsAreReal ? MountPointStatus::mounted : MountPointStatus::notMounted);
  };
  probes.diskSpace = [this](QString) { return readyTask(space); };
  probes.needsCleanup = [](QString, bool) { return readyTask(false); };
  probes.installTime = [] { return std::nullopt; };
}

void ScriptedDrives::list(const std::string& id, const std::string& name, DriveState state,
                          const JsonObject& info) {
  JsonObject record = info.Copy();
  if (!record.Find("type")) record.Insert("type", "dav");
  record["mount_info"].Insert("name", name);
  entries_[id] = JsonOf({{"id", id}, {"guid", "guid-" + id}, {"data", JsonOf({{"info", record}})}});
  setState(id, state);
}

void ScriptedDrives::setState(const std::string& id, DriveState state) {
  JsonObject& entry = entries_.at(id);
  const QString name = QString::fromStdString(entry.TextAt("data/info/mount_info/name"));
  entry.Insert("state", static_cast<int>(state));
  entry.Insert("mounted", state == DriveState::connected
                              ? osxMountPath(name, currentOsUser()).toStdString()
                              : std::string());
}

Completer<IpcEnvelope> ScriptedDrives::answerLater(const std::string& command) {
  return answers_[command].emplace_back();
}

void ScriptedDrives::answer(const std::string& command, int code, JsonObject data) {
  answerLater(command).complete(test::reply(code, data));
}

void ScriptedDrives::lose(const std::string& command) {
  answerLater(command).fail(std::make_exception_ptr(AgentChannelException("lost")));
}

void ScriptedDrives::pushMountResult(const std::string& name, int code, const std::string& reason) {
  const JsonObject data = JsonOf(
      {{"method", "connected"}, {"name", name}, {"ret_code", code}, {"failure_reason", reason}});
  service.publish(JsonOf({{"cmd", "fs_event"}, {"data", data}}));
}

std::vector<JsonObject> ScriptedDrives::sent(const std::string& command) const {
  std::vector<JsonObject> requests = agent.sent;
  std::erase_if(requests, [&](const JsonObject& one) { return one.TextAt("cmd") != command; });
  return requests;
}

Task<IpcEnvelope> ScriptedDrives::reply(const JsonObject& request) {
  const std::string command = request.TextAt("cmd"), id = request.TextAt("data/id");
  if (auto& answers = answers_[command]; !answers.empty()) {
    const Completer<IpcEnvelope> answer = answers.front();
    answers.pop_front();
    return answer.wait();
  }
  JsonObject data = JsonOf({{"data", JsonOf({})}});
  if (command == "connect") setState(id, DriveState::connected);
  if (command == "disconnect") setState(id, DriveState::disconnected);
  if (command == "get_drive_info") data.Insert("ret_string", entries_.at(id).ToText());
  if (command == "get_drives_list") {
    JsonObject list = JsonObject::GetEmptyArray();
    for (const auto& [key, entry] : entries_) list.InsertArrayItem(entry);
    data.Insert("body", JsonOf({{"list", list}}));
  }
  return readyTask(test::reply(0, data));
}

}  // namespace test
