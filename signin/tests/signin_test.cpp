#include "signin/signin.h"

#include <openssl/hmac.h>
#include <sys/fsuid.h>

#include <QApplication>
#include <QSettings>
#include <QTcpServer>
#include <mutex>

#include "signin/tessara_auth.h"
#include "signin/waiter.h"
#include "standins/server/tests/oauth_provider.h"
#include "tests/support/recording_log.h"
#include "widgets/pages/flat_base.h"
#include "widgets/tests/host.h"

namespace {

using namespace std::chrono_literals;
using test::RunUntil;
using testing::HasSubstr;
using testing::Not;

class SignIn : public test::HostTest, public IAuthCallback_V2 {
 protected:
  SignIn() {
    OAuth2_BindLogger(&log);
    page->setWindowTitle("ADD DRIVE");
    window.AddTabContent(page);
    window.show();
  }
  ~SignIn() override {
    auth.reset();
    OAuth2_UnbindLogger();
  }

  void AuthComplete(AERROR result) override {
    const std::lock_guard lock(mutex);
    outcomes.push_back(result);
  }
  WId GetParent() override { return has_parent ? page->winId() : 0; }
  int GetBrowserFlags() override { return 0; }

  void Make(bool (*factory)(const char*, void**), const std::string& base = {}) {
    void* made = nullptr;
    ASSERT_TRUE(factory(base.c_str(), &made));
    auth = ShareRefObject(static_cast<IOAuth2_V3*>(made));
  }

  AERROR Outcome() {
    EXPECT_TRUE(RunUntil([&] {
      const std::lock_guard lock(mutex);
      return !outcomes.empty();
    }));
    auth->CancelAuth();  // Only joins the thread.
    EXPECT_EQ(outcomes.size(), 1u);
    return outcomes.empty() ? AERROR::TIMEDOUT : std::exchange(outcomes, {}).front();
  }

  std::string Result(const char* name) {
    return JsonObject(auth->ToJson())["results"].TextAt(name);
  }

  // The address that the browser was sent to, once.
  std::string Opened() {
    EXPECT_TRUE(RunUntil([&] { return !browser.opened.isEmpty(); }));
    return std::exchange(browser.opened, {}).value(0).toEncoded().toStdString();
  }

  Waiter* ShownWaitPage() {
    auto* waiter = test::Find<Waiter>(&window);
    EXPECT_TRUE(RunUntil([&] { return waiter->isVisible() && !page->isVisible(); }));
    return waiter;
  }
  bool WaitPageLeaves() {
    return RunUntil([&] { return !window.findChild<Waiter*>(); }) && page->isVisible();
  }

  test::RecordingLog log;
  test::Browser browser;
  FlatBase window;
  FlatBaseContent* const page = new FlatBaseContent;
  bool has_parent = false;
  std::mutex mutex;
  std::vector<AERROR> outcomes;
  std::shared_ptr<IOAuth2_V3> auth;
};

// A token address that says what a test wants, and shows what it was sent.
class OwnServer : public SignIn {
 protected:
  OwnServer() {
    service.OpenRoute("", "/token", [this](const fake::Request&) { return reply; });
    Make(GetOAuth2, service.url());
  }

  test::HttpReply ComeBack(const std::string& rest) {
    return test::Fetch("GET", "http://127.0.0.1:27001" + rest);
  }

  fake::Response reply = {.body = R"({"access_token": "a1", "token_type": "Bearer"})"};
  fake::Running<fake::Service> service;
};

class Broker : public SignIn {
 protected:
  Broker() { provider.RegisterAt(server, "box"); }

  void Start() {
    Make(GetOAuth2);
    auth->SetURL(URL_AUTH, (server.url() + "/oauth/").c_str());
    auth->SetURL(URL_TOKEN, (server.url() + "/token/").c_str());
    ASSERT_TRUE(auth->FromJson(R"({"args": {"type": "box", "guid": "device-1", "sso": "sso-1",
                                            "session": "session-1"}})"));
    ASSERT_TRUE(auth->DoAuth(this, true));
  }

  test::AccountServer server;
  fake::Running<fake::OAuthProvider> provider;
};

bool PortIsFree() { return QTcpServer().listen(QHostAddress::LocalHost, 27001); }

TEST_F(Broker, GivesTokensAlsoWithTheFirstPortsTakenAndRenewsThem) {
  QTcpServer squatter, squatter6;
  ASSERT_TRUE(squatter.listen(QHostAddress::LocalHost, 27001));
  const bool has_ip6 = squatter6.listen(QHostAddress::LocalHostIPv6, 27002);
  Start();
  const std::string address = Opened();
  EXPECT_THAT(address, HasSubstr(has_ip6 ? "redirect_uri=http://localhost:27003"
                                         : "redirect_uri=http://localhost:27002"));
  EXPECT_EQ(test::Browse(address).status, 200);
  ASSERT_EQ(Outcome(), AERROR::SUCCESS);
  EXPECT_EQ(Result("access_token"), "token-1");

  ASSERT_TRUE(auth->RefreshAuth());
  const std::string renewed = auth->ToJson();
  EXPECT_EQ(Result("access_token"), "token-2");
  const std::string good = Result("refresh_token");
  auth->SetResult("refresh_token", "refresh-0");
  EXPECT_FALSE(auth->RefreshAuth());
  auth->SetResult("refresh_token", good.c_str());
  EXPECT_EQ(auth->ToJson(), renewed);

  EXPECT_THAT(log.Text(), HasSubstr("Token refresh failed : "));
  for (const char* secret : {"token-1", "token-2", "refresh-", "sso-1", "session-1"})
    EXPECT_THAT(log.Text(), Not(HasSubstr(secret)));
  auth.reset();
  EXPECT_TRUE(RunUntil([] { return QApplication::topLevelWidgets().size() == 1; }));
}

TEST_F(Broker, EveryOtherEndIsAFailureThatFreesThePortAndThePage) {
  has_parent = true;
  const std::function<void()> endings[] = {[&] {
                                             provider.Deny(true);
                                             test::Browse(Opened());
                                           },
                                           [&] { auth->CancelAuth(); },
                                           [&] { ShownWaitPage()->close(); },
                                           [&] {
                                             test::Photograph(&window, "signin", "wait-page");
                                             test::Click(test::Find(&window, "back"));
                                           }};
  for (const auto& end : endings) {
    Start();
    ShownWaitPage();
    end();
    EXPECT_EQ(Outcome(), AERROR::AUTH_FAILED);
    EXPECT_TRUE(PortIsFree());
    EXPECT_TRUE(WaitPageLeaves());
  }
}

TEST_F(Broker, FailsWhenItsServerIsDownOrAStrangers) {
  has_parent = true;
  server.Stop();
  Start();
  EXPECT_EQ(Outcome(), AERROR::AUTH_FAILED);
  EXPECT_TRUE(WaitPageLeaves());
  EXPECT_TRUE(browser.opened.isEmpty());
}

TEST(Dark, WaitPage) { test::RepeatInTheDark("Broker.EveryOtherEnd*"); }

TEST_F(OwnServer, ValuesArriveWholeAndTheSecretOnlyInTheTokenRequest) {
  auth->AddArgs("email", "a+b@c");
  auth->AddArgs("name", "my höst&#1");
  auth->AddArgs("client_secret", "hush");
  auth->AddCustomArgs("a", "last");
  ASSERT_TRUE(auth->DoAuth(this, false));
  const std::string address = Opened();
  const std::string query = address.substr(address.find('?') + 1);
  EXPECT_EQ(query,
            "email=a%2Bb@c&name=my%20h%C3%B6st%26%231&redirect_uri=http://localhost:27001&a=last");

  EXPECT_EQ(ComeBack("/favicon.ico?code=x").status, 404);
  setfsuid(4711);
  EXPECT_EQ(ComeBack("/?code=of-another-user").status, 404);
  setfsuid(0);
  const test::HttpReply redirect = ComeBack("/?code=a%2Fb&bad=1=2&hostname=eu");
  EXPECT_EQ(redirect.status, 301);
  EXPECT_THAT(redirect.Header("Location"), testing::EndsWith("/auth_completed/?" + query));
  EXPECT_EQ(redirect.Header("Cache-Control"), "no-store");
  ASSERT_EQ(Outcome(), AERROR::SUCCESS);
  EXPECT_EQ(service.Requests().at(0).body,
            R"({"client_secret":"hush","code":"a%2Fb","email":"a+b@c",)"
            R"("grant_type":"authorization_code","hostname":"eu","name":"my h\u00f6st&#1",)"
            R"("redirect_uri":"http://localhost:27001"})");

  char token[2];
  int length = 1;
  EXPECT_EQ(auth->GetResult("access_token", token, &length), AERROR::INSUFFICIENT_BUFFER);
  EXPECT_EQ(auth->GetResult("access_token", token, &length), AERROR::SUCCESS);
  EXPECT_EQ(std::string(token, length), "a1");
  EXPECT_EQ(auth->GetResult("code", token, &length), AERROR::AUTH_KEY_NOT_FOUND);
}

TEST_F(OwnServer, AReplyWithoutATokenFailsAndACancelEndsTheRequest) {
  reply.body = R"({"token_type": "Bearer"})";
  ASSERT_TRUE(auth->DoAuth(this, false));
  ComeBack("/?code=1");
  EXPECT_EQ(Outcome(), AERROR::AUTH_FAILED);

  reply = fake::Response::Pending();
  Make(GetOAuth2, service.url());
  ASSERT_TRUE(auth->DoAuth(this, false));
  ComeBack("/?code=1");
  ASSERT_TRUE(RunUntil([&] { return service.PendingLongPolls() == 1; }));
  auth->CancelAuth();
  EXPECT_EQ(Outcome(), AERROR::AUTH_FAILED);
}

TEST_F(OwnServer, ManyInARowWithPagesThatVanish) {
  for (int round = 0; round < 200; ++round) {
    Make(GetOAuth2, service.url());
    ASSERT_TRUE(auth->DoAuth(this, false));
    const bool finish = round % 4 != 0;
    if (finish) {
      ASSERT_EQ(ComeBack("/?code=1").status, 301);
    } else {
      for (QWidget* top : QApplication::topLevelWidgets()) delete qobject_cast<Waiter*>(top);
    }
    ASSERT_EQ(Outcome(), finish ? AERROR::SUCCESS : AERROR::AUTH_FAILED);
  }
}

TEST_F(OwnServer, OAuth1SignsItsRequest) {
  reply.body = "oauth_token=final&oauth_token_secret=s";
  Make(GetOAuth1, service.url());
  EXPECT_FALSE(auth->FromJson("{}"));
  ASSERT_TRUE(auth->FromJson(R"({"oauth1": {"key": "k&", "secret": "k"},
      "args": {"oauth_consumer_key": "a b", "oauth_callback": "x"}})"));
  auth->SetURL(URL_TOKEN, (service.url() + "/token").c_str());
  ASSERT_TRUE(auth->DoAuth(this, false));
  ComeBack("/?oauth_token=t&oauth_verifier=v");
  ASSERT_EQ(Outcome(), AERROR::SUCCESS);
  EXPECT_EQ(Result("access_token"), "final");

  QByteArray header = service.Requests().at(0).Header("Authorization").c_str(), signature;
  ASSERT_TRUE(header.startsWith("OAuth oauth_consumer_key=\"a%20b\",oauth_nonce=\""));
  QByteArrayList signed_pairs;
  for (const QByteArray& pair : header.mid(6).replace('"', "").split(',')) {
    if (pair.startsWith("oauth_signature=")) {
      signature = QByteArray::fromBase64(QByteArray::fromPercentEncoding(pair.mid(16)));
    } else {
      signed_pairs << pair;
    }
  }
  EXPECT_TRUE(signed_pairs.contains("oauth_token=t") && signed_pairs.contains("oauth_verifier=v"));
  const QByteArray base = "GET&" + QUrl::toPercentEncoding((service.url() + "/token").c_str()) +
                          "&" + signed_pairs.join('&').toPercentEncoding();
  QByteArray expected(20, 0);
  HMAC(EVP_sha1(), "k&", 2, reinterpret_cast<const unsigned char*>(base.data()), base.size(),
       reinterpret_cast<unsigned char*>(expected.data()), nullptr);
  EXPECT_EQ(signature, expected);
}

class PushChannel : public Broker {
 protected:
  PushChannel() {
    has_parent = true;
    provider.RegisterAt(server, "login.google");
    provider.SetUser("ann@example.org");
    server.AddAccount("ann@example.org", "--social");
  }

  void Start(std::chrono::milliseconds to_connect = 30s) {
    auth = ShareRefObject<IOAuth2_V3>(new TessaraAuth("", {to_connect, 10ms}));
    auth->AddArgs("guid", "device-1");
    auth->AddCustomArgs("provider", "google");
    ASSERT_TRUE(auth->DoAuth(this, false));
  }
};

TEST_F(PushChannel, BringsTheTokenOrARefusal) {
  Start();
  const std::string address = Opened();
  test::Browse(address);
  ASSERT_EQ(Outcome(), AERROR::SUCCESS);
  EXPECT_EQ(server.Call("GET", "/api/v1/drives/", Result("token")).status, 200);
  EXPECT_THAT(log.Text(), Not(HasSubstr(Result("token"))));
  EXPECT_THAT(log.Text(), HasSubstr("&next=***'"));
  EXPECT_FALSE(auth->RefreshAuth());
  EXPECT_TRUE(WaitPageLeaves());

  provider.Deny(true);
  Start();
  test::Browse(Opened());
  EXPECT_EQ(Outcome(), AERROR::AUTH_FAILED);
}

TEST_F(PushChannel, ADeviceIsApprovedOnce) {
  provider.SetUser("two@example.org");
  server.AddAccount("two@example.org", "--two-factor");
  Start();
  test::Browse(Opened());
  EXPECT_EQ(Outcome(), AERROR::AUTH_FAILED);
  server.Approve("two@example.org");
  for (int i = 0; i < 2; ++i) {
    Start();
    test::Browse(Opened());
    EXPECT_EQ(Outcome(), AERROR::SUCCESS);
  }
}

TEST_F(PushChannel, IsCancelledAtOnceOrByItsPage) {
  Start();
  auth->CancelAuth();
  EXPECT_EQ(Outcome(), AERROR::AUTH_CANCEL);
  EXPECT_TRUE(WaitPageLeaves());
  EXPECT_TRUE(browser.opened.isEmpty());

  Start();
  Opened();
  ShownWaitPage()->close();
  EXPECT_EQ(Outcome(), AERROR::AUTH_CANCEL);
}

TEST_F(PushChannel, FailsWhenItsServerIsSilentOrGoesAway) {
  QTcpServer silent;
  ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
  QSettings().setValue("Tessara3Access/PushServer",
                       QString("ws://127.0.0.1:%1/").arg(silent.serverPort()));
  Start(50ms);
  EXPECT_EQ(Outcome(), AERROR::AUTH_FAILED);
  EXPECT_EQ(QString::fromStdString(log.Text()).count("Error : "), 3);
  EXPECT_TRUE(WaitPageLeaves());
  EXPECT_TRUE(browser.opened.isEmpty());

  QSettings().clear();
  Start();
  Opened();
  server.Stop();
  EXPECT_EQ(Outcome(), AERROR::AUTH_FAILED);

  Make(GetTSAuth);
  auth->AddCustomArgs("provider", "google");
  EXPECT_FALSE(auth->DoAuth(this, false));
}

}  // namespace
