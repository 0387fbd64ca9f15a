// The agent, the service and the connectors with a server that one setting names.
#include "agent/tscore/tscore.h"
#include "common/servers.h"
#include "common/text.h"
#include "connectors/box/tests/fake_box.h"
#include "connectors/tests/fake/cloud_test.h"
#include "standins/server/tests/oauth_provider.h"
#include "tests/system/agent.h"
#include "tests/system/service_test.h"
#include "tests/system/team.h"

namespace test {
namespace {

using testing::HasSubstr;

// Before the programs, which inherit the environment.
struct Surroundings {
  Surroundings() {
    // The fakes are 127.0.0.1; only the server goes by another name.
    setenv("http_proxy", proxy_.url().c_str(), 1);
    setenv("no_proxy", "127.0.0.1", 1);
    SetSetting("SERVER", "URL", "http://localhost:" + std::to_string(server_.port()), "server.ini");
  }

  fake::Running<fake::Service> proxy_;
  fake::FakeStorage<fake::Box> cloud_{"box", "box"};
  Team team_{AccountServer::Place::kElsewhere};
  AccountServer& server_ = team_.server;
};

// This machine is Bob's.
class SecondServer : protected Surroundings, public ServiceTest {
 protected:
  SecondServer() {
    agent_.AwaitReady();
    EXPECT_EQ(agent_.SignIn(bob_), 0);
  }
  void TearDown() override { EXPECT_EQ(proxy_.Count(), 0u); }

  void AwaitLocks(const std::string& path) {
    service_.AwaitEvent(JsonOf({{"cmd", "tfls"}, {"op", "connected"}, {"path", path}}));
  }
  static bool CanWrite(const std::string& path) {
    return bool(platform::UniqueFd(open(path.c_str(), O_WRONLY | O_CLOEXEC)));
  }

  const std::string bob_ = server_.SignIn(Team::kBob, TSCore::QueryDeviceID());
  Agent agent_;
};

TEST_F(SecondServer, ACloudDriveSignsInAndOutlivesItsTokens) {
  fake::Box& box = cloud_.service();
  box.tree().Put("/1", "one");
  box.tree().Put("/2", "two");
  fake::Running<fake::OAuthProvider> provider(&box);
  provider.RegisterAt(server_, "box");
  fake::Running<fake::Service> listener;
  const std::string back = "http://localhost:" + std::to_string(listener.port());
  Browse(GetServerUrl() + "/oauth/?type=box&guid=desk&redirect_uri=" + URLEncode(back, true));
  const JsonObject tokens = server_
                                .Call("POST", "/token/", {},
                                      JsonOf({{"grant_type", "authorization_code"},
                                              {"code", listener.Requests().at(0).Query("code")},
                                              {"type", "box"},
                                              {"guid", "desk"},
                                              {"redirect_uri", back}}))
                                .Json();
  JsonObject record = StorageRecord("Box", cloud_.Drive());
  record.Insert("connect_info", JsonOf({{"results", tokens}}));
  const std::string path = agent_.Mount(bob_, agent_.AddDrive(bob_, record));
  box.ExpireToken();
  EXPECT_EQ(ReadFile(path + "/1"), "one");
  box.ExpireToken();
  EXPECT_EQ(ReadFile(path + "/2"), "two");
}

TEST_F(SecondServer, AMemberSetsATeamDriveUpAndItsLocksOutlastAnOutage) {
  ApacheStorage storage;
  JsonObject hers = StorageRecord("TEAM_Plans", storage.Drive());
  hers.Insert("item_type", "team");
  const int drive = server_.AddDrive(team_.alice, hers);
  const std::string id = std::to_string(drive), path = MountPathOf("TEAM_Plans");
  server_.Publish(team_.alice, drive);
  ASSERT_TRUE(Eventually([&] { return agent_.Entry(bob_, id).IsValid(); }));
  JsonObject his = agent_.Record(bob_, id);
  EXPECT_THAT(his.ToText(), testing::Not(HasSubstr(kServerPassword)));
  EXPECT_NE(agent_.Connect(bob_, id), 0);
  his.Insert("connect_info", hers["connect_info"]);
  his.Insert("team_drive_modified_by_member", true);
  ASSERT_EQ(agent_.EditDrive(bob_, id, his), 0);
  agent_.Mount(bob_, id);
  WriteFile(path + "/plan", "text");
  service_.AwaitUpload(path + "/plan");
  AwaitLocks(path);
  ASSERT_EQ(server_.Lock(team_.alice, drive, "/plan"), 0);
  EXPECT_TRUE(Eventually([&] { return !CanWrite(path + "/plan"); }));

  // All starts again without the server: the drive mounts, and no lock is enforced.
  agent_.Unmount(bob_, id);
  server_.Stop();
  agent_.Stop(SIGKILL);
  service_.Stop(SIGKILL);
  service_.Start();
  agent_.Start();
  agent_.AwaitReady();
  agent_.Mount(bob_, id);
  EXPECT_TRUE(CanWrite(path + "/plan"));

  server_.Start();
  EXPECT_TRUE(Eventually([&] { return !CanWrite(path + "/plan"); }));
  EXPECT_EQ(AskAboutPath("file_unlock", path + "/plan"), lock_code::kLockedByOtherUser);
  const JsonObject by_force = JsonOf({{"path", path + "/plan"}, {"force", true}});
  EXPECT_EQ(service_.Ask(JsonOf({{"cmd", "file_unlock"}, {"data", by_force}})), 0);
  EXPECT_TRUE(CanWrite(path + "/plan"));

  server_.Call("DELETE", "/api/v1/drives/" + id + "/publish/", team_.alice);
  EXPECT_TRUE(Eventually([&] { return !agent_.Entry(bob_, id).IsValid(); }));
  ExpectNothingLeft();
  server_.SignOut(Team::kBob);
  agent_.AwaitEvent(JsonOf({{"cmd", "push_msg"}, {"op", "logout"}}));
}

// A team's server on another machine. The parameter is the type of the agent's proxy.
class DistantServer : public testing::TestWithParam<int> {
 protected:
  enum ProxyType { kSocks5 = 1, kNoProxy = 2, kHttp = 3 };

  DistantServer() {
    SetSetting("SERVER", "URL", "https://" + address_, "server.ini");
    agent_.AwaitReady();
  }
  ~DistantServer() override { Shell("umount /etc/ssl/certs"); }

  // As update-ca-certificates does; programs that are running don't notice.
  void TrustCertificate() {
    ASSERT_EQ(Shell("mount -t tmpfs none /etc/ssl/certs && cd /etc/ssl/certs && cp " +
                    team_.server.folder() +
                    "/cert.pem . && openssl rehash . && cp cert.pem ca-certificates.crt")
                  .status,
              0);
    agent_.Restart();
  }

  fake::FakeStorage<fake::Box> cloud_{"box", "box"};
  Team team_{AccountServer::Place::kElsewhere};
  const std::string address_ = team_.server.ServeOtherMachines();
  Service service_;
  Agent agent_;
};

TEST_P(DistantServer, SignInPushLocksAndRenewalGoThroughTls) {
  AccountServer& server = team_.server;
  const std::string bob = server.SignIn(Team::kBob, TSCore::QueryDeviceID());
  const Server proxy(GetParam() == kSocks5 ? ServerKind::kSocksProxy : ServerKind::kHttpProxy,
                     {{"AUTH", "1"}});
  ASSERT_EQ(agent_.Ask("set_proxy_settings", "",
                       JsonOf({{"use_system_proxy", false},
                               {"type", GetParam()},
                               {"address", "127.0.0.1"},
                               {"port", proxy.port()},
                               {"user", kServerUser},
                               {"password", kServerPassword}})),
            0);
  EXPECT_EQ(agent_.SignIn(bob), AERROR::SERVER_NOT_FOUND) << "an unknown certificate was taken";
  TrustCertificate();
  ASSERT_EQ(agent_.SignIn(bob), 0);

  fake::Box& box = cloud_.service();
  box.tree().Put("/plan", "text");
  fake::Running<fake::OAuthProvider> provider(&box);
  provider.RegisterAt(server, "box");
  const std::string id = agent_.AddDrive(bob, StorageRecord("Box", cloud_.Drive()));
  const std::string file = agent_.Mount(bob, id) + "/plan";
  box.ExpireToken();
  EXPECT_EQ(ReadFile(file), "text");

  service_.AwaitEvent(JsonOf({{"cmd", "tfls"}, {"op", "connected"}}));
  ASSERT_EQ(server.Lock(team_.bob, std::stoi(id), "/plan"), 0);
  service_.AwaitEvent(JsonOf({{"cmd", "tfls"}, {"op", "file_locked"}}));
  const JsonObject by_force = JsonOf({{"path", file}, {"force", true}});
  EXPECT_EQ(service_.Ask(JsonOf({{"cmd", "file_unlock"}, {"data", by_force}})), 0);
  EXPECT_THAT(server.LockedPaths(bob, std::stoi(id)), testing::IsEmpty());
  EXPECT_TRUE(Eventually([&] {
    server.Publish(team_.alice, team_.drive);
    return !agent_.Events(JsonOf({{"op", "team_item_published"}})).empty();
  }));

  for (const char* program : {"tsagent", "ts3svc"}) {
    EXPECT_TRUE(Eventually([&] {
      const auto direct =
          Shell("ss -Htnp state established dst " + address_ + " | grep " + program);
      return (direct.status == 0) == (GetParam() == kNoProxy);
    })) << program
        << " does not go the chosen way";
  }
}

INSTANTIATE_TEST_SUITE_P(, DistantServer, testing::Values(1, 2, 3));

}  // namespace
}  // namespace test
