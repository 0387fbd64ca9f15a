// Changes to drives: the user's, another device's, a team's, and renewed tokens.
#include <algorithm>
#include <future>

#include "agent/tests/agent_test.h"
#include "common/keyed_database.h"
#include "common/passphrase.h"
#include "connectors/box/tests/fake_box.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "standins/server/tests/oauth_provider.h"

namespace test {
namespace {

class Drives : public AgentTest {
 protected:
  JsonObject Move(const std::string& id, bool local) {
    return agent.Command(
        "edit_drive", token_,
        JsonOf({{"id", id}, {"local_item", local}, {"info", agent.Record(token_, id)}}));
  }
  void AwaitMessage(const char* op, const std::string& token) {
    agent.AwaitEvent(JsonOf({{"cmd", "push_msg"}, {"op", op}, {"ovuser_token", token}}));
  }
};

TEST_F(Drives, ARecordIsKeptWholeButForTheAgentsMembersAndItsNameIsItsOwn) {
  JsonObject record = Folder("Work");
  record.Insert("unknown", JsonObject(R"({"a":[1,null,"\u00e4"]})"));
  record.Insert("protocol_info", JsonOf({{"user_token", token_}, {"session_key", "s"}, {"x", 1}}));
  const JsonObject entry = agent.Entry(token_, agent.AddDrive(token_, record));
  record.Insert("protocol_info", JsonOf({{"pid", entry["guid"]}, {"x", 1}}));
  const JsonObject stored = entry["data"]["info"],
                   served = server.Drives(token_).at(0)["info"].Copy();
  for (const std::string& key : record.GetKeys()) {
    EXPECT_EQ(stored[key].ToText(), record[key].ToText());
    EXPECT_EQ(served[key].ToText(), record[key].ToText());
  }
  EXPECT_EQ(entry.TextAt("owner"), token_);

  const std::string local = AddFolder("Here", kLocally);
  EXPECT_THAT(local, testing::MatchesRegex("[a-z][0-9]+_local"));
  EXPECT_EQ(agent.Ask("add_drive", token_, JsonOf({{"info", Folder("Here")}})),
            agent_code::kNameTaken);
  EXPECT_EQ(agent.EditDrive(token_, local, Folder("Work")), agent_code::kNameTaken);
  AddFolder("Caf\u00e9", kLocally);
  EXPECT_EQ(agent.Ask("add_drive", token_, JsonOf({{"info", Folder("Cafe\u0301")}})),
            agent_code::kNameTaken);
  EXPECT_EQ(server.Drives(token_).size(), 1u);
}

TEST_F(Drives, AMountedOneMovesHereAndBackUnderItsOldId) {
  const std::string first = AddFolder("Work"), path = agent.Mount(token_, first);
  const std::string guid = agent.Entry(token_, first).TextAt("guid");
  const std::string local = Move(first, true).TextAt("data/new_id");
  ASSERT_THAT(local, testing::EndsWith("_local"));
  EXPECT_THAT(server.Drives(token_), IsEmpty());
  AwaitPush(token_);
  agent.Restart();
  EXPECT_EQ(agent.State(token_, local), 2);

  const std::string back = Move(local, false).TextAt("data/new_id");
  EXPECT_EQ(server.Drives(token_).at(0).TextAt("guid"), guid);
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));
  EXPECT_EQ(agent.Connect(token_, back), agent_code::kAlreadyMounted);
  agent.Unmount(token_, back);
  EXPECT_FALSE(platform::IsMounted(path));
  agent.Mount(token_, back);
  EXPECT_EQ(agent.State(token_, back), 2);
}

TEST_F(Drives, ANameThatAnotherComputerTakesTooStaysThatOfTheFirstDriveHere) {
  const std::string here = AddFolder("Work", kLocally), path = agent.Mount(token_, here);
  AwaitPush(token_);
  const std::string elsewhere = server.SignIn(kAnn, "another device");
  const int number = server.AddDrive(elsewhere, FolderRecord("Work", folders_ / "theirs"));
  const std::string id = std::to_string(number);
  agent.AwaitEvent(JsonOf({{"op", "item_created"}, {"item_pk", number}}));
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work", "Work (2)"));
  const std::string second = agent.Mount(token_, id);
  WriteFile(path + "/mine", "mine");
  WriteFile(second + "/theirs", "theirs");
  agent.Unmount(token_, here);
  agent.Unmount(token_, id);
  EXPECT_EQ(ReadFile(folders_ / "Work/mine"), "mine");
  EXPECT_EQ(ReadFile(folders_ / "theirs/theirs"), "theirs");

  // It keeps that name, and the account's is not touched by an edit of something else.
  ASSERT_EQ(AskAbout("delete_drive", here), 0);
  JsonObject record = agent.Record(token_, id);
  record.Insert("color", "red");
  ASSERT_EQ(agent.EditDrive(token_, id, record), 0);
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work (2)"));
  EXPECT_EQ(server.Drives(token_).at(0).TextAt("info/mount_info/name"), "Work");
  EXPECT_EQ(server.Drives(token_).at(0).TextAt("info/color"), "red");
  record["mount_info"].Insert("name", "Work");
  ASSERT_EQ(agent.EditDrive(token_, id, record), 0);
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));
}

TEST_F(Drives, NamesThatChangeHandsElsewhereDoSoHereToo) {
  const std::string old = AddFolder("Work"), a = AddFolder("A"), b = AddFolder("B");
  const std::string path = agent.Mount(token_, old);
  AwaitPush(token_);
  kill(agent.pid(), SIGSTOP);  // It hears of all at once.
  const auto rename = [&](const std::string& id, const char* name) {
    server.Call("PUT", "/api/v1/drives/" + id + "/", token_, JsonOf({{"info", Folder(name)}}));
  };
  rename(a, "C");
  rename(b, "A");
  rename(a, "B");
  server.Call("DELETE", "/api/v1/drives/" + old + "/", token_);
  const int number = server.AddDrive(token_, FolderRecord("Work", folders_ / "new"));
  kill(agent.pid(), SIGCONT);

  EXPECT_TRUE(Eventually([&] {
    return agent.Names(token_) == std::vector<std::string>{"B", "A", "Work"};
  }));
  EXPECT_FALSE(platform::IsMounted(path));
  EXPECT_EQ(agent.Mount(token_, std::to_string(number)), path);
  WriteFile(path + "/a.txt", "new");
  agent.Unmount(token_, std::to_string(number));
  EXPECT_EQ(ReadFile(folders_ / "new/a.txt"), "new");
}

TEST_F(Drives, OfManyRequestsAtOnceForOneNameOneGetsIt) {
  std::vector<std::future<int>> requests;
  for (int i = 0; i < 8; ++i) {
    requests.push_back(std::async(std::launch::async, [&, i] {
      return agent.Ask("add_drive", token_,
                       JsonOf({{"local_item", i % 2 == 0}, {"info", Folder("Same")}}));
    }));
  }
  for (auto& request : requests) {
    EXPECT_THAT(request.get(), testing::AnyOf(0, agent_code::kNameTaken));
  }
  std::vector<std::string> names = agent.Names(token_);
  std::ranges::sort(names);
  EXPECT_EQ(std::ranges::count(names, "Same"), 1);
  EXPECT_EQ(std::ranges::adjacent_find(names), names.end());
}

// Its writes wait, and fail in the end, while everything can be read.
TEST_F(Drives, AMoveThatTheServerDoesNotConfirmLeavesOneDriveAndOneVolume) {
  const std::string id = AddFolder("Work"), path = agent.Mount(token_, id);
  KeyedDatabase data(server.folder() + "/server.dat", *GetPassphrase("server"));
  data.RunScript("BEGIN IMMEDIATE");
  const std::string local = Move(id, true).TextAt("data/new_id");
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));
  EXPECT_EQ(agent.State(token_, local), 2);
  data.RunScript("ROLLBACK");
  EXPECT_TRUE(Eventually([&] { return server.Drives(token_).empty(); }));
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));

  // The server has stored a move up whose answer was lost.
  AwaitPush(token_);
  server.Call("POST", "/api/v1/drives/", token_,
              JsonOf({{"guid", agent.Entry(token_, local).TextAt("guid")},
                      {"info", agent.Record(token_, local)}}));
  AwaitPush(token_);
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));
  agent.Unmount(token_, Move(local, false).TextAt("data/new_id"));
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));
  EXPECT_FALSE(platform::IsMounted(path));
}

TEST_F(Drives, AMoveToTheServerThatGotNoAnswerLeavesTheDriveHereAlone) {
  const std::string local = AddFolder("Work", kLocally);
  AwaitPush(token_);
  server.Freeze();
  EXPECT_NE(Move(local, false).NumberAt("code"), 0);
  server.Thaw();  // It stores what it has been sent.
  agent.AwaitEvent(JsonOf({{"op", "item_created"}, {"ovuser_token", token_}}));
  EXPECT_TRUE(Eventually([&] { return server.Drives(token_).empty(); }));
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));
}

TEST_F(Drives, AMoveToTheServerWhoseFirstAnswerWasLostStoresTheLatestRecord) {
  const std::string local = AddFolder("Work", kLocally);
  JsonObject record = agent.Record(token_, local);
  server.Call("POST", "/api/v1/drives/", token_,
              JsonOf({{"guid", agent.Entry(token_, local).TextAt("guid")}, {"info", record}}));
  record.Insert("color", "red");
  ASSERT_EQ(agent.EditDrive(token_, local, record), 0);

  const std::string id = Move(local, false).TextAt("data/new_id");
  EXPECT_EQ(agent.Record(token_, id).TextAt("color"), "red");
  EXPECT_EQ(server.Drives(token_).at(0).TextAt("info/color"), "red");
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));
}

TEST_F(Drives, AnotherDevicesChangesAreHandledBeforeTheyArePublished) {
  AwaitPush(token_);
  const std::string elsewhere = server.SignIn(kAnn, "another device");
  const int number = server.AddDrive(elsewhere, Folder("Work"));
  const std::string id = std::to_string(number);
  agent.AwaitEvent(JsonOf({{"op", "item_created"}, {"item_pk", number}}));
  const std::string path = agent.Mount(token_, id);

  server.Call("DELETE", "/api/v1/drives/" + id + "/", elsewhere);
  agent.AwaitEvent(JsonOf({{"op", "item_removed"}, {"item_pk", number}}));
  EXPECT_FALSE(platform::IsMounted(path));
  EXPECT_THAT(agent.Names(token_), IsEmpty());
}

TEST_F(Drives, NewsWhoseRequestFailedIsAskedForAgain) {
  const std::string id = AddFolder("Work"), path = agent.Mount(token_, id);
  AwaitPush(token_);
  kill(agent.pid(), SIGSTOP);
  server.Call("DELETE", "/api/v1/drives/" + id + "/", token_);
  server.Freeze();
  kill(agent.pid(), SIGCONT);
  std::this_thread::sleep_for(std::chrono::seconds(12));  // Its request gives up after 10.
  server.Thaw();
  EXPECT_TRUE(Eventually([&] { return !platform::IsMounted(path); }));
}

TEST_F(Drives, AWithdrawnOneWhoseServerHangsHoldsUpNoOtherNews) {
  ApacheStorage storage;
  const std::string id = agent.AddDrive(token_, StorageRecord("Dav", storage.Drive()));
  const std::string path = agent.Mount(token_, id);
  AwaitPush(token_);
  service.WriteUnsent(storage, path + "/a.txt", "hello");

  server.Call("DELETE", "/api/v1/drives/" + id + "/", token_);
  service.AwaitFsEvent(JsonOf({{"method", "failed_to_disconnect"}}));
  const int number = server.AddDrive(token_, Folder("Other"));
  agent.AwaitEvent(JsonOf({{"op", "item_created"}, {"item_pk", number}}));
  EXPECT_THAT(agent.Names(token_), ElementsAre("Dav", "Other"));
  EXPECT_NE(agent.Connect(token_, id), 0);
  storage.Thaw();
  agent.AwaitEvent(JsonOf({{"op", "item_removed"}, {"item_pk", std::stoi(id)}}));
  EXPECT_THAT(agent.Names(token_), ElementsAre("Other"));
  EXPECT_EQ(ReadFile(storage.folder() / "a.txt"), "hello");
}

TEST_F(Drives, OneThatIsWithdrawnAndGivenBackDuringAnUploadStaysMounted) {
  ApacheStorage storage;
  const std::string id = agent.AddDrive(token_, StorageRecord("Dav", storage.Drive()));
  const std::string guid = agent.Entry(token_, id).TextAt("guid");
  const std::string path = agent.Mount(token_, id);
  AwaitPush(token_);
  service.WriteUnsent(storage, path + "/a.txt", "hello");
  server.Call("DELETE", "/api/v1/drives/" + id + "/", token_);
  service.AwaitFsEvent(JsonOf({{"method", "failed_to_disconnect"}}));
  server.Call("POST", "/api/v1/drives/", token_,
              JsonOf({{"guid", guid}, {"info", StorageRecord("Dav", storage.Drive())}}));
  const std::string now = std::to_string(server.Drives(token_).at(0).NumberAt("id"));
  agent.AwaitState(token_, now, 2);
  storage.Thaw();
  agent.AwaitEvent(JsonOf({{"op", "item_removed"}, {"item_pk", std::stoi(id)}}));
  EXPECT_EQ(agent.State(token_, now), 2);
}

TEST_F(Drives, OneThatIsDeletedElsewhereWhileItMovesHereStays) {
  ApacheStorage storage;
  const std::string id = agent.AddDrive(token_, StorageRecord("Dav", storage.Drive()));
  const std::string path = agent.Mount(token_, id);
  AwaitPush(token_);
  service.WriteUnsent(storage, path + "/a.txt", "hello");
  server.Call("DELETE", "/api/v1/drives/" + id + "/", token_);
  service.AwaitFsEvent(JsonOf({{"method", "failed_to_disconnect"}}));
  const std::string local = Move(id, true).TextAt("data/new_id");
  storage.Thaw();
  agent.AwaitEvent(JsonOf({{"op", "item_removed"}, {"item_pk", std::stoi(id)}}));
  EXPECT_THAT(agent.Names(token_), ElementsAre("Dav"));
  EXPECT_EQ(agent.State(token_, local), 2);
}

TEST_F(Drives, OneThatGetsAnotherStorageElsewhereIsMountedAnewAfterItsUploads) {
  ApacheStorage storage;
  const std::string id = agent.AddDrive(token_, StorageRecord("Work", storage.Drive()));
  const std::string path = agent.Mount(token_, id);
  AwaitPush(token_);
  service.WriteUnsent(storage, path + "/a.txt", "hello");

  const JsonObject moved = Folder("Work");
  server.Call("PUT", "/api/v1/drives/" + id + "/", token_, JsonOf({{"info", moved}}));
  service.AwaitFsEvent(JsonOf({{"method", "failed_to_disconnect"}}));
  EXPECT_EQ(agent.Record(token_, id).TextAt("type"), "dav");
  EXPECT_EQ(agent.EditDrive(token_, id, moved), agent_code::kInTransition);
  EXPECT_EQ(agent.EditDrive(token_, id, StorageRecord("Renamed", storage.Drive())),
            agent_code::kInTransition);
  storage.Thaw();
  agent.AwaitEvent(JsonOf({{"op", "item_updated"}, {"item_pk", std::stoi(id)}}));
  EXPECT_EQ(agent.Record(token_, id).TextAt("type"), "localdisk");
  ASSERT_EQ(agent.State(token_, id), 2);
  WriteFile(path + "/b.txt", "new");
  agent.Unmount(token_, id);
  EXPECT_EQ(ReadFile(storage.folder() / "a.txt"), "hello");
  EXPECT_EQ(Shell("ls " + folders_ / "Work").output, "b.txt\n");
}

TEST_F(Drives, OneThatAnotherComputerHadForAWhileStaysMounted) {
  const std::string id = AddFolder("Work"), path = agent.Mount(token_, id);
  const std::string guid = agent.Entry(token_, id).TextAt("guid");
  AwaitPush(token_);
  kill(agent.pid(), SIGSTOP);
  server.Call("DELETE", "/api/v1/drives/" + id + "/", token_);
  server.Call("POST", "/api/v1/drives/", token_,
              JsonOf({{"guid", guid}, {"info", Folder("Work")}}));
  const std::string now = std::to_string(server.Drives(token_).at(0).NumberAt("id"));
  kill(agent.pid(), SIGCONT);
  agent.AwaitState(token_, now, 2);
  EXPECT_EQ(agent.Entries(token_).size(), 1u);
  EXPECT_TRUE(platform::IsMounted(path));
}

TEST_F(Drives, NoRefreshUndoesAChangeThatWasAnswered) {
  AwaitPush(token_);
  const auto work = [&](const std::string& name) {
    for (int round = 0; round < 5; ++round) {
      const std::string id = AddFolder(name);
      ASSERT_EQ(agent.EditDrive(token_, id, Folder(name + "2")), 0);
      ASSERT_EQ(agent.Record(token_, id).TextAt("mount_info/name"), name + "2");
      ASSERT_EQ(AskAbout("delete_drive", id), 0);
      ASSERT_FALSE(agent.Entry(token_, id).IsValid());
    }
  };
  const auto other = std::async(std::launch::async, work, "a");
  work("b");
}

TEST_F(Drives, ATeamDriveIsMountedOnceAndLeavesWithItsPublication) {
  const std::string bob = NewUser(kBob);
  server.JoinTeam(kAnn, "crew", /*maintainer=*/true);
  server.JoinTeam(kBob, "crew");
  ASSERT_EQ(agent.SignIn(bob), 0);
  AwaitPush(bob);
  JsonObject record = Folder("TEAM_Docs");
  record.Insert("item_type", "team");
  record["mount_info"].Insert("auto_connect", 2);
  record["mount_info"].Insert("mount_type", "local drive");
  EXPECT_EQ(agent.Ask("add_drive", bob, JsonOf({{"info", record}})), AERROR::ACCESS_DENIED);
  const std::string id = agent.AddDrive(token_, record);
  EXPECT_EQ(Move(id, true).NumberAt("code"), agent_code::kBadRequest);
  ASSERT_EQ(AskAbout("publish", id), 0);
  EXPECT_TRUE(agent.Record(token_, id).BoolAt("is_published"));
  AwaitMessage("team_item_published", bob);

  // It waits for the member's own sign-in; the drive behind it in the queue doesn't.
  JsonObject own = Folder("Own");
  own["mount_info"].Insert("auto_connect", 2);
  const std::string own_id = agent.AddDrive(bob, own);
  ASSERT_EQ(agent.Ask("mount_at_start", bob), 0);
  agent.AwaitState(bob, own_id, 2);
  EXPECT_EQ(agent.State(bob, id), 0);

  const std::string path = agent.Mount(bob, id);
  EXPECT_NE(Shell("setpriv --reuid=nobody ls " + path).status, 0) << "open to other local users";
  EXPECT_EQ(agent.Connect(token_, id), agent_code::kAlreadyMounted);
  ASSERT_EQ(AskAbout("unpublish", id), 0);
  AwaitMessage("team_item_unpublished", bob);
  EXPECT_FALSE(platform::IsMounted(path));
  EXPECT_THAT(agent.Names(bob), ElementsAre("Own"));
}

// Before the service, which inherits the fake's address.
struct Cloud {
  fake::FakeStorage<fake::Box> storage_{"box", "box"};
  fake::Box& box_ = storage_.service();
  fake::Running<fake::OAuthProvider> provider_{&box_};
};

class CloudDrive : public Cloud, public Drives {
 protected:
  CloudDrive() {
    provider_.RegisterAt(server, "box");
    for (const char* name : {"/1", "/2", "/3"}) box_.tree().Put(name, name);
    id_ = agent.AddDrive(token_, StorageRecord("Box", storage_.Drive()));
    path_ = agent.Mount(token_, id_);
  }

  std::string TokenAtServer() {
    return server.Drives(token_).at(0).TextAt("info/protocol_info/refresh_token");
  }

  std::string id_, path_;
};

TEST_F(CloudDrive, AnEditOfAnOlderCopyKeepsTheRenewedTokens) {
  JsonObject older = agent.Record(token_, id_);
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(path_ + "/1"), "/1");
  const JsonObject renewed = JsonOf({{"protocol_info", JsonOf({{"refresh_token", "refresh-2"}})}});
  agent.AwaitEvent(JsonOf({{"cmd", "protocol_msg"}, {"item_pk", id_}, {"item_settings", renewed}}));
  EXPECT_TRUE(Eventually([&] { return TokenAtServer() == "refresh-2"; }));

  older.Insert("color", "red");
  ASSERT_EQ(agent.EditDrive(token_, id_, older), 0);
  EXPECT_EQ(TokenAtServer(), "refresh-2");
  agent.Unmount(token_, id_);
  agent.Restart();
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(agent.Mount(token_, id_) + "/2"), "/2");
  EXPECT_TRUE(Eventually([&] { return TokenAtServer() == "refresh-3"; }));

  const std::string served = server.Drives(token_).at(0).ToText();
  EXPECT_THAT(served, testing::HasSubstr(R"("color":"red")"));
  EXPECT_THAT(served, testing::Not(testing::ContainsRegex(token_ + "|session_key")));
}

TEST_F(CloudDrive, TokensThatTheServerHasMissedOutliveARestartAndARefresh) {
  kill(agent.pid(), SIGSTOP);
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(path_ + "/1"), "/1");
  server.Stop();
  kill(agent.pid(), SIGCONT);
  ASSERT_TRUE(Eventually([&] {
    return agent.Record(token_, id_).TextAt("protocol_info/refresh_token") == "refresh-2";
  }));
  agent.Stop(SIGKILL);
  server.Start();
  ASSERT_NE(TokenAtServer(), "refresh-2");
  agent.Start();
  EXPECT_TRUE(Eventually([&] { return TokenAtServer() == "refresh-2"; }));
}

TEST_F(CloudDrive, ItsMountGetsTheTokensOfAnEdit) {
  provider_.Stop();
  box_.ExpireToken();
  JsonObject record = agent.Record(token_, id_);
  record["protocol_info"].Insert("access_token", box_.access_token());
  record["protocol_info"].Insert("refresh_token", box_.refresh_token());
  ASSERT_EQ(agent.EditDrive(token_, id_, record), 0);
  EXPECT_EQ(ReadFile(path_ + "/3"), "/3");
}

}  // namespace
}  // namespace test
