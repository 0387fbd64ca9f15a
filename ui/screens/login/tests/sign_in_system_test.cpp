// Signing in and out with the real agent, service, account server and proxies.
#include <gmock/gmock.h>

#include <QCryptographicHash>
#include <QTcpServer>
#include <QTcpSocket>

#include "common/passphrase.h"
#include "common/places.h"
#include "platform/mounts.h"
#include "standins/server/tests/oauth_provider.h"
#include "tests/servers/server.h"
#include "ui/auth/auth_controller.h"
#include "ui/log/tests/log_capture.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"
#include "ui/tests/app_test.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::Driver;
using test::ServerKind;
using testing::HasSubstr;

constexpr char kEmail[] = "a+b@example.org";
constexpr char kNoServer[] = "Could not reach the server. Check your network connection.";

class SignInSystem : public test::AppTest {
 protected:
  SignInSystem() { system_.agent.Ask("set_settings", {}, JsonOf({{"loglevel", "VERBOSE"}})); }
  ~SignInSystem() override {
    if (HasFailure()) std::cerr << log_.Text();
  }

  static void SignIn(Driver& ui, const QString& password = test::kAccountPassword) {
    ui.Type("login.email", kEmail);
    ui.Type("login.password", password);
    ui.Click("login.submit");
  }
  static void AwaitForm(Driver& ui) {
    ui.WaitUntil("the form", [&] { return ui.Has("login.submit") && ui.Enabled("login.submit"); });
  }
  Driver& Restart() {
    Quit();
    return Start();
  }
  std::string StoredToken() { return Root().sign_in.account.tokens.readToken()->toStdString(); }

  void ExpectKeptSecret(std::vector<std::string> secrets) {
    const std::string token = StoredToken();
    secrets.insert(
        secrets.end(),
        {token, kEmail, "a%2Bb%40example.org",
         system_.server.Call("GET", "/api/v1/me/products/", token).Header("X-Orvel-Session-Key")});
    for (const std::string& secret : secrets) {
      EXPECT_FALSE(log_.Has(QString::fromStdString(secret))) << secret;
      const auto found =
          test::Shell("grep -rF -e '" + secret + "' ~/Library/Logs ~/Library/Preferences");
      EXPECT_EQ(found.output, "");
    }
    for (const std::string& file :
         {prefs_.File(), GetSettingsPath("keys.ini"), GetSettingsPath("tscore.dat")}) {
      EXPECT_EQ(test::Shell("stat -c %a '" + file + "'").output, "600\n") << file;
    }
  }

  const LogCapture log_;
  test::ManualClock manual_clock_;
};

TEST_F(SignInSystem, ASignInIsKeptOnlyOnRequest) {
  const std::string password = "a+b &%41é ";
  ASSERT_EQ(system_.server.Command({"add", kEmail}, password).status, 0);
  Driver* ui = &Start();
  ui->Click("login.remember");
  SignIn(*ui, QString::fromStdString(password));
  ui->WaitText("shell.account.email", kEmail);

  ui = &Restart();
  AwaitForm(*ui);
  EXPECT_EQ(ui->Text("login.email"), kEmail);
  SignIn(*ui, QString::fromStdString(password));
  ui->Wait("shell");

  ui = &Restart();
  ui->Click("shell.account");
  ui->Click("shell.account.manage");
  ui->WaitUntil("the console", [&] { return !desktop_.addresses.empty(); });
  EXPECT_THAT(desktop_.addresses[0].toStdString(), HasSubstr("email=a%2Bb%40example.org&sso="));
  ExpectKeptSecret({password, "a%2Bb%20%26"});
}

TEST_F(SignInSystem, EachFailureHasItsTextAndTheFormWorksAgain) {
  system_.server.AddAccount(kEmail);
  Driver& ui = Start();
  SignIn(ui, "wrong");
  ui.WaitText("login.statusText", "The email or password is incorrect.");
  system_.server.Stop();
  SignIn(ui);
  ui.WaitText("login.statusText", kNoServer);

  system_.server.Start();
  system_.server.Freeze();
  SignIn(ui);
  ui.WaitText("login.statusText", "Signing in…");
  EXPECT_TRUE(test::RunUntil([&] { return ui.Text("login.statusText") == kNoServer; }, 90s));
  system_.server.Thaw();
  SignIn(ui);
  ui.Wait("shell");
}

TEST_F(SignInSystem, ApprovalOfTheDeviceSignsIn) {
  system_.server.AddAccount(kEmail, "--two-factor");
  Driver& ui = Start();
  SignIn(ui);
  ui.WaitUntil("the count", [&] { return ui.Text("login.waitRemaining").contains(" 2:"); });
  system_.server.Approve(kEmail);
  ui.Wait("shell");
  EXPECT_EQ(desktop_.addresses.join(' ').toStdString(), system_.server.url() + "/accounts/tfa/");
  ExpectKeptSecret({});
}

TEST_F(SignInSystem, ASocialTokenCountsOnlyWhileItIsAwaited) {
  fake::Running<fake::OAuthProvider> provider;
  provider.RegisterAt(system_.server, "login.google");
  provider.SetUser(kEmail);
  system_.server.AddAccount(kEmail, "--social");
  Driver& ui = Start();
  SignIn(ui);
  ui.WaitText("login.statusText", "This account was created with social sign-in.");

  ui.Click("login.social.google");
  ui.Click("login.cancelWait");
  test::Browse(desktop_.addresses.at(0).toStdString());
  ui.Click("login.social.google");
  ui.Wait("login.waitCard");
  EXPECT_FALSE(log_.Has("set_tscore"));
  test::Browse(desktop_.addresses.at(1).toStdString());
  ui.WaitText("shell.account.email", kEmail);
  ExpectKeptSecret({});
}

TEST_F(SignInSystem, AnotherAccountGoesOnlyOnAYes) {
  const std::string other = Token();
  Root().sign_in.account.tokens.clear(true);
  system_.server.AddAccount(kEmail);
  Driver& ui = Start();
  SignIn(ui);
  ui.Click("login.anotherUser.no");
  AwaitForm(ui);
  EXPECT_EQ(system_.agent.Ask("get_drives_list", other), 0);
  ui.Click("login.submit");
  ui.Click("login.anotherUser.yes");
  ui.WaitText("shell.account.email", kEmail);
  EXPECT_EQ(system_.agent.Ask("get_drives_list", other), agent_code::kNotSignedIn);
}

TEST_F(SignInSystem, SigningOutUnmountsAndImportsNothingAfterwards) {
  const test::TempDir folder;
  const std::string id = system_.agent.AddDrive(Token(), test::FolderRecord("Work", folder.path()));
  const std::string path = system_.agent.Mount(Token(), id);
  Driver* ui = &Start();  // Without a token of its own: the agent's is imported.
  ui->WaitText("drives.row." + QString::fromStdString(id) + ".status", "Mounted");
  ui->Click("shell.account");
  ui->Click("shell.account.logout");
  EXPECT_TRUE(ui->Text("shell.logout.dialog").contains("1 mounted drive will be unmounted."));
  ui->Click("shell.logout.ok");
  AwaitForm(*ui);
  EXPECT_TRUE(test::Eventually([&] { return !platform::IsMounted(path); }));

  system_.SignIn("bob@example.org");
  ui = &Restart();
  AwaitForm(*ui);
  EXPECT_EQ(ui->Text("login.email"), "ann@example.org");
}

TEST_F(SignInSystem, AnOlderInterfacesFileWithTheKeccakKeySignsIn) {
  const std::string plain =
      JsonOf({{"token", system_.NewUser(kEmail)}, {"email", kEmail}}).ToText();
  const QByteArray key = QCryptographicHash::hash(
      GetPassphrase(kLegacyCredentialsPassphrase)->c_str(), QCryptographicHash::Keccak_256);
  const std::string file = GetSettingsPath("core.dat");
  test::WriteFile(file, plain + std::string(16 - plain.size() % 16, '\0'));
  const auto text = test::Shell("openssl aes-256-ecb -nopad -a -A -K " + key.toHex().toStdString() +
                                " < '" + file + "' | tr -d '\\n' | od -An -v -tx1 | tr -d ' \\n'");
  test::WriteFile(file, text.output);
  Start().WaitText("shell.account.email", kEmail);
  std::filesystem::remove(file);
}

TEST_F(SignInSystem, WithoutTheAgentThereIsACardAndTheSettingsOpen) {
  system_.agent.Stop(SIGTERM);
  clock_ = &manual_clock_;
  Driver& ui = Show();
  ui.WaitUntil("the card", [&] { return manual_clock_.Advance(100ms), ui.Has("login.retry"); });
  EXPECT_EQ(ui.Text("login.cardTitle"), "The Tessara service is not running");
  ui.Click("login.settings");
  ui.Wait("settings.note.notReady");
  ui.Click("settings.proxyOpen");
  ui.Wait("proxy.note.loadFailed");
  ui.Click("proxy.back");
  ui.Click("settings.back");

  system_.agent.Start();
  system_.agent.AwaitReady();
  ui.Click("login.retry");
  AwaitForm(ui);
  ui.Click("login.proxySettings");
  ui.WaitUntil("the setting",
               [&] { return ui.Has("proxy.useSystem") && ui.Enabled("proxy.useSystem"); });
}

// Gives the account server an address that is not a loopback one, since those pass no proxy.
class FarAddress : public QTcpServer {
 public:
  explicit FarAddress(int port) {
    EXPECT_EQ(test::Shell("ip address replace 10.9.9.9/32 dev lo").status, 0);
    EXPECT_TRUE(listen(QHostAddress("10.9.9.9")));
    connect(this, &QTcpServer::newConnection, [this, port] {
      QTcpSocket* const near = nextPendingConnection();
      auto* const far = new QTcpSocket(near);
      far->connectToHost(QHostAddress::LocalHost, port);
      for (const auto& [from, to] : {std::pair(near, far), std::pair(far, near)}) {
        connect(from, &QTcpSocket::readyRead, to, [from, to] { to->write(from->readAll()); });
      }
    });
  }
  QString Url() const { return "http://10.9.9.9:" + QString::number(serverPort()); }
};

class SignInThroughProxy : public SignInSystem, public testing::WithParamInterface<ServerKind> {};

INSTANTIATE_TEST_SUITE_P(Both, SignInThroughProxy,
                         testing::Values(ServerKind::kHttpProxy, ServerKind::kSocksProxy));

TEST_P(SignInThroughProxy, ItsPasswordIsAskedForAndOutlivesARestart) {
  const test::Server proxy(GetParam(), {{"AUTH", "1"}});
  const FarAddress server(system_.server.port());
  // Without a tunnel, this HTTP proxy refuses a form by cutting the connection.
  flavor_.apiServer = server.Url().replace("http:", "https:");
  system_.server.AddAccount(kEmail);
  Driver* ui = &Start();
  const auto leave_with_password = [&](const QString& password) {
    const int applied = log_.Count("인증=있음");
    ui->Type("proxy.password", password);
    ui->Click("proxy.back");
    ui->WaitUntil("the route", [&] { return log_.Count("인증=있음") > applied; });
  };
  ui->Click("login.proxySettings");
  ui->Click("proxy.useSystem");
  ui->Click(GetParam() == ServerKind::kHttpProxy ? "proxy.type.3" : "proxy.type.1");
  ui->Type("proxy.address", "127.0.0.1");
  ui->Type("proxy.port", QString::number(proxy.port()));
  ui->Type("proxy.user", test::kServerUser);
  leave_with_password("mistyped");
  SignIn(*ui);
  ui->WaitText("login.statusText", "Proxy password needed — enter it again in Proxy settings.");

  ui->Click("login.proxySettings");
  ui->Wait("proxy.password.clear");
  leave_with_password(test::kServerPassword);
  flavor_.apiServer = server.Url();
  ui = &Restart();
  const size_t logged = proxy.Log().size();
  SignIn(*ui);
  ui->Wait("shell");
  ui->WaitUntil("the proxy's log",
                [&] { return proxy.Log().find("10.9.9.9", logged) != std::string::npos; });
  ExpectKeptSecret({"mistyped", test::kServerPassword, test::kAccountPassword});
}

}  // namespace
}  // namespace ui
