#include "common/trust.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/fsuid.h>
#include <sys/socket.h>

#include "common/files.h"
#include "common/path.h"
#include "common/servers.h"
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
  platform::UniqueFd listener = listen_as(4711);
  EXPECT_TRUE(MaySendSecretsTo(address("127.0.1.1")));
  listener = {};
  listener = listen_as(4712);
  EXPECT_FALSE(MaySendSecretsTo(address("127.0.1.1")));
  EXPECT_TRUE(MaySendSecretsTo(address("192.0.2.1"))) << "another machine";
}

TEST(Trust, AStrangerOnOneAddressKeepsNobodyFromTheOther) {
  const int port = test::FreePort();
  const std::string end = ":" + std::to_string(port);
  setfsuid(4711);
  const platform::UniqueFd server = platform::ListenOnLoopback(port);
  setfsuid(4712);
  const platform::UniqueFd stranger = ListenOnIp6Loopback(port);
  setfsuid(0);
  ASSERT_TRUE(server && stranger);
  EXPECT_FALSE(MaySendSecretsTo("http://localhost" + end)) << "whose is the server?";
  EXPECT_TRUE(MaySendSecretsTo("http://127.0.0.1" + end));
  EXPECT_FALSE(MaySendSecretsTo("http://[::1]" + end));
  EXPECT_FALSE(MaySendSecretsTo("http://localhost" + end)) << "may lead to either";
}

}  // namespace
