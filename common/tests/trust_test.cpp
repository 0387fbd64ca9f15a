#include "common/trust.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>

#include "common/servers.h"
#include "platform/loopback.h"

namespace {

TEST(Trust, OnlyThisMachineIsLoopback) {
  for (const char* url : {"http://127.0.0.1:5/a", "ws://LocalHost/", "https://[::1]:8/",
                          "http://127.8.0.1", "tcp://127.0.0.1:7"}) {
    EXPECT_TRUE(IsLoopbackUrl(url)) << url;
  }
  for (const char* url : {"", "http://127.example.org/", "http://localhost@example.org/",
                          "http://localhost.example.org", "https://example.org/127.0.0.1"}) {
    EXPECT_FALSE(IsLoopbackUrl(url)) << url;
  }
}

TEST(Trust, AStrangerOnTheEmbeddedServersPortGetsNoSecrets) {
  const int port = GetServerPort();
  setfsuid(4711);
  platform::UniqueFd listener = platform::ListenOnLoopback(port);
  setfsuid(0);
  ASSERT_TRUE(listener);
  EXPECT_FALSE(MaySendSecretsTo(GetServerUrl() + "/token/"));
  EXPECT_FALSE(MaySendSecretsTo(GetPushUrl()));
  EXPECT_TRUE(MaySendSecretsTo("http://127.0.0.1:" + std::to_string(port + 1)));

  listener = {};
  listener = platform::ListenOnLoopback(port);
  EXPECT_TRUE(MaySendSecretsTo(GetPushUrl()));
}

}  // namespace
