// Signing in and out with the real agent, service, account server and proxies.
#include <gmock/gmock.h>

#include <sys/fsuid.h>
#include <QCryptographicHash>
#include <QTcpServer>
#include <QTcpSocket>

#include "common/passphrase.h"
#include "common/places.h"
#include "platform/loopback.h"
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
    if (HasFailure()) std::cerr << log_.text();
  }

  static void signIn(Driver& ui, const QString& password = test::kAccountPassword) {
    ui.type("login.email", kEmail);
    ui.type("login.password", password);
    ui.click("login.submit");
  }
  static void awaitForm(Driver& ui) {
    ui.waitUntil("the form", [&] { return ui.has("login.submit") && ui.enabled("login.submit"); });
  }
  Driver& restart() {
    quit();
    return start();
  }
  std::string storedToken() { return root().signIn.account.tokens.readToken()->toStdString(); }

  void expectKeptSecret(std::vector<std::string> secrets) {
    const std::string token = storedToken();
    secrets.insert(
        secrets.end(),
        {token, kEmail, "a%2Bb%40example.org",
         system_.server.Call("GET", "/api/v1/me/products/", token).Header("X-Orvel-Session-Key")});
    for (const std::string& secret : secrets) {
      EXPECT_FALSE(log_.has(QString::fromStdString(secret))) << secret;
      const auto found =
          test::Shell("grep -rF -e '" + secret + "' ~/Library/Logs ~/Library/Preferences");
      EXPECT_EQ(found.output, "");
    }
    for (const std::string& file :
         {prefs_.file(), GetSettingsPath("keys.ini"), GetSettingsPath("tscore.dat")}) {
      EXPECT_EQ(test::Shell("stat -c %a '" + file + "'").output, "600\n") << file;
    }
  }

  const LogCapture log_;
  test::ManualClock manual_clock_;
};

TEST_F(SignInSystem, ASignInIsKeptOnlyOnRequest) {
  const std::string password = "a+b &%41é ";
  ASSERT_EQ(system_.server.Command({"add", kEmail}, password).status, 0);
  Driver* ui = &start();
  ui->click("login.remember");
  signIn(*ui, QString::fromStdString(password));
  ui->waitText("shell.account.email", kEmail);

  ui = &restart();
  awaitForm(*ui);
  EXPECT_EQ(ui->text("login.email"), kEmail);
  signIn(*ui, QString::fromStdString(password));
  ui->wait("shell");

  ui = &restart();
  ui->click("shell.account");
  ui->click("shell.account.manage");
  ui->waitUntil("the console", [&] { return !desktop_.addresses.empty(); });
  EXPECT_THAT(desktop_.addresses[0].toStdString(), HasSubstr("email=a%2Bb%40example.org&sso="));
  expectKeptSecret({password, "a%2Bb%20%26"});
}

TEST_F(SignInSystem, EachFailureHasItsTextAndTheFormWorksAgain) {
  system_.server.AddAccount(kEmail);
  Driver& ui = start();
  signIn(ui, "wrong");
  ui.waitText("login.statusText", "The email or password is incorrect.");
  system_.server.Stop();
  signIn(ui);
  ui.waitText("login.statusText", kNoServer);
  setfsuid(4711);
  platform::UniqueFd stranger = platform::ListenOnLoopback(system_.server.port());
  setfsuid(0);
  ASSERT_TRUE(stranger);
  signIn(ui);
  ui.waitText("login.statusText", "Another user of this device has taken the server’s port.");
  stranger = {};

  system_.server.Start();
  system_.server.Freeze();
  signIn(ui);
  ui.waitText("login.statusText", "Signing in…");
  EXPECT_TRUE(test::RunUntil([&] { return ui.text("login.statusText") == kNoServer; }, 90s));
  system_.server.Thaw();
  signIn(ui);
  ui.wait("shell");
}

TEST_F(SignInSystem, ApprovalOfTheDeviceSignsIn) {
  system_.server.AddAccount(kEmail, "--two-factor");
  Driver& ui = start();
  signIn(ui);
  ui.waitUntil("the count", [&] { return ui.text("login.waitRemaining").contains(" 2:"); });
  system_.server.Approve(kEmail);
  ui.wait("shell");
  EXPECT_EQ(desktop_.addresses.join(' ').toStdString(), system_.server.url() + "/accounts/tfa/");
  expectKeptSecret({});
}

TEST_F(SignInSystem, ASocialTokenCountsOnlyWhileItIsAwaited) {
  fake::Running<fake::OAuthProvider> provider;
  provider.RegisterAt(system_.server, "login.google");
  provider.SetUser(kEmail);
  system_.server.AddAccount(kEmail, "--social");
  Driver& ui = start();
  signIn(ui);
  ui.waitText("login.statusText", "This account was created with social sign-in.");

  ui.click("login.social.google");
  ui.click("login.cancelWait");
  test::Browse(desktop_.addresses.at(0).toStdString());
  ui.click("login.social.google");
  ui.wait("login.waitCard");
  EXPECT_FALSE(log_.has("set_tscore"));
  test::Browse(desktop_.addresses.at(1).toStdString());
  ui.waitText("shell.account.email", kEmail);
  expectKeptSecret({});
}

TEST_F(SignInSystem, AnotherAccountGoesOnlyOnAYes) {
  const std::string other = token();
  root().signIn.account.tokens.clear(true);
  system_.server.AddAccount(kEmail);
  Driver& ui = start();
  signIn(ui);
  ui.click("login.anotherUser.no");
  awaitForm(ui);
  EXPECT_EQ(system_.agent.Ask("get_drives_list", other), 0);
  ui.click("login.submit");
  ui.click("login.anotherUser.yes");
  ui.waitText("shell.account.email", kEmail);
  EXPECT_EQ(system_.agent.Ask("get_drives_list", other), agent_code::kNotSignedIn);
}

TEST_F(SignInSystem, SigningOutUnmountsAndImportsNothingAfterwards) {
  const test::TempDir folder;
  const std::string id = system_.agent.AddDrive(token(), test::FolderRecord("Work", folder.path()));
  const std::string path = system_.agent.Mount(token(), id);
  Driver* ui = &start();  // Without a token of its own: the agent's is imported.
  ui->waitText("drives.row." + QString::fromStdString(id) + ".status", "Mounted");
  ui->click("shell.account");
  ui->click("shell.account.logout");
  EXPECT_TRUE(ui->text("shell.logout.dialog").contains("1 mounted drive will be unmounted."));
  ui->click("shell.logout.ok");
  awaitForm(*ui);
  EXPECT_TRUE(test::Eventually([&] { return !platform::IsMounted(path); }));

  system_.SignIn("bob@example.org");
  ui = &restart();
  awaitForm(*ui);
  EXPECT_EQ(ui->text("login.email"), "ann@example.org");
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
  start().waitText("shell.account.email", kEmail);
  std::filesystem::remove(file);
}

TEST_F(SignInSystem, WithoutTheAgentThereIsACardAndTheSettingsOpen) {
  system_.agent.Stop(SIGTERM);
  clock_ = &manual_clock_;
  Driver& ui = show();
  ui.waitUntil("the card", [&] { return manual_clock_.advance(100ms), ui.has("login.retry"); });
  EXPECT_EQ(ui.text("login.cardTitle"), "The Tessara service is not running");
  ui.click("login.settings");
  ui.wait("settings.note.notReady");
  ui.click("settings.proxyOpen");
  ui.wait("proxy.note.loadFailed");
  ui.click("proxy.back");
  ui.click("settings.back");

  system_.agent.Start();
  system_.agent.AwaitReady();
  ui.click("login.retry");
  awaitForm(ui);
  ui.click("login.proxySettings");
  ui.waitUntil("the setting",
               [&] { return ui.has("proxy.useSystem") && ui.enabled("proxy.useSystem"); });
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
  QString url() const { return "http://10.9.9.9:" + QString::number(serverPort()); }
};

class SignInThroughProxy : public SignInSystem, public testing::WithParamInterface<ServerKind> {};

INSTANTIATE_TEST_SUITE_P(Both, SignInThroughProxy,
                         testing::Values(ServerKind::kHttpProxy, ServerKind::kSocksProxy));

TEST_P(SignInThroughProxy, ItsPasswordIsAskedForAndOutlivesARestart) {
  const test::Server proxy(GetParam(), {{"AUTH", "1"}});
  const FarAddress server(system_.server.port());
  // Without a tunnel, this HTTP proxy refuses a form by cutting the connection.
  flavor_.apiServer = server.url().replace("http:", "https:");
  system_.server.AddAccount(kEmail);
  Driver* ui = &start();
  const auto leave_with_password = [&](const QString& password) {
    const int applied = log_.count("인증=있음");
    ui->type("proxy.password", password);
    ui->click("proxy.back");
    ui->waitUntil("the route", [&] { return log_.count("인증=있음") > applied; });
  };
  ui->click("login.proxySettings");
  ui->click("proxy.useSystem");
  ui->click(GetParam() == ServerKind::kHttpProxy ? "proxy.type.3" : "proxy.type.1");
  ui->type("proxy.address", "127.0.0.1");
  ui->type("proxy.port", QString::number(proxy.port()));
  ui->type("proxy.user", test::kServerUser);
  leave_with_password("mistyped");
  signIn(*ui);
  ui->waitText("login.statusText", "Proxy password needed — enter it again in Proxy settings.");

  ui->click("login.proxySettings");
  ui->wait("proxy.password.clear");
  leave_with_password(test::kServerPassword);
  flavor_.apiServer = server.url();
  ui = &restart();
  const size_t logged = proxy.Log().size();
  signIn(*ui);
  ui->wait("shell");
  ui->waitUntil("the proxy's log",
                [&] { return proxy.Log().find("10.9.9.9", logged) != std::string::npos; });
  expectKeptSecret({"mistyped", test::kServerPassword, test::kAccountPassword});
}

}  // namespace
}  // namespace ui
