#include "tests/system/agent.h"

#include <gtest/gtest.h>

#include "common/control/agent_codes.h"
#include "common/control/result_codes.h"
#include "common/files.h"
#include "common/places.h"

namespace test {
namespace {

constexpr std::chrono::seconds kPatience{120};

JsonObject Merged(JsonObject object, const JsonObject& more) {
  for (const std::string& name : more.GetKeys()) object.Insert(name.c_str(), more[name]);
  return object;
}

JsonObject Target(const std::string& token, const std::string& id, const JsonObject& record) {
  return JsonOf({{"user", token},
                 {"id", id},
                 {"drive", MountPathOf(record.TextAt("mount_info/name", "unknown"))},
                 {"type", record.TextAt("type")}});
}

}  // namespace

JsonObject StorageRecord(const std::string& name, const DriveSpec& storage) {
  JsonObject record = Drive(name, storage).request();
  record.Remove("cmd");
  record["mount_info"].Remove("osx_mount_path");
  record["protocol_info"].Remove("drive_id");
  return record;
}

JsonObject FolderRecord(const std::string& name, const std::string& folder) {
  EXPECT_TRUE(CreateDirectoryRecursively(folder)) << folder;
  return StorageRecord(name, {.library = "localdisk", .type = "localdisk", .root_path = folder});
}

std::string MountPathOf(const std::string& name) {
  return "/Volumes/" + name + "_" + GetUserName();
}

Agent::Agent() : ControlledProgram(BundlePath("Helpers/tsagent"), "tsagent.ini", 0) { Start(); }

Agent::~Agent() { Stop(SIGKILL); }

void Agent::AwaitReady() {
  EXPECT_TRUE(Eventually([&] { return Ask("get_agent_status") == AGENT_READY; }, kPatience));
}

void Agent::Restart(int signal) {
  Stop(signal);
  Start();
  AwaitReady();
}

JsonObject Agent::Command(const std::string& word, const std::string& owner, const JsonObject& data,
                          const JsonObject& top) {
  JsonObject request = Merged(JsonOf({{"cmd", word}}), top);
  if (!owner.empty()) request.Insert("owner", owner);
  if (data.IsValid()) request.Insert("data", data);
  return Request(request);
}

int Agent::Ask(const std::string& word, const std::string& owner, const JsonObject& data,
               const JsonObject& top) {
  return static_cast<int>(Command(word, owner, data, top).NumberAt("code", ret_code::kNotOpen));
}

int Agent::SignIn(const std::string& token, bool remember, bool force, pid_t process_id) {
  return Ask("set_tscore", token,
             JsonOf({{"token", token}, {"session", ""}, {"remember", remember}, {"force", force}}),
             JsonOf({{"process_id", process_id}}));
}

int Agent::EditDrive(const std::string& token, const std::string& id, const JsonObject& record) {
  return Ask("edit_drive", token,
             JsonOf({{"id", id}, {"local_item", id.ends_with("_local")}, {"info", record}}));
}

int Agent::Connect(const std::string& token, const std::string& id, const JsonObject& more) {
  return Ask("connect", token, Merged(Target(token, id, Record(token, id)), more));
}

int Agent::Disconnect(const std::string& token, const std::string& id, bool force) {
  return Ask("disconnect", token, Target(token, id, Record(token, id)), JsonOf({{"force", force}}));
}

std::string Agent::AddDrive(const std::string& token, const JsonObject& record, Kept kept) {
  const JsonObject reply = Command(
      "add_drive", token, JsonOf({{"local_item", kept == Kept::kLocally}, {"info", record}}));
  EXPECT_EQ(reply.NumberAt("code", -1), 0) << "adding " << record.TextAt("mount_info/name");
  return reply.TextAt("data/id");
}

std::string Agent::Mount(const std::string& token, const std::string& id) {
  // Going on would let the test work in the bare mount point.
  if (const int code = Connect(token, id)) {
    ADD_FAILURE() << "mounting drive " << id << " gave " << code;
    throw std::runtime_error("the drive is not mounted");
  }
  return Entry(token, id).TextAt("mounted");
}

void Agent::Unmount(const std::string& token, const std::string& id) {
  int code = ret_code::kUploadsRunning;
  EXPECT_TRUE(Eventually(
      [&] { return (code = Disconnect(token, id)) != ret_code::kUploadsRunning; }, kPatience));
  EXPECT_EQ(code, ret_code::kSuccess) << "unmounting drive " << id;
}

std::vector<JsonObject> Agent::Entries(const std::string& token) {
  const JsonObject reply = Command("get_drives_list", token, JsonOf({}));
  EXPECT_EQ(reply.NumberAt("code", -1), 0);
  std::vector<JsonObject> entries;
  for (const JsonObject& entry : reply.ItemsAt("body/list")) entries.push_back(entry.Copy());
  return entries;
}

std::vector<std::string> Agent::Names(const std::string& token) {
  std::vector<std::string> names;
  for (const JsonObject& entry : Entries(token)) {
    names.push_back(entry.TextAt("data/info/mount_info/name"));
  }
  return names;
}

JsonObject Agent::Entry(const std::string& token, const std::string& id) {
  const JsonObject reply = Command("get_drive_info", token, JsonOf({{"id", id}}));
  return JsonObject::Parse(reply.TextAt("ret_string")).value_or(JsonObject());
}

JsonObject Agent::Record(const std::string& token, const std::string& id) {
  const JsonObject entry = Entry(token, id);
  return entry["data"]["info"].Copy();
}

int Agent::State(const std::string& token, const std::string& id) {
  return static_cast<int>(Entry(token, id).NumberAt("state"));
}

void Agent::AwaitState(const std::string& token, const std::string& id, int state) {
  EXPECT_TRUE(Eventually([&] { return State(token, id) == state; }, kPatience))
      << "drive " << id << " is in state " << State(token, id) << ", not " << state;
}

std::string AgentSystem::NewUser(const std::string& email) {
  return server.NewUser(email, DeviceId());
}

std::string AgentSystem::SignIn(const std::string& email) {
  const std::string token = NewUser(email);
  EXPECT_EQ(agent.SignIn(token), 0) << email;
  return token;
}

std::string AgentSystem::DeviceId() { return agent.Command("get_device_id").TextAt("data/guid"); }

}  // namespace test
