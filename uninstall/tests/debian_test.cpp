// What stands between the sequence and this system. Nothing here removes more than its own files.
#include <gmock/gmock.h>
#include <sys/mount.h>

#include <filesystem>

#include "tests/support/support.h"
#include "uninstall/debian_runner.h"
#include "uninstall/files.h"
#include "uninstall/tests/recorder.h"

namespace uninstall {
namespace {

TEST(ExecRunner, GivesTheOutputAndWhatWentWrong) {
  execRunner programs;
  EXPECT_EQ(programs.Run({"printf", "%s|", "a b", "$HOME;"}).output, "a b|$HOME;|");
  testing::internal::CaptureStderr();
  const Outcome failed = programs.RunQuiet({"sh", "-c", "echo so far; echo quiet >&2; exit 137"});
  const Outcome killed = programs.Run({"sh", "-c", "echo loud >&2; kill -9 $$"});
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "loud\n");
  EXPECT_EQ(failed.output + failed.error, "so far\nexit status 137");
  EXPECT_EQ(killed.error, "signal: killed");
  EXPECT_EQ(programs.Run({"/no/tool"}).error, "/no/tool: No such file or directory");
}

TEST(DebianTools, SystemdIsAskedAndToolsOfTheSameNameAreNot) {
  Recorder programs;
  DebianRunner tools(programs, Products()[0], "/nobody");
  tools.RunQuiet({"sudo", "launchctl", "asuser", "502", "sudo", "-u", "#502", "launchctl", "unload",
                  "/Library/LaunchAgents/com.orvel.Tessara3.launcher.plist"});
  tools.RunQuiet(
      {"launchctl", "unload", "/Library/LaunchAgents/com.orvel.Tessara3.launcher.plist"});
  tools.RunQuiet({"sudo", "launchctl", "unload",
                  "/Library/LaunchDaemons/com.orvel.Tessara3.mountpoint.plist"});
  EXPECT_FALSE(tools.Run({"sudo", "open", "/a.app"}).ok());
  EXPECT_FALSE(tools.RunQuiet({"killall", "cfprefsd"}).ok());
  EXPECT_THAT(programs.calls,
              testing::MatchesRegex(
                  "quiet sudo setsid --wait sh -c exec < /dev/null [^\n]*\nexec timeout [^\n]* 502 "
                  "systemctl --user --no-block "
                  "stop com.orvel.Tessara3.launcher.service\n"
                  "quiet sudo setsid --wait sh -c [^\n]*\n[^\n]* 502 pkill [^\n]*\n"
                  "quiet env XDG_RUNTIME_DIR=/run/user/[0-9]+ systemctl --user [^\n]*\n"
                  "quiet pkill [^\n]*\n"
                  "quiet sudo systemctl stop com.orvel.Tessara3.mountpoint.socket "
                  "com.orvel.Tessara3.mountpoint.service\n"
                  "quiet sudo pkill [^\n]*\n"));
}

TEST(DebianTools, RemovalFollowsNoLinkAndEntersNoVolume) {
  const test::TempDir home;
  test::WriteFile(home / "work/a.txt", "mine");
  test::WriteFile(home / "settings/inner/b", "");
  std::filesystem::create_directory_symlink(home / "work", home / "settings/link");
  std::filesystem::create_directory_symlink(home.path(), home / "alias");
  EXPECT_TRUE(readDirNames(home / "settings/link").error);

  const std::string inner = home / "settings/inner";
  ASSERT_EQ(mount((home / "work").c_str(), inner.c_str(), "", MS_BIND, nullptr), 0);
  EXPECT_TRUE(IsOwnFolder(home / "work"));
  EXPECT_FALSE(IsOwnFolder(inner));
  Recorder programs;
  DebianRunner tools(programs, Products()[0], home.path());
  for (const std::string& path : {home / "settings", inner, home / "alias/settings"}) {
    EXPECT_TRUE(RemoveAll(path)) << path;
    EXPECT_FALSE(tools.Run({"sudo", "rm", "-rf", path}).ok()) << path;
  }
  EXPECT_EQ(programs.calls, "");
  ASSERT_EQ(umount(inner.c_str()), 0);

  EXPECT_FALSE(RemoveAll(home / "settings"));
  EXPECT_FALSE(RemoveAll(home / "settings")) << "what is gone already is no error";
  EXPECT_FALSE(pathExists(home / "settings"));
  EXPECT_EQ(test::ReadFile(home / "work/a.txt"), "mine");
}

}  // namespace
}  // namespace uninstall
