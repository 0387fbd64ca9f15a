// libts3api against the real service.
#include <mutex>

#include "clientlib/ts3api.h"
#include "platform/loopback.h"
#include "tests/system/service_test.h"
#include "tests/system/team.h"

namespace test {
namespace {

using testing::HasSubstr;

class Heard {
 public:
  static void Receive(const char* text, void* context) {
    auto& self = *static_cast<Heard*>(context);
    const std::lock_guard lock(self.mutex_);
    self.all_ += text;
  }
  bool Has(const std::string& piece) {
    const std::lock_guard lock(mutex_);
    return all_.find(piece) != std::string::npos;
  }
  bool Await(const std::string& piece) {
    return Eventually([&] { return Has(piece); });
  }

 private:
  std::mutex mutex_;
  std::string all_;
};

class ClientLibrary : public ServiceTest {
 protected:
  void SetUp() override {
    ASSERT_EQ(TS3_INIT("test"), 0);
    ASSERT_EQ(TS3_SET_CALLBACK(Heard::Receive, &events_, 0, 0), 0);
    ASSERT_EQ(TFLS_ADD_CALLBACK(Heard::Receive, &lock_events_, {}), 0);
  }
  void TearDown() override { EXPECT_EQ(TS3_SHUTDOWN(), 0); }

  // The reply's code, or else the library's.
  static int Request(const JsonObject& request) {
    char* reply = nullptr;
    const int result = TS3_REQUEST(request.ToText().c_str(), &reply, -1);
    const int code = JsonObject(reply).NumberAt("data/ret_code", result);
    TS3_FREE(reply);
    return code;
  }

  // Asks for the length first.
  static std::string Text(const std::function<int(char* out, int* len)>& get) {
    int length = 0;
    EXPECT_EQ(get(nullptr, &length), ret_code::kBufferTooSmall);
    std::string text(length, '\0');
    EXPECT_EQ(get(text.data(), &length), 0);
    return text;
  }

  Heard events_, lock_events_;
};

TEST_F(ClientLibrary, MountsAndFollowsTheServiceToAnotherPort) {
  const Drive first = LocalDrive("First");
  EXPECT_EQ(Request(first.request()), 0);
  EXPECT_TRUE(events_.Await(first.path()));
  EXPECT_THAT(Text([](char* out, int* len) { return TS3_GET_DRIVE_LIST(out, len, 0, 0); }),
              HasSubstr(R"("drives":[")" + first.path()));
  EXPECT_EQ(JsonObject(Text(TS3_FSKIT_STATUS)).TextAt("effective"), "fuse");

  service_.Stop(SIGKILL);
  EXPECT_EQ(Request(first.request()), ret_code::kNoAnswer);
  int old_port = 49878;
  const platform::UniqueFd squatter = platform::ListenOnLoopback(old_port);
  ASSERT_TRUE(squatter);
  SetSetting("NET", "PORT", "0");  // The fixture would wait for the squatter's answer.
  service_.Start();
  const Drive second = LocalDrive("Second");
  // An event is lost until the library has subscribed again.
  EXPECT_TRUE(
      Eventually([&] { return Request(second.request()) == 0 && events_.Has(second.path()); }));
}

TEST_F(ClientLibrary, BrowsesAStorageWithoutAMount) {
  ApacheStorage storage;
  const DriveSpec drive = storage.Drive();
  WriteFile(storage.folder() / "docs/a.txt", "text");
  const auto create = [&](char* out, int* len) {
    return TS3_PROTOCOL_CREATE("dav", drive.sign_in.c_str(), drive.options.c_str(),
                               R"({"pid":"p"})", out, len);
  };
  char info[200];
  int length = 3;
  EXPECT_EQ(create(info, &length), ret_code::kBufferTooSmall);
  EXPECT_EQ(TS3_PROTOCOL_DESTROY(1), ret_code::kFailed) << "that connection should be gone";
  const int id = create(info, &length);
  ASSERT_EQ(id, 2);
  EXPECT_EQ(JsonObject(info).TextAt("pid"), "p");
  EXPECT_EQ(strlen(info), size_t(length));
  EXPECT_THAT(Text(std::bind_front(TS3_PROTOCOL_COMMAND, id, "list", R"({"id":"/docs"})")),
              HasSubstr(R"("name":"a.txt")"));
  EXPECT_EQ(TS3_PROTOCOL_DESTROY(id), 0);
  EXPECT_EQ(TS3_PROTOCOL_CREATE("floppy", "{}", "{}", nullptr, nullptr, nullptr),
            ret_code::kUnknownType);
}

TEST_F(ClientLibrary, LocksFiles) {
  const Team team;
  const std::string name = team.ChannelOf(team.bob);
  const char* channel = name.c_str();
  EXPECT_EQ(TFLS_IS_CONNECTED_CHANNEL(channel), ret_code::kConnectFailed);
  EXPECT_EQ(TFLS_CREATE_SESSION(channel, team.bob.c_str()), 0);
  ASSERT_TRUE(lock_events_.Await("channel_opened"));
  EXPECT_EQ(TFLS_IS_CONNECTED_CHANNEL(channel), 0);

  ASSERT_EQ(team.server.Lock(team.alice, team.drive, "/hers"), 0);
  EXPECT_EQ(TFLS_LOCK_FILE_IN_DRIVEID(channel, "desk", team.drive, "/mine", "id-7"), 0);
  EXPECT_TRUE(lock_events_.Await("/mine"));
  EXPECT_THAT(Text(std::bind_front(TFLS_GET_LOCKED_FILE_LIST, channel, team.drive)),
              HasSubstr("id-7"));
  constexpr int kFalseAsBool = 0x4200;  // Above a bool's byte there may be anything.
  EXPECT_EQ(TFLS_UNLOCK_FILE_IN_DRIVEID(channel, "desk", team.drive, "/hers", kFalseAsBool),
            lock_code::kLockedByOtherUser);
  EXPECT_EQ(TFLS_UNLOCK_FILE_IN_DRIVEID(channel, "desk", team.drive, "/hers", true), 0);
  EXPECT_EQ(TFLS_DESTROY_SESSION(channel), 0);
  EXPECT_FALSE(events_.Has("tfls"));
}

}  // namespace
}  // namespace test
