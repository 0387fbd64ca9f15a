// Drives that are mounted through the stand-in for the FSKit extension.
#include <sys/mount.h>
#include <sys/stat.h>

#include "common/places.h"
#include "platform/mounts.h"
#include "platform/system.h"
#include "tests/system/fskit_machine.h"
#include "tests/system/service_test.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

constexpr char kDidNotStart[] = "Domain=com.apple.extensionKit.errorDomain Code=2";

class FSKit : protected FSKitMachine, public ServiceTest {
 protected:
  FSKit() { SetSetting("mount", "backend", "fskit"); }

  static std::vector<std::string> ConfigFiles() {
    std::error_code ignored;
    std::vector<std::string> files;
    for (const auto& file :
         std::filesystem::directory_iterator(GetSettingsPath("fskit"), ignored)) {
      files.push_back(file.path());
    }
    return files;
  }

  static std::string Extensions() { return Shell("pgrep -r R,S,D,T -x tsfsext").output; }

  static bool Eject(const std::string& words) {
    return Shell(BundlePath("Helpers/tsdiskutil") + " unmount " + words).status == 0;
  }

  void ExpectServes(const Drive& drive) {
    const std::string content = RandomBytes(300'000, ++seed_);
    WriteFile(drive / "proof", content);
    EXPECT_TRUE(ReadFile(source_ / drive.name() + "/proof") == content);
    EXPECT_EQ(AskAboutPath("exists_path", drive / "proof"), 0);
  }

  void ExpectNothingLeft() {
    ServiceTest::ExpectNothingLeft();
    EXPECT_THAT(ConfigFiles(), IsEmpty());
    EXPECT_TRUE(Eventually([] { return Extensions().empty(); }));
  }

  // The reply.
  JsonObject ExpectFailure(const Drive& drive, int code, const std::string& message) {
    const JsonObject reply = service_.Request(drive.request());
    EXPECT_EQ(reply.NumberAt("ret_code"), code) << reply.ToText();
    EXPECT_THAT(reply.TextAt("message"), HasSubstr(message));
    return reply;
  }

  JsonObject AwaitWriteBack(const char* invoked_by) {
    return service_.AwaitEvent(
        JsonOf({{"cmd", "write_protocol_info"}, {"invoked_by", invoked_by}}));
  }

  const Drive files_ = LocalDrive("My Files");
  unsigned seed_ = 0;
};

TEST_F(FSKit, ADriveComesUpServesItsFolderAndLeavesNothing) {
  SetSetting("AUTH", "URL", "https://broker.example");
  service_.Mount(files_);
  ASSERT_THAT(ConfigFiles(), SizeIs(1));
  const std::string config = ConfigFiles().front();
  EXPECT_EQ(Shell("stat -c %a '" + config + "' \"$(dirname '" + config + "')\"").output,
            "600\n700\n");
  EXPECT_EQ(JsonObject(ReadFile(config)).TextAt("oauth/token_url"),
            "https://broker.example/token/");
  EXPECT_THAT(JsonObject(ReadFile(config)).TextAt("tsfs_ini"), HasSubstr("[FILESYSTEM]"));
  EXPECT_EQ(platform::FindMount(files_.path())->source, config);
  EXPECT_THAT(files_.Children(), IsEmpty());

  ExpectServes(files_);
  const auto work = Shell("cd '" + files_.path() + R"sh('
    mkdir -p a/b; echo one > a/b/f; echo two >> a/b/f; ln -s b/f a/link; mv a c
    cp -a c d; rm -r c proof; truncate -s 6 d/b/f; touch -d @1000 d/b/f; sync d/b/f d
    cd ')sh" + source_ / files_.name() +
                          "'; ls; cat d/link; stat -c ' %Y' d/b/f");
  EXPECT_EQ(work.output, "d\none\ntw 1000\n");
  EXPECT_EQ(AskAboutPath("exists_path", files_ / "c"), AERROR::PATH_NOT_FOUND);
  EXPECT_EQ(AskAboutPath("refresh_path", files_ / "d"), 0);
  EXPECT_THAT(Journal("refresh_path"), ElementsAre(HasSubstr(R"("path":"/d")")));

  EXPECT_EQ(service_.Disconnect(files_), 0);
  AwaitStep("disconnected", files_);
  std::vector<std::string> steps;
  for (const JsonObject& event : service_.Events()) {
    steps.push_back(event.TextAt("data/method", event.TextAt("cmd")));
  }
  EXPECT_THAT(steps, ElementsAre("connect", "connected", "try_to_disconnect", "write_protocol_info",
                                 "disconnected"));
  EXPECT_FALSE(AwaitWriteBack("unmount").BoolAt("write_force"));
  ExpectNothingLeft();
}

TEST_F(FSKit, AReadOnlyDriveTakesRequestsButNoChange) {
  WriteFile(source_ / "My Files/a", "text");
  service_.Mount(files_.With("mount_info", "read_only", true));
  EXPECT_THAT(Journal("mount "), ElementsAre(HasSubstr("mount -F -t tsfs -o rdonly /")));
  EXPECT_EQ(ReadFile(files_ / "a"), "text");
  for (const std::string change :
       {"echo > a", "touch b", "rm a", "mkdir b", "mv a b", "chmod 0 a"}) {
    EXPECT_THAT(Shell("cd '" + files_.path() + "'; " + change).output, HasSubstr("Read-only"));
  }
  EXPECT_EQ(AskAboutPath("exists_path", files_ / "a"), 0);
}

TEST_F(FSKit, TextsOfEverySizeCrossTheChannelBothWays) {
  service_.Mount(files_);
  // The stand-in gives back the token that it was last given.
  const auto update = [&](size_t size) {
    const std::string token = std::string(size - 1, 'x') + "y";
    EXPECT_EQ(service_.Ask(JsonOf({{"cmd", "update_protocol_info"},
                                   {"param1", files_.request().TextAt("protocol_info/drive_id")},
                                   {"param2", JsonOf({{"access_token", token}}).ToText()}})),
              0);
    return token;
  };
  for (const size_t size : {65'535, 65'536, 65'537, 131'072, 131'073, 196'608}) {
    const std::string head = R"({"data":{"result":7},"pad":")";
    const std::string reply = head + std::string(size - head.size() - 2, 'x') + "\"}";
    Script(JsonOf({{"replies", JsonOf({{"refresh_path", JsonOf({{"text", reply}})}})}}).ToText());
    JsonObject request =
        JsonOf({{"cmd", "refresh_path"}, {"data", JsonOf({{"path", files_ / "a"}})}, {"pad", ""}});
    request.Insert("pad", std::string(size - request.ToText().size() + files_.path().size(), 'x'));
    EXPECT_EQ(service_.Ask(request), 7) << size;
    EXPECT_EQ(Journal("refresh_path").back().size(), size);
  }
  const std::string token = update(400'000);
  service_.Unmount(files_);
  const JsonObject written = AwaitWriteBack("unmount");
  EXPECT_TRUE(written.TextAt("data/access_token") == token);
  EXPECT_TRUE(written.BoolAt("write_force"));
}

TEST_F(FSKit, EventsAndRenewedTokensReachTheClients) {
  service_.Mount(files_.With("protocol_info", "access_token", "old"));
  const std::string long_text(100'000, 'x');
  Script(R"({"values": {"access_token": "new"}, "events": [{"cmd": "protocol_info_changed"},
    {"cmd": "fs_event", "data": {"method": "stale_item", "mount_point": "My Files",
                                 "path": "My Files/a", "message": ")" +
         long_text + "\"}}]}");
  const JsonObject written = AwaitWriteBack("ProtocolManager");
  EXPECT_EQ(written.TextAt("data/access_token"), "new");
  EXPECT_EQ(written.TextAt("data/pid"), files_.request().TextAt("protocol_info/pid"));
  service_.AwaitFsEvent(JsonOf({{"method", "stale_item"},
                                {"mount_point", files_.path()},
                                {"path", files_ / "a"},
                                {"message", long_text}}));
}

TEST_F(FSKit, AFailedMountIsExplainedAndLeavesNothing) {
  const auto script_failure = [&](const char* output, bool anyway = false) {
    const JsonObject mount = JsonOf({{"output", output}, {"status", 69}, {"anyway", anyway}});
    Script(JsonOf({{"mount", mount}}).ToText());
  };
  ExpectFailure(Drive("Dav", WebDavDrive("http://127.0.0.1:1/")), -3, "\"dav\" are not supported");
  ExpectFailure(Drive("Odd", DriveSpec{.type = "floppy"}), -5,
                "no protocol library for type floppy");
  ExpectFailure(Drive("Gone", source_ / "missing"), -3, "missing is not the full path of a folder");
  ExpectFailure(files_.With("mount_info", "osx_mount_path", "/tmp/a_root"), -5, "");
  ExpectFailure(files_.With("mount_info", "osx_mount_path", "/Volumes/a_bob"), -5, "errno 22");
  ExpectFailure(files_.With("mount_info", "read_only", "yes"), ret_code::kException, "");
  WriteFile(files_.path(), "");
  ExpectFailure(files_, -5, "Something that is not a folder");
  unlink(files_.path().c_str());
  ExpectNothingLeft();

  script_failure("Loading resource: Need authenticator");
  ExpectFailure(files_, -16, "two-factor");
  service_.AwaitFsEvent(
      JsonOf({{"method", "connected"}, {"failure_reason", "two_factor_required"}}));
  script_failure("mounted, but it says otherwise", /*anyway=*/true);
  ExpectFailure(files_, -3, "mount failed: mounted, but");
  ExpectNothingLeft();

  WriteFile(source_ / "livefs", "<key>bootUUID</key><string>" + platform::BootId() +
                                    "</string><key>mountedOn</key><string>" + files_.path() +
                                    "</string>");
  DescribePlatform("[livefs]\nsettings=" + source_ / "livefs");
  script_failure("");
  EXPECT_EQ(ExpectFailure(files_, -5, "error 516").TextAt("failure_reason"), "stale_mount_record");
  DescribePlatform("[tools]\nmount=/no/such/tool");
  ExpectFailure(files_, -3, "posix_spawn: No such file");
  StopHelper();
  ExpectFailure(files_, ret_code::kHelperUnreachable, "(tsmountd) is not running");
  ExpectNothingLeft();
}

TEST_F(FSKit, AnExtensionThatDoesNotStartGetsThreeTries) {
  const JsonObject failure = JsonOf({{"output", kDidNotStart}, {"status", 69}, {"times", 4}});
  Script(JsonOf({{"mount", failure}}).ToText());
  EXPECT_EQ(ExpectFailure(files_, -5, "error 2").TextAt("failure_reason"),
            "extension_start_failed");
  EXPECT_THAT(Journal("mount "), SizeIs(3));
  ExpectServes(service_.Mount(files_));
  EXPECT_THAT(Journal("mount "), SizeIs(5));
}

TEST_F(FSKit, AMountToolThatLiesIsNotBelievedAndAnotherDriveAtThatPathIsSpared) {
  const Drive other = LocalDrive("Other").With("mount_info", "osx_mount_path", files_.path());
  for (const int status : {0, 69}) {
    const std::string gate = source_ / std::to_string(status);
    Script(JsonOf({{"mount", JsonOf({{"status", status}, {"gate", gate}})}}).ToText());
    const size_t runs = Journal("mount ").size();
    auto failing = std::async([&] { return service_.Request(files_.request()); });
    ASSERT_TRUE(Eventually([&] { return Journal("mount ").size() > runs; }));
    Script("{}");
    service_.Mount(other);
    const platform::UniqueFd file(open((other / "open").c_str(), O_WRONLY | O_CREAT, 0644));
    WriteFile(gate, "");
    EXPECT_THAT(failing.get().TextAt("message"), HasSubstr(status ? "exit 69" : "did not appear"));
    EXPECT_EQ(write(file.get(), "x", 1), 1);
    ExpectFailure(files_, ret_code::kAlreadyMounted, "Another volume is already mounted");
    ExpectServes(other);
    EXPECT_EQ(service_.Disconnect(other, /*force=*/true), 0);
  }
  ExpectNothingLeft();
}

TEST_F(FSKit, TheSameDriveConnectedAgainReplacesItselfAlsoWhileItMounts) {
  SetLogLevel("MESSAGE");
  Script(JsonOf({{"mount", JsonOf({{"gate", source_ / "gate"}})}}).ToText());
  auto first = std::async([&] { return service_.Connect(files_); });
  ASSERT_TRUE(Eventually([&] { return !Journal("mount ").empty(); }));
  auto second = std::async([&] { return service_.Connect(files_); });
  EXPECT_TRUE(
      Eventually([] { return Shell("grep -r 'requested cancel' " + GetLogPath()).status == 0; }));
  WriteFile(source_ / "gate", "");
  EXPECT_EQ(first.get(), ret_code::kMountFailed);
  EXPECT_EQ(second.get(), 0);
  ExpectServes(service_.Mount(files_));
  EXPECT_EQ(CountDrives(), 1);
  EXPECT_THAT(ConfigFiles(), SizeIs(1));
  service_.Unmount(files_);
  ExpectNothingLeft();
}

TEST_F(FSKit, ADriveInUseGoesOnlyByForce) {
  service_.Mount(files_);
  const platform::UniqueFd file(open((files_ / "open").c_str(), O_WRONLY | O_CREAT, 0644));
  ASSERT_EQ(write(file.get(), "kept", 4), 4);
  EXPECT_EQ(service_.Disconnect(files_), ret_code::kUploadsRunning);
  EXPECT_EQ(AwaitStep("failed_to_disconnect", files_).NumberAt("ret_code"), ret_code::kMountFailed);
  DescribePlatform("[tools]\ndiskutil=/bin/true");  // It claims success.
  EXPECT_EQ(service_.Disconnect(files_), ret_code::kUploadsRunning);
  Script(R"({"events": [{"cmd": "still_polled"}]})");
  service_.AwaitEvent(JsonOf({{"cmd", "still_polled"}}));
  EXPECT_THAT(Journal("force_unmount"), IsEmpty());

  EXPECT_EQ(service_.Ask(JsonOf({{"cmd", "disconnect_all"}, {"force", true}})), 0);
  EXPECT_EQ(AwaitStep("disconnected", files_).TextAt("state"), "disconnect_all");
  EXPECT_THAT(Journal("force_unmount"), SizeIs(1));
  EXPECT_EQ(write(file.get(), "lost", 4), -1);
  EXPECT_EQ(ReadFile(source_ / "My Files/open"), "kept");
  ExpectNothingLeft();
}

TEST_F(FSKit, AnEjectIsToldFromACrash) {
  const auto expect_end = [&](const char* state) {
    EXPECT_EQ(AwaitStep("disconnected", files_).TextAt("state"), state);
    ExpectNothingLeft();
  };
  service_.Mount(files_);
  EXPECT_TRUE(Eventually([&] { return Eject("'" + files_.path() + "/'"); }));
  expect_end("by_finder");
  service_.Mount(files_);
  kill(std::stoi(Extensions()), SIGKILL);
  expect_end("unexpected");

  // Without the process that would take the dead volume off.
  service_.Mount(files_);
  ASSERT_EQ(Shell("pkill -KILL '^fusermount'").status, 0);
  kill(std::stoi(Extensions()), SIGKILL);
  expect_end("unexpected");

  service_.Mount(files_);
  Script(R"({"replies": {"refresh_path": {"die": true}}})");
  EXPECT_EQ(AskAboutPath("refresh_path", files_.path()), ret_code::kNoSession);
  expect_end("unexpected");

  service_.Stop(SIGTERM);
  setenv("TSSVC_VOLUME_WATCH", "poll", 1);
  service_.Start();
  unsetenv("TSSVC_VOLUME_WATCH");
  service_.Mount(files_);
  EXPECT_TRUE(Eject("force '" + files_.path() + "'"));
  expect_end("unexpected");
}

TEST_F(FSKit, LateAndFalseRepliesCostOnlyTheirRequest) {
  service_.Mount(files_);
  const std::pair<JsonObject, int> cases[] = {
      {JsonOf({{"delay_ms", 400}}), 0},
      {JsonOf({{"text", "no JSON"}}), ret_code::kNoAnswer},
      {JsonOf({{"text", R"({"data": [0]})"}}), ret_code::kNoAnswer},
      {JsonOf({{"text", R"({"state":"done","chunks":4000000000,"bytes":1})"}}),
       ret_code::kNoAnswer}};
  for (const auto& [reply, result] : cases) {
    Script(JsonOf({{"replies", JsonOf({{"refresh_path", reply}})}}).ToText());
    EXPECT_EQ(AskAboutPath("refresh_path", files_.path()), result) << reply.ToText();
    ExpectServes(files_);
  }
  for (const char* script : {R"({"replies": {"get_protocol_info": {"delay_ms": 600000}}})",
                             R"({"values": {"access_token": {"not": "a text"}}})"}) {
    Script(script);
    service_.Mount(files_.With("protocol_info", "access_token", "old"));
    AwaitWriteBack("unmount");  // Of the mount that this has replaced.
  }
  service_.Unmount(files_);
  EXPECT_EQ(AwaitWriteBack("unmount").TextAt("data/access_token"), "old");
  ExpectNothingLeft();
}

TEST_F(FSKit, AFrozenExtensionHoldsUpNeitherTheServiceNorAForcedUnmount) {
  service_.Mount(files_);
  const int extension = std::stoi(Extensions());
  kill(extension, SIGSTOP);
  EXPECT_EQ(SetLogLevel("DEBUG"), ret_code::kTimedOut);
  EXPECT_EQ(service_.Disconnect(files_, /*force=*/true), 0);
  kill(extension, SIGCONT);
  ExpectNothingLeft();
}

TEST_F(FSKit, VolumesOutliveTheServiceAndTheNextStartRemovesThemFirst) {
  std::filesystem::create_directory("/Volumes/foreign");
  ASSERT_EQ(mount(GetSettingsPath("fskit/1-_0.json").c_str(), "/Volumes/foreign", "tmpfs", 0, ""),
            0);
  for (const int signal : {SIGKILL, SIGTERM}) {
    service_.Mount(files_);
    const Drive busy = service_.Mount(LocalDrive("Busy"));
    const platform::UniqueFd file(open((busy / "a").c_str(), O_WRONLY | O_CREAT, 0644));
    service_.Stop(signal);
    EXPECT_EQ(write(file.get(), "x", 1), 1);
    EXPECT_THAT(ConfigFiles(), SizeIs(2));
    service_.Start();
    EXPECT_EQ(Service::Leftovers(), "mount /Volumes/foreign\n/Volumes/foreign\n");
    EXPECT_THAT(ConfigFiles(), IsEmpty());
  }
}

TEST_F(FSKit, ManyMountsLeaveNoThreadOrDescriptor) {
  const auto count = [&] {
    return Shell(string_format("cd /proc/%d; ls fd | wc -l; ls task | wc -l", service_.pid()))
        .output;
  };
  const auto round = [&] {
    service_.Mount(files_);
    EXPECT_EQ(AskAboutPath("refresh_path", files_.path()), 0);
    service_.Unmount(files_);
  };
  round();
  std::string before;
  ASSERT_TRUE(Eventually([&] { return std::exchange(before, count()) == before; }));
  for (int i = 0; i < 40; ++i) round();
  EXPECT_TRUE(Eventually([&] { return count() <= before; })) << count() << before;
  ExpectNothingLeft();
}

// An application that brings the extension along, on a machine that can mount in no other way.
TEST(FSKitOnly, TheExtensionIsRegisteredAndThenHasToBeSwitchedOn) {
  const TempDir copy;
  const std::string helpers = copy / "T.app/Contents/Helpers";
  ASSERT_EQ(Shell("mkdir -p " + helpers + "/TFSHost.app/Contents/PlugIns/TFSExtension.appex; cd " +
                  BundlePath("") + "; cp Helpers/{ts3svc,tsfsext,tspluginkit,*.mountpoint} " +
                  helpers + "; ln -s $PWD/{Frameworks,Resources} " + helpers + "/..")
                .status,
            0);
  const FSKitMachine machine(helpers);
  const std::string mac = "[sysctl]\nhw.optional.arm64=1\nkern.osproductversion=26.1\n";
  Service service(helpers + "/ts3svc");
  const auto status = [&] {
    const JsonObject text(service.Request(JsonOf({{"cmd", "fskit_status"}})).TextAt("result"));
    return text.TextAt("probe_known") + " " + text.TextAt("onboarding") + " " +
           text.TextAt("effective");
  };
  machine.DescribePlatform(mac + "[tools]\npluginkit=/bin/ls");  // It only complains.
  EXPECT_EQ(status(), "false none fskit");
  machine.DescribePlatform(mac);
  EXPECT_EQ(status(), "true enable_extension unavailable");
  const Drive drive("Files", copy.path());
  EXPECT_EQ(service.Request(drive.request()).ToText(),
            R"({"onboarding":"enable_extension","ret_code":-110})");

  std::filesystem::remove(GetSettingsPath("extensions.ini"));
  EXPECT_EQ(status(), "true not_registered unavailable") << "it is registered only once";
  Shell(helpers + "/tspluginkit -e use -i com.orvel.tessara.fsextension");
  service.Mount(drive);
  EXPECT_EQ(platform::FindMount(drive.path())->type, "tsfs");
}

}  // namespace
}  // namespace test
