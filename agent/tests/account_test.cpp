// Signing in and out.
#include <sys/stat.h>
#include <sys/wait.h>

#include "agent/tests/agent_test.h"
#include "common/passphrase.h"
#include "common/ts_crypto.h"
#include "platform/user_defaults.h"

namespace test {
namespace {

class Accounts : public AgentTest {
 protected:
  // Empty without the file.
  static std::string RememberedTokens() {
    const std::string path = GetSettingsPath("tscore.dat");
    return Exists(path) ? tsDecode(ReadFile(path), *GetPassphrase(kAgentTokensPassphrase)) : "";
  }
  bool IsVoid(const std::string& token) {
    return server.Call("GET", "/api/v1/drives/", token).status == 401;
  }
  void AwaitLogout(const std::string& token) {
    agent.AwaitEvent(JsonOf(
        {{"cmd", "push_msg"}, {"op", "logout"}, {"to_process", 0}, {"ovuser_token", token}}));
  }
};

TEST_F(Accounts, ANewTokenFindsTheDrivesThatASignOutHasLeft) {
  agent.AwaitEvent(JsonOf({{"cmd", "core_msg"}, {"op", "login"}, {"ovuser_token", token_}}));
  EXPECT_EQ(RememberedTokens(), "[\"" + token_ + "\"]");
  const std::string path = agent.Mount(token_, AddFolder("Here", kLocally));
  AddFolder("There");
  // An interface that has crashed, and that nobody has collected.
  const pid_t crashed = platform::Spawn("true", {});
  siginfo_t ended;
  ASSERT_EQ(waitid(P_PID, crashed, &ended, WEXITED | WNOWAIT), 0);
  ASSERT_EQ(agent.Ask("query_tscore", token_, {}, JsonOf({{"process_id", crashed}})), 0);

  const JsonObject reply =
      agent.Command("logout_tscore", token_, JsonOf({{"process_id", getpid()}}));
  EXPECT_EQ(reply.TextAt("ret_string"),
            JsonOf({{"op", "logout"}, {"to_process", getpid()}}).ToText());
  EXPECT_FALSE(IsSignedIn(token_));
  EXPECT_FALSE(platform::IsMounted(path));
  EXPECT_EQ(RememberedTokens(), "");
  EXPECT_TRUE(IsVoid(token_));

  token_ = server.SignIn(kAnn, DeviceId());
  ASSERT_EQ(agent.SignIn(token_, /*remember=*/false), 0);
  EXPECT_THAT(agent.Names(token_), ElementsAre("Here", "There"));
  EXPECT_EQ(RememberedTokens(), "");
  EXPECT_THAT(agent.Events(JsonOf({{"op", "logout"}})), IsEmpty());
  agent.Restart();
  EXPECT_FALSE(IsSignedIn(token_));
}

TEST_F(Accounts, OneStaysSignedInWhileAnotherInterfaceUsesIt) {
  const std::string path = agent.Mount(token_, AddFolder("Work"));
  ASSERT_EQ(agent.SignIn(token_, true, false, service.pid()), 0);
  EXPECT_EQ(AskAs("logout_tscore", getpid()), 0);
  EXPECT_FALSE(platform::IsMounted(path));
  EXPECT_TRUE(IsSignedIn(token_));
}

TEST_F(Accounts, ASecondPersonalOneReplacesTheFirstOnlyByForceAndWithAGoodToken) {
  const std::string path = agent.Mount(token_, AddFolder("Work", kLocally));
  const std::string bob = NewUser(kBob);
  const JsonObject refusal = agent.Command("set_tscore", bob, JsonOf({{"token", bob}}));
  EXPECT_EQ(refusal.NumberAt("code"), agent_code::kOtherAccountSignedIn);
  EXPECT_THAT(JsonObject(refusal.TextAt("err_msg")).TextAt("message"), testing::HasSubstr(kAnn));
  EXPECT_EQ(agent.SignIn("made up", true, /*force=*/true), AERROR::AUTH_FAILED);
  EXPECT_TRUE(platform::IsMounted(path));

  EXPECT_EQ(agent.SignIn(bob, true, /*force=*/true), 0);
  AwaitLogout(token_);
  EXPECT_FALSE(IsSignedIn(token_));
  EXPECT_FALSE(platform::IsMounted(path));
  EXPECT_THAT(agent.Names(bob), IsEmpty());
  EXPECT_EQ(RememberedTokens(), "[\"" + bob + "\"]");
}

TEST_F(Accounts, TheServerSignsOutByAMessageOrByRefusingTheToken) {
  const std::string id = AddFolder("Work"), path = agent.Mount(token_, id);
  AwaitPush(token_);
  server.SignOut(kAnn);
  AwaitLogout(token_);
  EXPECT_FALSE(IsSignedIn(token_));
  EXPECT_FALSE(platform::IsMounted(path));

  token_ = server.SignIn(kAnn, DeviceId());
  ASSERT_EQ(agent.SignIn(token_), 0);
  agent.Mount(token_, id);
  agent.Stop(SIGTERM);
  EXPECT_TRUE(platform::IsMounted(path));
  server.SignOut(kAnn);
  agent.Start();
  EXPECT_TRUE(Eventually([] { return !Exists(GetSettingsPath("tscore.dat")); }));
  EXPECT_FALSE(platform::IsMounted(path));
}

TEST_F(Accounts, DrivesThatTheServerHasLostStayOnThisComputer) {
  AddFolder("Work");
  AwaitPush(token_);
  server.Stop();
  ASSERT_EQ(unlink((server.folder() + "/server.dat").c_str()), 0);
  server.Start();
  AwaitLogout(token_);
  token_ = NewUser(kAnn);
  ASSERT_EQ(agent.SignIn(token_), 0);
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));
}

TEST_F(Accounts, WhileTheServerIsDownDrivesMountAndLocalOnesChange) {
  const std::string id = AddFolder("Work"), bob = NewUser(kBob);
  const std::string elsewhere = server.SignIn(kAnn, "another device");
  server.Stop();
  agent.Restart();

  EXPECT_EQ(agent.Command("query_tscore", token_).TextAt("data/email"), kAnn);
  agent.Mount(token_, id);
  agent.Unmount(token_, id);
  const std::string local = AddFolder("Here", kLocally);
  EXPECT_EQ(agent.EditDrive(token_, local, Folder("Renamed")), 0);
  EXPECT_EQ(AskAbout("delete_drive", AddFolder("Brief", kLocally)), 0);
  for (const int code :
       {agent.SignIn(bob, true, /*force=*/true), agent.EditDrive(token_, id, Folder("No")),
        AskAbout("delete_drive", id),
        agent.Ask("add_drive", token_, JsonOf({{"info", Folder("No")}})),
        agent.Ask("edit_drive", token_,
                  JsonOf({{"id", id}, {"local_item", true}, {"info", Folder("No")}}))}) {
    EXPECT_EQ(code, AERROR::SERVER_NOT_FOUND);
  }
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work", "Renamed"));

  kill(agent.pid(), SIGSTOP);
  server.Start();
  const int added = server.AddDrive(elsewhere, Folder("Meanwhile"));
  kill(agent.pid(), SIGCONT);
  agent.AwaitEvent(JsonOf({{"cmd", "protocol_msg"}, {"item_pk", std::to_string(added)}}));
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work", "Renamed", "Meanwhile"));
}

TEST_F(Accounts, TheServerThatTheInterfaceIsSetToServesSignInAndPush) {
  ASSERT_EQ(AskAs("logout_tscore", getpid()), 0);
  const AccountServer other(AccountServer::Place::kElsewhere);
  const std::string token = other.NewUser(kBob);
  platform::WriteUserDefault("com.orvel.Tessara3", "Tessara3Access.APIServer", other.url());
  EXPECT_EQ(agent.SignIn(token), 0);
  int added = 0;
  EXPECT_TRUE(Eventually([&] {
    other.AddDrive(token, Folder(std::to_string(++added)));
    return !agent.Events(JsonOf({{"op", "item_created"}})).empty();
  }));
  platform::WriteUserDefault("com.orvel.Tessara3", "Tessara3Access.APIServer", std::nullopt);
}

TEST_F(Accounts, AnUnreadableDrivesFileIsKeptAndTheAccountGoesOn) {
  AddFolder("Work");
  agent.Stop(SIGTERM);
  const std::string file = GetSettingsPath("drives.dat"), damaged = "x" + ReadFile(file);
  WriteFile(file, damaged);
  agent.Start();
  EXPECT_TRUE(Eventually([&] { return agent.Names(token_).size() == 1; }));
  EXPECT_TRUE(Shell("cat '" + file + "'.unreadable-*").output == damaged);
  AddFolder("Here", kLocally);
  agent.Restart();
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work", "Here"));
}

TEST_F(Accounts, WithoutWhatItHasStoredTheAgentDoesNotStart) {
  AddFolder("Here", kLocally);
  agent.Stop(SIGTERM);
  const std::string drives = GetSettingsPath("drives.dat"), journal = drives + "-journal",
                    tokens = GetSettingsPath("tscore.dat"), stored = ReadFile(drives);
  const auto expect_refusal = [] {
    const auto run =
        platform::RunTool(BundlePath("Helpers/tsagent"), {"-d"}, std::chrono::seconds(60));
    EXPECT_EQ(run.status, 1);
    EXPECT_THAT(run.output, testing::HasSubstr("cannot be read"));
  };
  ASSERT_EQ(mkdir(journal.c_str(), 0700), 0);
  expect_refusal();
  EXPECT_TRUE(ReadFile(drives) == stored);
  ASSERT_EQ(rmdir(journal.c_str()), 0);

  ASSERT_EQ(rename(tokens.c_str(), (tokens + ".away").c_str()), 0);
  ASSERT_EQ(symlink(tokens.c_str(), tokens.c_str()), 0);
  expect_refusal();
  ASSERT_EQ(rename((tokens + ".away").c_str(), tokens.c_str()), 0);
  agent.Start();
  EXPECT_THAT(agent.Names(token_), ElementsAre("Here"));
}

// It would write the drives that it knows over those of the first.
TEST_F(Accounts, ASecondAgentDoesNotStart) {
  const auto second =
      platform::RunTool(BundlePath("Helpers/tsagent"), {"-d"}, std::chrono::seconds(60));
  EXPECT_EQ(second.status, 1);
  EXPECT_THAT(second.output, testing::HasSubstr("running already"));
  EXPECT_TRUE(IsSignedIn(token_));
}

TEST_F(Accounts, WhatTheDiskRefusesIsNotAnsweredAsStoredAndIsCaughtUp) {
  const std::string kept = AddFolder("Kept", kLocally),
                    journal = GetSettingsPath("drives.dat-journal");
  AwaitPush(token_);
  ASSERT_EQ(symlink("/nowhere/journal", journal.c_str()), 0);
  EXPECT_EQ(AskAbout("delete_drive", kept), agent_code::kFailed);
  EXPECT_EQ(agent.EditDrive(token_, kept, Folder("Renamed")), agent_code::kFailed);
  const int number = server.AddDrive(token_, Folder("Work"));
  agent.AwaitEvent(JsonOf({{"op", "item_created"}, {"item_pk", number}}));
  server.Stop();

  ASSERT_EQ(unlink(journal.c_str()), 0);
  agent.Mount(token_, kept);  // It changes no drive.
  agent.Restart();
  EXPECT_THAT(agent.Names(token_), ElementsAre("Kept", "Work"));
}

}  // namespace
}  // namespace test
