#include "ui/net/proxy_route.h"

#include <gtest/gtest.h>

#include "ui/log/tests/log_capture.h"
#include "ui/net/proxy_rules.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

QString way(const AppProxyRoute& route, const char* url) {
  const ProxyChoice choice = route.resolve(QUrl(url));
  if (const auto* socks = std::get_if<Socks5Proxy>(&choice)) return socks->toString();
  const auto* http = std::get_if<HttpProxy>(&choice);
  return http ? http->user + "|" + http->password + "|" + hostPort(http->host, http->port)
              : "DIRECT";
}

TEST(ProxyRoute, ChoosesBySchemeAndBypassList) {
  const auto route = AppProxyRoute::proxy(
      {"plain:80", "[::2]:443", {"<local>", "*.Corp.test", "10.*", "a.test"}}, "ann:p:w@");
  for (const char* url :
       {"http://intranet/", "https://x.y.corp.test/", "http://10.1.2.3/", "http://A.test/",
        "http://LOCALHOST/", "ws://[::1]/", "http://127.x.test/"}) {
    EXPECT_EQ(way(route, url), "DIRECT") << url;
  }
  EXPECT_EQ(way(route, "http://corp.test/"), "ann|p:w@|plain:80");
  EXPECT_EQ(way(route, "wss://b.a.test/"), "ann|p:w@|[::2]:443");
  EXPECT_EQ(route.toString(), "proxy http=plain:80 https=[::2]:443 bypass=4 인증=있음");
  EXPECT_EQ(way(AppProxyRoute::proxy({"plain:80"}), "https://a.test/"), "||plain:80");
  EXPECT_EQ(way(AppProxyRoute::proxy({std::nullopt, "tls:1"}), "http://a.test/"), "DIRECT");
}

TEST(ProxyRoute, FollowsTheEnvironmentAtFirst) {
  const char* const variables[][2] = {{"http_proxy", "p.test:3128"},
                                      {"HTTPS_PROXY", "socks5h://ann:p%40w@s.test"},
                                      {"no_proxy", "other.test, .corp.test"}};
  for (const auto& [name, value] : variables) qputenv(name, value);
  EXPECT_EQ(way({}, "ws://a.test/"), "||p.test:3128");
  EXPECT_EQ(way({}, "https://a.test/"), "socks5 s.test:1080 인증=있음");
  EXPECT_EQ(way({}, "http://x.corp.test/"), "DIRECT");
  EXPECT_EQ(way({}, "http://127.0.0.1/"), "DIRECT");
  EXPECT_EQ(way(AppProxyRoute::direct(), "http://a.test/"), "DIRECT");
  for (const auto& [name, value] : variables) qunsetenv(name);
}

TEST(ProxyRules, CredentialsThatCannotBeUsedAreDroppedWithAWarning) {
  const LogCapture log;
  EXPECT_EQ(authOf("ann", "p:w@"), "ann:p:w@");
  EXPECT_FALSE(authOf("", "pw") || authOf("ann", "") || socks5AuthUsable("ann", std::nullopt));
  EXPECT_TRUE(socks5AuthUsable("ann", QString(255, 'p')));
  EXPECT_EQ(log.text(), "");
  EXPECT_FALSE(authOf("a:b", "pw") || authOf(" a", "pw") || authOf("a", "p;w") ||
               authOf("a", "p "));
  EXPECT_FALSE(socks5AuthUsable("ann", QString("é").repeated(128)));
  EXPECT_EQ(log.count("인증 없이 나간다"), 5);
}

TEST(SystemProxy, IsReadFromTheToolsText) {
  const QString text = R"(<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 :  169.254/16
  }
  HTTPEnable : 1
  HTTPProxy : without.port
  HTTPSEnable : 1
  HTTPSPort : 8443
  HTTPSProxy : fe80::1
})";
  EXPECT_EQ(parseScutilProxy(text),
            (SystemProxy{std::nullopt, "[fe80::1]:8443", {"*.local", "169.254/16"}}));
  EXPECT_FALSE(parseScutilProxy(QString(text).replace("HTTPSEnable : 1", "HTTPSEnable : 0")));
  EXPECT_FALSE(test::await(readSystemProxy()));
}

}  // namespace
}  // namespace ui
