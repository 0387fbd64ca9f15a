#include <sys/fsuid.h>

#include <QTcpServer>
#include <QUrlQuery>

#include "common/scope_exit.h"
#include "connectors/box/tests/fake_box.h"
#include "standins/server/tests/oauth_provider.h"
#include "ui/net/app_web_socket.h"
#include "ui/screens/wizard/tests/wizard_test.h"
#include "ui/state/worker.h"

namespace test {
namespace {

using testing::HasSubstr;
using testing::Not;

// Before the service, which inherits the fake's address.
struct Cloud {
  fake::Running<fake::Box> box_;
  fake::Running<fake::OAuthProvider> provider_{&box_};
};

class OAuth : public Cloud, public WizardTest {
 protected:
  OAuth() {
    provider_.RegisterAt(system_.server, "box");
    for (const char* name : {"/1", "/2"}) box_.tree().Put(name, name);
  }

  // Gives the address that the browser was sent to.
  QString Connect() {
    desktop_.addresses.clear();
    Press("driveAdd.connect");
    ui().WaitUntil("the browser", [&] { return !desktop_.addresses.empty(); });
    return desktop_.addresses[0];
  }
  static std::string RedirectOf(const QString& address) {
    return QUrlQuery(QUrl(address))
        .queryItemValue("redirect_uri", QUrl::FullyDecoded)
        .toStdString();
  }
  // On a worker: the wizard answers on this thread.
  static HttpReply Visit(const std::string& address) {
    return Await(ui::RunOnWorker([address] { return Browse(address); }));
  }
  void SignIn() {
    EXPECT_EQ(Visit(Connect().toStdString()).status, 200);
    AwaitConnected();
  }
  void AddBox() {
    Begin("box");
    SignIn();
    Save();
  }
  std::string StoredRefreshToken() {
    const JsonObject record = Record("Box");
    return record.TextAt("protocol_info/refresh_token",
                         record.TextAt("connect_info/results/refresh_token"));
  }
};

TEST_F(OAuth, ARedirectSignsInAndTheDriveOutlivesItsFirstToken) {
  Begin("box");
  const std::string port = RedirectOf(Connect());
  ui().Wait("driveAdd.authWait");
  EXPECT_FALSE(ui().Has("driveAdd.submit"));
  Picture("oauth-wait");
  // Another user who had the port there would get the code: browsers try that address first.
  EXPECT_FALSE(QTcpServer().listen(QHostAddress::LocalHostIPv6, QUrl(port.c_str()).port()));
  // Nor does a code count that another user brings.
  auto plant = [port] {
    setfsuid(4711);
    const ScopeExit back([] { setfsuid(0); });
    return Fetch("GET", port + "/?code=planted").status;
  };
  EXPECT_EQ(Await(ui::RunOnWorker(plant)), 0);
  EXPECT_EQ(Visit(port + "/favicon.ico").status, 404);
  EXPECT_EQ(Visit(port + "/?code=").status, 404);
  Press("driveAdd.cancel");
  EXPECT_FALSE(ui().Has("driveAdd.error"));
  EXPECT_EQ(Visit(port + "/").status, 0);

  SignIn();
  Picture("oauth-connected");
  Save();
  const std::string path = Mount("Box");
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(path + "/1"), "/1");
  EXPECT_THAT(log_.Text(), Not(testing::ContainsRegex("token-1|refresh-1")));
}

// The stand-in server sends no code on the push channel.
TEST_F(OAuth, APushMessageAloneSignsIn) {
  struct Socket : ui::AppWebSocket {
    ui::Task<std::optional<QString>> next() override {
      return junk.empty() ? message.Wait() : ui::Ready(std::optional(junk.takeFirst()));
    }
    void close() override { closed = true; }
    QStringList junk{"no JSON", "{\"code\": \"\uFFFD\"}", R"({"code": "0"})", R"({"code": 7})",
                     "[]"};
    ui::Completer<std::optional<QString>> message;
    bool closed = false;
  };
  const auto socket = std::make_shared<Socket>();
  wizard().oauth.openSocket = [socket](QUrl) {
    return ui::Ready<std::shared_ptr<ui::AppWebSocket>>(socket);
  };
  Begin("box");
  std::string address = Connect().toStdString();
  const std::string port = RedirectOf(address.c_str());
  for (int hop = 0; hop < 5 && !address.starts_with(port); ++hop) {
    address = Fetch("GET", address).Header("Location");
  }
  const QString code = QUrlQuery(QUrl(address.c_str())).queryItemValue("code", QUrl::FullyDecoded);
  socket->message.Complete(R"({"code": ")" + code + R"("})");
  AwaitConnected();
  EXPECT_TRUE(socket->closed);
  EXPECT_EQ(Visit(port + "/").status, 0);
}

TEST_F(OAuth, EveryFailureEndsTheWait) {
  const auto expect_failure = [&](const char* logged) {
    ui().WaitText("driveAdd.error", "Could not finish signing in. Please try again.");
    EXPECT_TRUE(log_.Has(logged)) << logged;
  };
  Begin("box");
  provider_.Deny(true);
  Visit(Connect().toStdString());
  expect_failure("인증이 거절되었습니다");
  Visit(RedirectOf(Connect()) + "/?code=planted");
  expect_failure("토큰 교환에 실패했습니다 (4");
  desktop_.opens = false;
  Connect();
  expect_failure("브라우저를 열지 못했습니다");
  desktop_.opens = true;
  wizard().oauth.waitLimit = std::chrono::milliseconds(1);
  Connect();
  expect_failure("인증 대기 시간이 지났습니다");

  // Cancel does not wait for a silent server, and no browser opens afterwards.
  desktop_.addresses.clear();
  system_.server.Freeze();
  Press("driveAdd.connect");
  Press("driveAdd.back");
  EXPECT_TRUE(state().in<ui::DriveAddReady>());
  system_.server.Stop();
  ui().WaitUntil("the request's end", [&] { return log_.Has("push 채널을 열지 못했다"); });
  EXPECT_TRUE(desktop_.addresses.empty());
}

TEST_F(OAuth, AnotherStorageGetsNeitherTheTokensNorTheUntickedBox) {
  const Server server(ServerKind::kApache);
  Begin("box");
  ui().Click("driveAdd.saveAuth");
  box_.Script({"GET", ""}, fake::Fault::Status(403));
  Visit(Connect().toStdString());
  ui().Wait("driveAdd.error");
  Choose("dav");
  FillSignIn(Address(server));
  Submit();
  AwaitConnected();
  Save();
  Mount("WebDAV");
}

TEST_F(OAuth, AnEditRenewsAnExpiredTokenWithoutABrowser) {
  AddBox();
  desktop_.addresses.clear();
  box_.ExpireToken();
  Edit("Box");
  AwaitConnected();
  ui().Click("driveAdd.cancel");
  ui().Wait("drives.page");
  EXPECT_EQ(StoredRefreshToken(), box_.refresh_token());

  // Where the service does not renew it, the wizard does.
  box_.ExpireToken();
  const auto real = wizard().repository.calls.create;
  wizard().repository.calls.create = [&, real](auto request) {
    return log_.Has("무음 갱신 성공") ? real(request) : ui::Ready(ui::ProtocolCreateRaw{-1});
  };
  Edit("Box");
  AwaitConnected();
  EXPECT_EQ(StoredRefreshToken(), box_.refresh_token());
  EXPECT_TRUE(desktop_.addresses.empty());

  // Mounted meanwhile, it gets newer ones still.
  const std::string id = Row("Box").section('.', 2).toStdString();
  const std::string path = system_.agent.Mount(Token(), id);
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(path + "/1"), "/1");
  ASSERT_TRUE(Eventually([&] { return StoredRefreshToken() == box_.refresh_token(); }));
  ui().Click("driveAdd.color.pink");
  Save();
  EXPECT_EQ(Record("Box").TextAt("color"), "pink");
  EXPECT_EQ(Record("Box").TextAt("connect_info/results/refresh_token"), box_.refresh_token());
  system_.agent.Unmount(Token(), id);
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(system_.agent.Mount(Token(), id) + "/2"), "/2");
}

TEST_F(OAuth, TokensThatAnEditsTestRenewsNeedNeitherSaveNorCancel) {
  AddBox();
  box_.ExpireToken();
  Edit("Box");
  AwaitConnected();
  Press("driveAdd.disconnect");
  Save();
  EXPECT_EQ(StoredRefreshToken(), box_.refresh_token());

  // A mount while the page is open, whose still newer tokens then survive Save.
  box_.ExpireToken();
  Edit("Box");
  AwaitConnected();
  const std::string path = system_.agent.Mount(Token(), Row("Box").section('.', 2).toStdString());
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(path + "/1"), "/1");
  ASSERT_TRUE(Eventually([&] { return StoredRefreshToken() == box_.refresh_token(); }));
  Save();
  EXPECT_EQ(StoredRefreshToken(), box_.refresh_token());
}

TEST_F(OAuth, TokensThatAListingRenewsAreKept) {
  AddBox();
  Edit("Box");
  AwaitConnected();
  box_.ExpireToken();
  Press("driveAdd.browse");
  ui().WaitUntil("the listing", [&] { return !ui().Keys("driveAdd.folder.row.").empty(); });
  ui().WaitUntil("the tokens", [&] { return StoredRefreshToken() == box_.refresh_token(); });
}

TEST_F(OAuth, TokensThatAListingRenewsAfterThePageHasGoneAreKept) {
  const auto leave_during_listing = [&](const char* button) {
    std::atomic<bool> listing = false, left = false;
    box_.ExpireToken();
    box_.Script({"GET", "/items"}, fake::Fault::Before([&] {
                  listing = true;
                  left.wait(false);
                }));
    Press("driveAdd.browse");
    ui().WaitUntil("the listing", [&] { return listing.load(); });
    Press("driveAdd.back");
    ui().Click(button);
    ui().Wait("drives.page");
    left = true;
    left.notify_all();
    ui().WaitUntil("the tokens", [&] { return StoredRefreshToken() == box_.refresh_token(); });
  };
  Begin("box");
  SignIn();
  leave_during_listing("driveAdd.submit");
  Edit("Box");
  AwaitConnected();
  leave_during_listing("driveAdd.cancel");
}

TEST_F(OAuth, AProxyThatRefusesTheExchangeIsNamed) {
  const Server proxy(ServerKind::kHttpProxy, {{"AUTH", "1"}});
  const ui::ProxyRouteHolder route(
      ui::AppProxyRoute::proxy({Address(proxy), Address(proxy)}, "peer:wrong"));
  wizard().oauth.client = ui::newAppRequestClient(route);
  wizard().oauth.brokerBase = "https://broker.example";  // A loopback host needs no proxy.
  Begin("box");
  const std::string port = RedirectOf(Connect());
  auto redirect = [port] { return Fetch("GET", port + "/?code=c"); };
  EXPECT_EQ(Await(ui::RunOnWorker(redirect)).status, 301);
  ui().WaitText("driveAdd.error", "Proxy password needed — enter it again in Proxy settings.");
}

TEST_F(OAuth, TokensThatComeAfterTheEditHasEndedAreKept) {
  AddBox();
  int kept = 0;
  for (const char* button : {"driveAdd.cancel", "driveAdd.submit"}) {
    box_.ExpireToken();
    box_.Freeze();
    Edit("Box");
    ui().Wait("driveAdd.connecting");
    ui().Click("driveAdd.color.pink");
    ui().Click(button);
    ui().Wait("drives.page");
    box_.Thaw();
    ++kept;
    ui().WaitUntil("the tokens", [&] { return log_.Count("늦게 갱신된 토큰을 저장했다") == kept; });
    EXPECT_EQ(StoredRefreshToken(), box_.refresh_token());
  }
  EXPECT_EQ(Record("Box").TextAt("color"), "pink");
}

TEST_F(OAuth, TheBrowserRenewsATokenOrSignsInAgain) {
  AddBox();
  desktop_.addresses.clear();
  box_.ExpireToken();
  OpenInBrowser("Box");
  ui().Wait("browse.row.1");
  EXPECT_TRUE(desktop_.addresses.empty());

  JsonObject record = Record("Box");
  record.Insert("protocol_info", JsonObject::GetEmptyObject());
  record.Insert("connect_info",
                JsonObject(R"({"results": {"access_token": "a", "token_type": "Bearer",
                                                           "refresh_token": "spent"}})"));
  record["mount_info"].Insert("name", "Spent");
  system_.agent.AddDrive(Token(), record);
  OpenInBrowser("Spent");
  ui().WaitUntil("the web browser", [&] { return !desktop_.addresses.empty(); });
  Visit(desktop_.addresses[0].toStdString());
  ui().Wait("browse.row.1");
}

TEST_F(OAuth, TheBrowserSaysWhatAnExpiredTokenHasCutShort) {
  AddBox();
  desktop_.addresses.clear();
  OpenInBrowser("Box");
  ui().Click("browse.row.1");
  ui().Click("browse.toolbar.delete");
  box_.ExpireToken();
  ui().Click("browse.delete.ok");
  ui().Wait("browse.reauth.redo");
  EXPECT_TRUE(ui().Has("browse.row.1") && desktop_.addresses.empty());
  EXPECT_EQ(StoredRefreshToken(), box_.refresh_token());
}

// The user may have signed in as somebody else by mistake.
TEST_F(OAuth, ANewSignInCountsOnlyWhenItIsSaved) {
  AddBox();
  for (const char* button : {"driveAdd.submit", "driveAdd.cancel"}) {
    Edit("Box");
    AwaitConnected();
    const std::string stored = StoredRefreshToken();
    Press("driveAdd.disconnect");
    box_.ExpireToken();
    SignIn();
    ui().Click(button);
    ui().Wait("drives.page");
    const bool saved = button == std::string("driveAdd.submit");
    EXPECT_EQ(StoredRefreshToken(), saved ? box_.refresh_token() : stored) << button;
  }

  Edit("Box");
  ui().Wait("driveAdd.error");  // The fake takes only its newest token.
  SignIn();
  ui().Click("driveAdd.saveAuth");
  Save();
  EXPECT_THAT(Record("Box").ToText(), Not(HasSubstr("_token")));
  for (const char* button : {"driveAdd.cancel", "driveAdd.submit"}) {
    Edit("Box");
    SignIn();
    ui().Click(button);
    ui().Wait("drives.page");
    EXPECT_THAT(Record("Box").ToText(), Not(HasSubstr("_token"))) << button;
  }
}

}  // namespace
}  // namespace test
