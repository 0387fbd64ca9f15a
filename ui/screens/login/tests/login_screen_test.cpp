// The sign-in screen and the account tile in each of their states.
#include <gmock/gmock.h>

#include "ui/auth/tests/scripted_backend.h"
#include "ui/screens/login/account_tile_model.h"
#include "ui/screens/login/login_model.h"
#include "ui/settings/service_restart.h"
#include "ui/tests/window_test.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

struct SteeredAuth : AuthController {
  using AuthController::AuthController;
  using AuthController::setState;
};

class LoginScreenTest : public test::WindowTest {
 protected:
  LoginScreenTest() {
    shell_.signIn = Screen("login/LoginScreen.qml", [this] {
      return std::make_shared<LoginModel>(LoginModel::Needs{
          l10n_, desktop_, flavor_, shell_.dialogs, auth_, backend_.account.tokens, restart_});
    });
    shell_.accountTile = Screen("login/AccountTile.qml", [this] {
      return std::make_shared<AccountTileModel>(
          AccountTileModel::Needs{shell_, l10n_, desktop_, backend_.account.lastEmail, mode_,
                                  [this] { return auth_.buildAccountConsoleUrl(); },
                                  [this] { return mounted_; }, [] { return readyTask(false); }});
    });
  }

  test::ScriptedBackend backend_{clock_};
  SteeredAuth auth_{backend_.authNeeds()};
  ServiceRestart restart_{{.clock = clock_,
                           .dialogs = shell_.dialogs,
                           .confirm = [] { return readyTask(true); },
                           .reconnect = {},
                           .kill = [](QString) { return readyTask(KillServicesResult::failed); }}};
  ThemeModeController mode_;
  int mounted_ = 0;
};

TEST_F(LoginScreenTest, TheFormWorksOnlyWhileNothingIsUnderWay) {
  backend_.account.tokens.writeLoginEmail("ann@example.org");
  auth_.setState(LoginUiState::bootPending(BootstrapStage::waitingAgentReady, 3));
  test::Driver& ui = open();
  EXPECT_EQ(ui.text("login.statusText"), "Checking the network…");
  EXPECT_FALSE(ui.enabled("login.email") || ui.enabled("login.submit") ||
               ui.enabled("login.social.google"));
  EXPECT_TRUE(ui.enabled("login.password.reveal"));
  pictures("login", "starting");
  ui.click("login.cancelBoot");
  EXPECT_EQ(backend_.sent("cancel_init_proxy").size(), 1u);

  auth_.setState(SignInKind::Ready);
  pictures("login", "idle");
  ui.click("login.submit");
  EXPECT_TRUE(backend_.requests.empty());
  backend_.pages["login/"] = {407};
  ui.typeText(" secret ");  // With a known address, the password has the focus.
  ui.press(Qt::Key_Return);
  ui.waitText("login.statusText", "Proxy password needed — enter it again in Proxy settings.");
  EXPECT_THAT(*backend_.requests.at(0).body,
              testing::EndsWith("example.org&password=%20secret%20"));
  EXPECT_EQ(ui.focusedKey(), "login.password");
  EXPECT_FALSE(ui.has("login.reason"));
  pictures("login", "failed");
  auth_.setState(LoginUiState::failed(AuthFailure::loginRejected, "No <b>password</b> yet."));
  EXPECT_EQ(ui.text("login.reason"), "No <b>password</b> yet.");
  auth_.setState(LoginUiState::unsupportedAccount("<b>Use Google</b>"));
  EXPECT_EQ(ui.tooltip("login.statusLine"), "<b>Use Google</b>");
}

TEST_F(LoginScreenTest, TheServiceCardOffersWhatCanHelp) {
  using enum BootstrapFailure;
  test::Driver& ui = open();
  for (const auto failure :
       {libraryNotFound, agentUnreachable, agentNotReady, fsInitFailed, agentConnectStuck}) {
    auth_.setState(LoginUiState::serviceUnavailable(failure));
    pictures("login", QString("service-") + nameOf(failure));
    EXPECT_EQ(ui.has("login.retry"), failure != agentConnectStuck);
    EXPECT_EQ(ui.has("login.restartServices"),
              failure != agentConnectStuck && failure != libraryNotFound);
  }
  auth_.setState(LoginUiState::serviceUnavailable(agentUnreachable));
  ui.click("login.openLogs");
  EXPECT_THAT(desktop_.opened.value(0).toStdString(), testing::HasSubstr("Logs/Tessara3"));
  desktop_.opens = false;
  ui.click("login.openLogs");
  ui.wait("unopenedPlace.close");
  pictures("login", "logs-not-opened");
}

TEST_F(LoginScreenTest, ARestartOfTheServicesThatFailsIsTold) {
  LoginModel({l10n_, desktop_, flavor_, shell_.dialogs, auth_, backend_.account.tokens, restart_})
      .restartServices();
  ASSERT_TRUE(shell_.dialogs.topAlert());
  EXPECT_EQ(shell_.dialogs.topAlert()->alert().key, "login.restartFailed");
}

TEST_F(LoginScreenTest, AWaitOpensTheBrowserOnceAndKeepsWhatWasTyped) {
  backend_.pages["login/"] = backend_.ok(R"({"wait_for_tfa":true,"token":"T","url":"/tfa/"})");
  auth_.setState(SignInKind::Ready);
  test::Driver& ui = open();
  ui.type("login.email", " ann@example.org ");
  ui.press(Qt::Key_Return);
  ui.typeText("secret");
  ui.click("login.password.reveal");
  ui.click("login.submit");
  ui.waitText("login.waitRemaining", "Waiting for verification… 3:00");
  clock_.advance(115s);
  EXPECT_EQ(ui.text("login.waitRemaining"), "Waiting for verification… 1:05");
  pictures("login", "two-factor");
  EXPECT_EQ(desktop_.addresses.size(), 1);
  ui.click("login.reopenBrowser");
  ui.click("login.cancelWait");
  EXPECT_EQ(ui.text("login.password"), "secret");
  EXPECT_EQ(ui.property("login.password", "revealed"), false);

  ui.click("login.submit");
  ui.wait("login.waitCard");
  EXPECT_THAT(desktop_.addresses,
              testing::AllOf(testing::SizeIs(3), testing::Each("https://sso.test/tfa/")));
  clock_.advance(180s);
  pictures("login", "expired");
  ui.click("login.tfaRetry");
  EXPECT_EQ(ui.text("login.email"), " ann@example.org ");
  ui.click("login.social.apple");
  ui.waitText("login.cardTitle", "Finish signing in with Apple in your browser");
  pictures("login", "social");
  ui.click("login.cancelWait");

  auth_.setState(LoginUiState::anotherUserLoggedIn(std::nullopt));
  ui.wait("login.anotherUser");
  pictures("login", "another-account");
  ui.press(Qt::Key_Escape);
  ui.waitUntil("the form", [&] { return ui.enabled("login.submit"); });
}

TEST_F(LoginScreenTest, WithoutABrowserALinkShowsItsAddress) {
  desktop_.opens = false;
  auth_.setState(SignInKind::Ready);
  test::Driver& ui = open();
  for (const char* link : {"login.createAccount", "login.cannotSignIn"}) {
    ui.click(link);
    EXPECT_THAT(ui.text("unopenedPlace").toStdString(),
                testing::HasSubstr(desktop_.addresses.last().toStdString()));
    if (link == std::string("login.cannotSignIn")) pictures("login", "no-browser");
    ui.click("unopenedPlace.close");
    ui.waitGone("unopenedPlace");
  }
}

TEST_F(LoginScreenTest, TheTileTellsWhatHasFailed) {
  backend_.account.lastEmail.set("e\u0301va@example.org");
  shell_.signedIn.set(true);
  test::Driver& ui = open();
  EXPECT_EQ(ui.text("shell.account.avatar"), "E\u0301");
  ui.click("shell.account");
  ui.click("shell.account.mode.light");
  EXPECT_EQ(mode_.state(), ThemeMode::light);
  pictures("account", "menu");
  ui.press(Qt::Key_Escape);
  ui.waitGone("shell.account.menu");
  ui.click("shell.account");
  ui.click("shell.account.manage");
  ui.waitGone("shell.account.menu");
  ui.waitUntil("the notice", [&] { return shell_.notices.state().has_value(); });
  EXPECT_EQ(shell_.notices.state()->text, "Could not open the account page.");
  shell_.notices.close();

  for (mounted_ = 0; mounted_ <= 3; mounted_ += 3) {
    shell_.activeTransfers.set(mounted_ ? 0 : 2);
    ui.click("shell.account");
    ui.click("shell.account.logout");
    EXPECT_EQ(ui.text("shell.logout.dialog").contains("2 transferring"), mounted_ == 0);
    EXPECT_EQ(ui.text("shell.logout.dialog").contains("mounted drives will be"), mounted_ > 0);
    if (mounted_) pictures("account", "sign-out");
    EXPECT_FALSE(shell_.notices.state());
    ui.click(mounted_ ? "shell.logout.ok" : "shell.logout.cancel");
    ui.waitGone("shell.logout.dialog");
  }
  ui.waitUntil("the notice", [&] { return shell_.notices.state().has_value(); });
  EXPECT_EQ(shell_.notices.state()->text, "Could not sign out. Please try again.");
}

}  // namespace
}  // namespace ui
