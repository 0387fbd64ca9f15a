// The real agent, with the real mount service and account server behind it. Only inside
// tests/support/sandbox. A step that can't be done fails the running test. Link test_agent.
//
//   test::AgentSystem system;
//   const std::string token = system.SignIn("ann@example.org");
//   const std::string id = system.agent.AddDrive(token, test::FolderRecord("Work", folder));
//   test::WriteFile(system.agent.Mount(token, id) + "/a.txt", "hello");
//   system.agent.AwaitEvent(JsonOf({{"cmd", "push_msg"}, {"op", "item_created"}}));
#pragma once

#include <unistd.h>

#include <string>
#include <vector>

#include "standins/server/tests/account_server.h"
#include "tests/system/service.h"

namespace test {

// A drive's record, as the wizard would build it.
JsonObject StorageRecord(const std::string& name, const DriveSpec& storage);
// One over a folder of the local disk, which is made if it is missing.
JsonObject FolderRecord(const std::string& name, const std::string& folder);

// "/Volumes/<name>_<user>"
std::string MountPathOf(const std::string& name);

// `tsagent -d`. Let a Service outlive it: that one prints the logs and cleans up.
class Agent : public ControlledProgram {
 public:
  enum class Kept { kAtServer, kLocally };

  // Returns when it answers, which may be before it is ready.
  Agent();
  ~Agent();

  void AwaitReady();
  // Stop, Start and AwaitReady.
  void Restart(int signal = SIGKILL);

  // The reply's "data". An empty `owner` and a null `data` are left out; the members of `top` go
  // beside "cmd".
  JsonObject Command(const std::string& word, const std::string& owner = {},
                     const JsonObject& data = {}, const JsonObject& top = {});
  // Its "code".
  int Ask(const std::string& word, const std::string& owner = {}, const JsonObject& data = {},
          const JsonObject& top = {});

  // ---- These give the code ----

  int SignIn(const std::string& token, bool remember = true, bool force = false,
             pid_t process_id = getpid());
  int EditDrive(const std::string& token, const std::string& id, const JsonObject& record);
  // At MountPathOf its name; `more` are further members of "data".
  int Connect(const std::string& token, const std::string& id, const JsonObject& more = {});
  int Disconnect(const std::string& token, const std::string& id, bool force = false);

  // ---- These must succeed ----

  // Gives the id.
  std::string AddDrive(const std::string& token, const JsonObject& record,
                       Kept kept = Kept::kAtServer);
  // Gives the path.
  std::string Mount(const std::string& token, const std::string& id);
  // Waits until the uploads have ended.
  void Unmount(const std::string& token, const std::string& id);

  std::vector<JsonObject> Entries(const std::string& token);
  std::vector<std::string> Names(const std::string& token);
  JsonObject Entry(const std::string& token, const std::string& id);  // Null for an unknown drive.
  JsonObject Record(const std::string& token, const std::string& id);
  // 0 unmounted, 1 mounting, 2 mounted, 3 unmounting.
  int State(const std::string& token, const std::string& id);
  void AwaitState(const std::string& token, const std::string& id, int state);
};

// All three, with the agent ready.
struct AgentSystem {
  AgentSystem() { agent.AwaitReady(); }

  // Makes the account at the server, and gives the token that it has for this device.
  std::string NewUser(const std::string& email);
  // The same, and signs it in at the agent, remembered and for this process.
  std::string SignIn(const std::string& email = "ann@example.org");
  std::string DeviceId();

  AccountServer server;
  Service service;
  Agent agent;
};

}  // namespace test
