// Start-up, settings and proxy.
#include <poll.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include "agent/tests/agent_test.h"
#include "common/crypto.h"
#include "platform/loopback.h"
#include "platform/profile.h"

namespace test {
namespace {

// A proxy that takes requests and never answers.
class SilentProxy {
 public:
  int port() const { return port_; }

  std::string NextRequest() {
    const auto await = [](int fd) {
      pollfd slot{fd, POLLIN, 0};
      return poll(&slot, 1, 60'000) == 1;
    };
    if (!await(listener_.get())) return {};
    const int fd = connections_.emplace_back(platform::AcceptConnection(listener_.get())).get();
    char text[4096];
    return {text, static_cast<size_t>(std::max<ssize_t>(await(fd) ? read(fd, text, 4096) : 0, 0))};
  }

 private:
  const int port_ = FreePort();
  const platform::UniqueFd listener_ = platform::ListenOnLoopback(port_);
  std::vector<platform::UniqueFd> connections_;
};

class Settings : public testing::Test {
 protected:
  Settings() { agent_.AwaitReady(); }

  int Set(const char* word, const char* data) { return agent_.Ask(word, "", JsonObject(data)); }
  JsonObject Get(const char* word) { return agent_.Command(word)["data"].Copy(); }

  Service service_;
  Agent agent_;
};

TEST_F(Settings, TheyOutliveAKillAndReachThoseWhoUseThem) {
  JsonObject expected = Get("get_settings");
  EXPECT_EQ(expected.TextAt("loglevel"), "MESSAGE");
  EXPECT_EQ(expected.TextAt("cache_path"), GetHomePath() + "/.Tessara3/_cache_");
  EXPECT_EQ(expected.NumberAt("notify_cache_path_size"), 10);
  SetSetting("FILESYSTEM", "mine", "1", "tsfs.ini");

  const JsonObject changes(R"({"auto_update":false,"cache_size":9,"loglevel":"DEBUG",
      "cache_path":"/a, b/\u00e4\n[x]","sort_by":"@Invalid","notify_cache_path_size":0})");
  ASSERT_EQ(agent_.Ask("set_settings", "", changes), 0);
  EXPECT_EQ(Set("set_settings", R"({"log_path":7})"), 0);
  for (const char* bad : {R"({"cache_size":1,"loglevel":"LOUD"})", R"({"cache_size":"1"})",
                          R"({"cache_size":1.5})", R"({"language":"de","auto_update":1})"}) {
    EXPECT_EQ(Set("set_settings", bad), agent_code::kBadRequest) << bad;
  }
  agent_.Restart();

  for (const std::string& key : changes.GetKeys()) expected.Insert(key.c_str(), changes[key]);
  EXPECT_EQ(Get("get_settings").ToText(), expected.ToText());
  const std::string ini = GetSettingsPath("tsfs.ini");
  EXPECT_EQ(ReadProfileValue("CACHE", "notify_cache_path_size", ini), "0");
  EXPECT_EQ(ReadProfileValue("FILESYSTEM", "mine", ini), "1");
}

TEST_F(Settings, WhatCannotBeStoredIsRefusedAndNotKept) {
  const std::string file = GetSettingsPath("tsagent.conf");
  ASSERT_EQ(mkdir(file.c_str(), 0700), 0);
  EXPECT_EQ(Set("set_proxy_settings", R"({"address":"lost"})"), agent_code::kFailed);
  EXPECT_EQ(Set("set_settings", R"({"language":"de"})"), agent_code::kFailed);
  ASSERT_EQ(rmdir(file.c_str()), 0);
  EXPECT_EQ(Set("set_settings", R"({"cache_size":5})"), 0);
  agent_.Restart(SIGTERM);
  EXPECT_EQ(Get("get_proxy_settings").TextAt("address"), "");
  EXPECT_EQ(Get("get_settings").TextAt("language"), "");

  // A start at which the file can't be read.
  ASSERT_EQ(rename(file.c_str(), (file + ".away").c_str()), 0);
  ASSERT_EQ(mkdir(file.c_str(), 0700), 0);
  agent_.Restart();
  ASSERT_EQ(rmdir(file.c_str()), 0);
  ASSERT_EQ(rename((file + ".away").c_str(), file.c_str()), 0);
  EXPECT_EQ(Set("set_settings", R"({"language":"de"})"), agent_code::kFailed);
  agent_.Restart();
  EXPECT_EQ(Get("get_settings").NumberAt("cache_size"), 5);
}

TEST_F(Settings, ACacheFolderInWhichTheUserCannotWriteIsRefusedAndTheOldOneKept) {
  const TempDir closed;
  ASSERT_EQ(mount("none", closed.path().c_str(), "tmpfs", MS_RDONLY, ""), 0);
  const std::string before = Get("get_settings").TextAt("cache_path");
  for (const std::string& folder : {closed.path(), closed / "new/cache"}) {
    EXPECT_EQ(agent_.Ask("set_settings", "", JsonOf({{"cache_path", folder}})),
              AERROR::ACCESS_DENIED);
  }
  EXPECT_EQ(umount(closed.path().c_str()), 0);
  EXPECT_EQ(Get("get_settings").TextAt("cache_path"), before);
}

TEST_F(Settings, ACacheFolderOnADiskWithoutHardLinksIsRefused) {
  const TempDir disk;
  ASSERT_EQ(mount("none", disk.path().c_str(), "mqueue", 0, ""), 0);
  EXPECT_EQ(agent_.Ask("set_settings", "", JsonOf({{"cache_path", disk.path()}})),
            agent_code::kBadRequest);
  EXPECT_EQ(umount(disk.path().c_str()), 0);
}

TEST_F(Settings, ADeadProxyIsUsedWithItsPasswordAndDoesNotHoldTheStartUp) {
  SilentProxy proxy;
  SetSetting("SERVER", "URL", "http://accounts.example.org", "server.ini");
  JsonObject choice = JsonOf({{"use_system_proxy", false},
                              {"type", 3},
                              {"address", "127.0.0.1"},
                              {"port", proxy.port()},
                              {"user", "me"}});
  JsonObject with_password = choice;
  with_password.Insert("password", "proxy-secret");
  ASSERT_EQ(Set("set_settings", R"({"loglevel":"VERBOSE"})"), 0);
  ASSERT_EQ(agent_.Ask("set_proxy_settings", "", with_password), 0);
  ASSERT_EQ(Set("set_proxy_settings", R"({"password":""})"), 0);

  agent_.Stop(SIGKILL);
  agent_.Start();
  EXPECT_THAT(proxy.NextRequest(), testing::HasSubstr(Base64Encode("me:proxy-secret")));
  agent_.AwaitReady();

  choice.Insert("password_set", true);
  EXPECT_EQ(Get("get_proxy_settings").ToText(), choice.ToText());
  EXPECT_EQ(FilesWith("proxy-secret"), "");
  EXPECT_EQ(Shell("stat -c %a '" + GetSettingsPath("tsagent.conf") + "'").output, "600\n");
  ASSERT_EQ(Set("set_proxy_settings", R"({"password_clear":true})"), 0);
  EXPECT_FALSE(Get("get_proxy_settings").BoolAt("password_set", true));
}

TEST_F(Settings, ACancelledNetworkCheckStartsAgainThroughTheSystemsProxy) {
  SilentProxy proxy;
  SetSetting("SERVER", "URL", "http://accounts.example.org", "server.ini");
  agent_.Stop(SIGKILL);
  setenv("http_proxy", ("127.0.0.1:" + std::to_string(proxy.port())).c_str(), /*replace=*/1);
  agent_.Start();
  unsetenv("http_proxy");
  EXPECT_THAT(proxy.NextRequest(), testing::StartsWith("GET http://accounts.example.org/"));
  EXPECT_EQ(agent_.Ask("cancel_init_proxy"), 0);
  // On a busy machine the check may have run out before the command came.
  if (agent_.Ask("get_agent_status") == AGENT_CHECK_NETWORK) {
    EXPECT_THAT(proxy.NextRequest(), testing::StartsWith("GET "));
  }
  agent_.AwaitReady();
}

TEST_F(Settings, WithoutTheServiceItAnswersAndWaits) {
  service_.Stop(SIGTERM);
  agent_.Stop(SIGTERM);
  agent_.Start();
  EXPECT_TRUE(Eventually([&] { return agent_.Ask("get_agent_status") == AGENT_INIT_SDK; }));
  EXPECT_EQ(Set("set_settings", R"({"loglevel":"ERROR"})"), 0);
  EXPECT_EQ(agent_.Ask("get_agent_status"), AGENT_INIT_SDK);
  service_.Start();
  agent_.AwaitReady();
}

}  // namespace
}  // namespace test
