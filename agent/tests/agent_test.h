// What the tests of the agent share.
#pragma once

#include <gmock/gmock.h>

#include "common/control/agent_codes.h"
#include "common/control/result_codes.h"
#include "common/places.h"
#include "platform/mounts.h"
#include "tests/system/agent.h"

namespace test {

using testing::ElementsAre;
using testing::IsEmpty;

inline constexpr char kAnn[] = "ann@example.org", kBob[] = "bob@example.org";
inline constexpr auto kLocally = Agent::Kept::kLocally;

// The folders outlive the drives that serve them.
struct Folders {
  const TempDir folders_;
};

class AgentTest : public testing::Test, protected Folders, protected AgentSystem {
 protected:
  JsonObject Folder(const std::string& name) { return FolderRecord(name, folders_ / name); }
  std::string AddFolder(const std::string& name, Agent::Kept kept = Agent::Kept::kAtServer) {
    return agent.AddDrive(token_, Folder(name), kept);
  }

  int AskAbout(const char* word, const std::string& id) {
    return agent.Ask(word, token_, JsonOf({{"id", id}}));
  }
  int AskAs(const char* word, pid_t process_id) {
    return agent.Ask(word, token_, JsonOf({{"process_id", process_id}}));
  }
  bool IsSignedIn(const std::string& token) { return agent.Ask("get_drives_list", token) == 0; }

  // The agent has connected to the push service, and has done with what it found.
  void AwaitPush(const std::string& token) {
    const JsonObject removal = JsonOf({{"op", "item_removed"}, {"ovuser_token", token}});
    const size_t before = agent.Events(removal).size();
    int probe = 0;
    EXPECT_TRUE(Eventually([&] {
      probe = server.AddDrive(token, Folder("probe"));
      server.Call("DELETE", "/api/v1/drives/" + std::to_string(probe) + "/", token);
      return Eventually([&] { return agent.Events(removal).size() > before; },
                        std::chrono::seconds(2));
    }));
    // What it has heard of may be an earlier probe, with the last one still in its list.
    agent.AwaitEvent(JsonOf({{"op", "item_removed"}, {"ovuser_token", token}, {"item_pk", probe}}));
  }

  std::string token_ = AgentSystem::SignIn(kAnn);
};

inline void SetValue(JsonObject& record, const char* name, const JsonObject& value) {
  record["connect_info"]["values"].Insert(name, JsonOf({{"id", name}, {"value", value}}));
}

// The user's files that hold the text.
inline std::string FilesWith(const std::string& text) {
  return Shell("grep -rlaF -- '" + text + "' '" + GetHomePath() + "' || true").output;
}

}  // namespace test
