#include <atomic>
#include <thread>

#include "connectors/swift/swift.h"
#include "connectors/swift/tests/swift_fixture.h"
#include "connectors/tests/fake/http_server.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

using SwiftSignIn = SwiftFixture;

TEST_F(SwiftSignIn, TellsWhatIsWrong) {
  DriveSpec unreadable = SwiftDrive(server_->Url("http")), lost = unreadable;
  unreadable.sign_in = "{";
  lost.root_path = "/no such container/folder";
  const std::pair<DriveSpec, AERROR> cases[] = {
      {SwiftDrive(server_->Url("http"), "wrong"), AERROR::ACCESS_DENIED},
      {SwiftDrive("http://127.0.0.1:1"), AERROR::SERVER_NOT_FOUND},
      {unreadable, AERROR::AUTH_FAILED},
      {lost, AERROR::ACCESS_VIOLATION}};
  for (const auto& [drive, result] : cases) {
    EXPECT_EQ(Connection(drive).Connect(), result) << drive.sign_in;
  }
  FailAfter(0, "status 200");
  EXPECT_EQ(Connection(SwiftDrive(proxy_.Url("http"))).Connect(), AERROR::AUTH_FAILED);
  EXPECT_EQ(c_.Connect(), AERROR::FS_ALREADY_AUTHORIZED);
}

TEST_F(SwiftSignIn, OptionsCanCarryTheAccount) {
  Connection c({.library = "swift", .type = "swift"});
  EXPECT_EQ(c->SetOpt("connect_info", R"({"data":{"url":"x"}})"), AERROR::FAILED);
  const JsonObject data = JsonOf(
      {{"url", server_->Url("http") + "/auth/v1.0"}, {"user", kSwiftUser}, {"pwd", "wrong"}});
  EXPECT_EQ(c->SetOpt("connect_info", JsonOf({{"data", data}}).ToText().c_str()), AERROR::SUCCESS);
  c->SetOpt("Password", kServerPassword);
  EXPECT_EQ(c.Connect(), AERROR::SUCCESS);
}

TEST_F(SwiftSignIn, ATokenThatTheServerForgotIsRenewedOnceForAllCallers) {
  server_->Restart();
  const Texts sent = Sent([&] {
    std::vector<std::jthread> callers;
    for (const char* name : {"a", "b", "c", "d"}) {
      callers.emplace_back([this, name] { c_.Put(top_, name, name); });
    }
  });
  EXPECT_EQ(std::ranges::count(sent, "sign-in"), 1);
  EXPECT_THAT(Objects(), ElementsAre("a", "b", "c", "d"));
  EXPECT_EQ(Stored("d"), "d");
}

TEST_F(SwiftSignIn, ARefusalThatNoTokenMendsEndsTheOperation) {
  Item file = {{.name = "f"}};
  Texts only_sign_ins_pass;
  for (int n = 0; n < 20; ++n) only_sign_ins_pass.push_back(n % 2 ? "ok" : "status 401");
  proxy_.Script(only_sign_ins_pass);
  EXPECT_EQ(c_.Upload(top_, &file, "x"), AERROR::FAILED);

  proxy_.Script({"*status 401"});
  const auto upload_in_vain = [&] { EXPECT_EQ(c_.Upload(top_, &file, "x"), AERROR::AUTH_FAILED); };
  EXPECT_THAT(Sent(upload_in_vain), ElementsAre("PUT", "sign-in"));
  EXPECT_THAT(Sent(upload_in_vain), testing::IsEmpty()) << "as others may be locked out";
  proxy_.Script({});
  c_->SetOpt("password", kServerPassword);
  EXPECT_EQ(c_.Upload(top_, &file, "x"), AERROR::SUCCESS);
}

TEST_F(SwiftSignIn, TheUsedSpaceIsTheContainersForAFolderInItAndElseTheAccounts) {
  c_.Put(top_, "f", "12345");
  const auto used_with = [&](const std::string& root_path) {
    DriveSpec drive = SwiftDrive(proxy_.Url("http"));
    drive.root_path = root_path;
    drive.options = FormValues(R"({"maxtotal":"3"})");
    Connection c(drive);
    EXPECT_EQ(c.Connect(), AERROR::SUCCESS);
    unsigned long long total = 0, used = 0;
    EXPECT_EQ(c->GetQuota(&total, &used), AERROR::SUCCESS);
    EXPECT_EQ(total, 3ULL << 40);
    return used;
  };
  EXPECT_EQ(used_with("/" + container_ + "/folder"), 5u);
  // No updater runs here, so the account hears of its containers' sizes only when they are put.
  const Item other = c_.MakeFolder(c_.Root(), "other");
  c_.Put(other, "f", std::string(1000, 'x'));
  c_.MakeFolder(c_.Root(), "other");
  EXPECT_GE(used_with("/" + container_), 1000u);
}

// For answers that the real server never gives. The connector is this program's own, so that its
// clock can be moved.
class SwiftOddServer : public testing::Test {
 protected:
  using Answer = std::function<fake::Response(const fake::Request&)>;

  // `storage` answers all but the sign-in, which grants a new token for `life` seconds each time.
  AERROR Connect(const Answer& storage, const std::string& life = "3600") {
    server_.emplace(0, [=, this](fake::HttpServer::Exchange& exchange) {
      const fake::Request& request = exchange.request;
      if (request.path != "/auth/v1.0") {
        const bool valid = request.Header("X-Auth-Token") == std::to_string(sign_ins_);
        return valid ? storage(request) : fake::Response{401};
      }
      fake::Response grant = {200,
                              {{"x-storage-url", request.origin + "/account/"},
                               {"x-auth-token", std::to_string(++sign_ins_)},
                               {"x-storage-token", "unused"}}};
      if (!life.empty()) grant.headers["x-auth-token-expires"] = life;
      return grant;
    });
    return swift_->Connect(nullptr, SwiftDrive(UrlOf(*server_)).sign_in.c_str());
  }

  static std::string UrlOf(const fake::HttpServer& server) {
    return "http://127.0.0.1:" + std::to_string(server.port());
  }

  AERROR LookUp() {
    _FS_FILE_V2 record;
    return swift_->GetFileInfo("c/f", &record, nullptr);
  }

  std::atomic<int> sign_ins_ = 0;
  std::optional<fake::HttpServer> server_;
  std::optional<SWIFT::Swift> swift_{nullptr};
};

fake::Response Empty(const fake::Request&) { return {204}; }

TEST_F(SwiftOddServer, ATokenIsRenewedAMinuteBeforeItRunsOut) {
  ASSERT_EQ(Connect(Empty), AERROR::SUCCESS);
  for (const auto& [later, sign_ins] : {std::pair(3500s, 1), {41s, 2}, {0s, 2}}) {
    platform::AdvanceClockForTest(later);
    EXPECT_EQ(LookUp(), AERROR::SUCCESS);
    EXPECT_EQ(sign_ins_, sign_ins);
  }
}

TEST_F(SwiftOddServer, ATokenOfUnknownLifeServesOneOperation) {
  ASSERT_EQ(Connect(Empty, ""), AERROR::SUCCESS);
  EXPECT_EQ(LookUp(), AERROR::SUCCESS);
  EXPECT_EQ(sign_ins_, 2);
}

// Else what is saved meanwhile would never go out.
TEST_F(SwiftOddServer, ARenewalThatMeetsNoServerIsAnOutage) {
  ASSERT_EQ(Connect(Empty), AERROR::SUCCESS);
  platform::AdvanceClockForTest(2h);
  server_.reset();
  EXPECT_EQ(LookUp(), AERROR::FAILED);
}

TEST_F(SwiftOddServer, TheUsedSpaceOutlivesItsTokenAndAnAnswerWithoutAFigure) {
  const auto figures = [asked = 0](const fake::Request&) mutable {
    return ++asked == 2 ? fake::Response{204}
                        : fake::Response{204}.With("x-account-bytes-used", std::to_string(asked));
  };
  ASSERT_EQ(Connect(figures), AERROR::SUCCESS);
  ++sign_ins_;  // the token is refused from now on
  for (const unsigned expected : {1, 3}) {
    platform::AdvanceClockForTest(61s);
    unsigned long long used = 0;
    EXPECT_EQ(swift_->GetQuota(nullptr, &used), AERROR::SUCCESS);
    EXPECT_EQ(used, expected);
  }
}

TEST_F(SwiftOddServer, OnlyOneProviderMayKeepTheUsedSpaceToItself) {
  const auto forbidden = [](const fake::Request&) { return fake::Response{403}; };
  for (const auto& [provider, result] : {std::pair("http://127.0.0.1:", AERROR::SUCCESS),
                                         {"https://other.invalid", AERROR::ACCESS_VIOLATION}}) {
    fake::PublishEndpoint("swift_without_usage", provider);
    swift_.emplace(nullptr);
    EXPECT_EQ(Connect(forbidden), result) << provider;
  }
}

TEST_F(SwiftSignIn, AStorageThatKnowsNothingOfItsTlsIsUsedByTls) {
  Server gate(ServerKind::kApache,
              {{"TLS", "1"},
               {"MODULES", "proxy proxy_http"},
               {"CONFIG",
                "<Location />\nRequire all granted\n</Location>\nProxyPreserveHost On\n"
                "ProxyPass / " +
                    server_->Url("http") + "/ nocanon"}});
  gate.TrustCertificate();
  Connection c(SwiftDrive(gate.Url("https")));
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  EXPECT_THAT(c.Names(c.Root()), testing::Contains(container_));
}

TEST_F(SwiftOddServer, NeitherKeyNorTokenFollowsARedirectToAnotherServer) {
  std::atomic<int> leaked = 0;
  const fake::HttpServer other(0, [&](auto&) { return ++leaked, fake::Response{204}; });
  const auto away = [&](const fake::Request& request) {
    return request.path == "/account/" ? fake::Response{204}
                                       : fake::Response::Redirect(UrlOf(other));
  };
  ASSERT_EQ(Connect(away), AERROR::SUCCESS);
  EXPECT_EQ(LookUp(), AERROR::FAILED);

  const fake::HttpServer gate(0, [&](auto& exchange) { return away(exchange.request); });
  EXPECT_EQ(Connection(SwiftDrive(UrlOf(gate))).Connect(), AERROR::FAILED);
  EXPECT_EQ(leaked, 0);
}

}  // namespace
}  // namespace test
