// Drives, teams, locks and news of changes.
#include <thread>

#include "common/keyed_database.h"
#include "common/passphrase.h"
#include "standins/server/tests/server_test.h"

namespace test {
namespace {

using Drives = ServerTest;

std::string News(const char* op, const JsonObject& drive) {
  return JsonOf({{"op", op}, {"item_pk", drive["id"]}, {"item_guid", drive["guid"]}}).ToText();
}

TEST_F(Drives, AllDevicesOfTheAccountHearOfEachChange) {
  const std::string ann = server_.NewUser(kAnn);
  ChannelClient laptop = WebSocket(server_.SignIn(kAnn, "laptop"));
  const auto add = [&](const char* guid, const JsonObject& info) {
    return server_.Call("POST", "/api/v1/drives/", ann, JsonOf({{"guid", guid}, {"info", info}}));
  };
  const auto change = [&](int id, const JsonObject& info) {
    return server_.Call("PUT", PathOf(id), ann, JsonOf({{"info", info}}));
  };
  JsonObject record = Named("Work");
  record.Insert("unknown", JsonObject(R"([1, {"a": "\u00e9"}])"));
  const JsonObject work = add("g1", record).Json();
  EXPECT_EQ(work.ToText(), JsonOf({{"id", 1}, {"guid", "g1"}, {"info", record}}).ToText());
  EXPECT_EQ(laptop.Next(), News("item_created", work));
  EXPECT_EQ(add("g1", record).body, work.ToText());
  EXPECT_EQ(add("g2", record).status, 409);
  EXPECT_EQ(add("", Named("Home")).status, 400);
  EXPECT_EQ(add("g2", JsonObject(R"({"mount_info": 3})")).status, 400);
  EXPECT_EQ(add("g2", JsonObject(R"({"item_type":"team","mount_info":{"name":"T"}})")).status, 403);

  const JsonObject home = add("g2", Named("Home")).Json();
  EXPECT_EQ(laptop.Next(), News("item_created", home));
  EXPECT_EQ(change(2, Named("Work")).status, 409);
  EXPECT_EQ(change(1, Named("Work")).status, 200);
  EXPECT_EQ(laptop.Next(), News("item_updated", work));
  EXPECT_EQ(server_.Call("POST", PathOf(1) + "publish/", ann).status, 403);
  EXPECT_EQ(server_.Call("DELETE", PathOf(2), ann).status, 204);
  EXPECT_EQ(laptop.Next(), News("item_removed", home));
  EXPECT_EQ(change(2, Named("Home")).status, 404);
  Restart();
  EXPECT_EQ(add("g2", Named("Home")).Json().NumberAt("id"), 3) << "an id was used again";
}

TEST_F(Drives, WhatWasConfirmedOutlivesAKill) {
  const std::string ann = server_.NewUser(kAnn);
  std::atomic<size_t> confirmed = 0;
  for (size_t round = 1; round <= 4; ++round) {
    std::thread adder([&] {
      for (;; ++confirmed) {
        const std::string name = std::to_string(confirmed);
        const JsonObject body = JsonOf({{"guid", name}, {"info", Named(name)}});
        if (server_.Call("POST", "/api/v1/drives/", ann, body).status != 200) return;
      }
    });
    EXPECT_TRUE(Eventually([&] { return confirmed >= 5 * round; }));
    server_.Stop();
    adder.join();
    server_.Start();
    EXPECT_THAT(server_.Drives(ann).size(), testing::AnyOf(confirmed.load(), confirmed + 1));
  }
}

TEST_F(Drives, AStorageServicesNewsReachTheSubscriber) {
  const std::string ann = server_.NewUser(kAnn);
  const JsonObject wish = JsonOf({{"drive_item", std::to_string(server_.AddDrive(ann, Named("W")))},
                                  {"device_guid", "device-1"}});
  const auto subscribe = [&] {
    return server_.Call("POST", "/api/v1/change_subscriptions/", ann, wish).Json();
  };
  const JsonObject subscription = subscribe();
  Restart();
  EXPECT_EQ(subscribe().ToText(), subscription.ToText());
  const std::string hook = subscription.TextAt("webhook_url");
  ChannelClient drive = Lines(subscription.TextAt("push_channel"));
  EXPECT_EQ(Fetch("POST", hook + "?validationToken=a+%3Cb%3E").body, "a <b>");
  EXPECT_EQ(Fetch("POST", hook, {}, "anything").status, 200);
  EXPECT_EQ(drive.Next(), R"({"changed":true})");
  server_.Call("DELETE", PathOf(1), ann);
  EXPECT_EQ(drive.Next(), "closed");
  EXPECT_EQ(Fetch("POST", hook).status, 404);
}

// Ann maintains the team, Bob is a member.
class Team : public ServerTest {
 protected:
  Team() {
    server_.JoinTeam(kAnn, "Sales", true);
    server_.JoinTeam(kBob, "Sales");
  }

  JsonObject RecordOf(const std::string& token) const {
    return server_.Drives(token).at(0)["info"].Copy();
  }
  void Store(const std::string& token, const JsonObject& record) const {
    EXPECT_EQ(server_.Call("PUT", PathOf(id_), token, JsonOf({{"info", record}})).status, 200);
  }

  const std::string ann_ = server_.NewUser(kAnn), bob_ = server_.NewUser(kBob);
  JsonObject record_{R"({
    "type": "sftp", "color": "purple", "item_type": "team", "user_info": "her-name",
    "is_published": true, "team_drive_modified": true,
    "mount_info": {"name": "TEAM_Docs", "remote_path": "/docs", "auto_connect": 0},
    "connect_info": {"results": {"refresh_token": "her-token"}, "values": {
      "url": {"id": "url", "value": "sftp://her-name:her-word@host/a@b"},
      "ssl_no_verify": {"id": "ssl_no_verify", "value": "true"},
      "password": {"id": "password", "value": "her-password"}}},
    "option_info": {"values": {"bandwidth": 1, "proxy": {"value": {"host": "her-proxy"}}}},
    "protocol_info": {"access_token": "her-access"}})"};
  int id_ = 0;
};

TEST_F(Team, AMemberGetsTheDriveWithoutTheMaintainersSecretsAndKeepsHisOwn) {
  ChannelClient bobs_agent = WebSocket(bob_);
  id_ = server_.AddDrive(ann_, record_);
  EXPECT_FALSE(RecordOf(ann_).BoolAt("is_published", true));
  EXPECT_THAT(server_.Drives(bob_), IsEmpty());
  EXPECT_EQ(server_.Call("POST", PathOf(id_) + "publish/", bob_).status, 403);
  server_.Publish(ann_, id_);
  EXPECT_EQ(bobs_agent.Next(), News("team_item_published", server_.Drives(ann_).at(0)));
  EXPECT_FALSE(RecordOf(ann_).BoolAt("team_drive_modified", true));
  JsonObject his = RecordOf(bob_);
  EXPECT_THAT(his.ToText(), Not(testing::ContainsRegex("her-|ssl_no_verify")));
  EXPECT_EQ(his.TextAt("connect_info/values/url/value"), "sftp://host/a@b");
  EXPECT_TRUE(his.BoolAt("is_published") && his.BoolAt("team_drive_can_unpublish"));
  EXPECT_FALSE(his.BoolAt("team_drive_modified_by_member", true));

  his["connect_info"].Insert("password", "his-password");
  his["mount_info"].Insert("auto_connect", 2);
  const std::string allowed = his.ToText();
  his.Insert("type", "localdisk");
  his["mount_info"].Insert("name", "Mine");
  his["mount_info"].Insert("remote_root", "/");
  Store(bob_, his);
  EXPECT_EQ(RecordOf(bob_).ToText(), allowed);
  EXPECT_THAT(RecordOf(ann_).ToText(), Not(HasSubstr("his-")));
  for (const std::string& token : {ann_, bob_}) {
    EXPECT_EQ(server_.Call("DELETE", PathOf(id_), token).status, 403);
  }

  // Her edits reach him only when she publishes them.
  record_.Insert("team_drive_preserve_connection_info", true);
  Store(ann_, record_);
  EXPECT_EQ(RecordOf(bob_).ToText(), allowed);
  server_.Publish(ann_, id_);
  const JsonObject shared = RecordOf(bob_);
  record_["connect_info"]["values"].Remove("ssl_no_verify");
  EXPECT_EQ(shared["connect_info"].ToText(), record_["connect_info"].ToText());
  EXPECT_EQ(shared["option_info"].ToText(), R"({"values":{"bandwidth":1}})");
  EXPECT_EQ(shared["protocol_info"].ToText(), "{}");
  EXPECT_TRUE(shared.BoolAt("team_drive_modified_by_member"));
}

TEST_F(Team, WhatWasPublishedWithTheMaintainersProxyLosesIt) {
  const std::string carl = server_.NewUser("carl@example.org");
  server_.JoinTeam("carl@example.org", "Sales");
  id_ = server_.AddDrive(ann_, record_);
  server_.Publish(ann_, id_);
  JsonObject copy = record_.Copy();  // Bob has saved hers, but for a proxy of his own.
  copy["option_info"]["values"].Insert("proxy", "his-proxy");
  Store(bob_, copy);
  server_.Stop();
  {
    KeyedDatabase database(server_.folder() + "/server.dat", GetPassphrase("server").value());
    database.Run("UPDATE drives SET snapshot = ?", {record_.ToText()});
    database.RunScript("PRAGMA user_version = 1");
  }
  server_.Start();
  const auto has_detour = testing::ContainsRegex("her-proxy|ssl_no_verify");
  EXPECT_THAT(RecordOf(carl).ToText(), Not(has_detour));
  EXPECT_THAT(RecordOf(bob_).ToText(), testing::AllOf(Not(has_detour), HasSubstr("his-proxy")));
  EXPECT_THAT(RecordOf(ann_).ToText(), has_detour);
}

TEST_F(Team, UnpublishingTakesTheDriveAndTheMembersLocks) {
  id_ = server_.AddTeamDrive(ann_, "TEAM_Docs");
  ASSERT_EQ(server_.Lock(ann_, id_, "/hers") + server_.Lock(bob_, id_, "/his"), 0);
  const std::string topic = "/filelock/team/" + std::to_string(id_);
  ChannelClient bobs_agent = WebSocket(bob_), his = Lines(bob_ + topic), hers = Lines(ann_ + topic);
  EXPECT_EQ(server_.Call("DELETE", PathOf(id_) + "publish/", bob_).status, 403);
  const JsonObject drive = server_.Call("DELETE", PathOf(id_) + "publish/", ann_).Json();
  EXPECT_FALSE(drive.BoolAt("info/is_published", true));
  EXPECT_EQ(bobs_agent.Next(), News("team_item_unpublished", drive));
  EXPECT_EQ(his.Next(), "closed");
  EXPECT_THAT(hers.Next(), HasSubstr("/his"));
  EXPECT_THAT(server_.Drives(bob_), IsEmpty());
  EXPECT_THAT(server_.LockedPaths(ann_, id_), ElementsAre("/hers"));
  EXPECT_EQ(server_.Call("DELETE", PathOf(id_), ann_).status, 204);
}

TEST_F(Team, ALockIsItsHoldersUntilItIsForced) {
  id_ = server_.AddTeamDrive(ann_, "TEAM_Docs");
  const int own = server_.AddDrive(bob_, Named("His"));
  ChannelClient team = Lines(bob_ + "/filelock/team/" + std::to_string(id_));
  ChannelClient personal = Lines(bob_ + "/filelock");
  const auto ask = [&](const char* op) {
    return server_
        .Call("POST", "/api/v1/filelock/", ann_,
              JsonOf({{"op", op},
                      {"drive_id", id_},
                      {"device_guid", "device-1"},
                      {"file_id", "/\u00c9t\u00e9"},
                      {"file_path", "id-7"},
                      {"client_data", JsonOf({{"request_id", "r1"}})}}))
        .body;
  };
  EXPECT_EQ(ask("file_lock"), R"({"AERROR":0})");
  EXPECT_EQ(team.Next(), JsonObject(R"({
    "op": "file_locked", "drive_id": 1, "operated_by": "ann@example.org", "number_of_files": 1,
    "files": [{"file_id": "/\u00c9t\u00e9", "operated_by": "ann@example.org",
               "device_guid": "device-1"}], "client_data": {"request_id": "r1"}})")
                             .ToText());
  EXPECT_EQ(server_.Lock(bob_, own, "/personal"), 0);
  EXPECT_THAT(personal.Next(), HasSubstr("/personal"));

  Restart();
  EXPECT_EQ(server_.Locks(bob_, id_).at(0).ToText(), JsonObject(R"({
    "file_id": "/\u00c9t\u00e9", "file_path": "id-7", "operated_by": "ann@example.org",
    "device_guid": "device-1", "device_name": "name of device-1", "lock_owner": false})")
                                                         .ToText());
  EXPECT_TRUE(server_.Locks(ann_, id_).at(0).BoolAt("lock_owner"));
  const std::string same = "/e\u0301T\u00c9";
  EXPECT_EQ(server_.Lock(bob_, id_, same), 10002);
  EXPECT_EQ(server_.Unlock(bob_, id_, same), 10005);
  EXPECT_EQ(server_.Unlock(ann_, id_, same, "laptop"), 10006);
  EXPECT_EQ(server_.Unlock(bob_, id_, same, "device-1", /*force=*/true), 0);
  EXPECT_EQ(server_.Unlock(ann_, id_, same), 10004);

  server_.Lock(ann_, id_, "/a");
  server_.Lock(ann_, id_, "/b", "laptop");
  server_.Lock(bob_, id_, "/c");
  EXPECT_EQ(ask("drive_unlock"), R"({"AERROR":0})");
  EXPECT_THAT(server_.LockedPaths(ann_, id_), ElementsAre("/b", "/c"));
}

}  // namespace
}  // namespace test
