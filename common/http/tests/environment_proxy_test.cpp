#include "common/http/environment_proxy.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "common/text.h"

namespace {

std::string WayTo(const std::string& url) {
  const ProxySettings proxy = ProxyFromEnvironment(url);
  if (proxy.kind == ProxyKind::kNone) return "direct";
  return string_format("%s %s %d %s %s", proxy.kind == ProxyKind::kSocks5 ? "socks" : "http",
                       proxy.host.c_str(), proxy.port, proxy.user.c_str(), proxy.password.c_str());
}

TEST(EnvironmentProxy, FollowsTheSchemeAndTheExceptions) {
  const std::pair<const char*, const char*> variables[] = {
      {"http_proxy", "ann:p%40w@[2001:db8::1]:3128"},
      {"https_proxy", ""},
      {"HTTPS_PROXY", "socks5h://s.test"},
      {"no_proxy", "One.test, .corp.test,,*.lab.test,10.1.*,[2001:db8::2]"}};
  for (const auto& [name, value] : variables) setenv(name, value, /*replace=*/1);
  EXPECT_EQ(WayTo("ws://a.test/"), "http 2001:db8::1 3128 ann p@w");
  for (const char* url : {"https://a.test/", "wss://someone.test:8443/", "https://10.10.0.1/"}) {
    EXPECT_EQ(WayTo(url), "socks s.test 1080  ") << url;
  }
  for (const char* url : {"http://ONE.test/", "http://a.one.test/", "https://corp.test/",
                          "wss://a.lab.test/", "http://10.1.2.3:81/", "http://[2001:db8::2]/"}) {
    EXPECT_EQ(WayTo(url), "direct") << url;
  }
  for (const auto& [name, value] : variables) unsetenv(name);
}

}  // namespace
