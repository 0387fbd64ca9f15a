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
class Cloud {
 protected:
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
  QString connect() {
    desktop_.addresses.clear();
    press("driveAdd.connect");
    ui().waitUntil("the browser", [&] { return !desktop_.addresses.empty(); });
    return desktop_.addresses[0];
  }
  static std::string redirectOf(const QString& address) {
    return QUrlQuery(QUrl(address))
        .queryItemValue("redirect_uri", QUrl::FullyDecoded)
        .toStdString();
  }
  // On a worker: the wizard answers on this thread.
  static HttpReply visit(const std::string& address) {
    return await(ui::runOnWorker([address] { return Browse(address); }));
  }
  void signIn() {
    EXPECT_EQ(visit(connect().toStdString()).status, 200);
    awaitConnected();
  }
  void addBox() {
    begin("box");
    signIn();
    save();
  }
  std::string storedRefreshToken() {
    const JsonObject record = recordOf("Box");
    return record.TextAt("protocol_info/refresh_token",
                         record.TextAt("connect_info/results/refresh_token"));
  }
};

TEST_F(OAuth, ARedirectSignsInAndTheDriveOutlivesItsFirstToken) {
  begin("box");
  const std::string port = redirectOf(connect());
  ui().wait("driveAdd.authWait");
  EXPECT_FALSE(ui().has("driveAdd.submit"));
  picture("oauth-wait");
  // Another user who had the port there would get the code: browsers try that address first.
  EXPECT_FALSE(QTcpServer().listen(QHostAddress::LocalHostIPv6, QUrl(port.c_str()).port()));
  // Nor does a code count that another user brings.
  auto plant = [port] {
    setfsuid(4711);
    const ScopeExit back([] { setfsuid(0); });
    return Fetch("GET", port + "/?code=planted").status;
  };
  EXPECT_EQ(await(ui::runOnWorker(plant)), 0);
  EXPECT_EQ(visit(port + "/favicon.ico").status, 404);
  EXPECT_EQ(visit(port + "/?code=").status, 404);
  press("driveAdd.cancel");
  EXPECT_FALSE(ui().has("driveAdd.error"));
  EXPECT_EQ(visit(port + "/").status, 0);

  signIn();
  picture("oauth-connected");
  save();
  const std::string path = mount("Box");
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(path + "/1"), "/1");
  EXPECT_THAT(log_.text(), Not(testing::ContainsRegex("token-1|refresh-1")));
}

// The stand-in server sends no code on the push channel.
TEST_F(OAuth, APushMessageAloneSignsIn) {
  struct Socket : ui::AppWebSocket {
    ui::Task<std::optional<QString>> next() override {
      return junk.empty() ? message.wait() : ui::readyTask(std::optional(junk.takeFirst()));
    }
    void close() override { closed = true; }
    QStringList junk{"no JSON", "{\"code\": \"\uFFFD\"}", R"({"code": "0"})", R"({"code": 7})",
                     "[]"};
    ui::Completer<std::optional<QString>> message;
    bool closed = false;
  };
  const auto socket = std::make_shared<Socket>();
  wizard().oauth.openSocket = [socket](QUrl) {
    return ui::readyTask<std::shared_ptr<ui::AppWebSocket>>(socket);
  };
  begin("box");
  std::string address = connect().toStdString();
  const std::string port = redirectOf(address.c_str());
  for (int hop = 0; hop < 5 && !address.starts_with(port); ++hop) {
    address = Fetch("GET", address).Header("Location");
  }
  const QString code = QUrlQuery(QUrl(address.c_str())).queryItemValue("code", QUrl::FullyDecoded);
  socket->message.complete(R"({"code": ")" + code + R"("})");
  awaitConnected();
  EXPECT_TRUE(socket->closed);
  EXPECT_EQ(visit(port + "/").status, 0);
}

TEST_F(OAuth, EveryFailureEndsTheWait) {
  const auto expect_failure = [&](const char* logged) {
    ui().waitText("driveAdd.error", "Could not finish signing in. Please try again.");
    EXPECT_TRUE(log_.has(logged)) << logged;
  };
  begin("box");
  provider_.Deny(true);
  visit(connect().toStdString());
  expect_failure("인증이 거절되었습니다");
  visit(redirectOf(connect()) + "/?error=invalid_client&error_description=Wrong+secret.");
  ui().waitText("driveAdd.error", "Could not finish signing in. Please try again. Wrong secret.");
  visit(redirectOf(connect()) + "/?code=planted");
  expect_failure("토큰 교환에 실패했습니다 (4");
  desktop_.opens = false;
  connect();
  expect_failure("브라우저를 열지 못했습니다");
  desktop_.opens = true;
  wizard().oauth.waitLimit = std::chrono::milliseconds(1);
  connect();
  expect_failure("인증 대기 시간이 지났습니다");

  // Cancel does not wait for a silent server, and no browser opens afterwards.
  desktop_.addresses.clear();
  system_.server.Freeze();
  press("driveAdd.connect");
  press("driveAdd.back");
  EXPECT_TRUE(state().in<ui::DriveAddReady>());
  system_.server.Stop();
  ui().waitUntil("the request's end", [&] { return log_.has("push 채널을 열지 못했다"); });
  EXPECT_TRUE(desktop_.addresses.empty());
}

TEST_F(OAuth, AnotherStorageGetsNeitherTheTokensNorTheUntickedBox) {
  const Server server(ServerKind::kApache);
  begin("box");
  ui().click("driveAdd.saveAuth");
  box_.Script({"GET", ""}, fake::Fault::Status(403));
  visit(connect().toStdString());
  ui().wait("driveAdd.error");
  choose("dav");
  fillSignIn(addressOf(server));
  submit();
  awaitConnected();
  save();
  mount("WebDAV");
}

TEST_F(OAuth, AnEditRenewsAnExpiredTokenWithoutABrowser) {
  addBox();
  desktop_.addresses.clear();
  box_.ExpireToken();
  edit("Box");
  awaitConnected();
  ui().click("driveAdd.cancel");
  ui().wait("drives.page");
  EXPECT_EQ(storedRefreshToken(), box_.refresh_token());

  // Where the service does not renew it, the wizard does.
  box_.ExpireToken();
  const auto real = wizard().repository.calls.create;
  wizard().repository.calls.create = [&, real](auto request) {
    return log_.has("무음 갱신 성공") ? real(request) : ui::readyTask(ui::ProtocolCreateRaw{-1});
  };
  edit("Box");
  awaitConnected();
  EXPECT_EQ(storedRefreshToken(), box_.refresh_token());
  EXPECT_TRUE(desktop_.addresses.empty());

  // Mounted meanwhile, it gets newer ones still.
  const std::string id = rowKeyOf("Box").section('.', 2).toStdString();
  const std::string path = system_.agent.Mount(token(), id);
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(path + "/1"), "/1");
  ASSERT_TRUE(Eventually([&] { return storedRefreshToken() == box_.refresh_token(); }));
  ui().click("driveAdd.color.pink");
  save();
  EXPECT_EQ(recordOf("Box").TextAt("color"), "pink");
  EXPECT_EQ(recordOf("Box").TextAt("connect_info/results/refresh_token"), box_.refresh_token());
  system_.agent.Unmount(token(), id);
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(system_.agent.Mount(token(), id) + "/2"), "/2");
}

TEST_F(OAuth, TokensThatAnEditsTestRenewsNeedNeitherSaveNorCancel) {
  addBox();
  box_.ExpireToken();
  edit("Box");
  awaitConnected();
  press("driveAdd.disconnect");
  save();
  EXPECT_EQ(storedRefreshToken(), box_.refresh_token());

  // A mount while the page is open, whose still newer tokens then survive Save.
  box_.ExpireToken();
  edit("Box");
  awaitConnected();
  const std::string path =
      system_.agent.Mount(token(), rowKeyOf("Box").section('.', 2).toStdString());
  box_.ExpireToken();
  EXPECT_EQ(ReadFile(path + "/1"), "/1");
  ASSERT_TRUE(Eventually([&] { return storedRefreshToken() == box_.refresh_token(); }));
  save();
  EXPECT_EQ(storedRefreshToken(), box_.refresh_token());
}

TEST_F(OAuth, TokensThatAListingRenewsAreKept) {
  addBox();
  edit("Box");
  awaitConnected();
  box_.ExpireToken();
  press("driveAdd.browse");
  ui().waitUntil("the listing", [&] { return !ui().keys("driveAdd.folder.row.").empty(); });
  ui().waitUntil("the tokens", [&] { return storedRefreshToken() == box_.refresh_token(); });
}

TEST_F(OAuth, TokensThatAListingRenewsAfterThePageHasGoneAreKept) {
  const auto leave_during_listing = [&](const char* button) {
    std::atomic<bool> listing = false, left = false;
    box_.ExpireToken();
    box_.Script({"GET", "/items"}, fake::Fault::Before([&] {
                  listing = true;
                  left.wait(false);
                }));
    press("driveAdd.browse");
    ui().waitUntil("the listing", [&] { return listing.load(); });
    press("driveAdd.back");
    ui().click(button);
    ui().wait("drives.page");
    left = true;
    left.notify_all();
    ui().waitUntil("the tokens", [&] { return storedRefreshToken() == box_.refresh_token(); });
  };
  begin("box");
  signIn();
  leave_during_listing("driveAdd.submit");
  edit("Box");
  awaitConnected();
  leave_during_listing("driveAdd.cancel");
}

TEST_F(OAuth, AProxyThatRefusesTheExchangeIsNamed) {
  const Server proxy(ServerKind::kHttpProxy, {{"AUTH", "1"}});
  const ui::ProxyRouteHolder route(
      ui::AppProxyRoute::proxy({addressOf(proxy), addressOf(proxy)}, "peer:wrong"));
  wizard().oauth.client = ui::newAppRequestClient(route);
  wizard().oauth.brokerBase = "https://broker.example";  // A loopback host needs no proxy.
  begin("box");
  const std::string port = redirectOf(connect());
  auto redirect = [port] { return Fetch("GET", port + "/?code=c"); };
  EXPECT_EQ(await(ui::runOnWorker(redirect)).status, 301);
  ui().waitText("driveAdd.error", "Proxy password needed — enter it again in Proxy settings.");
}

TEST_F(OAuth, TokensThatComeAfterTheEditHasEndedAreKept) {
  addBox();
  int kept = 0;
  for (const char* button : {"driveAdd.cancel", "driveAdd.submit"}) {
    box_.ExpireToken();
    box_.Freeze();
    edit("Box");
    ui().wait("driveAdd.connecting");
    ui().click("driveAdd.color.pink");
    ui().click(button);
    ui().wait("drives.page");
    box_.Thaw();
    ++kept;
    ui().waitUntil("the tokens", [&] { return log_.count("늦게 갱신된 토큰을 저장했다") == kept; });
    EXPECT_EQ(storedRefreshToken(), box_.refresh_token());
  }
  EXPECT_EQ(recordOf("Box").TextAt("color"), "pink");
}

TEST_F(OAuth, TheBrowserRenewsATokenOrSignsInAgain) {
  addBox();
  desktop_.addresses.clear();
  box_.ExpireToken();
  openInBrowser("Box");
  ui().wait("browse.row.1");
  EXPECT_TRUE(desktop_.addresses.empty());

  JsonObject record = recordOf("Box");
  record.Insert("protocol_info", JsonObject::GetEmptyObject());
  record.Insert("connect_info",
                JsonObject(R"({"results": {"access_token": "a", "token_type": "Bearer",
                                                           "refresh_token": "spent"}})"));
  record["mount_info"].Insert("name", "Spent");
  system_.agent.AddDrive(token(), record);
  openInBrowser("Spent");
  ui().waitUntil("the web browser", [&] { return !desktop_.addresses.empty(); });
  visit(desktop_.addresses[0].toStdString());
  ui().wait("browse.row.1");
}

TEST_F(OAuth, TheBrowserSaysWhatAnExpiredTokenHasCutShort) {
  addBox();
  desktop_.addresses.clear();
  openInBrowser("Box");
  ui().click("browse.row.1");
  ui().click("browse.toolbar.delete");
  box_.ExpireToken();
  ui().click("browse.delete.ok");
  ui().wait("browse.reauth.redo");
  EXPECT_TRUE(ui().has("browse.row.1") && desktop_.addresses.empty());
  EXPECT_EQ(storedRefreshToken(), box_.refresh_token());
}

// The user may have signed in as somebody else by mistake.
TEST_F(OAuth, ANewSignInCountsOnlyWhenItIsSaved) {
  addBox();
  for (const char* button : {"driveAdd.submit", "driveAdd.cancel"}) {
    edit("Box");
    awaitConnected();
    const std::string stored = storedRefreshToken();
    press("driveAdd.disconnect");
    box_.ExpireToken();
    signIn();
    ui().click(button);
    ui().wait("drives.page");
    const bool saved = button == std::string("driveAdd.submit");
    EXPECT_EQ(storedRefreshToken(), saved ? box_.refresh_token() : stored) << button;
  }

  edit("Box");
  ui().wait("driveAdd.error");  // The fake takes only its newest token.
  signIn();
  ui().click("driveAdd.saveAuth");
  save();
  EXPECT_THAT(recordOf("Box").ToText(), Not(HasSubstr("_token")));
  for (const char* button : {"driveAdd.cancel", "driveAdd.submit"}) {
    edit("Box");
    signIn();
    ui().click(button);
    ui().wait("drives.page");
    EXPECT_THAT(recordOf("Box").ToText(), Not(HasSubstr("_token"))) << button;
  }
}

TEST_F(OAuth, AMountedDriveWhoseSignInHasEndedTakesANewOne) {
  addBox();
  const std::string path = mount("Box");
  EXPECT_EQ(ReadFile(path + "/1"), "/1");
  box_.ExpireToken();
  begin("box");
  signIn();  // Ends the drive's: a refresh token is good until there is another.
  ui().click("driveAdd.cancel");
  for (int tries = 0; tries < 2; ++tries) EXPECT_NE(Shell("cat " + path + "/2").status, 0);
  ui().wait(rowKeyOf("Box") + ".error");
  WriteFile(path + "/new", "text");
  edit("Box");
  box_.SetUser("8");  // Of the same name.
  signIn();
  submit();
  ui().waitText(
      "driveAdd.error",
      "This is another account. Sign in with the drive's own, or unmount the drive first.");
  picture("oauth-other-account");
  box_.SetUser("7");
  signIn();
  save();
  ui().waitUntil("the upload", [&] {
    const auto file = box_.tree().Find("/new");
    return file && file->content() == "text";
  });
}

}  // namespace
}  // namespace test
