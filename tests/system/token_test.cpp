// A mounted cloud drive's tokens: renewed at the broker, handed to the agent, and taken from it.
#include <filesystem>

#include "common/places.h"
#include "connectors/box/tests/fake_box.h"
#include "connectors/tests/fake/cloud_test.h"
#include "standins/server/tests/oauth_provider.h"
#include "tests/system/service_test.h"

namespace test {
namespace {

// Before the service, which inherits the fake's address.
struct Cloud {
  Cloud() { SetSetting("LOG", "LEVEL", "VERBOSE", "log.ini"); }
  fake::FakeStorage<fake::Box> storage_{"box", "box"};
};

class Tokens : public Cloud, public ServiceTest {
 protected:
  Tokens() {
    provider_.RegisterAt(broker_, "box");
    box().tree().Put("/a.txt", "from the cloud");
    service_.Mount(drive_);
    // The drive lists its root by itself, and its token must not expire under that.
    EXPECT_TRUE(std::filesystem::exists(drive_ / "a.txt"));
  }

  fake::Box& box() { return storage_.service(); }
  int Update(const std::string& protocol_info) {
    return service_.Ask(
        JsonOf({{"cmd", "update_protocol_info"}, {"param1", "12"}, {"param2", protocol_info}}));
  }

  AccountServer broker_;
  fake::Running<fake::OAuthProvider> provider_{&box()};
  const Drive drive_ = Drive("Box", storage_.Drive())
                           .With("protocol_info", "drive_id", "12")
                           .With("protocol_info", "pid", "pid-1")
                           .With("protocol_info", "session_key", "session-key-1");
  const JsonObject new_tokens_ =
      JsonOf({{"pid", "pid-1"}, {"access_token", "token-2"}, {"refresh_token", "refresh-2"}});
};

TEST_F(Tokens, AnExpiredOneIsRenewedAndPublishedButNeverLogged) {
  box().ExpireToken();
  EXPECT_EQ(ReadFile(drive_ / "a.txt"), "from the cloud");
  service_.AwaitEvent(JsonOf({{"invoked_by", "ProtocolManager"}, {"data", new_tokens_}}));
  service_.Unmount(drive_);
  service_.AwaitEvent(JsonOf({{"invoked_by", "unmount"}, {"data", new_tokens_}}));
  EXPECT_EQ(Shell("grep -rE 'token-[12]|refresh-[12]|session-key-1' '" + GetLogPath() + "'").output,
            "");
}

TEST_F(Tokens, TheServicesOwnSettingNamesAnotherBroker) {
  fake::Running<fake::Service> other;
  const std::string renewed = R"({"access_token":"token-2","refresh_token":"refresh-2",)"
                              R"("token_type":"Bearer","expires_in":"3600"})";
  other.Script({.times = fake::kAlways}, fake::Fault::Answer({.body = renewed}));
  SetSetting("AUTH", "URL", other.url());
  box().ExpireToken();  // Only now: the drive's watch for changes may renew it at any moment.
  EXPECT_EQ(ReadFile(drive_ / "a.txt"), "from the cloud");
  const fake::Request request = other.Requests("POST", "/token/").at(0);
  EXPECT_EQ(request.Header("X-Orvel-Session-Key"), "session-key-1");
  EXPECT_EQ(request.body,
            R"({"app":"Tessara3","client_id":"client-1","grant_type":"refresh_token",)"
            R"("refresh_token":"refresh-1","type":"box"})");
}

TEST_F(Tokens, ThoseThatTheAgentSendsAreUsedAndBadOnesRefusedAtOnce) {
  box().ExpireToken();
  EXPECT_EQ(Update("not JSON"), AERROR::FAILED);
  EXPECT_EQ(Update(new_tokens_.ToText()), ret_code::kSuccess);
  EXPECT_EQ(Update(R"({"pid":"another drive's","access_token":"wrong"})"), AERROR::FAILED);
  EXPECT_EQ(ReadFile(drive_ / "a.txt"), "from the cloud");
  service_.Unmount(drive_);
  service_.AwaitEvent(JsonOf({{"invoked_by", "unmount"}, {"data", new_tokens_}}));
}

}  // namespace
}  // namespace test
