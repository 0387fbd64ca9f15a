// Other tests trust that a stopped server is gone and that a scripted fault happens.
#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

#include "tests/servers/fault_proxy.h"
#include "tests/servers/server.h"

namespace test {
namespace {

// "STATUS/EXIT-CODE" of one GET by curl.
std::string Get(const Server& server, const std::string& options = "") {
  const std::string command =
      "curl -s -o /dev/null -w '%{http_code}/%{exitcode}' -u peer:peerpass " + options + " " +
      server.Url("http") + "/file";
  FILE* curl = popen(command.c_str(), "r");
  char answer[32] = {};
  const size_t length = fread(answer, 1, sizeof answer, curl);
  pclose(curl);
  return {answer, length};
}

class ServersTest : public ::testing::Test {
 protected:
  ServersTest() { std::ofstream(apache_.folder() / "file") << std::string(100'000, 'x'); }
  Server apache_{ServerKind::kApache};
};

TEST_F(ServersTest, FreezesStopsAndComesBack) {
  apache_.Freeze();
  EXPECT_EQ(Get(apache_, "-m 0.5"), "000/28");
  apache_.Thaw();
  EXPECT_EQ(Get(apache_), "200/0");
  apache_.Freeze();
  apache_.Stop();
  EXPECT_EQ(Get(apache_), "000/7");
  apache_.Restart({{"AUTH", "both"}});
  EXPECT_EQ(Get(apache_, "--basic"), "200/0");
  EXPECT_EQ(Get(apache_, "--digest"), "200/0");
}

TEST_F(ServersTest, ProxyPlaysItsScriptInOrder) {
  FaultProxy proxy(apache_.port());
  proxy.Script({"status 503 7", "cut 50000", "cut-request 5", "hang", "ok", "*status 500"});
  EXPECT_EQ(Get(proxy), "503/0");
  EXPECT_EQ(Get(proxy), "200/56");
  EXPECT_EQ(Get(proxy), "000/56");
  EXPECT_EQ(Get(proxy, "-m 2"), "000/28");
  EXPECT_EQ(Get(proxy), "200/0");
  EXPECT_EQ(Get(proxy), "500/0");
  EXPECT_EQ(Get(proxy), "500/0");
  proxy.Script({});
  EXPECT_EQ(Get(proxy), "200/0");
  EXPECT_EQ(proxy.Requests(), std::vector<std::string>(8, "GET /file HTTP/1.1"));
}

TEST(ServerStart, FailureIsThrown) {
  EXPECT_THROW(Server(ServerKind::kApache, {{"AUTH", "two words"}}), std::runtime_error);
}

}  // namespace
}  // namespace test
