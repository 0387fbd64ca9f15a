// What the settings really do, with the real agent, service and drives.
#include <gmock/gmock.h>

#include <sys/mount.h>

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
    if (HasFailure()) std::cerr << log_.text();
  }

  static Driver& openSettings(Driver& ui) {
    ui.click("shell.nav.settings");
    ui.wait("settings.cacheFree");
    return ui;
  }
  void awaitStored(Driver& ui, const char* key, const std::string& value) {
    ui.waitUntil(
        key, [&] { return system_.agent.Command("get_settings")["data"].TextAt(key) == value; });
  }
  void pictures(Driver& ui, const QString& state) {
    for (const ThemeMode mode : {ThemeMode::dark, ThemeMode::light}) {
      root().appearance.themeMode.setMode(mode);
      ui.picture("settings", state + "-" + themeModeName(mode));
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
      token(), system_.agent.AddDrive(token(), test::FolderRecord("One", first.path())));
  Driver& ui = openSettings(startSignedIn());
  ui.choose("settings.logLevel", "DEBUG");
  ui.waitUntil("the drive's log", [&] {
    test::WriteFile(running + "/a.txt", "hello");
    return test::ReadFile(ts3svcLogFile("One")->toStdString()).find(" DEBUG ") != std::string::npos;
  });
  ui.waitUntil("our own level", [] { return TsLog::level() == TsLogLevel::debug; });
  ui.click("settings.openLogFolder");
  EXPECT_EQ(desktop_.opened.value(desktop_.opened.size() - 1), tsLogFolder());

  desktop_.choice << QString::fromStdString(cache.path());
  ui.click("settings.cacheBrowse");
  ui.choose("settings.cacheSize", "2");
  awaitStored(ui, "cache_size", "2");
  const std::string next = system_.agent.Mount(
      token(), system_.agent.AddDrive(token(), test::FolderRecord("Two", second.path())));
  EXPECT_EQ(test::ReadFile(next + "/big").size(), 3u << 20);
  EXPECT_NE(test::Shell("find " + cache.path() + " -type f -size +2M").output, "");
}

TEST_F(SettingsSystem, AnUnmountReleasesTheLocksOnlyWithItsSwitchOn) {
  const test::TempDir folder;
  token();
  system_.server.JoinTeam("ann@example.org", "team", /*maintainer=*/true);
  JsonObject record = test::FolderRecord("Team", folder.path());
  record.Insert("item_type", "team");
  const int drive = system_.server.AddDrive(token(), record);
  system_.server.Publish(token(), drive);
  system_.server.Lock(token(), drive, folder / "a.txt", system_.DeviceId());
  const std::string id = std::to_string(drive);
  const auto mount_and_unmount = [&] {
    system_.agent.Mount(token(), id);
    system_.service.AwaitEvent(JsonOf({{"cmd", "tfls"}, {"op", "connected"}}));
    system_.agent.Unmount(token(), id);
  };
  Driver& ui = openSettings(startSignedIn());
  ui.waitUntil("the drive", [&] { return system_.agent.Entry(token(), id).IsValid(); });
  mount_and_unmount();
  EXPECT_EQ(system_.server.LockedPaths(token(), drive).size(), 1u);

  ui.click("settings.driveUnlock");
  awaitStored(ui, "drive_unlock", "true");
  mount_and_unmount();
  ui.waitUntil("the release", [&] { return system_.server.LockedPaths(token(), drive).empty(); });
}

TEST_F(SettingsSystem, AnEditIsStoredOnLeavingAndUndoneWithoutTheAgent) {
  Driver& ui = openSettings(startSignedIn());
  ui.click("settings.betaUpdate");
  ui.click("shell.nav.about");
  awaitStored(ui, "beta_update", "true");

  openSettings(ui);
  ui.waitUntil("the second read", [&] { return !root().settings.controller.state().loading; });
  system_.agent.Stop(SIGTERM);
  ui.click("settings.betaUpdate");
  EXPECT_GT(ui.wait("settings.note.saveFailed").mapToScene({}).y(), 0);  // The form is scrolled.
  EXPECT_EQ(ui.property("settings.betaUpdate", "value"), true);
  system_.agent.Start();
  system_.agent.AwaitReady();
  ui.click("settings.note.retry");
  ui.waitUntil("no note", [&] { return ui.keys("settings.note.").empty(); });
}

TEST_F(SettingsSystem, AFolderThatCannotHoldTheCacheIsNamed) {
  const test::TempDir closed;
  ASSERT_EQ(mount("none", closed.path().c_str(), "tmpfs", MS_RDONLY, ""), 0);
  Driver& ui = openSettings(startSignedIn());
  const QVariant before = ui.property("settings.cachePath", "text");
  desktop_.choice = QStringList(closed.path().c_str());
  ui.click("settings.cacheBrowse");
  EXPECT_THAT(ui.text("settings.note.saveFailed").toStdString(),
              testing::StartsWith("Cache folder: You don’t have permission"));
  EXPECT_EQ(ui.property("settings.cachePath", "text"), before);
  umount(closed.path().c_str());
}

TEST_F(SettingsSystem, ThePagesOpenWhileAgentAndServerAreSilent) {
  Driver& ui = openSettings(startSignedIn());
  kill(system_.agent.pid(), SIGSTOP);
  system_.server.Freeze();
  for (const auto& [link, page] : {std::pair("settings.proxyOpen", "proxy.page"),
                                   std::pair("shell.nav.about", "about.section.releaseNotes"),
                                   std::pair("shell.nav.settings", "settings.page")}) {
    ui.hover(link);
    const Stopwatch time;
    ui.click(link);
    ui.wait(page);
    RecordProperty(std::string(page) + "_ms", static_cast<int>(time.elapsed().count()));
  }
  system_.server.Thaw();
  kill(system_.agent.pid(), SIGCONT);
}

TEST_F(SettingsSystem, LanguageAndThemeHoldAfterARestart) {
  Driver* ui = &openSettings(startSignedIn());
  ui->resize(900, 600);
  for (const char* key : {"launchAtStartup", "autoUpdate", "logLevel", "restart"}) {
    ui->hover(QString("settings.") + key);
    pictures(*ui, QString("at-") + key);
  }
  ui->click("settings.restart");
  ui->wait("settings.restart.dialog");
  pictures(*ui, "restart");
  ui->click("settings.restart.cancel");

  ui->choose("settings.themeMode", "Dark");
  ui->click("settings.language");
  ui->click("settings.language.de");
  ui->waitText("settings.themeMode", "Dunkel");
  awaitStored(*ui, "language", "42");
  quit();
  ui = &openSettings(startSignedIn());
  EXPECT_EQ(ui->text("settings.themeMode") + " " + ui->text("settings.language"), "Dunkel Deutsch");
}

TEST_F(SettingsSystem, ARestartKeepsTheSignInAndAnUnsentFile) {
  test::ApacheStorage storage;
  const std::string id =
      system_.agent.AddDrive(token(), test::StorageRecord("Work", storage.Drive()));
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

  Driver& ui = startSignedIn();
  ui.click(row + ".action.connect");
  ui.waitText(row + ".status", "Mounted");
  bool begun = false;
  QObject::connect(&root().backend.channels.fs(), &FsChannel::received, &ui.window(),
                   [&](const FsEvent& event) { begun |= event.method == "upload"; });
  FILE* const file = fopen((test::MountPathOf("Work") + "/only copy").c_str(), "we");
  ASSERT_TRUE(file);
  storage.Stop();
  fputs("precious", file);
  ASSERT_EQ(fclose(file), 0);
  ui.waitUntil("the upload", [&] { return begun; });
  const QStringList before = QString::fromStdString(pids()).simplified().split(' ');

  openSettings(ui).click("settings.restart");
  EXPECT_TRUE(ui.text("settings.restart.dialog").contains("1 mounted drive will be unmounted"));
  ui.click("settings.restart.ok");
  ASSERT_TRUE(
      test::RunUntil([&] { return log_.count("게이트 통과") == 2; }, std::chrono::seconds(90)));
  ui.waitText("shell.account.email", "ann@example.org");
  for (const QString& pid : QString::fromStdString(pids()).simplified().split(' ')) {
    EXPECT_FALSE(before.contains(pid));
  }
  ui.waitUntil("the copy", [] { return !test::KeptCopies("only copy").empty(); });
  EXPECT_THAT(test::KeptCopies("only copy"), testing::ElementsAre("precious"));
  ui.wait("recoveredUploads.dialog");
  quit();
  launcher.Stop(SIGTERM);
}

}  // namespace
}  // namespace ui
