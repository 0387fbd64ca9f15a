// Accounts, tokens, and who is let in.
#include "common/files.h"
#include "common/keyed_database.h"
#include "common/log_settings.h"
#include "common/passphrase.h"
#include "common/path.h"
#include "common/places.h"
#include "common/text.h"
#include "common/ts_crypto.h"
#include "standins/server/data/tickets.h"
#include "standins/server/tests/server_test.h"

namespace test {
namespace {

using SignIn = ServerTest;

constexpr char kMe[] = "/api/v1/me/products/";

TEST_F(SignIn, ADeviceKeepsItsTokenUntilItSignsOut) {
  const std::string token = server_.NewUser(kAnn), other = server_.SignIn(kAnn, "laptop");
  EXPECT_THAT(token, testing::MatchesRegex("[0-9a-f]{40}"));
  EXPECT_NE(token, other);
  EXPECT_EQ(server_.Login(kAnn, "wrong", "device-1").ToText(), R"({"code":401})");
  EXPECT_EQ(server_.Login(kBob, kAccountPassword, "device-1").ToText(), R"({"code":401})");
  const HttpReply me = Get(kMe, token);
  EXPECT_EQ(me.body, R"({"email":"ann@example.org","is_team_maintainer":false,)"
                     R"("license":{"multi_user":false}})");
  EXPECT_EQ(me.Header("X-Orvel-Session-Key").size(), 40u);

  Restart();
  EXPECT_EQ(server_.SignIn("Ann@Example.org"), token);
  ChannelClient push = WebSocket(token), locks = Lines(token + "/filelock");
  push.SendFrame(1, R"({"op":"report"})");
  push.SendFrame(9, "");
  EXPECT_EQ(push.Next(), "pong");
  EXPECT_EQ(server_.Call("POST", "/api/v1/rest-auth/logout/", token).status, 204);
  EXPECT_EQ(push.Next(), R"({"op":"logout","to_process":0})");
  EXPECT_EQ(push.Next(), "closed");
  EXPECT_EQ(locks.Next(), "closed");
  EXPECT_EQ(Get(kMe, other).status, 200);
  EXPECT_NE(server_.SignIn(kAnn), token);
}

TEST_F(SignIn, TheRunningServerNoticesTheCommands) {
  const std::string token = server_.NewUser(kAnn), other = server_.SignIn(kAnn, "laptop");
  ChannelClient before_team = WebSocket(token);
  server_.JoinTeam(kAnn, "Sales", true);
  EXPECT_EQ(before_team.Next(), "closed") << "the agent must connect again, and so learn of it";
  EXPECT_THAT(Get(kMe, token).body, HasSubstr(R"(maintainer":true,"license":{"multi_user":true)"));

  ChannelClient desk = WebSocket(token), laptop = WebSocket(other);
  server_.SignOut(kAnn);
  EXPECT_THAT(desk.Next(), HasSubstr("logout"));
  EXPECT_THAT(laptop.Next(), HasSubstr("logout"));
  EXPECT_EQ(Get(kMe, other).status, 401);
}

TEST_F(SignIn, ANewDeviceOfATwoFactorAccountWaitsForApproval) {
  server_.AddAccount(kAnn, "--two-factor");
  const JsonObject answer = server_.Login(kAnn, kAccountPassword, "desk", "hers");
  EXPECT_EQ(answer.NumberAt("code"), 403);
  EXPECT_TRUE(answer.BoolAt("wait_for_tfa"));
  EXPECT_THAT(Get(answer.TextAt("url")).body, HasSubstr(" approve YOUR-ADDRESS\n"));
  const std::string token = answer.TextAt("token"), state = "/api/devices/?guid=desk";
  EXPECT_EQ(Get(state, token).body, R"({"count":1,"results":[{"is_active":false}]})");
  EXPECT_EQ(Get("/api/devices/?guid=other", token).Json().NumberAt("count", -1), 0);

  EXPECT_EQ(server_.Command({"approve", kAnn}).output, "Approved: name of desk\n");
  EXPECT_EQ(Get(state, token).body, R"({"count":1,"results":[{"is_active":true}]})");
  EXPECT_EQ(Get(kMe, token).status, 200);
  EXPECT_EQ(server_.Login(kAnn, kAccountPassword, "desk", "hers").TextAt("token"), token);
  EXPECT_EQ(server_.Login(kAnn, kAccountPassword, "laptop", "hers").NumberAt("code"), 403);
  // The guid is no secret.
  for (const char* secret : {"", "", "another"}) {
    const JsonObject stranger = server_.Login(kAnn, kAccountPassword, "desk", secret);
    EXPECT_EQ(stranger.NumberAt("code"), 403) << secret;
    EXPECT_EQ(Get(kMe, stranger.TextAt("token")).status, 401) << secret;
  }
  EXPECT_EQ(Get(kMe, token).status, 200);
}

TEST_F(SignIn, ADeviceFromBeforeTheSecretsKeepsItsTokenAndIsApprovedAnew) {
  server_.AddAccount(kAnn, "--two-factor");
  const std::string token = server_.SignIn(kAnn, "desk");
  server_.Approve(kAnn);
  server_.Stop();
  KeyedDatabase(server_.folder() + "/server.dat", GetPassphrase("server").value())
      .RunScript(R"(PRAGMA foreign_keys = OFF;
        CREATE TABLE old (id INTEGER PRIMARY KEY AUTOINCREMENT, account INTEGER, guid TEXT, name TEXT,
          token TEXT, token_digest TEXT, session_key TEXT, approved INTEGER, UNIQUE (account, guid));
        INSERT INTO old SELECT id, account, guid, name, token, token_digest, session_key, approved
          FROM devices;
        DROP TABLE devices; ALTER TABLE old RENAME TO devices; PRAGMA user_version = 2)");
  server_.Start();
  EXPECT_EQ(Get(kMe, token).status, 200);
  EXPECT_EQ(server_.Login(kAnn, kAccountPassword, "desk", "hers").NumberAt("code"), 403);
  EXPECT_EQ(Get(kMe, token).status, 200);
}

TEST_F(SignIn, OfSeveralWaitingDevicesOneIsApprovedByName) {
  server_.AddAccount(kAnn, "--two-factor");
  const std::string desk = server_.SignIn(kAnn, "desk"), laptop = server_.SignIn(kAnn, "laptop");
  const auto refusal = server_.Command({"approve", kAnn});
  EXPECT_NE(refusal.status, 0);
  EXPECT_THAT(refusal.output, HasSubstr("\n  name of desk\n  name of laptop\n"));
  EXPECT_EQ(server_.Command({"approve", kAnn, "name of laptop"}).status, 0);
  EXPECT_EQ(Get(kMe, laptop).status, 200);
  EXPECT_EQ(Get(kMe, desk).status, 401);

  // One of them may be somebody who knows the password, and has chosen that name.
  server_.SignIn(kAnn, "desk");
  EXPECT_NE(server_.Command({"approve", kAnn, "name of desk"}).status, 0);
  EXPECT_EQ(Get(kMe, desk).status, 401);
}

TEST_F(SignIn, ANewPasswordEndsTheWaitOfWhoKnewTheOldOne) {
  server_.AddAccount(kAnn, "--two-factor");
  const std::string desk = server_.SignIn(kAnn, "desk");
  server_.Approve(kAnn);
  const std::string thief = server_.SignIn(kAnn, "thief");
  ASSERT_EQ(server_.Command({"password", kAnn}, "another").status, 0);
  server_.Login(kAnn, "another", "laptop");
  EXPECT_EQ(server_.Command({"approve", kAnn}).output, "Approved: name of laptop\n");
  EXPECT_EQ(Get(kMe, thief).status, 401);
  EXPECT_EQ(Get(kMe, desk).status, 200);
}

TEST_F(SignIn, TheFirstAccountsTokenIsToldUntilItIsUsed) {
  const std::string token = Trimmed(server_.Command({"first-account"}).output);
  EXPECT_EQ(server_.Command({"first-account"}).output, token + "\n");
  const std::string email = Get(kMe, token).Json().TextAt("email");
  EXPECT_EQ(email, "root@localhost");
  EXPECT_EQ(server_.Command({"first-account"}).output, "");
  server_.SignOut(email);
  EXPECT_EQ(server_.Command({"first-account"}).output, "");

  const JsonObject refusal = server_.Login(email, "", "desk");
  EXPECT_EQ(refusal.NumberAt("code"), 400);
  EXPECT_FALSE(refusal.Find("url"));
  const std::string advice = refusal.TextAt("msg"), command = advice.substr(advice.find(": ") + 2);
  const auto done = Shell("cd /; echo '" + std::string(kAccountPassword) + "' | " + command);
  EXPECT_EQ(done.status, 0) << command << "\n" << done.output;
  EXPECT_EQ(Get(kMe, server_.SignIn(email)).status, 200);
}

TEST_F(SignIn, AWrongCommandChangesNothing) {
  const std::string token = server_.NewUser(kAnn);
  const std::tuple<std::vector<std::string>, const char*, int> cases[] = {
      {{"add", "ANN@example.org"}, "other", 1},
      {{"add", "bob"}, "other", 1},
      {{"add", kBob}, "", 1},
      {{"add", kBob, "--social", "--two-factor"}, "other", 2},
      {{"password", kAnn}, "\n", 1},
      {{"password", kAnn, "other"}, "", 2},
      {{"team", kBob, "Sales"}, "", 1},
      {{"approve", kAnn}, "", 1},
      {{"--help"}, "", 2}};
  for (const auto& [words, input, status] : cases) {
    EXPECT_EQ(server_.Command(words, input).status, status) << testing::PrintToString(words);
  }
  EXPECT_EQ(server_.Command({"first-account"}).output, "");
  EXPECT_EQ(server_.SignIn(kAnn), token);
  server_.AddAccount(kBob, "--social");
  EXPECT_TRUE(server_.Login(kBob, "", "desk").Find("url"));
}

TEST_F(SignIn, TheAccountPageOpensOnceForWhoKnowsAToken) {
  const std::string token = server_.NewUser(kAnn);
  server_.NewUser(kBob);
  server_.JoinTeam(kAnn, "Sales");
  const std::string guard = Get("/api/v1/sso_guard/").Json().TextAt("guard");
  const auto open = [&](const std::string& email, const std::string& proof) {
    return Get("/accounts/login/?next=%2F&email=" + email + "&sso=" + tsSha3Hex(proof));
  };
  EXPECT_EQ(open(kAnn, token + "-made-up").status, 403);
  EXPECT_EQ(open(kBob, token + "-" + guard).status, 403);
  EXPECT_THAT(open(kAnn, token + "-" + guard).body, HasSubstr("Sales"));
  EXPECT_EQ(open(kAnn, token + "-" + guard).status, 403);
}

TEST_F(SignIn, NoRouteOrChannelServesAStrangerAndNoSecretIsWrittenDown) {
  ASSERT_TRUE(CreateDirectoryRecursively(ParentPath(GetLogIniPath())));
  ASSERT_TRUE(WriteLogIni(GetLogIniPath(), "VERBOSE", kProductVersion));
  Restart();
  const std::string ann = server_.NewUser(kAnn), bob = server_.NewUser(kBob);
  server_.JoinTeam(kAnn, "Sales", true);
  server_.JoinTeam(kBob, "Rivals", true);
  JsonObject record = Named("Hers");
  record.Insert("password", "of-the-storage");
  const int own = server_.AddDrive(ann, record), team = server_.AddTeamDrive(ann, "Ours");
  const std::string gone = server_.SignIn(kAnn, "lost");
  server_.Call("POST", "/api/v1/rest-auth/logout/", gone);
  server_.AddAccount("cy@example.org", "--two-factor");
  server_.JoinTeam("cy@example.org", "Sales", true);
  const std::string waiting = server_.SignIn("cy@example.org");

  for (const int drive : {own, team}) {
    const JsonObject body =
        JsonOf({{"guid", "g"}, {"info", Named("Mine")}, {"drive_item", std::to_string(drive)}});
    const std::tuple<const char*, std::string, bool> routes[] = {
        {"POST", "/api/v1/rest-auth/logout/", false},
        {"GET", kMe, false},
        {"GET", "/api/v1/drives/", false},
        {"POST", "/api/v1/drives/", false},
        {"GET", "/api/v1/filelock/", false},
        {"POST", "/api/v1/filelock/", false},
        {"GET", "/api/v1/version/Tessara3/latest/", false},
        {"GET", "/api/v1/version/Tessara3/4.0.95/", false},
        {"PUT", PathOf(drive), true},
        {"DELETE", PathOf(drive), true},
        {"POST", PathOf(drive) + "publish/", true},
        {"DELETE", PathOf(drive) + "publish/", true},
        {"POST", "/api/v1/change_subscriptions/", true}};
    for (const auto& [method, path, names_drive] : routes) {
      for (const std::string& token : {std::string(), gone, waiting}) {
        EXPECT_EQ(server_.Call(method, path, token, body).status, 401) << method << path;
      }
      if (!names_drive) continue;
      EXPECT_EQ(server_.Call(method, path, bob, body).status, 404) << method << path;
    }
    ASSERT_EQ(server_.Lock(ann, drive, "/a"), 0);
    EXPECT_EQ(server_.Lock(bob, drive, "/b"), 10003);
    EXPECT_EQ(server_.Unlock(bob, drive, "/a", "device-1", /*force=*/true), 10003);
    EXPECT_THAT(server_.Locks(bob, drive), IsEmpty());
  }
  EXPECT_EQ(Get("/api/devices/?guid=lost", gone).status, 401);
  const std::string team_topic = "/filelock/team/" + std::to_string(team);
  for (const std::string& channel :
       {std::string(), gone, waiting, gone + "/filelock", waiting + "/filelock", gone + team_topic,
        waiting + team_topic, bob + team_topic, ann + "/filelock/team/" + std::to_string(own),
        ann + "/other"}) {
    EXPECT_FALSE(WebSocket(channel).opened() || Lines(channel).opened()) << channel;
  }
  EXPECT_TRUE(WebSocket(ann).opened() && Lines(ann + team_topic).opened());
  EXPECT_THAT(server_.Drives(bob), IsEmpty());
  EXPECT_EQ(server_.Drives(ann).size(), 2u);

  const std::string log = Shell("cat '" + GetLogPath() + "'/*ts3server*").output;
  EXPECT_THAT(log, HasSubstr("login/ -> 200"));
  for (const std::string& secret :
       {ann, bob, gone, waiting, std::string("horse"), std::string("of-the-storage")}) {
    EXPECT_THAT(log + ReadFile(server_.folder() + "/server.dat"), Not(HasSubstr(secret)));
  }
  EXPECT_EQ(Shell("stat -c %a " + server_.folder() + "/server.*").output, "600\n600\n");
}

TEST(Tickets, RunOutAndDoNotPileUp) {
  server::Tickets<int> brief(std::chrono::milliseconds(1));
  const std::string name = brief.Issue(1);
  EXPECT_TRUE(Eventually([&] { return !brief.Find(name); }));

  server::Tickets<int> many(std::chrono::hours(1));
  const std::string first = many.Issue(0);
  std::string last;
  for (int n = 1; n <= 5000; ++n) last = many.Issue(n);
  EXPECT_FALSE(many.Find(first));
  EXPECT_EQ(many.Take(last), 5000);
}

}  // namespace
}  // namespace test
