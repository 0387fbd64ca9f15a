// The port itself: bad input, TLS, and a start that can't be.
#include <netinet/in.h>

#include <list>

#include "standins/server/tests/server_test.h"

namespace test {
namespace {

using Wire = ServerTest;

TEST_F(Wire, BadInputCostsOnlyItsOwnConnection) {
  const std::string token = server_.NewUser(kAnn);
  ChannelClient bystander = WebSocket(token);
  const std::string post = "POST /token/ HTTP/1.1\r\n";
  const auto with_body = [&](const std::string& body) {
    return "POST /api/v1/drives/ HTTP/1.1\r\nauthorization: TOKEN " + token +
           "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
  };
  const std::pair<std::string, const char*> cases[] = {
      {"GET nowhere HTTP/1.1\r\n\r\n", "400"},
      {"GET /nowhere HTTP/1.1\r\n\r\n", "404"},
      {"BREW /token/ HTTP/1.1\r\n\r\n", "405"},
      {post + "no colon\r\n\r\n", "400"},
      {post + "Content-Length: -1\r\n\r\n", "400"},
      {post + "Content-Length: 1\r\nContent-Length: 2\r\n\r\n", "400"},
      {post + "Content-Length: 1048577\r\n\r\n", "413"},
      {post + "Content-Length: 9223372036854775807\r\n\r\n", "413"},
      {post + "Transfer-Encoding: chunked\r\n\r\n", "411"},
      {"POST /api/v1/rest-auth/login/ HTTP/1.1\r\n\r\n", "400"},
      {with_body("[]"), "400"},
      {with_body(std::string(900000, '[')), "400"},
      {with_body(R"({"guid": {}, "info": {"mount_info": {"name": "a"}}})"), "400"},
      {with_body(R"({"guid": "deep", "info": {"mount_info": {"name": "a"}, "z": )" +
                 std::string(997, '[') + std::string(997, ']') + "}}"),
       "400"},
      {std::string(16 << 10, 'a'), "431"}};
  for (const auto& [bytes, status] : cases) {
    RawClient client(server_.port());
    client.Send(bytes);
    EXPECT_THAT(client.ReadToEnd(), testing::StartsWith("HTTP/1.1 " + std::string(status)))
        << bytes.substr(0, 80);
  }

  const std::string good = with_body(R"({"guid": "g", "info": {"mount_info": {"name": "a"}}})");
  const std::string other = server_.SignIn(kAnn, "laptop");
  for (unsigned seed = 1; seed <= 100; ++seed) {
    const std::string noise = RandomBytes(seed * 40, seed);
    RawClient(server_.port()).Send(noise);
    RawClient(server_.port()).Send(good.substr(0, good.size() - seed));
    RawClient(server_.port())
        .Send("GET /" + other + " HTTP/1.1\r\nUpgrade: websocket\r\n\r\n" + noise);
    WebSocket(other).raw().Send(noise);
    Lines(other + "/filelock").raw().Send(noise);
  }
  ChannelClient greedy = WebSocket(other);
  greedy.raw().Send(std::string("\x81\xff\0\0\0\0\x7f\0\0\0mask", 14));
  EXPECT_EQ(greedy.Next(), "closed");

  EXPECT_THAT(server_.Drives(token), IsEmpty());
  server_.AddDrive(token, Named("Work"));
  EXPECT_THAT(bystander.Next(), HasSubstr("item_created"));
  const std::string descriptors = "ls /proc/" + std::to_string(server_.pid()) + "/fd | wc -l";
  EXPECT_TRUE(Eventually([&] { return std::stoi(Shell(descriptors).output) < 20; }));
}

// A page can have the user's browser ask, and read the answers under a name that leads here.
TEST_F(Wire, WebPagesOfOthersGetNothing) {
  const std::string port = std::to_string(server_.port());
  const auto status = [&](const std::string& headers) {
    RawClient client(server_.port());
    client.Send("GET /api/v1/push_channel/ HTTP/1.1\r\n" + headers + "\r\n");
    return client.ReadToEnd().substr(9, 3);
  };
  const std::string local = "Host: localhost:" + port + "\r\n";
  for (const std::string& foreign :
       {std::string("Host: evil.example\r\n"), "Host: evil.example:" + port + "\r\n",
        "Host: 127.0.0.1.evil.example\r\n" + local, local + "Origin: http://evil.example\r\n",
        local + "Origin: http://localhost:1\r\n", local + "Origin: null\r\n",
        local + "Origin: http://evil.example\r\nUpgrade: websocket\r\n"}) {
    EXPECT_EQ(status(foreign), "403") << foreign;
  }
  for (const std::string& own :
       {std::string(), local, "Host: [::1]:" + port + "\r\n", std::string("Host: 10.9.9.9\r\n"),
        local + "Origin: http://localhost:" + port + "\r\n"}) {
    EXPECT_EQ(status(own), "200") << own;
  }
  server_.Set("SERVER", "PUBLIC_URL", "https://team.example/tessara");
  EXPECT_EQ(status("Host: team.example\r\nOrigin: https://team.example\r\n"), "200");
  EXPECT_EQ(status(local + "Origin: https://team.example\r\n"), "200");
}

TEST_F(Wire, IdlersKeepNobodyOutAndAreDropped) {
  std::list<RawClient> idlers;
  for (int n = 0; n < 400; ++n) {
    idlers.emplace_back(server_.port())
        .Send(n % 2 ? "POST /token/ HTTP/1.1\r\nContent-Length: 9\r\n\r\n{" : "half a chan");
  }
  RawClient slow(server_.port());
  for (const char byte : std::string("GET /license/ HTTP/1.1\r\n\r\n")) slow.Send({byte});
  EXPECT_THAT(slow.ReadToEnd(), testing::StartsWith("HTTP/1.1 200"));
  for (RawClient& idler : idlers) ASSERT_EQ(idler.ReadToEnd(), "");
}

// A browser that brings a provider's code to "localhost" asks there first.
TEST_F(Wire, NobodyElseCanHoldItsPortOnTheOtherLoopbackAddress) {
  if (Shell("ip address show lo | grep -w ::1").status != 0) GTEST_SKIP() << "there is no IPv6";
  EXPECT_EQ(Fetch("GET", "http://[::1]:" + std::to_string(server_.port()) + "/license/").status,
            200);

  server_.Stop();
  const platform::UniqueFd other(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const sockaddr_in6 address{AF_INET6, htons(server_.port()), 0, IN6ADDR_LOOPBACK_INIT};
  const int on = 1;
  ASSERT_EQ(setsockopt(other.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on), 0);
  ASSERT_EQ(bind(other.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  ASSERT_EQ(listen(other.get(), 1), 0);
  EXPECT_THAT(server_.Command({}).output, HasSubstr("cannot listen on port"));
}

TEST_F(Wire, OtherMachinesAreServedOnlyThroughTls) {
  EXPECT_THAT(server_.Command({}).output, HasSubstr("cannot listen on port"));
  const std::string token = server_.NewUser(kAnn), folder = server_.folder();
  server_.Stop();
  server_.Set("SERVER", "LISTEN", "192.0.2.7");
  EXPECT_THAT(server_.Command({}).output, HasSubstr("CERTIFICATE and KEY"));

  const std::string address = server_.ServeOtherMachines();
  EXPECT_EQ(Fetch("GET", "http://" + address + "/license/").status, 0);
  EXPECT_THAT(Shell("curl -sS --cacert " + folder + "/cert.pem -H 'Authorization: Token " + token +
                    "' https://" + address + "/api/v1/me/products/")
                  .output,
              HasSubstr(kAnn));
  const auto first_line = [&](const std::string& request) {
    return Shell("head -1 < <(printf '" + request + "' | timeout 60 openssl s_client -quiet " +
                 address + " 2> /dev/null)")
        .output;
  };
  EXPECT_EQ(first_line(token + "/filelock\\n"), "ok\n");
  EXPECT_THAT(
      first_line("GET /" + token + " HTTP/1.1\\r\\nHost: team\\r\\nUpgrade: websocket\\r\\n" +
                 "Connection: Upgrade\\r\\nSec-WebSocket-Version: 13\\r\\n" +
                 "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\\r\\n\\r\\n"),
      HasSubstr("101"));
  EXPECT_TRUE(WebSocket(token).opened() && Lines(token + "/filelock").opened());
}

TEST_F(Wire, DataThatCannotBeReadIsLeftAsItIs) {
  server_.Stop();
  const std::string path = server_.folder() + "/server.dat", foreign = RandomBytes(8192);
  WriteFile(path, foreign);
  const platform::ToolResult result = server_.Command({});
  EXPECT_EQ(result.status, 1);
  EXPECT_THAT(result.output, testing::AllOf(HasSubstr(path), HasSubstr("move it away")));
  EXPECT_EQ(ReadFile(path), foreign);
}

}  // namespace
}  // namespace test
