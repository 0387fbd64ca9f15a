#include "common/trust.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/fsuid.h>
#include <sys/socket.h>

#include "common/files.h"
#include "common/path.h"
#include "common/servers.h"
#include "common/text.h"
#include "platform/loopback.h"
#include "platform/profile.h"
#include "tests/support/support.h"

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

platform::UniqueFd ListenOnIp6Loopback(int port) {
  platform::UniqueFd listener(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const sockaddr_in6 address = {
      .sin6_family = AF_INET6, .sin6_port = htons(port), .sin6_addr = IN6ADDR_LOOPBACK_INIT};
  const int error =
      bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
  return error == 0 && listen(listener.get(), 1) == 0 ? std::move(listener) : platform::UniqueFd();
}

class AnotherServer : public testing::TestWithParam<platform::UniqueFd (*)(int port)> {};
INSTANTIATE_TEST_SUITE_P(Trust, AnotherServer,
                         testing::Values(platform::ListenOnLoopback, ListenOnIp6Loopback));

TEST_P(AnotherServer, HoldsItsPortAsWhoHeldItFirst) {
  const int port = test::FreePort(), storage_port = test::FreePort();
  const std::string url = "http://localhost:" + std::to_string(port);
  const std::string storage = "localhost:" + std::to_string(storage_port);
  ASSERT_TRUE(CreateDirectoryRecursively(ParentPath(GetServerIniPath())));
  ASSERT_TRUE(WritePrivateProfileString("SERVER", "URL", url, GetServerIniPath()));
  const struct {
    uid_t owner;
    bool believed;
  } cases[] = {{4711, true}, {4712, false}, {4711, true}, {0, true}, {4712, false}};
  EXPECT_TRUE(MaySendSecretsTo(url)) << "it is down";
  for (const auto& [owner, believed] : cases) {
    setfsuid(owner);
    const platform::UniqueFd listener = GetParam()(port), second = GetParam()(storage_port);
    setfsuid(0);
    ASSERT_TRUE(listener && second);
    EXPECT_EQ(MaySendSecretsTo("http://" + storage + "/dav"), believed) << owner;
    EXPECT_EQ(MaySendSecretsTo(url + "/token/"), believed) << owner;
    EXPECT_EQ(MaySendSecretsTo(GetPushUrl()), believed) << owner;
  }
  EXPECT_FALSE(MaySendSecretsTo(url)) << "it is down, and somebody may come";
  EXPECT_TRUE(MaySendSecretsTo("http://127.0.0.1:1"));
  EXPECT_TRUE(
      RemoveProfileValue("SERVER", "URL", GetServerIniPath(), Durability::kSurvivesProcess));
}

TEST(Trust, EveryAddressOfThisMachineCanBeTakenByOthers) {
  const int port = test::FreePort();
  const auto address = [&](const char* host) {
    const sockaddr_in made = {
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {inet_addr(host)}};
    return reinterpret_cast<const sockaddr&>(made);
  };
  const auto listen_as = [&](uid_t owner) {
    setfsuid(owner);
    platform::UniqueFd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    setfsuid(0);
    const sockaddr own = address("127.0.1.1");  // Many a machine's name leads there.
    EXPECT_TRUE(bind(listener.get(), &own, sizeof own) == 0 && listen(listener.get(), 1) == 0);
    return listener;
  };
  const std::string url = "http://machine:" + std::to_string(port);
  platform::UniqueFd listener = listen_as(4711);
  EXPECT_TRUE(MaySendSecretsTo(address("127.0.1.1"), url));
  listener = {};
  listener = listen_as(4712);
  EXPECT_FALSE(MaySendSecretsTo(address("127.0.1.1"), url));
  EXPECT_TRUE(MaySendSecretsTo(address("192.0.2.1"), url)) << "another machine";
}

TEST(Trust, EachAddressOfANameIsJudgedForItself) {
  const struct {
    uid_t owner;
    bool is_known_at_once;
  } servers[] = {{0, true}, {4711, false}};
  for (const auto& [owner, is_known_at_once] : servers) {
    const int port = test::FreePort();
    const sockaddr_in ip4 = {
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const sockaddr_in6 ip6 = {
        .sin6_family = AF_INET6, .sin6_port = htons(port), .sin6_addr = IN6ADDR_LOOPBACK_INIT};
    setfsuid(4712);
    const platform::UniqueFd on_ip6 = ListenOnIp6Loopback(port);
    setfsuid(owner);
    const platform::UniqueFd on_ip4 = platform::ListenOnLoopback(port);
    setfsuid(0);
    ASSERT_TRUE(on_ip4 && on_ip6);
    const auto is_believed = [&](const auto& address, const char* url) {
      return MaySendSecretsTo(reinterpret_cast<const sockaddr&>(address), string_format(url, port));
    };
    for (const char* url : {"http://localhost:%d", "ftp://machine:%d"}) {
      EXPECT_FALSE(is_believed(ip6, url)) << "at first contact";
      EXPECT_EQ(is_believed(ip4, url), is_known_at_once) << owner;
    }
    EXPECT_TRUE(is_believed(ip4, "http://127.0.0.1:%d")) << "he is meant";
    for (const char* url : {"http://localhost:%d", "ftp://machine:%d", "http://[::1]:%d"}) {
      EXPECT_FALSE(is_believed(ip6, url)) << url;
      EXPECT_TRUE(is_believed(ip4, url)) << url;
    }
    EXPECT_FALSE(MaySendSecretsTo(string_format("http://localhost:%d", port))) << "either";
  }
}

}  // namespace
