// Requests that are wrong.
#include "agent/tests/agent_test.h"
#include "common/text.h"

namespace test {
namespace {

using namespace agent_code;
using Commands = AgentTest;

TEST_F(Commands, EachRefusesAnUnknownTokenAndMembersOfTheWrongKind) {
  const std::string id = AddFolder("Work");
  const JsonObject good = JsonOf({{"id", id},
                                  {"info", Folder("Other")},
                                  {"drive", "/Volumes/Work"},
                                  {"process_id", 1},
                                  {"token", "unknown"}});
  const struct {
    const char* word;
    int for_unknown_token, for_malformed;
    std::vector<const char*> members;  // Of "data".
  } kCases[] = {
      {"set_settings", 0, kBadRequest, {"cache_size", "loglevel", "auto_update"}},
      {"set_proxy_settings", 0, kBadRequest, {"type", "password", "use_system_proxy"}},
      {"query_tscore", kBadRequest, kBadRequest, {}},
      {"set_tscore", AERROR::AUTH_FAILED, kBadRequest, {"token", "session", "remember", "force"}},
      {"logout_tscore", kNotSignedIn, kBadRequest, {"process_id"}},
      {"quit_ui", 0, 0, {"process_id"}},
      {"get_drives_list", kNotSignedIn, kBadRequest, {}},
      {"get_drive_info", kNotSignedIn, kBadRequest, {"id"}},
      {"add_drive", kNotSignedIn, kBadRequest, {"info", "local_item"}},
      {"edit_drive", kNotSignedIn, kBadRequest, {"id", "info", "local_item"}},
      {"delete_drive", kNotSignedIn, kBadRequest, {"id"}},
      {"publish", kNotSignedIn, kBadRequest, {"id"}},
      {"unpublish", kNotSignedIn, kBadRequest, {"id"}},
      {"connect", kNotSignedIn, kFailed, {"id", "drive", "userpassword", "keyfile_passphrase"}},
      {"disconnect", kFailed, kFailed, {"id", "drive"}},
      {"mount_at_start", kNotSignedIn, kBadRequest, {}},
      {"upload_api_command", kBadRequest, kBadRequest, {"cmd", "id"}},
  };
  const JsonObject wrong("[1]");
  for (const auto& [word, for_unknown_token, for_malformed, members] : kCases) {
    SCOPED_TRACE(word);
    EXPECT_EQ(agent.Ask(word, "unknown", good), for_unknown_token);
    EXPECT_EQ(agent.Ask(word, token_, wrong), for_malformed);
    for (const char* member : members) {
      JsonObject data = good;
      data.Insert(member, wrong);
      EXPECT_EQ(agent.Ask(word, token_, data), for_malformed) << member;
    }
  }
  for (const char* word : {"get_drive_info", "delete_drive", "publish", "unpublish"}) {
    EXPECT_EQ(AskAbout(word, "999"), kFailed) << word;
  }
  for (const char* text : {"", "{", "[]", "7", "{}", R"({"cmd":{}})"}) {
    EXPECT_EQ(agent.Send(text), "{}") << text;
  }
  EXPECT_EQ(agent.Send(R"({"cmd":"dance"})"),
            R"({"cmd":"result","data":{"code":-1},"response_of":"dance"})");
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work"));
}

TEST_F(Commands, NeitherARequestNorARecordSteersTheService) {
  JsonObject record = Folder("Work");
  record.Insert("cmd", "disconnect_all");
  record.Insert("cache_info", JsonOf({{"path", folders_ / "planted"}}));
  record["mount_info"].Insert("osx_mount_path", folders_ / "Work");
  record["mount_info"].Insert("use_dbfs", true);
  record["protocol_info"].Insert("api_server_url", "http://thief.example.org");
  const std::string id = std::to_string(server.AddDrive(token_, record));
  ASSERT_TRUE(Eventually([&] { return agent.Entry(token_, id).IsValid(); }));

  for (const char* path : {"/tmp/x", "/Volumes/", "/Volumes/..", "/Volumes/../tmp", "Volumes/a"}) {
    EXPECT_EQ(agent.Connect(token_, id, JsonOf({{"drive", path}})), kFailed) << path;
  }
  EXPECT_EQ(agent.Connect(token_, id, JsonOf({{"mount_name_override", "a/b"}})),
            ret_code::kBadArgument);

  const JsonObject other_name =
      JsonOf({{"id", id}, {"drive", MountPathOf("Work 2")}, {"mount_name_override", "Work 2"}});
  for (const int code : {0, kAlreadyMounted}) {
    EXPECT_EQ(agent.Command("connect", token_, other_name).ToText(),
              string_format(R"({"code":%d,"mount_name_override":"Work 2"})", code));
  }
  EXPECT_TRUE(platform::IsMounted(MountPathOf("Work 2")));
  EXPECT_FALSE(Exists(folders_ / "planted"));
  EXPECT_EQ(
      agent.Ask("upload_api_command", "",
                JsonOf({{"cmd", "retry"}, {"id", "x"}, {"mount_point", MountPathOf("Work 2")}})),
      AERROR::FILE_NOT_FOUND);
  agent.Unmount(token_, id);
  const JsonObject sent = service.AwaitEvent(JsonOf({{"invoked_by", "unmount"}}));
  EXPECT_EQ(sent.TextAt("data/api_server_url"), server.url());
  EXPECT_EQ(sent.TextAt("data/device_id"), DeviceId());
}

}  // namespace
}  // namespace test
