// The installed copy and the real uninstaller. Only in tests/support/machine, where no systemd
// runs: the tests do what its units say.
#include "common/text.h"
#include "platform/mounts.h"
#include "tests/system/service_test.h"

namespace test {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

const std::string kContents = "/Applications/Tessara.app/Contents";
const std::string kUninstall = kContents + "/Helpers/uninstall --product Tessara";
const std::string kOpen = "TESSARA_APP=/Applications/Tessara.app tools/session open";
// What ./run does once it has built.
const std::string kRun = "TESSARA_APP='" + BundlePath("..") + "' tools/session ";
const std::string kLauncherUnit = "/etc/systemd/user/com.orvel.Tessara3.launcher.service";
const std::string kHelperUnit = "/etc/systemd/system/com.orvel.Tessara3.mountpoint";
const std::string kRecovered = "/home/alice/Library/Application Support/Tessara3/Recovered";

class Installed : public testing::Test {
 protected:
  Installed() {
    if (Exists("/run/machine/files")) return;
    std::fputs("start this program through tests/support/machine\n", stderr);
    std::_Exit(EXIT_FAILURE);
  }

  void SetUp() override {
    before_ = Files();
    EXPECT_THAT(Install(), HasSubstr("No systemd runs here"));
    Say("root", "setsid -f systemd-socket-activate --seqpacket --listen $(" +
                    ValueIn(kHelperUnit + ".socket", "ListenSequentialPacket") + ") $(" +
                    ValueIn(kHelperUnit + ".service", "ExecStart") +
                    ") &> /dev/null; until chmod 666 /run/com.orvel.*.sock; do sleep 0.1; done");
  }

  void TearDown() override {
    if (HasFailure()) std::puts(Shell("tail -n 30 /home/*/Library/Logs/*/*/*").output.c_str());
    Shell(
        "pkill -KILL -U alice,bob || true; pkill -f '[m]ountpoint$' || true; "
        "umount -l /Volumes/* || true; "
        "rm -rf /Applications /Library /run/user/* /run/com.orvel.* /Volumes/* "
        "/home/{alice,bob}/{Library,Tessara,.Tessara3,.cache,.config}");
  }

  static platform::ToolResult Try(const std::string& user, const std::string& command) {
    return platform::RunTool("runuser", {"-u", user, "--", "bash", "-ec", command},
                             std::chrono::seconds(400));
  }
  static std::string Say(const std::string& user, const std::string& command) {
    const platform::ToolResult result = Try(user, command);
    EXPECT_EQ(result.status, 0) << command << ": " << result.output;
    return result.output;
  }

  static std::string Install() {
    return Say("alice", "umask 077; standins/installer/install '" + BuildPath("") + "'");
  }
  // A command that prints it.
  static std::string ValueIn(const std::string& unit, const std::string& key) {
    return "sed -nE 's/^" + key + "=-?//p' " + unit;
  }

  // Returns when the user's drive "Files" is mounted.
  static void LogIn(const std::string& user) {
    Say("root", "install -d -m 700 -o " + user + " /run/user/$(id -u " + user + ")");
    Say(user, "setsid -f $(" + ValueIn(kLauncherUnit, "ExecStart") + ") &> /dev/null; " + kOpen);
    ASSERT_TRUE(Eventually([&] { return platform::IsMounted("/Volumes/Files_" + user); }));
  }

  // Returns when the tray helper runs, and launch at log-in has been switched on.
  static void OpenWindow(const std::string& user) {
    Say(user, "DISPLAY=:9 QT_QPA_PLATFORM=offscreen " + kOpen);
    ASSERT_TRUE(Eventually([&] {
      return Try(user, "pgrep -U $UID -x Tessara_helper; ls ~/.config/autostart/*").status == 0;
    }));
  }

  // Alice closes a file on a drive whose server has just frozen.
  static void WriteUnsent(Storage& storage) {
    JsonObject request = Drive("Work", storage.Drive()).request();
    request["mount_info"].Insert("osx_mount_path", "/Volumes/Work_alice");
    request["protocol_info"].Insert("drive_id", "work");
    WriteFile("/tmp/request", request.ToText());
    Say("alice", kContents + "/Helpers/ts3request < /tmp/request; ls /Volumes/Work_alice");
    storage.Freeze();
    Say("alice", "echo the only copy > /Volumes/Work_alice/a.txt");
  }
  // Nothing more is waited for once it is safe.
  static std::string ThroughOutage(Storage& storage, const std::string& command) {
    auto output = std::async(std::launch::async, Say, "alice", command);
    EXPECT_TRUE(
        Eventually([] { return !Find(kRecovered, "a.txt").empty(); }, std::chrono::seconds(120)));
    storage.Stop();
    return output.get();
  }
  static std::string Find(const std::string& folder, const std::string& name) {
    return Shell("find '" + folder + "' -name '" + name + "' -exec cat {} + 2> /dev/null").output;
  }

  static std::string Files() {
    return Shell("cd /run/machine/files; find . ! -type d -printf '/%P\\n' | sort").output;
  }
  // The files that are new since the beginning, but for those below the folders that are to stay.
  std::vector<std::string> NewFiles(const std::vector<std::string>& to_stay) const {
    std::vector<std::string> files = tokenize(Files(), '\n');
    std::erase_if(files, [&](const std::string& file) {
      return before_.find(file + "\n") != std::string::npos ||
             std::ranges::any_of(to_stay, [&](auto& start) { return file.starts_with(start); });
    });
    return files;
  }
  static void ExpectNothingRuns() {
    EXPECT_TRUE(Eventually([] { return Programs().empty(); })) << Programs();
    for (const platform::MountEntry& volume : platform::MountTable()) {
      EXPECT_FALSE(volume.is_fuse) << volume.path;
    }
  }
  static std::string Programs() { return Shell("pgrep -af '^/(Applications|Library)/'").output; }

  std::string before_;
};

TEST_F(Installed, ItsFilesAreRootsAndItsUnitsAreSound) {
  EXPECT_EQ(Say("root",
                "find /Applications /Library /etc/systemd/*/com.orvel.* "
                "/usr/local/share/applications/com.orvel.* ! -type l "
                "\\( ! -user root -o -perm /022 -o ! -perm -004 \\)"),
            "");
  Say("root", "diff -r '" + BundlePath("") + "' " + kContents);
  EXPECT_EQ(Say("root", "systemd-analyze verify " + kHelperUnit + ".{socket,service} " +
                            kLauncherUnit + " 2>&1 | grep orvel || true"),
            "");
  EXPECT_EQ(Say("root",
                "systemctl is-enabled com.orvel.Tessara3.mountpoint.socket; systemctl "
                "--global is-enabled com.orvel.Tessara3.launcher.service"),
            "enabled\nenabled\n");

  EXPECT_EQ(Try("root", kUninstall).status, 1);
  const platform::ToolResult declined =
      Try("alice", "echo no | " + kContents + "/Helpers/uninstall");
  EXPECT_EQ(declined.status, 1);
  EXPECT_THAT(declined.output, testing::EndsWith(": \nStopped: that is not the product name.\n"));
  EXPECT_THAT(Try("bob", "setsid -w " + kUninstall).output,
              testing::EndsWith("\nadministrator password is required\n"));
  EXPECT_TRUE(Exists(kContents));
}

TEST_F(Installed, TheUninstallerLeavesOnlyTheUsersFilesAndTheLog) {
  LogIn("alice");
  OpenWindow("alice");
  Say("alice", "echo mine > /Volumes/Files_alice/a.txt");
  WriteFile("/Library/Logs/Tessara3/install.log", "oldest\n");
  WriteFile("/Library/Logs/Tessara/install.log", "older\n");
  const std::string output = Say("alice", "echo tessara | " + kContents + "/Helpers/uninstall");
  std::puts(output.c_str());
  EXPECT_THAT(output, AllOf(testing::EndsWith("+\n\nTessara has been removed.\n"),
                            Not(HasSubstr("WARNING")), Not(HasSubstr("/MacOS/"))));
  ExpectNothingRuns();
  EXPECT_THAT(
      NewFiles({"/home/alice/.Tessara3/_cache_/", "/home/alice/.sudo_as_admin", "/etc/mtab",
                "/tmp/Tessara3_alice"}),
      testing::ElementsAre("/Library/Logs/Tessara/install.log", "/home/alice/Tessara/a.txt"));
  EXPECT_EQ(ReadFile("/home/alice/Tessara/a.txt"), "mine\n");
  EXPECT_THAT(ReadFile("/Library/Logs/Tessara/install.log"),
              AllOf(testing::StartsWith("oldest\nolder\n["), HasSubstr("[설치 기록 옮김]"),
                    HasSubstr("실행 파일 Tessara3)"), testing::EndsWith("uninstall.tool: 끝\n")));

  EXPECT_THAT(Say("alice", "'" + BundlePath("Helpers/uninstall") + "' --product=Tessara"),
              AllOf(testing::StartsWith("Tessara is not installed. "), HasSubstr("been removed")));
}

TEST_F(Installed, AFileThatCannotBeSentOutlivesTheUninstaller) {
  ApacheStorage storage;
  LogIn("alice");
  WriteUnsent(storage);
  EXPECT_THAT(ThroughOutage(storage, kUninstall), HasSubstr("kept in:\n    " + kRecovered + "\n"));
  EXPECT_EQ(Find(kRecovered, "a.txt"), "the only copy\n");
  EXPECT_EQ(Say("alice", "ls -A '" + kRecovered + "/..'"), "Recovered\n");
  ExpectNothingRuns();
}

TEST_F(Installed, SoDoesOneThatAKilledDriveHasLeft) {
  ApacheStorage storage;
  LogIn("alice");
  WriteUnsent(storage);
  const std::string unsent = "/home/alice/.Tessara3/_cache_/Work/unsent";
  ASSERT_TRUE(Eventually([&] { return !Find(unsent, "*.json").empty(); }));
  // With all else, so that its dead volumes are left to the uninstaller.
  Say("alice", "pkill -STOP -f ^/Applications/; pkill -KILL -f ^/Applications/");
  EXPECT_THAT(Say("alice", kUninstall),
              AllOf(HasSubstr("volume: /Volumes/Work_alice\n"), HasSubstr("    " + unsent + "\n")));
  EXPECT_EQ(Find(unsent, "*.data"), "the only copy\n");
  ExpectNothingRuns();
}

TEST_F(Installed, TheUnitsStopWaitsUntilSuchAFileIsSafe) {
  ApacheStorage storage;
  LogIn("alice");
  WriteUnsent(storage);
  // Another drive's process, which takes longer than all the rest.
  Say("alice", "(exec -a " + kContents + "/Helpers/ts3svc sleep 15) &> /dev/null &");
  ThroughOutage(storage, ValueIn(kLauncherUnit, "ExecStop") +
                             R"( | sed "s/%U/$UID/; s/.MAINPID/$(pgrep -x launcher)/" |
                             while read -r command; do eval "$command" || true; done)");
  EXPECT_THAT(Programs(), Not(HasSubstr("/Applications/")));
  EXPECT_EQ(Find(kRecovered, "a.txt"), "the only copy\n");
}

TEST_F(Installed, SoDoesASecondInstallation) {
  ApacheStorage storage;
  LogIn("alice");
  WriteUnsent(storage);
  WriteFile(kContents + "/Frameworks/of an older version", "");
  ThroughOutage(storage, "standins/installer/install '" + BuildPath("") + "'");
  EXPECT_EQ(Find(kRecovered, "a.txt"), "the only copy\n");
  ExpectNothingRuns();
  Say("root", "diff -r '" + BundlePath("") + "' " + kContents);
}

TEST_F(Installed, OneThatFindsNoRoomLeavesTheOldCopyRunning) {
  Say("root",
      "mv /Applications /old; mkdir /Applications; mount -t tmpfs -o mode=755,size=$(($(du -sk "
      "/old "
      "| cut -f1) * 3 / 2))k none /Applications; cp -a /old/. /Applications; rm -r /old; "
      "mkdir /Applications/.new.killed");
  LogIn("alice");
  const platform::ToolResult update =
      Try("alice", "standins/installer/install '" + BuildPath("") + "'");
  EXPECT_EQ(update.status, 1);
  EXPECT_THAT(update.output, HasSubstr("nothing has changed"));
  EXPECT_EQ(
      Say("alice", "ls -A /Applications; pgrep -xc launcher; echo a > /Volumes/Files_alice/a"),
      "Tessara.app\n1\n");
  Say("root", "diff -r '" + BundlePath("") + "' " + kContents);
  Say("root", "umount -l /Applications");
}

// Another user's process may call itself as it likes, and control whatever else runs as him.
TEST_F(Installed, NobodyElseHoldsASecondInstallationUpOrReachesItsTerminal) {
  Say("bob", "(exec -a " + kContents + "/Helpers/ts3svc sleep 1000) &> /dev/null &");
  const std::string session = "/run/user/$(id -u bob)/systemd",
                    systemctl = "/usr/local/bin/systemctl";
  Say("root", "install -d -o bob " + session + "/..; install -d -o bob " + session +
                  "; python3 -c \"import socket; socket.socket(1).bind('" + session +
                  "/private')\"");
  WriteFile(systemctl,
            "#!/bin/sh\n[ $1 != --user ] || { id -un; ps -o tty= -p $$; "
            "find /proc/$$/fd -lname '/dev/pts/*'; } >> /tmp/calls\n");
  Say("root", "chmod 755 " + systemctl + "; install -m 666 /dev/null /tmp/calls");
  Say("bob", "flock /Applications tail -f /dev/null &> /dev/null &");
  Say("root", "flock /var/lib/dpkg/lock sleep 3 &> /dev/null &");
  EXPECT_THAT(
      Say("alice", "script -qec \"standins/installer/install '" + BuildPath("") + "'\" /dev/null"),
      HasSubstr("Waiting for another installation"));
  EXPECT_THAT(ReadFile("/tmp/calls"), testing::MatchesRegex("(bob\n\\?\n)+"));
  EXPECT_EQ(Say("bob", "pgrep -xc sleep"), "1\n");
  Say("root", "rm " + systemctl + " /tmp/calls; pkill -x sleep");
}

TEST_F(Installed, TheUninstallerLeavesACopyAloneThatRunHasStarted) {
  Say("alice", kRun + "start /home/alice; echo sent > /Volumes/Files_alice/a.txt");
  const platform::ToolResult refused = Try("alice", kUninstall);
  EXPECT_EQ(refused.status, 1);
  EXPECT_THAT(refused.output, HasSubstr("End it with ./run stop"));
  EXPECT_THAT(Say("alice", kRun + "list; " + kRun + "stop; cat ~/a.txt; rm ~/a.txt"),
              AllOf(testing::StartsWith("/Volumes/Files_alice\n"), testing::EndsWith("sent\n")));
}

TEST_F(Installed, ALaterLogInWithoutADesktopMountsTheDrives) {
  LogIn("alice");
  Say("alice", "pkill -x launcher");
  ASSERT_TRUE(Eventually([] { return Shell("pgrep -U alice").output.empty(); }));
  ASSERT_FALSE(platform::IsMounted("/Volumes/Files_alice"));
  Say("alice", "setsid -f $(" + ValueIn(kLauncherUnit, "ExecStart") + ") &> /dev/null; $(" +
                   ValueIn(kLauncherUnit, "ExecStartPost") + ")");
  EXPECT_TRUE(Eventually([] { return platform::IsMounted("/Volumes/Files_alice"); }));
}

TEST_F(Installed, AnotherUsersProgramsEndTooAndHisFilesStay) {
  LogIn("alice");
  LogIn("bob");
  OpenWindow("bob");
  Say("bob", "echo his > /Volumes/Files_bob/b.txt");
  EXPECT_THAT(Say("alice", kUninstall),
              Not(testing::ContainsRegex("force quit: .*/(ts3svc|Tessara3)\n")));
  ExpectNothingRuns();
  EXPECT_EQ(ReadFile("/home/bob/Tessara/b.txt"), "his\n");
  EXPECT_TRUE(Exists("/home/bob/Library/Application Support/Tessara3/drives.dat"));
}

}  // namespace
}  // namespace test
