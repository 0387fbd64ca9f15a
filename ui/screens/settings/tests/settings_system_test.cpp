// What the settings really do, with the real agent, service and drives.
#include <gmock/gmock.h>

#include <QQuickItem>
#include <QQuickWindow>

#include "connectors/webdav/tests/apache_storage.h"
#include "tests/support/virtual_desktop.h"
#include "ui/ipc/channels.h"
#include "ui/log/log_path.h"
#include "ui/log/tests/log_capture.h"
#include "ui/prefs/theme_mode.h"
#include "ui/settings/agent_settings_controller.h"
#include "ui/state/tests/loop.h"
#include "ui/tests/app_test.h"

namespace ui {
namespace {

using test::Driver;

class SettingsSystem : public test::AppTest {
 protected:
  ~SettingsSystem() override {
    if (HasFailure()) std::cerr << log_.Text();
  }

  static Driver& OpenSettings(Driver& ui) {
    ui.Click("shell.nav.settings");
    ui.Wait("settings.cacheFree");
    return ui;
  }
  void AwaitStored(Driver& ui, const char* key, const std::string& value) {
    ui.WaitUntil(
        key, [&] { return system_.agent.Command("get_settings")["data"].TextAt(key) == value; });
  }
  void Pictures(Driver& ui, const QString& state) {
    for (const ThemeMode mode : {ThemeMode::dark, ThemeMode::light}) {
      Root().appearance.theme_mode.setMode(mode);
      ui.Picture("settings", state + "-" + themeModeName(mode));
    }
  }

  const LogCapture log_;
};

TEST_F(SettingsSystem, TheAgentKeepsEachOfThem) {
  const JsonObject kept = system_.agent.Command("get_settings")["data"].Copy();
  for (const std::string& key : AgentSettings().toWire().GetKeys()) {
    EXPECT_TRUE(kept.Find(key.c_str())) << key << " has no default in agent/settings/settings.cpp";
  }
}

TEST_F(SettingsSystem, LogLevelAndCacheReachTheDrives) {
  const test::TempDir first, second, cache;
  test::WriteFile(second / "big", test::RandomBytes(3 << 20));
  const std::string running = system_.agent.Mount(
      Token(), system_.agent.AddDrive(Token(), test::FolderRecord("One", first.path())));
  Driver& ui = OpenSettings(StartSignedIn());
  ui.Choose("settings.logLevel", "DEBUG");
  ui.WaitUntil("the drive's log", [&] {
    test::WriteFile(running + "/a.txt", "hello");
    return test::ReadFile(ts3svcLogFile("One")->toStdString()).find(" DEBUG ") != std::string::npos;
  });
  ui.WaitUntil("our own level", [] { return TsLog::level() == TsLogLevel::debug; });
  ui.Click("settings.openLogFolder");
  EXPECT_EQ(desktop_.opened.value(desktop_.opened.size() - 1), tsLogFolder());

  desktop_.choice << QString::fromStdString(cache.path());
  ui.Click("settings.cacheBrowse");
  ui.Choose("settings.cacheSize", "2");
  AwaitStored(ui, "cache_size", "2");
  const std::string next = system_.agent.Mount(
      Token(), system_.agent.AddDrive(Token(), test::FolderRecord("Two", second.path())));
  EXPECT_EQ(test::ReadFile(next + "/big").size(), 3u << 20);
  EXPECT_NE(test::Shell("find " + cache.path() + " -type f -size +2M").output, "");
}

TEST_F(SettingsSystem, AnUnmountReleasesTheLocksOnlyWithItsSwitchOn) {
  const test::TempDir folder;
  Token();
  system_.server.JoinTeam("ann@example.org", "team", /*maintainer=*/true);
  JsonObject record = test::FolderRecord("Team", folder.path());
  record.Insert("item_type", "team");
  const int drive = system_.server.AddDrive(Token(), record);
  system_.server.Publish(Token(), drive);
  system_.server.Lock(Token(), drive, folder / "a.txt", system_.DeviceId());
  const std::string id = std::to_string(drive);
  const auto mount_and_unmount = [&] {
    system_.agent.Mount(Token(), id);
    system_.service.AwaitEvent(JsonOf({{"cmd", "tfls"}, {"op", "connected"}}));
    system_.agent.Unmount(Token(), id);
  };
  Driver& ui = OpenSettings(StartSignedIn());
  ui.WaitUntil("the drive", [&] { return system_.agent.Entry(Token(), id).IsValid(); });
  mount_and_unmount();
  EXPECT_EQ(system_.server.LockedPaths(Token(), drive).size(), 1u);

  ui.Click("settings.driveUnlock");
  AwaitStored(ui, "drive_unlock", "true");
  mount_and_unmount();
  ui.WaitUntil("the release", [&] { return system_.server.LockedPaths(Token(), drive).empty(); });
}

TEST_F(SettingsSystem, AnEditIsStoredOnLeavingAndUndoneWithoutTheAgent) {
  Driver& ui = OpenSettings(StartSignedIn());
  ui.Click("settings.betaUpdate");
  ui.Click("shell.nav.about");
  AwaitStored(ui, "beta_update", "true");

  OpenSettings(ui);
  ui.WaitUntil("the second read", [&] { return !Root().settings.controller.state().loading; });
  system_.agent.Stop(SIGTERM);
  ui.Click("settings.betaUpdate");
  EXPECT_GT(ui.Wait("settings.note.saveFailed").mapToScene({}).y(), 0);  // The form is scrolled.
  EXPECT_EQ(ui.Property("settings.betaUpdate", "value"), true);
  system_.agent.Start();
  system_.agent.AwaitReady();
  ui.Click("settings.note.retry");
  ui.WaitUntil("no note", [&] { return ui.Keys("settings.note.").empty(); });
}

TEST_F(SettingsSystem, ThePagesOpenWhileAgentAndServerAreSilent) {
  Driver& ui = OpenSettings(StartSignedIn());
  kill(system_.agent.pid(), SIGSTOP);
  system_.server.Freeze();
  for (const auto& [link, page] : {std::pair("settings.proxyOpen", "proxy.page"),
                                   std::pair("shell.nav.about", "about.section.releaseNotes"),
                                   std::pair("shell.nav.settings", "settings.page")}) {
    ui.Hover(link);
    const Stopwatch time;
    ui.Click(link);
    ui.Wait(page);
    RecordProperty(std::string(page) + "_ms", static_cast<int>(time.elapsed().count()));
  }
  system_.server.Thaw();
  kill(system_.agent.pid(), SIGCONT);
}

TEST_F(SettingsSystem, LanguageThemeAndAutostartHoldAfterARestart) {
  Driver* ui = &OpenSettings(StartSignedIn());
  ui->Resize(900, 600);
  for (const char* key : {"launchAtStartup", "autoUpdate", "logLevel", "restart"}) {
    ui->Hover(QString("settings.") + key);
    Pictures(*ui, QString("at-") + key);
  }
  ui->Click("settings.restart");
  ui->Wait("settings.restart.dialog");
  Pictures(*ui, "restart");
  ui->Click("settings.restart.cancel");

  ui->Click("settings.launchAtStartup");
  ui->Choose("settings.themeMode", "Dark");
  ui->Click("settings.language");
  ui->Click("settings.language.de");
  ui->WaitText("settings.themeMode", "Dunkel");
  AwaitStored(*ui, "language", "42");
  Quit();
  ui = &OpenSettings(StartSignedIn());
  EXPECT_EQ(ui->Text("settings.themeMode") + " " + ui->Text("settings.language"), "Dunkel Deutsch");
  EXPECT_EQ(ui->Property("settings.launchAtStartup", "value"), true);
  ui->Click("settings.launchAtStartup");
  EXPECT_EQ(test::Shell("ls ~/.config/autostart").output, "");
}

TEST_F(SettingsSystem, ARestartKeepsTheSignInAndAnUnsentFile) {
  test::ApacheStorage storage;
  const std::string id =
      system_.agent.AddDrive(Token(), test::StorageRecord("Work", storage.Drive()));
  const QString row = "drives.row." + QString::fromStdString(id);
  system_.agent.Stop(SIGTERM);
  system_.service.Stop(SIGTERM);
  const test::TempDir folder;
  const auto program = [](const std::string& name) {
    return JsonOf({{"name", name}, {"program", test::BundlePath("Helpers/" + name)}});
  };
  test::WriteFile(folder / "programs.json",
                  JsonOf({{"0", program("ts3svc")}, {"1", program("tsagent")}}).ToText());
  test::Process launcher(test::BundlePath("Helpers/launcher"),
                         {"Tessara3", folder / "programs.json"});
  const auto pids = [] {
    return test::Shell("pgrep -f '^[^ ]*/(ts3svc|tsagent)$' | xargs").output;
  };

  Driver& ui = StartSignedIn();
  ui.Click(row + ".action.connect");
  ui.WaitText(row + ".status", "Mounted");
  bool begun = false;
  QObject::connect(&Root().backend.channels.fs(), &FsChannel::received, &ui.window(),
                   [&](const FsEvent& event) { begun |= event.method == "upload"; });
  FILE* const file = fopen((test::MountPathOf("Work") + "/only copy").c_str(), "we");
  ASSERT_TRUE(file);
  storage.Stop();
  fputs("precious", file);
  ASSERT_EQ(fclose(file), 0);
  ui.WaitUntil("the upload", [&] { return begun; });
  const QStringList before = QString::fromStdString(pids()).simplified().split(' ');

  OpenSettings(ui).Click("settings.restart");
  EXPECT_TRUE(ui.Text("settings.restart.dialog").contains("1 mounted drive will be unmounted"));
  ui.Click("settings.restart.ok");
  ASSERT_TRUE(
      test::RunUntil([&] { return log_.Count("게이트 통과") == 2; }, std::chrono::seconds(90)));
  ui.WaitText("shell.account.email", "ann@example.org");
  for (const QString& pid : QString::fromStdString(pids()).simplified().split(' ')) {
    EXPECT_FALSE(before.contains(pid));
  }
  ui.WaitUntil("the copy", [] { return !test::KeptCopies("only copy").empty(); });
  EXPECT_THAT(test::KeptCopies("only copy"), testing::ElementsAre("precious"));
  ui.Wait("recoveredUploads.dialog");
  Quit();
  launcher.Stop(SIGTERM);
}

}  // namespace
}  // namespace ui
