// File locks on a team drive, for both kinds of mount. The service is bob's; alice works elsewhere.
#include <sys/fsuid.h>

#include <future>

#include "common/places.h"
#include "common/text.h"
#include "connectors/tests/fake/push_server.h"
#include "connectors/tests/fake/service.h"
#include "platform/loopback.h"
#include "tests/servers/fault_proxy.h"
#include "tests/system/fskit_machine.h"
#include "tests/system/service_test.h"
#include "tests/system/team.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kThisDevice[] = "bobs-desk";

struct Environment {
  Environment() {
    setenv("TS_RETRY_SECOND_MS", "20", 1);
    setenv("http_proxy", "http://127.0.0.1:1", 1);  // Not for a server on this machine.
  }
};

class FileLocks : Environment,
                  protected FSKitMachine,
                  public ServiceTest,
                  public testing::WithParamInterface<const char*> {
 protected:
  FileLocks() {
    SetSetting("mount", "backend", GetParam());
    for (const char* name : {"a.txt", "b.txt", "docs/\u00c9t\u00e9.txt"})
      WriteFile(OnServer(name), "");
  }

  std::string OnServer(const std::string& name) const { return source_ / "Team/" + name; }

  void MountAndConnect(const Drive& drive) {
    service_.Mount(drive);
    AwaitLockEvent("connected", drive.path());
  }

  JsonObject AwaitLockEvent(const char* op, const std::string& path) {
    return service_.AwaitEvent(JsonOf({{"cmd", "tfls"}, {"op", op}, {"path", path}}));
  }
  size_t CountLockEvents(const char* op) { return service_.Events(JsonOf({{"op", op}})).size(); }

  JsonObject Command(const char* word, const JsonObject& data) {
    return service_.Request(JsonOf({{"cmd", word}, {"data", data}}));
  }
  int Ask(const char* word, const JsonObject& data) { return Command(word, data)["ret_code"]; }

  bool CanWrite(const std::string& name) const {
    return bool(platform::UniqueFd(open((drive_ / name).c_str(), O_WRONLY | O_CLOEXEC)));
  }

  // From another machine.
  void Lock(const std::string& path, const std::string& token, const char* device = "laptop") {
    EXPECT_EQ(server_.Lock(token, team_.drive, path, device), 0) << path;
  }
  void Unlock(const std::string& path) {
    EXPECT_EQ(server_.Unlock(team_.alice, team_.drive, path, "laptop"), 0) << path;
  }
  void ExpectNoChannel() {
    EXPECT_TRUE(Eventually([&] { return server_.Connections() == 0; }));
  }

  // Notices keep their order, so all that were sent before have been dealt with afterwards.
  void AwaitNotices() {
    Lock(OnServer("mark"), team_.alice);
    Unlock(OnServer("mark"));
    AwaitLockEvent("file_unlocked", drive_ / "mark");
  }

  Team team_;
  AccountServer& server_ = team_.server;
  const std::string channel_ = team_.ChannelOf(team_.bob);
  const Drive drive_ = LocalDrive("Team")
                           .With("protocol_info", "drive_id", std::to_string(team_.drive))
                           .With("protocol_info", "item_type", "team")
                           .With("protocol_info", "user_token", team_.bob)
                           .With("protocol_info", "device_id", kThisDevice)
                           .With("protocol_info", "tfls_support", true);
};

TEST_P(FileLocks, AColleaguesLockGuardsTheFileUntilItIsReleased) {
  MountAndConnect(drive_);
  EXPECT_EQ(AskAboutPath("tfls_is_connected", drive_ / "a.txt"), 0);
  const std::string name = "docs/\u00c9t\u00e9.txt";
  Lock(source_ / "Team2/a.txt", team_.alice);  // Beside the drive's root.
  Lock(OnServer(name), team_.alice);
  EXPECT_EQ(AwaitLockEvent("file_locked", drive_ / name).ToText(),
            JsonOf({{"cmd", "tfls"},
                    {"op", "file_locked"},
                    {"path", drive_ / name},
                    {"operated_by", Team::kAlice},
                    {"device_guid", "laptop"},
                    {"drive_id", std::to_string(team_.drive)},
                    {"path_on_server", OnServer(name)},
                    {"noti_message", true}})
                .ToText());
  EXPECT_EQ(CountLockEvents("file_locked"), 1u);
  for (const std::string change : {"echo x > docs/*", "rm docs/*", "mv docs/* c", "mv docs c"}) {
    EXPECT_NE(Shell("cd " + drive_.path() + "; " + change).status, 0) << change;
  }
  EXPECT_EQ(ReadFile(drive_ / name), "");
  EXPECT_TRUE(CanWrite("a.txt"));

  EXPECT_EQ(AskAboutPath("file_lock", drive_ / name), lock_code::kAlreadyLocked);
  EXPECT_EQ(AskAboutPath("file_unlock", drive_ / name), lock_code::kLockedByOtherUser);
  EXPECT_FALSE(CanWrite(name));
  const std::string decomposed = drive_ / "docs/E\u0301te\u0301.txt";
  EXPECT_EQ(Ask("file_unlock", JsonOf({{"path", decomposed}, {"force", true}})), 0);
  EXPECT_TRUE(CanWrite(name));
}

TEST_P(FileLocks, AnOwnLockAllowsWritingAndGoesWithTheFileOrTheDrive) {
  MountAndConnect(drive_.With("protocol_info", "drive_unlock", true));
  Lock(OnServer("hers"), team_.alice);
  for (const char* name : {"a.txt", "b.txt"})
    EXPECT_EQ(AskAboutPath("file_lock", drive_ / name), 0);
  EXPECT_EQ(server_.Locks(team_.bob, team_.drive).at(0).TextAt("file_path"), OnServer("a.txt"));
  EXPECT_TRUE(AwaitLockEvent("file_lock", drive_ / "a.txt").BoolAt("noti_message"));
  AwaitNotices();
  platform::UniqueFd file(open((drive_ / "a.txt").c_str(), O_WRONLY | O_CLOEXEC));
  EXPECT_TRUE(file) << "the echo of the lock was taken for somebody else's";

  ASSERT_EQ(unlink((drive_ / "a.txt").c_str()), 0);
  AwaitLockEvent("file_unlock", drive_ / "a.txt");
  EXPECT_THAT(team_.LockedPaths(), ElementsAre(OnServer("b.txt"), OnServer("hers")));
  file.reset();

  service_.Unmount(drive_);
  EXPECT_FALSE(AwaitLockEvent("clear_locked_file", drive_.path()).BoolAt("clear_all"));
  EXPECT_THAT(team_.LockedPaths(), ElementsAre(OnServer("hers")));
  ExpectNoChannel();
}

TEST_P(FileLocks, ADroppedChannelClearsTheLocksAndTheNextOneBringsThemBack) {
  Lock(OnServer("a.txt"), team_.bob, "bobs-laptop");
  Lock(OnServer("b.txt"), team_.bob, kThisDevice);
  FaultProxy flaky(server_.port());
  flaky.Script({"status 503", "status 503", "status 503", "status 503"});
  SetSetting("API", "URL", flaky.Url("http"));
  MountAndConnect(drive_);
  EXPECT_FALSE(AwaitLockEvent("file_locked", drive_ / "a.txt").HasObject("noti_message"));
  EXPECT_FALSE(CanWrite("a.txt"));
  EXPECT_TRUE(CanWrite("b.txt"));

  server_.Stop();
  EXPECT_TRUE(AwaitLockEvent("clear_locked_file", drive_.path()).BoolAt("clear_all"));
  AwaitLockEvent("disconnected", drive_.path());
  EXPECT_TRUE(CanWrite("a.txt"));
  EXPECT_EQ(AskAboutPath("tfls_is_connected", drive_.path()), ret_code::kConnectFailed);
  EXPECT_EQ(AskAboutPath("file_lock_list_local", drive_.path()), ret_code::kConnectFailed);

  EXPECT_TRUE(Eventually([&] { return CountLockEvents("channel_closed") > 2; }));
  server_.Start();
  AwaitLockEvent("connected", drive_.path());
  EXPECT_FALSE(CanWrite("a.txt"));
  flaky.Stop();
  EXPECT_TRUE(Eventually([&] { return server_.Connections() == 1; }));
}

TEST_P(FileLocks, AFreshListMendsWhatWasMissedAndLeavesTheRest) {
  const fake::PushServer mute;
  SetSetting("PUSH", "URL", mute.url());
  const std::string kept = "docs/\u00c9t\u00e9.txt";
  Lock(OnServer(kept), team_.alice);
  Lock(OnServer("a.txt"), team_.alice);
  MountAndConnect(drive_);
  Unlock(OnServer("a.txt"));
  Lock(OnServer("b.txt"), team_.alice);
  fake::Running<fake::Service> broken;
  SetSetting("API", "URL", broken.url());
  for (const char* useless : {R"({"AERROR": 3})", "[]", "<html>"}) {
    broken.Script({}, fake::Fault::Answer({.body = useless}));
    EXPECT_EQ(AskAboutPath("tfls_refresh_shell", drive_.path()), 0);
    EXPECT_FALSE(CanWrite("a.txt")) << useless;
  }
  SetSetting("API", "URL", "");
  const JsonObject list(
      Command("file_lock_list_local", JsonOf({{"path", drive_ / "docs"}})).TextAt("result"));
  EXPECT_EQ(
      list.TextAt("number_of_files") + list.TextAt("protocol_type") + list.TextAt("mounted_path"),
      "2localdisk" + drive_.path());
  EXPECT_TRUE(CanWrite("a.txt"));
  EXPECT_FALSE(CanWrite("b.txt") || CanWrite(kept));
  AwaitLockEvent("file_locked", drive_ / "b.txt");
  EXPECT_EQ(CountLockEvents("file_unlock"), 1u);
}

TEST_P(FileLocks, AListThatANewerLockHasOvertakenFreesNothing) {
  FaultProxy slow(server_.port());
  SetSetting("API", "URL", slow.Url("http"));
  MountAndConnect(drive_);
  const size_t earlier = slow.Requests().size();
  slow.Script({"late 2"});
  auto refresh = std::async([&] { return AskAboutPath("file_lock_list_local", drive_.path()); });
  ASSERT_TRUE(Eventually([&] { return slow.Requests().size() > earlier; }));
  Lock(OnServer("a.txt"), team_.alice);
  AwaitLockEvent("file_locked", drive_ / "a.txt");
  EXPECT_EQ(refresh.get(), 0);
  EXPECT_FALSE(CanWrite("a.txt"));
}

TEST_P(FileLocks, AMountJoinsTheChannelOfAClientWhichOutlastsIt) {
  const JsonObject channel = JsonOf({{"channel", channel_}, {"user_token", team_.bob}});
  JsonObject file = JsonOf({{"channel", channel_},
                            {"drive_id", team_.drive},
                            {"device_guid", kThisDevice},
                            {"path", OnServer("a.txt")}});
  EXPECT_EQ(Ask("file_lock_in_driveid", file), ret_code::kFailed);
  EXPECT_EQ(Ask("tfls_create_session", JsonOf({})), ret_code::kFailed);
  EXPECT_EQ(Ask("tfls_create_session", channel), 0);
  service_.AwaitEvent(JsonOf({{"op", "channel_opened"}, {"channel", channel_}}));

  // Without a drive the clients are told all the same.
  EXPECT_EQ(Ask("file_lock_in_driveid", file), 0);
  Lock(OnServer("b.txt"), team_.alice);
  service_.AwaitEvent(JsonOf({{"op", "file_lock"},
                              {"drive_id", std::to_string(team_.drive)},
                              {"device_guid", kThisDevice}}));
  service_.AwaitEvent(JsonOf({{"op", "file_locked"}, {"path_on_server", OnServer("b.txt")}}));

  service_.Mount(drive_);
  AwaitLockEvent("file_locked", drive_ / "b.txt");
  EXPECT_FALSE(CanWrite("b.txt"));
  file.Insert("path", OnServer("b.txt"));
  file.Insert("force", 1);
  EXPECT_EQ(Ask("file_unlock_in_driveid", file), 0);
  EXPECT_TRUE(CanWrite("b.txt"));
  service_.Unmount(drive_);
  EXPECT_THAT(Command("file_lock_list", file).TextAt("result"), HasSubstr("a.txt"));

  EXPECT_EQ(Ask("tfls_destroy_session", channel), 0);
  EXPECT_EQ(Ask("tfls_is_connected_channel", channel), ret_code::kConnectFailed);
  ExpectNoChannel();
  EXPECT_EQ(CountLockEvents("channel_opened"), 1u);
}

TEST_P(FileLocks, ABrokenServerLocksNothingAndHarmsNothing) {
  SetLogLevel("VERBOSE");
  fake::PushServer garbling;
  SetSetting("PUSH", "URL", garbling.url());
  MountAndConnect(drive_);
  for (const char* notice :
       {"", "[", "7", R"({"op": {}})", R"({"op": "file_locked"})",
        R"({"op": "file_locked", "drive_id": "1", "operated_by": ""})",
        R"({"op": "file_locked", "drive_id": 1, "operated_by": "", "number_of_files": 9,
            "files": [3, {"file_id": {}}], "client_data": 1})"}) {
    std::string line = notice;
    std::erase(line, '\n');
    garbling.Send(channel_, line);
  }
  garbling.Send(channel_, R"({"op": "file_locked", "drive_id": 1, "operated_by": "", "files": )"
                          R"([{"file_id": ")" +
                              OnServer("mark") + R"("}]})");
  AwaitLockEvent("file_locked", drive_ / "mark");
  fake::Running<fake::Service> broken;
  SetSetting("API", "URL", broken.url());
  const std::pair<fake::Fault, int> cases[] = {
      {fake::Fault::Status(500), ret_code::kNoAnswer},
      {fake::Fault::Drop(), ret_code::kNoAnswer},
      {fake::Fault::Answer({.body = "<html>"}), ret_code::kBadArgument},
      {fake::Fault::Answer({.body = R"({"AERROR": null})"}), ret_code::kBadArgument}};
  for (const auto& [fault, result] : cases) {
    broken.Script({.method = "POST"}, fault);
    EXPECT_EQ(AskAboutPath("file_lock", drive_ / "a.txt"), result);
  }
  EXPECT_EQ(AskAboutPath("file_lock", drive_.path() + "2/a.txt"), ret_code::kNoSession);
  broken.Script({.times = 5}, fake::Fault::Status(500));
  EXPECT_EQ(AskAboutPath("file_lock_list_local", drive_.path()), ret_code::kConnectFailed);
  EXPECT_EQ(CountLockEvents("file_lock"), 0u);
  EXPECT_EQ(Shell("grep -r " + team_.bob + " '" + GetLogPath() + "'").output, "")
      << "the token is in a log";
}

TEST_P(FileLocks, AFolderGoesWithTheLockedFileInIt) {
  MountAndConnect(drive_);
  ASSERT_EQ(AskAboutPath("file_lock", drive_ / "docs/\u00c9t\u00e9.txt"), 0);
  server_.Freeze();  // The lock can't be released yet.
  EXPECT_EQ(Shell("rm -r '" + drive_ / "docs" + "'").output, "");
}

TEST_P(FileLocks, AnUnlockIsNoFailureWhileTheChannelIsDown) {
  SetSetting("PUSH", "URL", "http://127.0.0.1:1");
  service_.Mount(drive_);
  ASSERT_EQ(AskAboutPath("file_lock", drive_ / "a.txt"), 0);
  const size_t earlier = CountLockEvents("clear_locked_file");
  ASSERT_TRUE(Eventually([&] { return CountLockEvents("clear_locked_file") > earlier + 1; }));
  EXPECT_EQ(AskAboutPath("file_unlock", drive_ / "a.txt"), 0);
  AwaitLockEvent("file_unlock", drive_ / "a.txt");
}

INSTANTIATE_TEST_SUITE_P(, FileLocks, testing::Values("fuse", "fskit"),
                         [](const auto& info) { return info.param; });

using FuseFileLocks = FileLocks;

TEST_P(FuseFileLocks, AHangingServerHoldsUpNeitherTheEventsNorTheUnmount) {
  MountAndConnect(drive_);
  ASSERT_EQ(AskAboutPath("file_lock", drive_ / "a.txt"), 0);
  server_.Freeze();
  ASSERT_EQ(unlink((drive_ / "a.txt").c_str()), 0);
  ASSERT_TRUE(Eventually([&] { return server_.Connections() == 2; }));

  // Their events are several times what the pipe from the child holds.
  const auto path = [&](int n) { return drive_ / std::string(200, 'n') + std::to_string(n); };
  for (int n = 0; n < 200; ++n) WriteFile(path(n), "text");
  for (int n = 0; n < 200; ++n) service_.AwaitUpload(path(n));
  EXPECT_EQ(CountLockEvents("file_unlock"), 0u);
  service_.Unmount(drive_);
  ExpectNothingLeft();
}

TEST_P(FuseFileLocks, AKilledDriveReleasesItsLocksAndItsChannel) {
  MountAndConnect(drive_.With("protocol_info", "drive_unlock", true));
  ASSERT_EQ(AskAboutPath("file_lock", drive_ / "a.txt"), 0);
  kill(drive_.Child(), SIGKILL);
  ExpectNoChannel();
  EXPECT_THAT(team_.LockedPaths(), IsEmpty());
}

TEST_P(FuseFileLocks, AStrangerOnTheServersPortIsNotTold) {
  server_.Stop();
  setfsuid(4711);
  const platform::UniqueFd stranger = platform::ListenOnLoopback(server_.port());
  setfsuid(0);
  ASSERT_TRUE(stranger);
  service_.Mount(drive_);
  AwaitLockEvent("disconnected", drive_.path());
  EXPECT_EQ(AskAboutPath("file_lock", drive_ / "a.txt"), ret_code::kNoAnswer);
  EXPECT_FALSE(platform::AcceptConnection(stranger.get()));
}

TEST_P(FuseFileLocks, AChangeWhoseAnswerIsLostTakesEffectAllTheSame) {
  FaultProxy flaky(server_.port());
  SetSetting("API", "URL", flaky.Url("http"));
  MountAndConnect(drive_);
  flaky.Script({"cut 0"});
  EXPECT_EQ(AskAboutPath("file_lock", drive_ / "a.txt"), ret_code::kNoAnswer);
  AwaitLockEvent("file_lock", drive_ / "a.txt");
  EXPECT_TRUE(CanWrite("a.txt"));
  flaky.Script({"cut 0"});
  EXPECT_EQ(AskAboutPath("file_unlock", drive_ / "a.txt"), ret_code::kNoAnswer);
  AwaitLockEvent("file_unlock", drive_ / "a.txt");
}

TEST_P(FuseFileLocks, BothFacesOfAFarServerAreReachedThroughTheProxy) {
  // This machine all the same, under a name that doesn't say so.
  SetSetting("SERVER", "URL", string_format("http://0.0.0.0:%d", server_.port()), "server.ini");
  const Server proxy(ServerKind::kApache, {{"MODULES", "proxy proxy_connect"},
                                           {"CONFIG", "ProxyRequests On\nAllowCONNECT 1-65535\n"}});
  EXPECT_EQ(Ask("tfls_set_proxy", JsonOf({{"uri", "http://127.0.0.1:1"}})), 0);
  service_.Mount(drive_);
  AwaitLockEvent("disconnected", drive_.path());
  EXPECT_EQ(AskAboutPath("file_lock", drive_ / "a.txt"), ret_code::kNoAnswer);
  Ask("tfls_set_proxy", JsonOf({{"uri", "http://127.0.0.1:" + std::to_string(proxy.port())}}));
  AwaitLockEvent("connected", drive_.path());
  EXPECT_EQ(AskAboutPath("file_lock", drive_ / "a.txt"), 0);
}

TEST_P(FuseFileLocks, TheProxyIsPassedOverForAServerOnThisMachine) {
  EXPECT_EQ(Ask("tfls_set_proxy", JsonOf({{"uri", "http://127.0.0.1:1"}})), 0);
  MountAndConnect(drive_);
  EXPECT_EQ(AskAboutPath("file_lock", drive_ / "a.txt"), 0);
}

INSTANTIATE_TEST_SUITE_P(, FuseFileLocks, testing::Values("fuse"),
                         [](const auto& info) { return info.param; });

}  // namespace
}  // namespace test
