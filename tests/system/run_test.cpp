// What ./run does once it has built, for root and for a plain user.
#include <sys/stat.h>

#include "agent/tscore/tscore.h"
#include "common/text.h"
#include "platform/loopback.h"
#include "platform/mounts.h"
#include "tests/system/service_test.h"
#include "tests/system/team.h"

namespace test {
namespace {

using testing::HasSubstr;

// The product in a place that everybody can read.
constexpr char kInstall[] = R"sh(
  mkdir -p /run/tessara/build; cd /run/tessara
  cp -r "$source"/{run,tools,examples} .
  install -D -t standins/installer "$source"/standins/installer/install
  mkdir -p build/Tessara3.app/Contents
  rsync -a --include='libstore_localdisk*' --include='libstore_webdav*' --include='libstore_sftp*' \
     --exclude='libstore_*' "$bundle"/ build/Tessara3.app/Contents
  chmod -R a+rX .
)sh";

std::string SendCommand(const JsonObject& request) {
  return "./run send /dev/stdin <<< '" + request.ToText() + "'";
}

class Run : public testing::TestWithParam<std::string> {
 protected:
  static void SetUpTestSuite() {
    const auto result =
        Shell("source='" + SourcePath("") + "' bundle='" + BundlePath("") + "'" + kInstall);
    ASSERT_EQ(result.status, 0) << result.output;
  }

  void TearDown() override {
    EXPECT_THAT(Say("./run stop"), HasSubstr("Tessara"));
    Say("rm -rf ~" + GetParam() + "/{Library,Tessara}");
    EXPECT_EQ(Service::Leftovers(), "");
    EXPECT_TRUE(
        Eventually([] { return Shell("pgrep -f 'Contents/([H]elpers|MacOS)'").output.empty(); }));
  }

  platform::ToolResult Try(const std::string& command, const std::string& user = GetParam()) const {
    WriteFile("/run/tessara/command", command);
    return Shell(string_format(
        "cd /run/tessara; chmod a+r command; "
        "HOME=~%s USER=%s setpriv --reuid=%s --regid=4711 --clear-groups bash -e command",
        user.c_str(), user.c_str(), user.c_str()));
  }
  std::string Say(const std::string& command, const std::string& user = GetParam()) const {
    const auto result = Try(command, user);
    EXPECT_EQ(result.status, 0) << command << ": " << result.output;
    return result.output;
  }
  std::string Volume(const std::string& name) const {
    return "/Volumes/" + name + "_" + GetParam();
  }

  void WriteSettings(const std::string& lines, const std::string& user = GetParam(),
                     const std::string& file = "ts3svc.ini") const {
    Say("mkdir -p ~" + user + "/Library/Application\\ Support/Tessara3; cd \"$_\"; echo '" + lines +
            "' > " + file,
        user);
  }

  int ServerPort() const { return GetParam() == "root" ? 23000 : 23000 + 4711 % 4000; }
  // As the form does. Empty when it is refused.
  std::string SignInWithPassword() const {
    return Fetch("POST", string_format("http://127.0.0.1:%d/api/v1/rest-auth/login/", ServerPort()),
                 {}, "guid=" + TSCore::QueryDeviceID() + "&email=" + Address() + "&password=secret")
        .Json()
        .TextAt("token");
  }
  std::string Address() const { return GetParam() + "@localhost"; }
  platform::ToolResult AskAgent(const char* command, const std::string& token) const {
    const JsonObject request = JsonOf({{"cmd", command},
                                       {"owner", token},
                                       {"data", JsonOf({{"token", token}, {"remember", true}})}});
    return Try("build/*/Contents/Helpers/ts3request --agent <<< '" + request.ToText() + "'");
  }

  // Fills in the example as its head tells the user to.
  platform::ToolResult SendExample(const std::string& name, const std::string& url,
                                   const std::string& password) const {
    return Try(string_format(
        "sed -E 's|[a-z]+://example.org[^\"]*|%s|; s/your-name/%s/; s/your-password/%s/' "
        "examples/%s.json > /tmp/$UID.json; ./run send /tmp/$UID.json",
        url.c_str(), kServerUser, password.c_str(), name.c_str()));
  }

  const std::string folder_ = "/tmp/my \"files\" of " + GetParam();
  const std::string start_ = "mkdir -p '" + folder_ + "'; tools/session start '" + folder_ + "'";
};

TEST_P(Run, MountsAFolderAndAFileWrittenJustBeforeTheStopArrives) {
  EXPECT_THAT(Say(start_), testing::AllOf(HasSubstr(Volume("Files")), HasSubstr("./run stop")));
  EXPECT_THAT(Say("./run"), testing::AllOf(HasSubstr("no display"), HasSubstr(folder_)))
      << "a second ./run tells what is running";
  EXPECT_THAT(Try("./run /tmp").output, HasSubstr("./run unmount " + Volume("Files")));
  EXPECT_THAT(Try("./run lsit").output, HasSubstr("./run --help"));
  EXPECT_EQ(Say("./run list"), Volume("Files") + "\n");
  Say("echo hello > " + Volume("Files") + "/hello.txt; ./run stop");
  EXPECT_EQ(ReadFile(folder_ + "/hello.txt"), "hello\n");
  EXPECT_THAT(Try("./run list").output, HasSubstr("not running"));
}

TEST_P(Run, WithADisplayTheFirstStartSignsInAndLaterOnesTellHowTo) {
  // Only on a display that exists could the start leave a session bus behind.
  Shell("setsid -f Xvfb :8 &> /dev/null");
  ASSERT_TRUE(Eventually([] { return Exists("/tmp/.X11-unix/X8"); }));
  const std::string start = "DISPLAY=:8 QT_QPA_PLATFORM=offscreen tools/session start";
  const std::string hint = "./run server password " + Address();
  EXPECT_THAT(Say(start), testing::Not(HasSubstr(hint)));
  EXPECT_THAT(Say("ps -o args= -C launcher"), testing::EndsWith("/.Tessara3/launcher.json\n"));
  EXPECT_TRUE(Eventually([&] { return Try("pgrep -x Tessara_helper").status == 0; }));
  EXPECT_EQ(SignInWithPassword(), "");
  Say("echo secret | " + hint);
  const std::string token = SignInWithPassword();
  // The application asks for this once it has taken the token from the agent's file.
  ASSERT_TRUE(Eventually([&] { return Say("./run list") == Volume("Files") + "\n"; }));
  EXPECT_THAT(Say("./run"), HasSubstr(Volume("Files"))) << "from a terminal without the display";
  Say("echo hello > " + Volume("Files") + "/a; ./run stop");
  EXPECT_EQ(Try("! pgrep -a 'Tessara|dbus'; ls -d /tmp/Tessara3*").output,
            "ls: cannot access '/tmp/Tessara3*': No such file or directory\n");
  EXPECT_EQ(Say("cat ~" + GetParam() + "/Tessara/a"), "hello\n");

  EXPECT_THAT(Say(start), testing::Not(HasSubstr(hint)));
  Say("./run server sign-out " + Address());
  // The agent refuses the token at once, and removes its file when the drives are unmounted.
  EXPECT_TRUE(Eventually(
      [&] { return Try("ls ~" + GetParam() + "/Library/*/Tessara3/tscore.dat").status != 0; }));
  EXPECT_NE(AskAgent("get_drives_list", token).status, 0);
  EXPECT_THAT(Say(start), HasSubstr(hint));
  ASSERT_TRUE(Eventually([&] { return !SignInWithPassword().empty(); }));
  EXPECT_EQ(AskAgent("set_tscore", SignInWithPassword()).status, 0);
  const JsonObject list(AskAgent("get_drives_list", SignInWithPassword()).output);
  EXPECT_EQ(list.ItemsAt("data/body/list").size(), 1u) << list.ToText();

  // A server without its data begins anew, and the drive is there still.
  Say("./run stop; rm ~" + GetParam() + "/Library/*/Tessara3/server.dat");
  EXPECT_THAT(Say(start), testing::Not(HasSubstr(hint)));
  EXPECT_TRUE(Eventually([&] { return Say("./run list") == Volume("Files") + "\n"; }));
}

// As when the desktop has started it at log-in: it waits for services that nobody has started, and
// gives them up after a minute.
TEST_P(Run, AnApplicationThatRanWithoutTheServicesIsReplaced) {
  const std::string display = "DISPLAY=:9 QT_QPA_PLATFORM=offscreen ";
  Say(display + "setsid -f build/*/Contents/MacOS/Tessara3 --tray &> /dev/null");
  ASSERT_TRUE(Eventually([&] { return Try("test -S /tmp/Tessara3_$USER").status == 0; }));
  const std::string earlier = Say("pgrep -x Tessara3");
  Say(display + "tools/session start");
  EXPECT_NE(Say("pgrep -x Tessara3"), earlier);
  EXPECT_TRUE(Eventually([&] { return platform::IsMounted(Volume("Files")); }));
}

TEST_P(Run, AnotherUserCanNeitherHoldItUpNorKeepItsWindowShut) {
  const std::string names = "/tmp/Tessara3_" + GetParam();
  Shell("setsid -f setpriv --reuid=65534 --regid=65534 --clear-groups bash -c 'touch " + names +
        "{,_INST,_TRAY}; exec flock ~" + GetParam() + " sleep 300' &> /dev/null");
  ASSERT_TRUE(Eventually([&] { return Exists(names + "_TRAY"); }));
  Say("DISPLAY=:9 QT_QPA_PLATFORM=offscreen timeout 60 tools/session start; pgrep -x Tessara3");
  EXPECT_TRUE(Eventually([&] { return Try("pgrep -x Tessara_helper").status == 0; }));
  Say("timeout 60 ./run stop; ! pgrep -x Tessara3");
  Shell("pkill -U 65534; rm " + names + "*");
}

TEST_P(Run, SaysSoAndStopsWhenTheWindowCannotOpen) {
  const auto result = Try("DISPLAY=:9 QT_QPA_PLATFORM=xcb tools/session start");
  EXPECT_NE(result.status, 0);
  EXPECT_THAT(result.output, HasSubstr("no window could be opened on the display :9"));
  Say("grep -r 'could not connect to display' ~" + GetParam() + "/Library/Logs/Tessara3/ts3log");
  EXPECT_EQ(Try("pgrep -af 'Contents/[H]elpers'").output, "");
}

TEST_P(Run, SaysSoWhenTheServersPortIsTaken) {
  const platform::UniqueFd other = platform::ListenOnLoopback(ServerPort());
  EXPECT_THAT(Say(start_), HasSubstr("is taken"));
}

TEST_P(Run, AnEmptyMountFolderOfRootsIsTakenOver) {
  ASSERT_EQ(mkdir(Volume("Files").c_str(), 0755), 0);
  EXPECT_THAT(Say(start_), HasSubstr(Volume("Files")));
  EXPECT_TRUE(platform::IsMounted(Volume("Files")));
}

TEST_P(Run, ALocalDriveMountsAlsoWhereItsUserMayNotLetOthersIn) {
  Say(start_);
  Say(SendCommand(Drive("Local", folder_)
                      .With("mount_info", "osx_mount_path", Volume("Local"))
                      .With("mount_info", "mount_type", "local drive")
                      .request()));
  EXPECT_THAT(Say("df --output=ipcent " + Volume("Local")), HasSubstr(" 0%")) << "room for files";
}

TEST_P(Run, TheExamplesMountRealServers) {
  const Server apache(ServerKind::kApache), openssh(ServerKind::kOpenSsh);
  Say(start_);
  const auto refused = SendExample("webdav", apache.Url("http"), "wrong");
  EXPECT_NE(refused.status, 0);
  EXPECT_THAT(refused.output, HasSubstr("password is wrong"));
  EXPECT_EQ(SendExample("webdav", apache.Url("http"), kServerPassword).status, 0);
  EXPECT_EQ(SendExample("sftp", openssh.Url("sftp"), kServerPassword).status, 0);
  Say("echo dav > " + Volume("WebDAV") + "/a; echo sftp > " + Volume("SFTP") + "/a");
  Say("./run unmount " + Volume("Files") + "; ./run stop");
  EXPECT_EQ(ReadFile(apache.folder() / "a") + ReadFile(openssh.folder() / "a"), "dav\nsftp\n");
}

TEST_P(Run, TellsWhereFilesAreThatNeverReachedTheirServer) {
  Server apache(ServerKind::kApache);
  Say(start_);
  EXPECT_EQ(SendExample("webdav", apache.Url("http"), kServerPassword).status, 0);
  const std::string home = "~" + GetParam();
  Say("ls " + Volume("WebDAV"));
  apache.Freeze();
  Say("echo mine > " + Volume("WebDAV") + "/a; until ls " + home +
      "/.Tessara3/_cache_/WebDAV/unsent/*.json; do sleep 0.1; done");
  EXPECT_THAT(Say(start_), testing::Not(HasSubstr("not uploaded"))) << "it is on its way";
  Say("pkill -KILL -f 'Contents/Helpers/(launcher|ts)'");
  Say("install -D /dev/null /tmp/caches/theirs/unsent/1.data", "bob");
  Say("echo /tmp/caches | tee -a " + home + "/Library/*/Tessara3/cache_roots");
  const std::string told = Say("./run stop");
  EXPECT_THAT(told, HasSubstr("/.Tessara3/_cache_/WebDAV/unsent\n"));
  EXPECT_THAT(told, testing::Not(HasSubstr("theirs")));
  EXPECT_THAT(Say(start_), testing::EndsWith("/Library/Application Support/Tessara3/Recovered\n"));
  EXPECT_EQ(Say("cat " + home + "/Library/*/Tessara3/Recovered/WebDAV/*/a"), "mine\n");
  Say("rm -df " + Volume("WebDAV"), "root");
}

TEST_P(Run, AnotherCheckoutSpeaksToTheCopyThatRuns) {
  Say(start_);
  const std::string other = "/tmp/other-" + GetParam();
  Say("mkdir " + other + "; cp -r run tools " + other);
  EXPECT_THAT(Say(other + "/run"),
              testing::AllOf(testing::StartsWith("/run/tessara/build/Tessara3.app is running"),
                             HasSubstr(folder_)));
  EXPECT_EQ(Say(other + "/run list"), Volume("Files") + "\n");
  EXPECT_THAT(Say(other + "/run stop"), HasSubstr("has stopped"));
  EXPECT_EQ(Service::Leftovers(), "");
  Say(start_ + "; pkill -KILL -x launcher; " + other + "/run stop; rm -r " + other);
  EXPECT_EQ(Service::Leftovers(), "");
}

TEST_P(Run, AKilledServiceComesBack) {
  Say("tools/session start; pkill -KILL -f 'Helpers/ts3svc$'");
  EXPECT_TRUE(Eventually([&] { return Try("./run list").status == 0; }));
  Say("./run; touch " + Volume("Files") + "/a");
}

TEST_P(Run, StopsAlsoWhenTheLauncherWasKilled) {
  Say(start_ + "; pkill -KILL -x launcher");
  EXPECT_THAT(Try("./run install").output, HasSubstr("end it with ./run stop"));
  EXPECT_THAT(Say("./run stop"), HasSubstr("has stopped"));
}

TEST_P(Run, DeadVolumesGoAtTheNextStartAndAtTheStop) {
  std::string killed = start_;
  std::vector<std::string> volumes{Volume("Files")};
  for (const std::string name : {"Second", "Third", "Fourth"}) {
    volumes.push_back(Volume(name));
    killed +=
        "; " +
        SendCommand(
            Drive(name, "/tmp").With("mount_info", "osx_mount_path", volumes.back()).request());
  }
  killed += "; pkill -KILL -f 'Contents/Helpers/(launcher|ts)'; ";
  Say(killed + start_ + "; echo hello > " + Volume("Files") + "/a");
  EXPECT_THAT(Say(killed + "./run stop"), HasSubstr("has stopped"));
  for (const std::string& volume : volumes) {
    EXPECT_FALSE(platform::IsMounted(volume)) << volume;
    Say("rm -df " + volume, "root");  // Its drive may have lived to remove it.
  }
}

TEST_P(Run, OneSettingMountsTheFolderThroughFSKit) {
  WriteSettings("[mount]\nbackend=fskit");
  Say(start_ + "; echo hello > " + Volume("Files") + "/fskit.txt");
  EXPECT_EQ(platform::FindMount(Volume("Files")).value().type, "tsfs");
  EXPECT_EQ(ReadFile(folder_ + "/fskit.txt"), "hello\n");

  // Also root's eject is one that the owner's service hears of.
  Say(R"(./run send /dev/stdin <<< '{"cmd":"set_loglevel","data":{"level":"MESSAGE"}}')");
  Say("build/*/Contents/Helpers/tsdiskutil unmount force " + Volume("Files"), "root");
  EXPECT_TRUE(Eventually([&] { return Say("./run list").empty(); }));
  Say("grep -r 'eject/diskutil, no remount' ~" + GetParam() + "/Library/Logs");
  EXPECT_THAT(SendExample("webdav", "http://127.0.0.1:1/", "").output,
              HasSubstr("ts3request: mount failed: tsfsext: drives of the type \"dav\" are not"));
  Say(start_ + "; pkill -KILL -f 'Helpers/ts3svc$'");  // The stop that follows must cope.
}

TEST_P(Run, TheLockOfOneUserKeepsTheOtherFromWriting) {
  const std::string holder = GetParam(), other = holder == "root" ? "alice" : "root";
  Team team(AccountServer::Place::kElsewhere);
  const auto send = [&](const JsonObject& request, const std::string& user) {
    Say(SendCommand(request), user);
  };
  const auto path = [](const std::string& user) { return "/Volumes/Team_" + user; };
  const auto can_write = [&](const std::string& user) {
    return Try(": >> " + path(user) + "/plan", user).status == 0;
  };
  ASSERT_EQ(Shell("install -D -m 666 /dev/null /tmp/team/plan; chmod 777 /tmp/team").status, 0);
  for (const std::string& user : {holder, other}) {
    WriteSettings("[SERVER]\nURL=" + team.server.url(), user, "server.ini");
    Say("tools/session start", user);
    send(Drive("Team", "/tmp/team")
             .With("mount_info", "osx_mount_path", path(user))
             .With("protocol_info", "drive_id", std::to_string(team.drive))
             .With("protocol_info", "item_type", "team")
             .With("protocol_info", "user_token", user == holder ? team.alice : team.bob)
             .With("protocol_info", "tfls_support", true)
             .request(),
         user);
  }
  for (const std::string& user : {holder, other}) {
    const JsonObject ask =
        JsonOf({{"cmd", "tfls_is_connected"}, {"data", JsonOf({{"path", path(user)}})}});
    ASSERT_TRUE(Eventually([&] { return Try(SendCommand(ask), user).status == 0; }));
  }
  EXPECT_TRUE(can_write(other));
  send(JsonOf({{"cmd", "file_lock"}, {"data", JsonOf({{"path", path(holder) + "/plan"}})}}),
       holder);
  EXPECT_TRUE(Eventually([&] { return !can_write(other); }));
  EXPECT_TRUE(can_write(holder));

  team.server.Stop();
  EXPECT_TRUE(Eventually([&] { return can_write(other); }));
  EXPECT_EQ(Try("pgrep -x ts3server").output, "");
  Say("./run stop; rm -r ~" + other + "/Library", other);
}

// Who has a checkout of his own, whose mount-point helper serves no other copy.
TEST_P(Run, MountsOnWhileAnotherUserStartsAndStops) {
  const std::string other = GetParam() == "root" ? "alice" : "root";
  const std::string service = "/build/Tessara3.app/Contents/Helpers/ts3svc";
  ASSERT_EQ(Shell("cp -rl /run/tessara /run/other; cp --remove-destination /run/{tessara,other}" +
                  service)
                .status,
            0);
  WriteSettings("[mount]\nbackend=fskit", "root");  // Else root needs no helper.
  const auto mount = [&](const std::string& name) {
    return Try(SendCommand(
        Drive(name, folder_).With("mount_info", "osx_mount_path", Volume(name)).request()));
  };
  Say(start_);
  Say("/run/other/tools/session start", other);
  EXPECT_EQ(mount("Second").status, 0) << "after his start";
  Say("/run/other/run stop; rm -r ~" + other + "/Library", other);
  EXPECT_EQ(mount("Third").status, 0) << "after his stop";
  Shell("rm -r /run/other");
}

TEST_P(Run, OfTwoStartsAtOnceNeitherEndsTheOther) {
  Say("(" + start_ + ") & (" + start_ + ") & wait -n && wait -n");
  EXPECT_EQ(Say("./run list"), Volume("Files") + "\n");
}

TEST_P(Run, AServiceThatHasEndedAndIsStillListedStopsNoStart) {
  const std::string leave_ended =
      "cp /bin/true /tmp/ts3svc; "
      "setsid -f sh -c 'echo $$ > /tmp/parent; /tmp/ts3svc & exec sleep 60' &> /dev/null; "
      "until ps -o stat= -C ts3svc | grep -q Z; do sleep 0.1; done; ";
  Say(leave_ended + start_);
  Say("kill $(cat /tmp/parent); rm /tmp/parent /tmp/ts3svc");
}

// sudo keeps the terminal's signals from the script; as root, the program may catch its own.
TEST_P(Run, CtrlCEndsTheScriptWhateverRuns) {
  const std::string interrupted = GetParam() == "root" ? "kill -INT $PPID" : "kill -INT $$";
  const auto result =
      Try(". tools/setup.sh; as_root sh -c '" + interrupted + "' || true; echo went on");
  EXPECT_EQ(result.status, 130);
  EXPECT_EQ(result.output, "");
}

TEST_P(Run, NothingKeepsSudoOpenOnceTheScriptHasEnded) {
  Say("bash -c '. tools/setup.sh; as_root true'; sleep 0.5");
  EXPECT_TRUE(Eventually([] { return Shell("pgrep -f 'sudo -n -[v]'").output.empty(); }));
}

// As when an installation that gives up starts the old copy again.
TEST_P(Run, WhatAScriptDoesAsRootWhileItFailsSucceeds) {
  const auto result =
      Try(". tools/setup.sh; trap 'as_root true && echo \"put back\"' EXIT; exit 3");
  EXPECT_EQ(result.status, 3);
  EXPECT_EQ(result.output, "put back\n");
}

TEST_P(Run, WorksInAFolderThatItsUserMayNotEnter) {
  Say(start_);
  const std::string closed = "/tmp/closed-" + GetParam();
  EXPECT_THAT(Say("mkdir " + closed + "; cd " + closed + "; chmod 0 .; /run/tessara/run '" +
                  folder_ + "'; /run/tessara/run stop; rmdir " + closed),
              HasSubstr("Tessara has stopped."));
}

TEST_P(Run, StopsTheDrivesOnADiskThatHasTurnedReadOnly) {
  Say(start_);
  const std::string home = "~" + GetParam();
  Shell("mount --bind " + home + " " + home + "; mount -o remount,bind,ro " + home);
  const std::string output = Try("./run stop").output;
  EXPECT_FALSE(platform::IsMounted(Volume("Files"))) << output;
  EXPECT_EQ(Shell("umount " + home).status, 0);
}

INSTANTIATE_TEST_SUITE_P(, Run, testing::Values("root", "alice"),
                         [](const auto& info) { return info.param; });

}  // namespace
}  // namespace test
