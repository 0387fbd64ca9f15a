#include <gmock/gmock.h>

#include "common/ts_crypto.h"
#include "ui/auth/tests/scripted_backend.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/state/tests/manual_clock.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::Await;
using test::ScriptedBackend;

const auto Ok = ScriptedBackend::Ok;
constexpr char kTfaAnswer[] = R"({"wait_for_tfa":true,"token":"T","url":"/tfa/"})";

class AuthControllerTest : public testing::Test {
 protected:
  QString State() const {
    const std::optional<QString> message = auth_.state().message;
    return auth_.state().toString() + (message ? " " + *message : "");
  }
  QString Login() {
    Await(auth_.login("a+b@example.org", "p%41", true));
    return State();
  }
  QString Resume() {
    auth_.startOver();
    test::Settle();
    return State();
  }
  void Social(const std::optional<QString>& message) {
    backend_.socket->Send(message);
    test::Settle();
  }

  test::FreshPrefs prefs_;
  test::ManualClock clock_;
  ScriptedBackend backend_{clock_};
  TokenStore& tokens_ = backend_.account.tokens;
  AuthController auth_{backend_.AuthNeeds()};
};

TEST_F(AuthControllerTest, SaysWhoIsAskingAndHandsTheTokenOver) {
  qputenv("LANG", "ko_KR.UTF-8");
  qunsetenv("LC_ALL");
  qunsetenv("USER");
  qputenv("LOGNAME", "ann");
  EXPECT_EQ(Login(), "Success()");
  const HttpRequest login = backend_.requests[0], session = backend_.requests[1];
  EXPECT_EQ(login.url, "https://api.test/api/v1/rest-auth/login/");
  EXPECT_THAT(
      *login.body,
      testing::MatchesRegex(
          "guid=desk&app=Tessara3&name=.*&version=4.0.95&os=macos&osver=.+&fcm_token=&account=ann"
          "&email=a%2Bb%40example.org&password=p%2541"));
  EXPECT_EQ(encodeQuery(session.headers),
            "Authorization=Token%20T&Orvel-Device-ID=desk&Orvel-Product=Tessara3&Orvel-Locale=ko");
  EXPECT_EQ(backend_.Sent("set_tscore").at(0)["data"].ToText(),
            R"({"force":false,"remember":true,"session":"S","token":"T"})");
  qputenv("LANG", "C.UTF-8");
  EXPECT_EQ(systemOrvelLocale(), "en");

  EXPECT_FALSE(Await(auth_.buildAccountConsoleUrl()));
  backend_.pages["sso_guard/"] = Ok(R"({"guard":"G"})");
  EXPECT_EQ(Await(auth_.buildAccountConsoleUrl())->toStdString(),
            "https://sso.test/accounts/login/?next=%2F&email=a%2Bb%40example.org&sso=" +
                tsSha3Hex("T-G"));
}

TEST_F(AuthControllerTest, EachAnswerOfTheServerHasItsState) {
  const std::tuple<const char*, HttpResponse, const char*> cases[] = {
      {"login/", {}, "Failed(network)"},
      {"login/", {503}, "Failed(network)"},
      {"login/", {401}, "Failed(loginRejected)"},
      {"login/", {407}, "Failed(proxyAuth)"},
      {"login/", Ok(R"({"code":"0"})"), "Failed(network)"},
      {"login/", Ok(R"({"code":0})"), "Failed(loginRejected)"},
      {"login/", Ok(R"({"code":400,"msg":{"a":["x","y"],"b":2}})"),
       "Failed(loginRejected) a: x · b: 2"},
      {"login/", Ok(R"({"code":400,"url":"/u","msg":["x","y"]})"), "UnsupportedAccount() x"},
      {"login/", Ok(R"({"wait_for_tfa":true,"token":"T","url":""})"),
       "Failed(tfaResponseMalformed)"},
      {"products/", Ok(""), "Failed(sessionMissing)"},
      {"products/", {403}, "Failed(sessionMissing)"},
      {"products/", {500}, "Failed(network)"}};
  for (const auto& [page, answer, state] : cases) {
    const HttpResponse usual = std::exchange(backend_.pages[page], answer);
    EXPECT_EQ(Login(), state) << answer.status << answer.body;
    backend_.pages[page] = usual;
  }
  EXPECT_FALSE(tokens_.readToken() || tokens_.readLoginEmail());
}

TEST_F(AuthControllerTest, EachAnswerOfTheAgentHasItsState) {
  auto& set_tscore = backend_.commands["set_tscore"];
  set_tscore = ScriptedBackend::Unreachable;
  EXPECT_EQ(Login(), "Failed(agentUnreachable)");
  set_tscore = ScriptedBackend::Code(-1);
  EXPECT_EQ(Login(), "Failed(agentRejected)");
  set_tscore = ScriptedBackend::Code(-1004, R"({"err_msg":"plain"})");
  EXPECT_EQ(Login(), "AnotherUserLoggedIn() plain");
  Await(auth_.resolveAnotherUser(true));
  EXPECT_EQ(State(), "Ready()");
  EXPECT_TRUE(backend_.Sent("set_tscore").back().BoolAt("data/force"));
  backend_.commands["get_device_id"] = ScriptedBackend::Code(-1);
  EXPECT_EQ(Login(), "Failed(deviceIdUnavailable)");
  EXPECT_FALSE(tokens_.readToken());
}

TEST_F(AuthControllerTest, OnlyATokenThatTheAgentDoesNotKnowIsDropped) {
  backend_.PassGate();
  tokens_.writeToken("old");
  for (const auto& answer : {ScriptedBackend::Code(-1), {ScriptedBackend::Unreachable}}) {
    backend_.commands["query_tscore"] = answer;
    EXPECT_EQ(Resume(), "Ready()");
    EXPECT_EQ(tokens_.readToken(), "old");
  }
  backend_.commands["query_tscore"] = ScriptedBackend::Code(-1001);
  EXPECT_EQ(Resume(), "Ready()");
  EXPECT_FALSE(tokens_.readToken() || tokens_.wasSignedOut());
  EXPECT_TRUE(backend_.Sent("set_tscore").empty());

  backend_.legacy = {"old@example.org", "imported"};
  EXPECT_EQ(Resume(), "Success()");
  EXPECT_EQ(backend_.Sent("set_tscore").at(0).TextAt("owner"), "imported");
  EXPECT_EQ(backend_.account.last_email.state(), "old@example.org");
  tokens_.clear(true);
  EXPECT_EQ(Resume(), "Ready()");
}

TEST_F(AuthControllerTest, AnAgentThatGetsReadyLateIsNoticed) {
  backend_.commands["get_agent_status"] = ScriptedBackend::Code(3);
  backend_.gate.start();
  ASSERT_TRUE(test::RunUntil([&] { return auth_.state().checkingNetwork(); }));
  clock_.Advance(130s);
  EXPECT_EQ(State(), "ServiceUnavailable(agentNotReady)");
  backend_.commands["get_agent_status"] = ScriptedBackend::Code(6);
  clock_.Advance(5s);
  EXPECT_TRUE(test::RunUntil([&] { return State() == "Ready()"; }));
  EXPECT_EQ(clock_.pending(), 0);
}

TEST_F(AuthControllerTest, ApprovalIsPolledForThreeMinutes) {
  backend_.pages["login/"] = Ok(kTfaAnswer);
  backend_.pages["devices/"] = Ok(R"({"count":2,"results":[{"is_active":true}]})");
  EXPECT_EQ(Login(), "AwaitingTfa(180s)");
  EXPECT_EQ(auth_.state().url, "https://sso.test/tfa/");
  clock_.Advance(179s);
  EXPECT_EQ(State(), "AwaitingTfa(1s)");
  EXPECT_EQ(backend_.requests.size(), 1 + 59u);
  clock_.Advance(1s);
  EXPECT_EQ(State(), "TfaExpired()");
  EXPECT_EQ(clock_.pending(), 0);

  Login();
  clock_.Advance(7s);
  backend_.pages["devices/"] = Ok(R"({"count":1,"results":[{"is_active":true}]})");
  clock_.Advance(2s);
  EXPECT_EQ(State(), "Success()");
}

TEST_F(AuthControllerTest, TheFirstWordOfThePushChannelDecides) {
  const std::pair<std::optional<QString>, const char*> cases[] = {
      {std::nullopt, "Failed(socialFailed)"},
      {R"({"code":1,"token":"T"})", "Failed(socialFailed)"},
      {R"({"code":"00","token":"T"})", "Failed(socialFailed)"},
      {R"({"code":0})", "Failed(socialFailed)"},
      {R"({"code":0,"token":"T"})", "Success()"}};
  for (const auto& [message, state] : cases) {
    Spawn(auth_.loginWithSocial(SocialProvider::apple, true));
    test::Settle();
    for (const char* noise : {"no JSON", "[1]", R"({"token":"T"})"}) Social(noise);
    EXPECT_EQ(State(), "AwaitingSocial(apple)");
    Social(message);
    EXPECT_EQ(State(), state);
    EXPECT_TRUE(backend_.socket->closed);
  }
  EXPECT_EQ(tokens_.readLoginEmail(), "");
}

TEST_F(AuthControllerTest, ASocialSignInRunsOutAndATokenBesideACancelIsDropped) {
  Spawn(auth_.loginWithSocial(SocialProvider::google, true));
  test::Settle();
  EXPECT_THAT(auth_.state().url.toStdString(),
              testing::StartsWith("https://sso.test/accounts/google/login/?process=login"
                                  "&next=%2Fauth_completed%2Fk%3Fguid%3Ddesk%26app"));
  clock_.Advance(300s);
  EXPECT_EQ(State(), "Failed(socialFailed)");

  Spawn(auth_.loginWithSocial(SocialProvider::google, true));
  test::Settle();
  backend_.socket->Send(R"({"code":0,"token":"T"})");
  auth_.cancelSocial();
  test::Settle();
  EXPECT_EQ(State(), "Ready()");
  EXPECT_TRUE(backend_.Sent("set_tscore").empty());
}

}  // namespace
}  // namespace ui
