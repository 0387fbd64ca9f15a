// A new user's first ten minutes, on all that ./run starts. Only the application is exchanged for
// its like in this process, where its window can be worked by key.
#include <gmock/gmock.h>

#include <QUrl>
#include <fstream>

#include "common/files.h"
#include "common/places.h"
#include "common/text.h"
#include "platform/mounts.h"
#include "tests/servers/server.h"
#include "ui/app/app_logging.h"
#include "ui/auth/account.h"
#include "ui/drives/drives.h"
#include "ui/helper/helper_channel.h"
#include "ui/helper/helper_transport.h"
#include "ui/log/log_path.h"
#include "ui/log/ts_log.h"
#include "ui/tests/app_test.h"
#include "ui/theme/theme.h"

namespace test {
namespace {

using testing::HasSubstr;

constexpr char kEmail[] = "root@localhost";
constexpr char kDrive[] = "WebDAV";
const QString kUpload = QString("uploads.row.") + kDrive + "/plan.txt";

std::string MustRun(const std::string& command) {
  const platform::ToolResult result = Shell(command);
  if (result.status != 0) throw std::runtime_error(command + ": " + result.output);
  return result.output;
}

// What ./run does once it has built.
const std::string kRun = "DISPLAY=:9 QT_QPA_PLATFORM=offscreen TESSARA_APP='" + BundlePath("..") +
                         "' '" + SourcePath("tools/session") + "' ";

// Not the drives' own processes, whose command line goes on.
std::string ProcessOf(const std::string& helper) {
  return Trimmed(Shell("pgrep -P $(pgrep -x launcher) -f '/" + helper + "$'").output);
}

class Journey : public AppAloneTest {
 protected:
  Journey() { SetSetting("FILESYSTEM", "upload_retry_backoff", "100", "tsfs.ini"); }
  ~Journey() override {
    if (HasFailure()) std::cerr << Shell("tail -n 60 '" + GetLogPath() + "'/*").output;
    Shell(kRun + "stop; rm -rf ~/{Library,Tessara,Downloads}");
  }

  void StartForTheFirstTime() {
    MustRun(kRun + "start");
    // It is the real application that asks for this mount.
    ASSERT_TRUE(Eventually([] { return platform::IsMounted(MountPathOf("Files")); }));
    MustRun("'" + BundlePath("MacOS/Tessara3") + "' --quit");
    ASSERT_TRUE(Eventually([] { return Shell("pgrep -r RSD -x Tessara3").status == 1; }));

    ui::installLogging();
    ui::attachLogFile(ui::tsLogFile());
    ui_ = &start();
    ui_->waitText(Row("Files") + ".status", "Mounted");
    secrets_.push_back(Token());
  }

  void LogEverything() {
    ui_->click("shell.nav.settings");
    ui_->choose("settings.logLevel", "VERBOSE");
    ui_->waitUntil("the level", [] { return ui::TsLog::level() == ui::TsLogLevel::verbose; });
  }

  void AddAWebDavDrive() {
    ui_->click("shell.nav.drives");
    for (const char* key :
         {"drives.add", "driveAdd.protocol", "driveAdd.protocol.dav", "driveAdd.connect"}) {
      ui_->click(key);
    }
    ui_->type("driveForm.field.url.host", "127.0.0.1:" + QString::number(server_.port()));
    ui_->type("driveForm.field.user", kServerUser);
    ui_->type("driveForm.field.password", kServerPassword);
    ui_->click("driveAdd.submit");
    ui_->wait("driveAdd.account");
    ui_->click("driveAdd.submit");
    ui_->wait("drives.page");
  }

  void MountIt() {
    ui_->click(Row(kDrive) + ".action.connect");
    ui_->waitText(Row(kDrive) + ".status", "Mounted");
  }

  void SaveAFileAndSeeItsUpload() {
    ui_->click("shell.nav.uploading");
    ui_->wait("uploads.empty");
    std::ofstream file(file_);
    ASSERT_TRUE(file << NextVersion() << std::flush);
    server_.Freeze();  // Or the upload is over before it is seen.
    file.close();
    ui_->wait(kUpload);
    server_.Thaw();
    ui_->wait("uploads.empty");
    EXPECT_TRUE(ServerHasIt());
  }

  void DownloadAndLockItInTheBrowser() {
    ui_->click("shell.nav.browse");
    ui_->click("browse.launcher.card." + Listed(kDrive).guid);
    ui_->rightClick("browse.row.plan.txt");
    ui_->click("browse.menu.download");
    ui_->rightClick("browse.row.plan.txt");
    ui_->click("browse.menu.lock");
    ui_->waitText("browse.table.locked", "1 locked · 1 yours");

    ui_->click("shell.nav.uploading");
    ui_->click("uploads.downloaded.clear");
    EXPECT_TRUE(ReadFile(GetHomePath() + "/Downloads/plan.txt") == content_);
  }

  void SaveWithoutTheServerAndRetry() {
    server_.Stop();
    WriteFile(file_, NextVersion());
    ui_->wait(kUpload + ".retry");
    EXPECT_TRUE(ReadFile(file_) == content_);
    server_.Start();
    EXPECT_FALSE(ServerHasIt());
    ui_->click(kUpload + ".retry");
    ui_->wait("uploads.empty");
    ui_->waitUntil("the file at the server", [&] { return ServerHasIt(); });
  }

  void KillTheAgent() {
    KillAndAwaitTheSuccessorOf("tsagent");
    EXPECT_TRUE(ReadFile(file_) == content_);
    ExpectAWorkingDrive();
  }

  void KillTheService() {
    const Drive drive(kDrive, "/");
    const pid_t old = drive.Child();  // It serves for a moment longer than its parent lives.
    KillAndAwaitTheSuccessorOf("ts3svc");
    ui_->waitUntil("the end of the old mount",
                   [&] { return !std::ranges::count(drive.Children(), old); });
    ui_->waitUntil("the new one", [&] { return ReadWholeFile(file_) == content_; });
    ExpectAWorkingDrive();
  }

  void ChangeLanguageAndTheme() {
    ui_->click("shell.nav.settings");
    ui_->choose("settings.themeMode", "Dark");
    ui_->click("settings.language");
    ui_->click("settings.language.de");
    ui_->waitText("settings.themeMode", "Dunkel");
    ui_->waitUntil("the dark theme", [&] { return root().appearance.theme.dark(); });
  }

  void SignOutAndIn() {
    MustRun(kRun + string_format("server password %s <<< '%s'", kEmail, kAccountPassword));
    for (const char* key : {"shell.account", "shell.account.logout", "shell.logout.ok"}) {
      ui_->click(key);
    }
    ui_->type("login.email", kEmail);
    AwaitNoMounts();
    ui_->type("login.password", kAccountPassword);
    ui_->click("login.submit");
    ui_->waitText("shell.account.email", kEmail);
    secrets_.push_back(Token());
    ui_->click("shell.nav.drives");
    ui_->click(Row(kDrive) + ".action.connect");
    ui_->waitText(Row(kDrive) + ".status", "Eingebunden");
    EXPECT_TRUE(ReadFile(file_) == content_);
  }

  void QuitFromTheTray() {
    bool asked = false;
    root().backend.tray.attach([&] { asked = true; });
    ui::HelperConnection(ui::helperUiSocketName()).write(JsonOf({{"op", "quit"}}));
    ui_->waitUntil("the wish to end", [&] { return asked; });
    AwaitNoMounts();
    quit();
    EXPECT_THAT(MustRun(kRun + "stop"), testing::EndsWith("Tessara has stopped.\n"));
    EXPECT_EQ(Service::Leftovers() + Shell("pgrep -af 'Contents/([H]elpers|MacOS)'").output, "");
  }

  void FindNothingLostAndNothingTold() {
    EXPECT_TRUE(ServerHasIt());
    EXPECT_EQ(Shell("ls -A " + server_.folder().native()).output, "plan.txt\n");
    EXPECT_THAT(KeptCopies("plan.txt"), testing::IsEmpty());
    const std::string logs = MustRun("find '" + GetLogPath() + "' -type f -exec cat {} +");
    EXPECT_THAT(logs, HasSubstr("VERBOSE"));
    for (const std::string& secret : secrets_) {
      EXPECT_EQ(Shell("grep -rF -e '" + secret + "' '" + GetLogPath() + "'").output, "");
    }
  }

 private:
  ui::Drive Listed(const QString& name) {
    std::optional<ui::Drive> found;
    ui_->waitUntil("the drive " + name, [&] {
      for (const auto& drive : root().drives.controller.state().value.value_or(ui::DriveList())) {
        if (drive.name == name) found = drive;
      }
      return found.has_value();
    });
    return *found;
  }
  QString Row(const QString& name) { return "drives.row." + Listed(name).id; }

  void KillAndAwaitTheSuccessorOf(const std::string& helper) {
    const std::string old = ProcessOf(helper);
    MustRun("kill -9 " + old);
    ui_->waitUntil("its successor", [&] {
      const std::string now = ProcessOf(helper);
      return !now.empty() && now != old;
    });
  }
  // The page may still show what the killed process had said, so the agent is asked too.
  bool AgentHasAllMounted() {
    const JsonObject request =
        JsonOf({{"cmd", "get_drives_list"}, {"owner", Token()}, {"data", JsonOf({})}});
    const auto reply = JsonObject::Parse(
        Shell("'" + BundlePath("Helpers/ts3request") + "' --agent <<< '" + request.ToText() + "'")
            .output);
    return reply && std::ranges::count_if(reply->ItemsAt("data/body/list"), [](const auto& drive) {
                      return drive.NumberAt("state") == 2;
                    }) == 2;
  }
  void ExpectAWorkingDrive() {
    ui_->waitUntil("the agent", [&] { return AgentHasAllMounted(); });
    ui_->click("shell.nav.drives");
    ui_->waitText(Row(kDrive) + ".status", "Mounted");
    SaveAFileAndSeeItsUpload();
  }

  const std::string& NextVersion() { return content_ = RandomBytes(3 << 20, ++version_); }
  bool ServerHasIt() const { return ReadWholeFile(server_.folder() / "plan.txt") == content_; }
  std::string Token() { return root().signIn.account.tokens.readToken().value().toStdString(); }
  void AwaitNoMounts() {
    ui_->waitUntil("the unmounts", [] {
      return !platform::IsMounted(MountPathOf("Files")) &&
             !platform::IsMounted(MountPathOf(kDrive));
    });
  }

  Server server_{ServerKind::kApache};
  const std::string file_ = MountPathOf(kDrive) + "/plan.txt";
  std::string content_;  // What was saved last.
  unsigned version_ = 0;
  std::vector<std::string> secrets_ = {
      kServerPassword,
      QByteArray(kServerUser).append(':').append(kServerPassword).toBase64().toStdString(),
      kAccountPassword, QUrl::toPercentEncoding(kAccountPassword).toStdString()};
  Driver* ui_ = nullptr;
};

TEST_F(Journey, TheFirstTenMinutes) {
  ASSERT_NO_FATAL_FAILURE(StartForTheFirstTime());
  LogEverything();
  AddAWebDavDrive();
  MountIt();
  SaveAFileAndSeeItsUpload();
  DownloadAndLockItInTheBrowser();
  SaveWithoutTheServerAndRetry();
  KillTheAgent();
  KillTheService();
  ChangeLanguageAndTheme();
  SignOutAndIn();
  QuitFromTheTray();
  FindNothingLostAndNothingTold();
}

}  // namespace
}  // namespace test
