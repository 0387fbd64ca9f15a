#include "common/http/curl_impl.h"

#include <netinet/in.h>
#include <sys/fsuid.h>
#include <sys/socket.h>

#include "common/http/tests/http_fixture.h"
#include "common/scope_exit.h"
#include "common/text.h"
#include "common/trust.h"
#include "platform/loopback.h"

namespace test {
namespace {

using Handles = HttpTest;

// Apache repeats parts of the request in the answer's header "Seen".
constexpr char kEcho[] =
    "Header always set Seen \"expr=%{THE_REQUEST}|%{HTTP:X-Key}|%{HTTP:Content-Length}\"\n";

TEST_F(Handles, OneHandleSendsEachKindOfRequestAndKeepsNothingOfTheLast) {
  const Server server(ServerKind::kApache, OpenApache(kEcho, {{"COMPRESS", "1"}}));
  const std::string text(5000, 'x');
  WriteFile(server.folder() / "f", text);
  const auto seen = [&](const RequestBuilder& send) {
    const AutoPutCURL curl(pool_);
    curl->SetURL(server.Url("http") + "/f");
    return send(*curl).Header("sEEN");
  };

  EXPECT_EQ(seen([](CURLImpl& curl) {
              curl.SetURL(curl.url() + "?a=1");
              curl.AddQuery("q", "x y/+&");
              curl.AddQuery("n", 1LL << 40);
              curl.AddHeader("X-Key", "first");
              curl.AddHeader("x-key", 2);
              curl.SetRequest("OPTIONS");
              return curl.PerformPost("12345");
            }),
            "OPTIONS /f?a=1&n=1099511627776&q=x%20y%2F%2B%26 HTTP/1.1|2|5");
  EXPECT_EQ(seen([](CURLImpl& curl) { return curl.PerformHead(); }), "HEAD /f HTTP/1.1||");
  EXPECT_EQ(seen([](CURLImpl& curl) {
              curl.AddQuery("a", "b c");
              return curl.PerformForm();
            }),
            "POST /f HTTP/1.1||7");
  EXPECT_EQ(seen([](CURLImpl& curl) { return curl.PerformPost(""); }), "POST /f HTTP/1.1||0");
  EXPECT_EQ(seen([&](CURLImpl& curl) {
              const _CURLRTN answer = curl.PerformGet();
              EXPECT_EQ(answer.Header("Content-Encoding"), "gzip");
              EXPECT_TRUE(answer.Body() == text);
              long new_connections = -1;
              curl_easy_getinfo(curl.GetCURL(), CURLINFO_NUM_CONNECTS, &new_connections);
              EXPECT_EQ(new_connections, 0);
              return answer;
            }),
            "GET /f HTTP/1.1||");
}

TEST_F(Handles, ALineBreakInAHeaderSendsNothing) {
  CURLImpl curl;
  curl.SetURL("http://127.0.0.1:1/");
  curl.AddHeader("X-Name", "a\r\nX-Other: b");
  EXPECT_EQ(curl.PerformGet().code, CURLE_BAD_FUNCTION_ARGUMENT);
}

TEST_F(Handles, NothingIsSentToAPortThatAnotherUserHasTaken) {
  const int port = FreePort();
  const std::string server = "http://127.0.0.1:" + std::to_string(port);
  setfsuid(4711);
  platform::UniqueFd listener = platform::ListenOnLoopback(port);
  setfsuid(0);
  ASSERT_TRUE(listener && MaySendSecretsTo(server));
  listener = {};
  setfsuid(4712);
  listener = platform::ListenOnLoopback(port);
  setfsuid(0);
  ASSERT_TRUE(listener);

  const std::string other_address = "http://0.0.0.0:" + std::to_string(port);
  const Server elsewhere(ServerKind::kApache, OpenApache("Redirect /away " + other_address));
  CURLImpl curl;
  for (const std::string& url : {server, other_address, elsewhere.Url("http") + "/away"}) {
    curl.SetURL(url);
    EXPECT_EQ(curl.PerformGet().code, CURLE_COULDNT_CONNECT) << url;
  }
  curl.SetURL("http://192.0.2.1/");
  curl.SetProxy({.kind = ProxyKind::kHttp, .host = "127.0.0.1", .port = port});
  EXPECT_EQ(curl.PerformGet().code, CURLE_COULDNT_CONNECT);
  EXPECT_FALSE(platform::AcceptConnection(listener.get()));
}

TEST_F(Handles, AStrangerOnOneAddressOfAServersNameGetsNothingAndBlocksNothing) {
  const Server server(ServerKind::kApache, OpenApache());  // On 127.0.0.1.
  WriteFile(server.folder() / "f", "data");
  const auto get = [&](const std::string& host) {
    CURLImpl curl;
    curl.SetURL(string_format("http://%s:%d/f", host.c_str(), server.port()));
    return std::string(curl.PerformGet().Body());
  };
  EXPECT_EQ(get("localhost"), "data");

  setfsuid(4712);
  const platform::UniqueFd stranger(socket(AF_INET6, SOCK_STREAM | SOCK_NONBLOCK, 0));
  setfsuid(0);
  const sockaddr_in6 address = {.sin6_family = AF_INET6,
                                .sin6_port = htons(server.port()),
                                .sin6_addr = IN6ADDR_LOOPBACK_INIT};
  ASSERT_EQ(bind(stranger.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  ASSERT_EQ(listen(stranger.get(), 1), 0);
  for (const char* host : {"localhost", "machine.localhost"}) EXPECT_EQ(get(host), "data") << host;
  EXPECT_EQ(get("[::1]"), "");
  EXPECT_FALSE(platform::AcceptConnection(stranger.get()));
}

TEST_F(Handles, RedirectsCanBeKeptOnTheHost) {
  const Server other(ServerKind::kApache, OpenApache());
  const Server server(ServerKind::kApache,
                      OpenApache("Redirect /near /f\nRedirect /far " + other.Url("http") + "/f"));
  WriteFile(server.folder() / "f", "here");
  WriteFile(other.folder() / "f", "there");
  CURLImpl curl;
  const auto get = [&](const char* path) {
    curl.SetURL(server.Url("http") + path);
    return curl.PerformGet();
  };

  curl.SetRedirects(CURLImpl::Redirects::kSameHost);
  EXPECT_EQ(get("/near").Body(), "here");
  const _CURLRTN held = get("/far");
  EXPECT_EQ(held.code, CURLE_OK);
  EXPECT_EQ(held.status, 302);
  EXPECT_EQ(ReadFile(other.state() / "access.log"), "");

  curl.Clear();
  const _CURLRTN followed = get("/far");
  EXPECT_EQ(followed.Body(), "there");
  EXPECT_EQ(followed.Header("Location"), "") << "only the last answer's headers count";
}

TEST_F(Handles, NoRedirectLeadsFromTlsIntoTheClear) {
  const Server open(ServerKind::kApache, OpenApache());
  const Server server(
      ServerKind::kApache,
      OpenApache("Redirect /near /f\nRedirect /far " + open.Url("http") + "/f", {{"TLS", "1"}}));
  WriteFile(server.folder() / "f", "sealed");
  WriteFile(open.folder() / "f", "forged");
  CURLImpl curl;
  curl.SkipCertificateChecks();
  const std::pair<const char*, std::string> cases[] = {{"/near", "sealed"}, {"/far", ""}};
  for (const auto& [path, body] : cases) {
    curl.SetURL(server.Url("https") + path);
    const _CURLRTN answer = curl.PerformPost("secret");
    EXPECT_EQ(answer.Succeeded(), !body.empty()) << path;
    EXPECT_EQ(answer.Body(), body) << path;
  }
  EXPECT_EQ(ReadFile(open.state() / "access.log"), "");
}

TEST_F(Handles, NoAddressThatAServerNamesOpensAFileOrSpeaksToAnotherService) {
  const Server server(ServerKind::kApache, OpenApache("Redirect 307 /away ftp://127.0.0.1:1/f\n"));
  WriteFile(server.folder() / "f", "data");
  CURLImpl curl;
  for (const std::string& url : {"file://" + (server.folder() / "f").string(),
                                 string_format("gopher://127.0.0.1:%d/_%%FF", server.port()),
                                 server.Url("http") + "/away"}) {
    curl.SetURL(url);
    EXPECT_EQ(curl.PerformGet().code, CURLE_UNSUPPORTED_PROTOCOL) << url;
  }
}

TEST_F(Handles, AnAnswerThatUnfoldsWithoutEndIsCutOff) {
  const Server server(ServerKind::kApache,
                      OpenApache("<Files bomb>\nHeader set Content-Encoding \"gzip, gzip\"\n"
                                 "</Files>"));
  const std::string file = server.folder() / "bomb";
  ASSERT_EQ(Shell("head -c 1G /dev/zero | gzip -1 | gzip > " + file).status, 0);
  CURLImpl curl;
  curl.SetURL(server.Url("http") + "/bomb");
  EXPECT_EQ(curl.PerformGet().code, CURLE_FILESIZE_EXCEEDED);
  size_t read = 0;
  curl.StreamAnswer([&](std::string_view bytes) { read += bytes.size(); });
  EXPECT_EQ(curl.PerformGet().code, CURLE_FILESIZE_EXCEEDED);
  EXPECT_LE(read, kMostAnswerBytes);
}

TEST_F(Handles, CertificatesAreCheckedFromTheStart) {
  const Server server(ServerKind::kApache, OpenApache("", {{"TLS", "1"}}));
  WriteFile(server.folder() / "f", "data");
  CURLImpl curl;
  curl.SetURL(server.Url("https") + "/f");
  EXPECT_EQ(curl.PerformGet().code, CURLE_PEER_FAILED_VERIFICATION);

  curl.SkipCertificateChecks();
  EXPECT_EQ(curl.PerformGet().Body(), "data");
  curl.SetSSLDefaults();
  EXPECT_EQ(curl.PerformGet().code, CURLE_PEER_FAILED_VERIFICATION) << "no unchecked connection";

  curl_easy_setopt(curl.GetCURL(), CURLOPT_CAINFO, server.certificate().c_str());
  EXPECT_EQ(curl.PerformGet().Body(), "data");
  curl.SetURL(string_format("https://other.localhost:%d/f", server.port()));
  EXPECT_EQ(curl.PerformGet().code, CURLE_PEER_FAILED_VERIFICATION);
}

TEST_F(Handles, ThePoolsProxyCarriesEveryRequest) {
  const Server server(ServerKind::kApache, OpenApache());
  WriteFile(server.folder() / "f", "data");
  const Server proxy(ServerKind::kApache, {{"MODULES", "proxy proxy_http proxy_connect"},
                                           {"CONFIG",
                                            "ProxyRequests On\nAllowCONNECT 1-65535\n<Proxy *>\n"
                                            "AuthType basic\nAuthName peer\nAuthUserFile basic\n"
                                            "Require valid-user\n</Proxy>"}});
  const RequestBuilder get = Get(server.Url("http") + "/f");

  for (const ProxyKind kind : {ProxyKind::kHttp, ProxyKind::kHttpTunnel}) {
    _CURLRTN answer;
    pool_.SetProxy({kind, "127.0.0.1", proxy.port(), kServerUser, "wrong"});
    EXPECT_EQ(QueryWithBackoff(pool_, "Get", get), AERROR::FAILED);
    pool_.SetProxy({kind, "127.0.0.1", proxy.port(), kServerUser, kServerPassword});
    EXPECT_EQ(QueryWithBackoff(pool_, "Get", get, {}, {}, {}, &answer), AERROR::SUCCESS);
    EXPECT_EQ(answer.Body(), "data");
    pool_.Release();
  }
  EXPECT_TRUE(Eventually([&] {
    return testing::Value(ReadFile(proxy.state() / "access.log"),
                          testing::ContainsRegex("GET http.* 200(.|\n)*CONNECT .* 200"));
  }));

  pool_.SetProxy({ProxyKind::kSocks5, "127.0.0.1", 1});
  EXPECT_EQ(QueryWithBackoff(pool_, "Get", get), AERROR::FAILED) << "never around a dead proxy";
  pool_.SetProxy({});
  EXPECT_EQ(QueryWithBackoff(pool_, "Get", get), AERROR::SUCCESS);

  setenv("http_proxy", "http://127.0.0.1:1", /*replace=*/1);
  const ScopeExit restore([] { unsetenv("http_proxy"); });
  EXPECT_EQ(QueryWithBackoff(pool_, "Get", get), AERROR::FAILED);
  pool_.SetProxy({ProxyKind::kDirect});
  EXPECT_EQ(QueryWithBackoff(pool_, "Get", get), AERROR::SUCCESS);
}

}  // namespace
}  // namespace test
