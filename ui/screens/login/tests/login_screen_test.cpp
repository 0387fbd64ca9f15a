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
  using AuthController::SetState;
};

class LoginScreenTest : public test::WindowTest {
 protected:
  LoginScreenTest() {
    shell_.sign_in = Screen("login/LoginScreen.qml", [this] {
      return std::make_shared<LoginModel>(LoginModel::Needs{
          l10n_, desktop_, flavor_, shell_.dialogs, auth_, backend_.account.tokens, restart_});
    });
    shell_.account_tile = Screen("login/AccountTile.qml", [this] {
      return std::make_shared<AccountTileModel>(
          AccountTileModel::Needs{shell_, l10n_, desktop_, backend_.account.last_email, mode_,
                                  [this] { return auth_.buildAccountConsoleUrl(); },
                                  [this] { return mounted_; }, [] { return Ready(false); }});
    });
  }

  test::ScriptedBackend backend_{clock_};
  SteeredAuth auth_{backend_.AuthNeeds()};
  ServiceRestart restart_{{clock_, shell_.dialogs}};
  ThemeModeController mode_;
  int mounted_ = 0;
};

TEST_F(LoginScreenTest, TheFormWorksOnlyWhileNothingIsUnderWay) {
  backend_.account.tokens.writeLoginEmail("ann@example.org");
  auth_.SetState(LoginUiState::BootPending(BootstrapStage::waitingAgentReady, 3));
  test::Driver& ui = Open();
  EXPECT_EQ(ui.Text("login.statusText"), "Checking the network…");
  EXPECT_FALSE(ui.Enabled("login.email") || ui.Enabled("login.submit") ||
               ui.Enabled("login.social.google"));
  EXPECT_TRUE(ui.Enabled("login.password.reveal"));
  Pictures("login", "starting");
  ui.Click("login.cancelBoot");
  EXPECT_EQ(backend_.Sent("cancel_init_proxy").size(), 1u);

  auth_.SetState(SignInKind::Ready);
  Pictures("login", "idle");
  ui.Click("login.submit");
  EXPECT_TRUE(backend_.requests.empty());
  backend_.pages["login/"] = {407};
  ui.TypeText(" secret ");  // With a known address, the password has the focus.
  ui.Press(Qt::Key_Return);
  ui.WaitText("login.statusText", "Proxy password needed — enter it again in Proxy settings.");
  EXPECT_THAT(*backend_.requests.at(0).body,
              testing::EndsWith("example.org&password=%20secret%20"));
  EXPECT_EQ(ui.FocusedKey(), "login.password");
  Pictures("login", "failed");
  auth_.SetState(LoginUiState::UnsupportedAccount("<b>Use Google</b>"));
  EXPECT_EQ(ui.Tooltip("login.statusLine"), "<b>Use Google</b>");
}

TEST_F(LoginScreenTest, TheServiceCardOffersWhatCanHelp) {
  using enum BootstrapFailure;
  test::Driver& ui = Open();
  for (const auto failure :
       {libraryNotFound, agentUnreachable, agentNotReady, fsInitFailed, agentConnectStuck}) {
    auth_.SetState(LoginUiState::ServiceUnavailable(failure));
    Pictures("login", QString("service-") + nameOf(failure));
    EXPECT_EQ(ui.Has("login.retry"), failure != agentConnectStuck);
    EXPECT_EQ(ui.Has("login.restartServices"),
              failure != agentConnectStuck && failure != libraryNotFound);
  }
  auth_.SetState(LoginUiState::ServiceUnavailable(agentUnreachable));
  ui.Click("login.openLogs");
  EXPECT_THAT(desktop_.opened.value(0).toStdString(), testing::HasSubstr("Logs/Tessara3"));
  desktop_.opens = false;
  ui.Click("login.openLogs");
  ui.Wait("unopenedPlace.close");
  Pictures("login", "logs-not-opened");
}

TEST_F(LoginScreenTest, AWaitOpensTheBrowserOnceAndKeepsWhatWasTyped) {
  backend_.pages["login/"] = backend_.Ok(R"({"wait_for_tfa":true,"token":"T","url":"/tfa/"})");
  auth_.SetState(SignInKind::Ready);
  test::Driver& ui = Open();
  ui.Type("login.email", " ann@example.org ");
  ui.Press(Qt::Key_Return);
  ui.TypeText("secret");
  ui.Click("login.password.reveal");
  ui.Click("login.submit");
  ui.WaitText("login.waitRemaining", "Waiting for verification… 3:00");
  clock_.Advance(115s);
  EXPECT_EQ(ui.Text("login.waitRemaining"), "Waiting for verification… 1:05");
  Pictures("login", "two-factor");
  EXPECT_EQ(desktop_.addresses.size(), 1);
  ui.Click("login.reopenBrowser");
  ui.Click("login.cancelWait");
  EXPECT_EQ(ui.Text("login.password"), "secret");
  EXPECT_EQ(ui.Property("login.password", "revealed"), false);

  ui.Click("login.submit");
  ui.Wait("login.waitCard");
  EXPECT_THAT(desktop_.addresses,
              testing::AllOf(testing::SizeIs(3), testing::Each("https://sso.test/tfa/")));
  clock_.Advance(180s);
  Pictures("login", "expired");
  ui.Click("login.tfaRetry");
  EXPECT_EQ(ui.Text("login.email"), " ann@example.org ");
  ui.Click("login.social.apple");
  ui.WaitText("login.cardTitle", "Finish signing in with Apple in your browser");
  Pictures("login", "social");
  ui.Click("login.cancelWait");

  auth_.SetState(LoginUiState::AnotherUserLoggedIn(std::nullopt));
  ui.Wait("login.anotherUser");
  Pictures("login", "another-account");
  ui.Press(Qt::Key_Escape);
  ui.WaitUntil("the form", [&] { return ui.Enabled("login.submit"); });
}

TEST_F(LoginScreenTest, WithoutABrowserALinkShowsItsAddress) {
  desktop_.opens = false;
  auth_.SetState(SignInKind::Ready);
  test::Driver& ui = Open();
  for (const char* link : {"login.createAccount", "login.cannotSignIn"}) {
    ui.Click(link);
    EXPECT_THAT(ui.Text("unopenedPlace").toStdString(),
                testing::HasSubstr(desktop_.addresses.last().toStdString()));
    if (link == std::string("login.cannotSignIn")) Pictures("login", "no-browser");
    ui.Click("unopenedPlace.close");
    ui.WaitGone("unopenedPlace");
  }
}

TEST_F(LoginScreenTest, TheTileTellsWhatHasFailed) {
  backend_.account.last_email.Set("e\u0301va@example.org");
  shell_.signed_in.Set(true);
  test::Driver& ui = Open();
  EXPECT_EQ(ui.Text("shell.account.avatar"), "E\u0301");
  ui.Click("shell.account");
  ui.Click("shell.account.mode.light");
  EXPECT_EQ(mode_.state(), ThemeMode::light);
  Pictures("account", "menu");
  ui.Press(Qt::Key_Escape);
  ui.WaitGone("shell.account.menu");
  ui.Click("shell.account");
  ui.Click("shell.account.manage");
  ui.WaitGone("shell.account.menu");
  ui.WaitUntil("the notice", [&] { return shell_.notices.state().has_value(); });
  EXPECT_EQ(shell_.notices.state()->text, "Could not open the account page.");
  shell_.notices.Close();

  for (mounted_ = 0; mounted_ <= 3; mounted_ += 3) {
    shell_.active_transfers.Set(mounted_ ? 0 : 2);
    ui.Click("shell.account");
    ui.Click("shell.account.logout");
    EXPECT_EQ(ui.Text("shell.logout.dialog").contains("2 transferring"), mounted_ == 0);
    EXPECT_EQ(ui.Text("shell.logout.dialog").contains("mounted drives will be"), mounted_ > 0);
    if (mounted_) Pictures("account", "sign-out");
    EXPECT_FALSE(shell_.notices.state());
    ui.Click(mounted_ ? "shell.logout.ok" : "shell.logout.cancel");
    ui.WaitGone("shell.logout.dialog");
  }
  ui.WaitUntil("the notice", [&] { return shell_.notices.state().has_value(); });
  EXPECT_EQ(shell_.notices.state()->text, "Could not sign out. Please try again.");
}

}  // namespace
}  // namespace ui
