// Signing in at a provider, and the other answers that come from the settings.
#include <netinet/in.h>
#include <sys/fsuid.h>
#include <sys/stat.h>

#include <list>
#include <thread>

#include "common/places.h"
#include "common/text.h"
#include "platform/loopback.h"
#include "standins/server/tests/oauth_provider.h"
#include "standins/server/tests/server_test.h"

namespace test {
namespace {

using fake::Fault;

constexpr char kListener[] = "http://localhost:27001";

class Broker : public ServerTest {
 protected:
  Broker() {
    provider_.RegisterAt(server_, "box");
    EXPECT_TRUE(listener_);
  }

  HttpReply Begin(const std::string& type, const std::string& redirect_uri) const {
    return Get("/oauth/?type=" + type +
               "&guid=desk&nonce=n1&client_id=evil&redirect_uri=" + URLEncode(redirect_uri, true));
  }
  static HttpReply Follow(const HttpReply& reply) { return Fetch("GET", reply.Header("Location")); }

  static auto AsNobody(auto act) {
    // His client, too, notes there who holds a port.
    chmod(GetSettingsPath("").c_str(), 0777);
    chmod(GetSettingsPath("port_owners.ini").c_str(), 0666);
    setfsuid(65534);
    auto result = act();
    setfsuid(0);
    return result;
  }

  // What the client's listener is given.
  fake::Fields Consent() const {
    const std::string back = Follow(Follow(Begin("box", kListener))).Header("Location");
    EXPECT_THAT(back, testing::StartsWith(kListener + std::string("/?")));
    return fake::ParseQuery(back.substr(back.find('?') + 1));
  }
  HttpReply Exchange(const std::string& code, const char* member = "hostname",
                     const char* value = "evil.example") const {
    JsonObject body = JsonOf({{"grant_type", "authorization_code"},
                              {"code", code},
                              {"type", "box"},
                              {"guid", "desk"},
                              {"nonce", "n1"},
                              {"redirect_uri", kListener}});
    body.Insert(member, value);
    return server_.Call("POST", "/token/", {}, body);
  }
  HttpReply Renew(const char* token, const char* type = "box") const {
    return server_.Call("POST", "/token/", {},
                        JsonOf({{"grant_type", "refresh_token"},
                                {"refresh_token", token},
                                {"type", type},
                                {"resource", "https://site/"}}));
  }

  // What the waiting client hears.
  JsonObject SignInSocially(const std::string& name) const {
    const JsonObject channel =
        Fetch("GET", server_.url() + "/api/v1/push_channel/", {}, {}, "the desk's own").Json();
    const std::string key = channel.TextAt("channel_lookup_key");
    EXPECT_FALSE(WebSocket(key).opened());
    ChannelClient client = WebSocket(channel.TextAt("channel_id"));
    Browse(server_.url() + "/accounts/" + name + "/login/?process=login&next=" +
           URLEncode("/auth_completed/" + key + "?guid=desk&name=Desk&", true));
    return JsonObject(client.Next());
  }

  fake::Running<fake::OAuthProvider> provider_;
  platform::UniqueFd listener_ = platform::ListenOnLoopback(27001);
};

TEST_F(Broker, ACodeIsGoodOnceAndOnlyForTheClientThatAsked) {
  fake::Fields given = Consent();
  EXPECT_EQ(given["client_id"], "client-1");
  EXPECT_EQ(provider_.Requests("GET").at(0).Query("access_type"), "offline");
  EXPECT_EQ(provider_.Requests("GET").at(0).Query("scope"), "email files");
  EXPECT_EQ(Exchange(given["code"]).body,
            R"({"access_token":"token-1","client_id":"client-1","expires_in":3600,)"
            R"("refresh_token":"refresh-1","token_type":"Bearer"})");
  EXPECT_EQ(Exchange(given["code"]).status, 400);
  provider_.RegisterAt(server_, "gdrive");
  for (const auto& [member, value] : {std::pair{"guid", "laptop"},
                                      {"type", "gdrive"},
                                      {"nonce", "of another sign-in"},
                                      {"redirect_uri", "http://localhost:27002"}}) {
    EXPECT_EQ(Exchange(Consent()["code"], member, value).status, 400) << member;
  }

  for (const char* foreign : {"http://evil.example", "http://localhost:1@evil.example", "",
                              "http://localhost:1/x", "http://localhost:1\r\nX: y"}) {
    EXPECT_EQ(Begin("box", foreign).status, 400) << foreign;
  }
  const HttpReply consent = Follow(Begin("box", kListener));
  EXPECT_EQ(Follow(consent).status, 302);
  EXPECT_EQ(Follow(consent).status, 400) << "a state was good twice";
  provider_.Deny(true);
  EXPECT_EQ(Consent()["error"], "access_denied");
}

TEST_F(Broker, OfAKnownServiceOnlyTheClientIsMissing) {
  const struct {
    const char *type, *site, *words;
    bool takes_pkce_with_secret;
  } cases[] = {{"gdrive", "https://accounts.google.com/", "access_type=offline", true},
               {"google_photo", "https://accounts.google.com/", "photoslibrary.appendonly", true},
               {"dropbox", "https://www.dropbox.com/", "token_access_type=offline", false},
               {"onedrive_v2", "https://login.microsoftonline.com/", "offline_access", true},
               {"sharepoint", "https://login.microsoftonline.com/", "Sites.ReadWrite.All", true}};
  for (const auto& [type, site, words, takes_pkce_with_secret] : cases) {
    SCOPED_TRACE(type);
    EXPECT_THAT(Begin(type, kListener).body,
                testing::AllOf(HasSubstr(string_format("[%s]\n    CLIENT_ID=", type)),
                               HasSubstr("/oauth/callback/"), HasSubstr("<a href=\"https://"),
                               Not(HasSubstr("_URL="))));
    server_.Set(type, "CLIENT_ID", "mine");
    EXPECT_THAT(
        Begin(type, kListener).Header("Location"),
        testing::AllOf(testing::StartsWith(site), HasSubstr(words), HasSubstr("client_id=mine"),
                       HasSubstr("&code_challenge="), Not(HasSubstr("+"))));
    server_.Set(type, "CLIENT_SECRET", "secret");
    const std::string address = Begin(type, kListener).Header("Location");
    EXPECT_EQ(address.find("code_challenge") != address.npos, takes_pkce_with_secret);
  }
  EXPECT_THAT(Begin("login", kListener).body, HasSubstr("AUTHORIZE_URL="));
}

TEST_F(Broker, AFailureIsToldWhereTheUserWaits) {
  const std::tuple<int, const char*, const char*, const char*> cases[] = {
      {401, R"({"error":"invalid_client","error_description":"AADSTS7000215: secret"})",
       "invalid_client", "AADSTS7000215"},
      {400, R"({"error":"invalid_grant","error_description":"Too late"})", "invalid_grant",
       "Too late"},
      {200, R"({"access_token":"a","expires_in":14400})", "no_refresh_token", "offline"},
      {503, "", "server_error", "does not answer"}};
  for (const auto& [status, answer, error, reason] : cases) {
    provider_.Script({"POST"}, Fault::Answer({.status = status, .body = answer}));
    fake::Fields told = Consent();
    EXPECT_EQ(told["error"], error);
    EXPECT_THAT(told["error_description"], HasSubstr(reason));
    EXPECT_EQ(told.count("code"), 0u);
  }
  // Where tokens don't end there is nothing to renew.
  provider_.Script({"POST"}, Fault::Answer({.body = R"({"access_token":"for ever"})"}));
  EXPECT_EQ(Exchange(Consent()["code"]).Json().TextAt("access_token"), "for ever");
}

// Every user of the machine can send the others a link to this server.
TEST_F(Broker, NoLinkLeadsACodeFromOneUserToAnother) {
  EXPECT_EQ(AsNobody([&] { return Follow(Follow(Begin("box", kListener))); }).status, 403)
      << "his browser brought a code to this user's port";
  const HttpReply his_consent = AsNobody([&] { return Follow(Begin("box", kListener)); });
  EXPECT_EQ(Follow(his_consent).status, 400) << "his storage was planted";

  listener_.reset();
  EXPECT_EQ(Follow(Follow(Begin("box", kListener))).status, 403);
  listener_ = AsNobody([] { return platform::ListenOnLoopback(27001); });
  EXPECT_EQ(Follow(Follow(Begin("box", kListener))).status, 403);
  // Browsers try ::1 first.
  listener_ = platform::ListenOnLoopback(27001);
  const platform::UniqueFd other = AsNobody([] {
    platform::UniqueFd socket6(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in6 address{AF_INET6, htons(27001), 0, IN6ADDR_LOOPBACK_INIT};
    if (bind(socket6.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
      EXPECT_EQ(listen(socket6.get(), 1), 0);
    }
    return socket6;
  });
  EXPECT_EQ(Follow(Follow(Begin("box", kListener))).status, 403);
  EXPECT_EQ(provider_.Count("POST"), 0u);
}

TEST_F(Broker, TheAccountsRegionGivesTheTokensButOnlyANeighbourHearsTheSecret) {
  provider_.RegisterAt(server_, "pcloud");
  std::string token_url = provider_.url() + "/token";
  const std::string known = "api.pcloud.localhost";
  token_url.replace(token_url.find("127.0.0.1"), std::string_view("127.0.0.1").size(), known);
  server_.Set("pcloud", "TOKEN_URL", token_url);
  const std::pair<const char*, std::string> cases[] = {
      {"eapi.pcloud.localhost", "eapi.pcloud.localhost"},
      {"evil.localhost", known},
      {"evil.localhost/x.pcloud.localhost", known},
      {"", known}};
  for (const auto& [told, asked] : cases) {
    provider_.SetRegion("2", told);
    provider_.ForgetRequests();
    const std::string back = Follow(Follow(Begin("pcloud", kListener))).Header("Location");
    const std::string code = fake::ParseQuery(back.substr(back.find('?') + 1))["code"];
    EXPECT_EQ(Exchange(code, "type", "pcloud").Json().TextAt("locationid"), "2") << told;
    EXPECT_THAT(provider_.Requests("POST").at(0).Header("Host"), testing::StartsWith(asked + ":"));
  }
}

TEST_F(Broker, ARenewalTellsARefusalFromAnOutage) {
  EXPECT_EQ(Renew("refresh-1", "crate;box").Json().TextAt("refresh_token"), "refresh-2");
  EXPECT_EQ(fake::ParseQuery(provider_.Requests("POST").at(0).body)["resource"], "https://site/");
  EXPECT_EQ(Renew("refresh-1").status, 400);
  provider_.RegisterAt(server_, "login.google");
  EXPECT_EQ(Renew("refresh-2", "login.google").status, 400);
  const std::pair<Fault, int> cases[] = {
      {Fault::Status(401), 400},
      {Fault::Answer({.body = R"({"error": "no"})"}), 400},
      {Fault::Answer({.status = 401, .body = R"({"error":"invalid_client"})"}), 502},
      {Fault::Status(503), 502},
      {Fault::Status(429), 502},
      {Fault::Status(307, {{"Location", "/token"}}), 502},
      {Fault::Answer({.body = "<html>"}), 502},
      {Fault::Drop(), 502}};
  for (const auto& [fault, status] : cases) {
    provider_.Script({}, fault);
    EXPECT_EQ(Renew("refresh-2").status, status);
  }

  provider_.ForgetRequests();
  provider_.Script({}, Fault::Hang());
  std::thread waiting([&] { EXPECT_EQ(Renew("refresh-2").status, 502); });
  EXPECT_TRUE(Eventually([&] { return provider_.Count() == 1; }));
  EXPECT_EQ(Renew("refresh-2").status, 200) << "a silent provider holds up the others";
  // Nor do idlers push that request out: its answer may hold the only good refresh token.
  std::list<RawClient> idlers;
  for (int n = 0; n < 300; ++n) idlers.emplace_back(server_.port());
  idlers.front().ReadToEnd();
  provider_.Stop();
  waiting.join();
  EXPECT_EQ(Renew("refresh-3").status, 502);
}

TEST_F(Broker, ASocialSignInNeedsAVerifiedAddressOfAnAccount) {
  const std::string failed = R"({"code":"1"})";
  server_.AddAccount(kAnn, "--social");
  provider_.RegisterAt(server_, "login.google");
  provider_.SetUser("Ann@example.org");
  const JsonObject outcome = SignInSocially("google");
  EXPECT_EQ(outcome["code"].ToText(), R"("0")");
  EXPECT_EQ(Get("/api/devices/?guid=desk", outcome.TextAt("token")).Json().NumberAt("count"), 1);

  EXPECT_EQ(SignInSocially("apple").ToText(), failed);
  provider_.Script({"POST"}, Fault::Status(500));
  EXPECT_EQ(SignInSocially("google").ToText(), failed);
  provider_.SetUser(kAnn, /*verified=*/false);
  EXPECT_EQ(SignInSocially("google").ToText(), failed);
  provider_.SetUser(kBob);
  EXPECT_EQ(SignInSocially("google").ToText(), failed);
  server_.AddAccount(kBob, "--two-factor");
  EXPECT_EQ(SignInSocially("google").ToText(), failed) << "the second factor was skipped";
  server_.Approve(kBob);
  EXPECT_TRUE(SignInSocially("google").Find("token"));
  provider_.Deny(true);
  EXPECT_EQ(SignInSocially("google").ToText(), failed);
  EXPECT_EQ(Get("/accounts/google/login/?next=/auth_completed/made-up%3Fguid=x").status, 400);
}

TEST_F(Broker, ATokenGoesOutOnlyWhenTheUserKnowsTheDevice) {
  server_.AddAccount(kAnn, "--social");
  provider_.RegisterAt(server_, "login.google");
  provider_.SetUser(kAnn);
  const auto ask = [&] { return Get("/api/v1/push_channel/").Json(); };
  const auto begin = [&](const JsonObject& channel) {
    const std::string key = channel.TextAt("channel_lookup_key");
    return Get("/accounts/google/login/?next=" +
               URLEncode("/auth_completed/" + key + "?guid=x&name=<b>Bob's%0Alaptop&", true));
  };
  EXPECT_EQ(begin(AsNobody(ask)).status, 400) << "the client is another user's";

  const JsonObject channel = ask();
  ChannelClient stranger = WebSocket(channel.TextAt("channel_id"));
  const HttpReply page = Follow(Follow(begin(channel)));
  EXPECT_THAT(page.body, testing::AllOf(HasSubstr(kAnn), HasSubstr("&lt;b&gt;Bob's laptop\n")));
  EXPECT_EQ(page.Header("X-Frame-Options"), "DENY");
  EXPECT_EQ(server_.Call("POST", "/accounts/confirm/", {}, JsonOf({{"ticket", ""}})).status, 400);
  constexpr int kPing = 9;
  stranger.SendFrame(kPing, "");
  EXPECT_EQ(stranger.Next(), "pong") << "the token was there first";
}

TEST_F(Broker, OnlyItsOwnClientWithWebHooksIsToldNotToPoll) {
  const auto owner = [&](const std::string& id) {
    return Get("/api/v1/check_oauth_client_id/?drive_type=box&oauth_client_id=" + id).body;
  };
  EXPECT_THAT(owner("client-1"), HasSubstr("user"));
  server_.Set("box", "WEBHOOKS", "1");
  EXPECT_THAT(owner("client-2"), HasSubstr("user"));
  EXPECT_EQ(owner("client-1"), R"({"client_id":"client-1","drive_type":"box","owner":"system"})");
}

using Versions = ServerTest;

TEST_F(Versions, ABetaIsOfferedOnlyToWhoWantsOne) {
  const std::string token = server_.NewUser(kAnn);
  const auto ask = [&](const std::string& rest) {
    return Get("/api/v1/version/Tessara3/" + rest, token).Json();
  };
  EXPECT_EQ(ask("latest/?include_beta=true").TextAt("version"), kProductVersion);
  server_.Set("RELEASE", "VERSION", "4.1.0");
  server_.Set("RELEASE", "DOWNLOAD_URL", "https://example.org/4.1.0");
  EXPECT_EQ(ask("latest/?include_beta=false").TextAt("download_url"), "https://example.org/4.1.0");
  server_.Set("RELEASE", "BETA", "1");
  EXPECT_EQ(ask("latest/?include_beta=false").TextAt("version"), kProductVersion);
  EXPECT_EQ(ask("latest/?include_beta=true").TextAt("version"), "4.1.0");
  EXPECT_TRUE(ask("4.1.0/").BoolAt("is_beta"));
  const JsonObject running = ask(kProductVersion + std::string("/"));
  EXPECT_FALSE(running.BoolAt("is_beta", true));
  EXPECT_THAT(Browse(running.TextAt("release_note_url")).body, HasSubstr(kProductVersion));
}

}  // namespace
}  // namespace test
