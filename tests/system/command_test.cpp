// The control protocol: who may speak it, and its commands other than mounting.
#include "common/log_settings.h"
#include "common/places.h"
#include "platform/loopback.h"
#include "platform/profile.h"
#include "platform/unicode.h"
#include "tests/support/raw_client.h"
#include "tests/system/service_test.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using Commands = ServiceTest;

constexpr int kFirstPort = 49878;
constexpr uid_t kNobody = 65534;

TEST_F(Commands, EveryRequestGetsItsReply) {
  const auto reply = [](const std::string& word, const std::string& data) {
    return R"({"cmd":"result","data":)" + data + R"(,"response_of":")" + word + "\"}";
  };
  const std::pair<std::string, std::string> cases[] = {
      {"", "{}"},
      {"not JSON", "{}"},
      {"[1]", "{}"},
      {std::string(100'000, '['), "{}"},
      {R"({"data":{}})", "{}"},
      {R"({"cmd":"disconnect","data":3})", "{}"},
      {R"({"cmd":"Connect"})", reply("Connect", "null")},
      {R"({"cmd":"check_sdk_name"})", reply("check_sdk_name", R"({"ret_code":false})")},
      {R"({"cmd":"check_sdk_name","data":{"key":"Tessara3"}})",
       reply("check_sdk_name", R"({"ret_code":true})")},
      {R"({"cmd":"get_connected_drive_list"})",
       reply("get_connected_drive_list", R"({"drives":null,"mounts":null})")},
      {R"({"cmd":"disconnect_all"})", reply("disconnect_all", R"({"ret_code":0})")},
      {R"({"cmd":"mount_on_boot_finished"})", reply("mount_on_boot_finished", R"({"ret_code":0})")},
      {R"({"cmd":"exists_path"})", reply("exists_path", R"({"ret_code":-1})")},
      {R"({"cmd":"refresh_path","data":{"path":"/x"}})",
       reply("refresh_path", R"({"ret_code":-6})")},
      {R"({"cmd":"update_protocol_info"})", reply("update_protocol_info", R"({"ret_code":-1})")},
      {R"({"cmd":"protocol_destroy","connect_id":1})",
       reply("protocol_destroy", R"({"ret_code":-1})")},
  };
  for (const auto& [request, expected] : cases) {
    EXPECT_EQ(service_.Send(request), expected) << request.substr(0, 80);
  }
  const JsonObject status(service_.Request(JsonOf({{"cmd", "fskit_status"}})).TextAt("result"));
  EXPECT_EQ(status.TextAt("effective"), "fuse");
}

TEST_F(Commands, TheDriveListNamesTheOwnerWithoutShowingTheToken) {
  service_.Mount(LocalDrive("Files")
                     .With("protocol_info", "drive_id", "12")
                     .With("protocol_info", "user_token", "secret")
                     .With("mount_info", "pc_username", "alice")
                     .With("mount_info", "luid", JsonOf({{"low", 1}, {"high", 2}})));
  const std::string owner =
      Shell("printf ts3-mount-owner:secret | sha256sum | tr a-f A-F").output.substr(0, 64);
  EXPECT_EQ(service_.Request(JsonOf({{"cmd", "get_connected_drive_list"}})).ToText(),
            R"({"drives":["/Volumes/Files_root"],"mounts":[{"drive_id":"12","guid":"12",)"
            R"("luid":{"high":2,"low":1},"owner":")" +
                owner +
                R"(","path":"/Volumes/Files_root","pc_username":"alice","state":"mounted"}]})");
}

TEST_F(Commands, PathsReachTheirDriveHoweverAccentsAreWritten) {
  const Drive drive = service_.Mount(LocalDrive("Café Noël"));
  EXPECT_EQ(Shell("ls '" + drive.path() + "'").output, "");
  WriteFile(source_ / "Café Noël/né.txt", "behind the drive's back");
  EXPECT_EQ(AskAboutPath("refresh_path", unicodeNFD(drive.path())), ret_code::kSuccess);
  EXPECT_TRUE(Eventually([&] { return Shell("ls '" + drive.path() + "'").output != ""; }));
  EXPECT_EQ(AskAboutPath("exists_path", unicodeNFD(drive / "né.txt")), AERROR::SUCCESS);
  EXPECT_EQ(AskAboutPath("exists_path", drive / "other.txt"), AERROR::PATH_NOT_FOUND);
}

TEST_F(Commands, TheLogLevelReachesEveryProcessAndIsRemembered) {
  const Drive drive = service_.Mount(LocalDrive("Files"));
  const auto set = [&](const char* level) {
    return service_.Ask(JsonOf({{"cmd", "set_loglevel"}, {"data", JsonOf({{"level", level}})}}));
  };
  EXPECT_EQ(set("DEBUG"), ret_code::kSuccess);
  EXPECT_EQ(set("ERROR\r\nVERSION=0"), ret_code::kFailed);
  EXPECT_EQ(ReadFile(GetLogIniPath()), "[LOG]\r\nLEVEL=DEBUG\r\nVERSION=4.0.95\r\n");
  service_.Unmount(drive);
  EXPECT_THAT(ReadFile(GetLogPath() + "/_ts3svc_.log"), HasSubstr("Begin cmd [disconnect]"));
  EXPECT_THAT(ReadFile(GetLogPath() + "/ts3svc_Files.log"), HasSubstr("Start unmounting"));
}

TEST_F(Commands, AFailedUploadCanBeSavedElsewhereAndRetried) {
  SetSetting("FILESYSTEM", "upload_retry_count", "0", "tsfs.ini");
  ApacheStorage apache;
  const Drive drive = service_.Mount(Drive("Work", apache.Drive()));
  const auto fail_upload = [&](const char* name) {
    service_.WriteUnsent(apache, drive / name, "content");
    apache.Stop();
    return service_.AwaitFsEvent(JsonOf({{"method", "error"}, {"op", "upload"}}));
  };
  // The event has the "id" and the "mount_point" that the command needs.
  const auto command = [&](JsonObject data, const char* word) {
    data.Insert("cmd", word);
    return service_.Ask(JsonOf({{"cmd", "upload_api_command"}, {"data", data}}));
  };
  JsonObject failure = fail_upload("a.txt");
  EXPECT_EQ(command(failure, "shred"), AERROR::FAILED);
  EXPECT_EQ(command(failure, "save_as"), AERROR::FAILED);
  apache.Start();
  EXPECT_EQ(command(failure, "retry"), ret_code::kSuccess);
  EXPECT_TRUE(Eventually([&] { return Exists(apache.folder() / "a.txt"); }));

  failure = fail_upload("b.txt");
  failure.Insert("target_path", source_ / "saved");
  EXPECT_EQ(command(failure, "save_as"), ret_code::kSuccess);
  service_.AwaitFsEvent(JsonOf({{"method", "uploadsave"}, {"status", "finished"}}));
  EXPECT_EQ(ReadFile(source_ / "saved"), "content");
}

TEST_F(Commands, AStorageIsBrowsedWithoutAMount) {
  ApacheStorage apache;
  WriteFile(apache.folder() / "docs/a.txt", "a");
  WriteFile(apache.folder() / "b.txt", "b");
  const auto create = [&](const DriveSpec& storage) {
    JsonObject request = Drive("", storage).request();
    request.Insert("cmd", "protocol_create");
    request.Remove("protocol_info");
    request.Remove("mount_info");
    return service_.Request(request);
  };
  const auto command = [&](const char* word, const char* param = "null") {
    const JsonObject reply =
        service_.Request(JsonOf({{"cmd", "protocol_command"},
                                 {"connect_id", 1},
                                 {"data", JsonOf({{"cmd", word}, {"param", JsonObject(param)}})}}));
    return reply.TextAt("ret_code") + " " + reply.TextAt("result");
  };
  DriveSpec refused = apache.Drive();
  refused.sign_in = apache.WrongSignIn();
  EXPECT_EQ(create(refused).ToText(), R"({"protocol_info":null,"ret_code":-1})");
  const JsonObject created = create(apache.Drive());
  EXPECT_EQ(created.NumberAt("ret_code"), 1);
  EXPECT_EQ(created.TextAt("protocol_info/pid").size(), 36u);

  EXPECT_EQ(command("get_root_id"), "0 ");
  EXPECT_THAT(command("userinfo"), testing::StartsWith("0 "));
  EXPECT_EQ(command("list", R"({"id":"","folder_only":true})"),
            R"(0 [{"dir":true,"id":"/docs","name":"docs"}])");
  EXPECT_EQ(command("list", R"({"id":"/docs"})"),
            R"(0 [{"dir":false,"id":"/docs/a.txt","name":"a.txt"}])");
  EXPECT_THAT(command("list", R"({"id":"/missing"})"), testing::StartsWith("-1 "));
  EXPECT_EQ(command("set_opt", R"({"key":"verbose","value":"on"})"), "0 true");
  EXPECT_EQ(command("set_opt"), "-1 false");
  EXPECT_EQ(command("set_opt_fields", R"({"values":{}})"), "0 true");
  EXPECT_EQ(command("format"), "-1 no_cmd");

  EXPECT_EQ(service_.Ask(JsonOf({{"cmd", "protocol_destroy"}, {"connect_id", 1}})), 0);
  EXPECT_EQ(command("get_root_id"), "-1 no_cmd");
  ExpectNothingLeft();
}

// The agent would follow it, and find none of the drives that are mounted.
TEST_F(Commands, ASecondServiceDoesNotStart) {
  const auto second =
      platform::RunTool(BundlePath("Helpers/ts3svc"), {"-d"}, std::chrono::seconds(60));
  EXPECT_EQ(second.status, 1);
  EXPECT_THAT(second.output, testing::HasSubstr("running already"));
  EXPECT_EQ(CountDrives(), 0);
}

TEST(ControlPort, TheNextFreeOneIsTakenAndAnnounced) {
  const platform::UniqueFd taken = platform::ListenOnLoopback(kFirstPort);
  const platform::UniqueFd also_taken = platform::ListenOnLoopback(kFirstPort + 2);
  SetSetting("mount", "backend", "fuse");
  WriteFile("/tmp/ts_mount_3_pa_req", "of an earlier run");
  const std::string another_users = "/tmp/ts_mount_4_pa_req";
  WriteFile(another_users, "in use");
  ASSERT_EQ(chown(another_users.c_str(), 65534, 65534), 0);
  Service service;
  EXPECT_EQ(unlink(another_users.c_str()), 0);
  const std::string ini = GetSettingsPath("ts3svc.ini");
  EXPECT_EQ(ReadProfileValue("NET", "PORT", ini), "49879");
  EXPECT_EQ(ReadProfileValue("mount", "backend", ini), "fuse");
  EXPECT_EQ(service.Send("ov_req_sub_port"), "49881 uid=0 pid=" + std::to_string(service.pid()));
  service.Connect(Drive("Files", DriveSpec{.type = "floppy"}));
  service.AwaitFsEvent(JsonOf({{"method", "connect"}}));
  EXPECT_EQ(Service::Leftovers(), "");
}

// A ZeroMQ client of that user, until its first message.
RawClient GreetAs(uid_t user, int port, const char* type, bool waits_for_answer = true) {
  const auto zeros = [](size_t count) { return std::string(count, '\0'); };
  const std::string ready = "\x05READY\x0BSocket-Type" + zeros(3) + "\x03" + type;
  EXPECT_EQ(seteuid(user), 0);
  RawClient client(port);
  EXPECT_EQ(seteuid(0), 0);
  client.Send("\xFF" + zeros(8) + "\x7F\x03" + zeros(1) + "NULL" + zeros(16 + 1 + 31));
  if (waits_for_answer) client.ReadUntil("NULL");
  client.Send('\x04' + (char(ready.size()) + ready));
  return client;
}

TEST_F(Commands, AnotherUserGetsNeitherReplyNorEventAndChangesNothing) {
  const auto message = [](const std::string& level) {
    const std::string text = R"({"cmd":"set_loglevel","data":{"level":")" + level + "\"}}";
    return std::string{1, 0, 0, char(text.size())} + text;  // An empty frame goes before it.
  };
  EXPECT_EQ(GreetAs(kNobody, kFirstPort, "REQ").ReadToEnd(), "");
  EXPECT_EQ(GreetAs(kNobody, kFirstPort + 1, "SUB").ReadToEnd(), "");
  // One who is gone before the service looks; the system then reports the socket as root's.
  kill(service_.pid(), SIGSTOP);
  GreetAs(kNobody, kFirstPort, "REQ", /*waits_for_answer=*/false).Send(message("DEBUG"));
  kill(service_.pid(), SIGCONT);
  for (int i = 0; i < 10; ++i) CountDrives();
  EXPECT_EQ(GetLogLevel(), LOGLEVEL::ERROR);

  EXPECT_TRUE(GreetAs(0, kFirstPort + 1, "SUB").ReadUntil("READY"));
  RawClient own = GreetAs(0, kFirstPort, "REQ");
  EXPECT_TRUE(own.ReadUntil("READY"));
  own.Send(message("WARNING"));
  EXPECT_TRUE(Eventually([] { return GetLogLevel() == LOGLEVEL::WARNING; }));
}

}  // namespace
}  // namespace test
