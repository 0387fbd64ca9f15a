#include <gmock/gmock.h>

#include "common/ts_crypto.h"
#include "ui/auth/tests/scripted_backend.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/state/tests/manual_clock.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::await;
using test::ScriptedBackend;

const auto ok = ScriptedBackend::ok;
constexpr char kTfaAnswer[] = R"({"wait_for_tfa":true,"token":"T","url":"/tfa/"})";

class AuthControllerTest : public testing::Test {
 protected:
  QString stateText() const {
    const std::optional<QString> message = auth_.state().message;
    return auth_.state().toString() + (message ? " " + *message : "");
  }
  QString startLogin() {
    await(auth_.login("a+b@example.org", "p%41", true));
    return stateText();
  }
  QString resume() {
    auth_.startOver();
    test::settle();
    return stateText();
  }
  void startSocial(SocialProvider provider) {
    spawn(auth_.loginWithSocial(provider, true));
    EXPECT_TRUE(test::RunUntil([&] { return stateText().startsWith("AwaitingSocial"); }));
  }
  void social(const std::optional<QString>& message) {
    backend_.socket->send(message);
    test::settle();
  }

  test::FreshPrefs prefs_;
  test::ManualClock clock_;
  ScriptedBackend backend_{clock_};
  TokenStore& tokens_ = backend_.account.tokens;
  AuthController auth_{backend_.authNeeds()};
};

TEST_F(AuthControllerTest, SaysWhoIsAskingAndHandsTheTokenOver) {
  qputenv("LANG", "ko_KR.UTF-8");
  qunsetenv("LC_ALL");
  qunsetenv("USER");
  qputenv("LOGNAME", "ann");
  EXPECT_EQ(startLogin(), "Success()");
  const HttpRequest login = backend_.requests[0], session = backend_.requests[1];
  EXPECT_EQ(login.url, "https://api.test/api/v1/rest-auth/login/");
  EXPECT_THAT(
      *login.body,
      testing::MatchesRegex(
          "guid=desk&app=Tessara3&name=.*&version=4.0.95&os=macos&osver=.+&fcm_token=&account=ann"
          "&email=a%2Bb%40example.org&password=p%2541"));
  EXPECT_EQ(encodeQuery(session.headers),
            "Authorization=Token%20T&Orvel-Device-ID=desk&Orvel-Product=Tessara3&Orvel-Locale=ko");
  EXPECT_EQ(backend_.sent("set_tscore").at(0)["data"].ToText(),
            R"({"force":false,"remember":true,"session":"S","token":"T"})");
  qputenv("LANG", "C.UTF-8");
  EXPECT_EQ(systemOrvelLocale(), "en");

  EXPECT_FALSE(await(auth_.buildAccountConsoleUrl()));
  backend_.pages["sso_guard/"] = ok(R"({"guard":"G"})");
  EXPECT_EQ(await(auth_.buildAccountConsoleUrl())->toStdString(),
            "https://sso.test/accounts/login/?next=%2F&email=a%2Bb%40example.org&sso=" +
                tsSha3Hex("T-G"));
}

TEST_F(AuthControllerTest, EachAnswerOfTheServerHasItsState) {
  const std::tuple<const char*, HttpResponse, const char*> cases[] = {
      {"login/", {}, "Failed(network)"},
      {"login/", {503}, "Failed(network)"},
      {"login/", {401}, "Failed(loginRejected)"},
      {"login/", {407}, "Failed(proxyAuth)"},
      {"login/", ok(R"({"code":"0"})"), "Failed(network)"},
      {"login/", ok(R"({"code":0})"), "Failed(loginRejected)"},
      {"login/", ok(R"({"code":400,"msg":{"a":["x","y"],"b":2}})"),
       "Failed(loginRejected) a: x · b: 2"},
      {"login/", ok(R"({"code":400,"url":"/u","msg":["x","y"]})"), "UnsupportedAccount() x"},
      {"login/", ok(R"({"wait_for_tfa":true,"token":"T","url":""})"),
       "Failed(tfaResponseMalformed)"},
      {"products/", ok(""), "Failed(sessionMissing)"},
      {"products/", {403}, "Failed(sessionMissing)"},
      {"products/", {500}, "Failed(network)"}};
  for (const auto& [page, answer, state] : cases) {
    const HttpResponse usual = std::exchange(backend_.pages[page], answer);
    EXPECT_EQ(startLogin(), state) << answer.status << answer.body;
    backend_.pages[page] = usual;
  }
  EXPECT_FALSE(tokens_.readToken() || tokens_.readLoginEmail());
}

TEST_F(AuthControllerTest, EachAnswerOfTheAgentHasItsState) {
  auto& set_tscore = backend_.commands["set_tscore"];
  set_tscore = ScriptedBackend::unreachable;
  EXPECT_EQ(startLogin(), "Failed(agentUnreachable)");
  set_tscore = ScriptedBackend::code(-1);
  EXPECT_EQ(startLogin(), "Failed(agentRejected)");
  set_tscore = ScriptedBackend::code(-1004, R"({"err_msg":"plain"})");
  EXPECT_EQ(startLogin(), "AnotherUserLoggedIn() plain");
  await(auth_.resolveAnotherUser(true));
  EXPECT_EQ(stateText(), "Ready()");
  EXPECT_TRUE(backend_.sent("set_tscore").back().BoolAt("data/force"));
  backend_.commands["get_device_id"] = ScriptedBackend::code(-1);
  EXPECT_EQ(startLogin(), "Failed(deviceIdUnavailable)");
  EXPECT_FALSE(tokens_.readToken());
}

TEST_F(AuthControllerTest, OnlyATokenThatTheAgentDoesNotKnowIsDropped) {
  backend_.passGate();
  tokens_.writeToken("old");
  for (const auto& answer : {ScriptedBackend::code(-1), {ScriptedBackend::unreachable}}) {
    backend_.commands["query_tscore"] = answer;
    EXPECT_EQ(resume(), "Ready()");
    EXPECT_EQ(tokens_.readToken(), "old");
  }
  backend_.commands["query_tscore"] = ScriptedBackend::code(-1001);
  EXPECT_EQ(resume(), "Ready()");
  EXPECT_FALSE(tokens_.readToken() || tokens_.wasSignedOut());
  EXPECT_TRUE(backend_.sent("set_tscore").empty());

  backend_.legacy = {"old@example.org", "imported"};
  EXPECT_EQ(resume(), "Success()");
  EXPECT_EQ(backend_.sent("set_tscore").at(0).TextAt("owner"), "imported");
  EXPECT_EQ(backend_.account.lastEmail.state(), "old@example.org");
  tokens_.clear(true);
  EXPECT_EQ(resume(), "Ready()");
}

TEST_F(AuthControllerTest, AnAgentThatGetsReadyLateIsNoticed) {
  backend_.commands["get_agent_status"] = ScriptedBackend::code(3);
  backend_.gate.start();
  ASSERT_TRUE(test::RunUntil([&] { return auth_.state().checkingNetwork(); }));
  clock_.advance(130s);
  EXPECT_EQ(stateText(), "ServiceUnavailable(agentNotReady)");
  backend_.commands["get_agent_status"] = ScriptedBackend::code(6);
  clock_.advance(5s);
  EXPECT_TRUE(test::RunUntil([&] { return stateText() == "Ready()"; }));
  EXPECT_EQ(clock_.pending(), 0);
}

TEST_F(AuthControllerTest, ApprovalIsPolledForThreeMinutes) {
  backend_.pages["login/"] = ok(kTfaAnswer);
  backend_.pages["devices/"] = ok(R"({"count":2,"results":[{"is_active":true}]})");
  EXPECT_EQ(startLogin(), "AwaitingTfa(180s)");
  EXPECT_EQ(auth_.state().url, "https://sso.test/tfa/");
  clock_.advance(179s);
  EXPECT_EQ(stateText(), "AwaitingTfa(1s)");
  EXPECT_EQ(backend_.requests.size(), 1 + 59u);
  clock_.advance(1s);
  EXPECT_EQ(stateText(), "TfaExpired()");
  EXPECT_EQ(clock_.pending(), 0);

  startLogin();
  clock_.advance(7s);
  backend_.pages["devices/"] = ok(R"({"count":1,"results":[{"is_active":true}]})");
  clock_.advance(2s);
  EXPECT_EQ(stateText(), "Success()");
}

TEST_F(AuthControllerTest, TheFirstWordOfThePushChannelDecides) {
  const std::pair<std::optional<QString>, const char*> cases[] = {
      {std::nullopt, "Failed(socialFailed)"},
      {R"({"code":1,"token":"T"})", "Failed(socialFailed)"},
      {R"({"code":"00","token":"T"})", "Failed(socialFailed)"},
      {R"({"code":0})", "Failed(socialFailed)"},
      {R"({"code":0,"token":"T"})", "Success()"}};
  for (const auto& [message, state] : cases) {
    startSocial(SocialProvider::apple);
    for (const char* noise : {"no JSON", "[1]", R"({"token":"T"})"}) social(noise);
    EXPECT_EQ(stateText(), "AwaitingSocial(apple)");
    social(message);
    EXPECT_EQ(stateText(), state);
    EXPECT_TRUE(backend_.socket->closed);
  }
  EXPECT_EQ(tokens_.readLoginEmail(), "");
}

TEST_F(AuthControllerTest, ASocialSignInRunsOutAndATokenBesideACancelIsDropped) {
  startSocial(SocialProvider::google);
  EXPECT_THAT(auth_.state().url.toStdString(),
              testing::StartsWith("https://sso.test/accounts/google/login/?process=login"
                                  "&next=%2Fauth_completed%2Fk%3Fguid%3Ddesk%26app"));
  clock_.advance(300s);
  EXPECT_EQ(stateText(), "Failed(socialFailed)");

  startSocial(SocialProvider::google);
  backend_.socket->send(R"({"code":0,"token":"T"})");
  auth_.cancelSocial();
  test::settle();
  EXPECT_EQ(stateText(), "Ready()");
  EXPECT_TRUE(backend_.sent("set_tscore").empty());
}

}  // namespace
}  // namespace ui
