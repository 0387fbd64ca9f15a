#include "connectors/common/connector.h"

#include <future>

#include "common/http/curl_auth.h"
#include "common/http/tests/http_fixture.h"
#include "common/text_result.h"
#include "connectors/common/charset.h"
#include "connectors/common/http_connector.h"
#include "connectors/tests/test_host.h"

namespace test {
namespace {

// The least of a connector that signs in with a token; GetFileInfo fetches the URL that it is
// given.
class Bare : public HttpConnector {
 public:
  static constexpr ConnectorInfo kInfo = {"bare", "bare", kAuthOAuth2, 0};
  explicit Bare(IProtocolManager* manager) : HttpConnector(manager, kInfo) {}

  AERROR Connect(IProtocolAuth* auth, const char* text) override {
    JsonObject sign_in(text);
    set_protocol_auth(auth);
    set_sign_in_text(SetAuthConfiguration(sign_in, "access_token"));
    set_signer(std::make_shared<CURLAuth>(sign_in, "Bearer"));
    return AERROR::SUCCESS;
  }
  AERROR GetFileInfo(const char* url, _FS_FILE_V2*, char**) override {
    return Query(__func__, [&](CURLImpl& curl) {
      curl.SetURL(url);
      return curl.PerformGet();
    });
  }

  AERROR GetUserInfo(char*, int*) override { return kNo; }
  AERROR GetFileList(const char*, IFileList*, char**) override { return kNo; }
  AERROR Move(const char*, const char*, _FS_FILE_V2*, char**) override { return kNo; }
  AERROR CreateDirectory(const char*, _FS_FILE_V2*, char**) override { return kNo; }
  AERROR Delete(_FS_FILE_V2*, char**) override { return kNo; }
  AERROR Read(const char*, long long, long long, std::shared_ptr<_FS_HANDLE>, IFetchCallback*,
              char**) override {
    return kNo;
  }
  AERROR Upload(const char*, std::shared_ptr<_FS_HANDLE>, ICacheIO*, _FS_FILE_V2*, UPLOAD_FLAG,
                char**) override {
    return kNo;
  }

  int connect_timeout = 0;
  ProxySettings proxy;

 private:
  static constexpr AERROR kNo = AERROR::NOT_SUPPORTED;

  void PrepareRequest(CURLImpl& curl) override { signer()->SignAuthentication(curl); }
  void AddCommonHandlers(StatusHandlers& handlers) override {
    handlers.emplace(http::kUnauthorized,
                     [this](_CURLRTN&) { return RefreshAuthAcessRefreshToken(); });
  }
  void OnConnectTimeout(int seconds) override { connect_timeout = seconds; }
  void OnProxy(const ProxySettings& settings) override { proxy = settings; }
};

TEST(Options, ThatAreUnreadableCostNoOther) {
  Bare connector(nullptr);
  connector.SetOpt("OPTION_FIELDS",
                   FormValues(R"({"contimeout":25,"maxtotal":"3","speedlimit":"100",
      "proxy":{"type":"SOCKS5","host":"h","port":1080,"user":"u","password":"p"}})")
                       .c_str());
  EXPECT_EQ(connector.connect_timeout, 25);
  EXPECT_EQ(connector.total_space(), 3ULL << 40);
  EXPECT_EQ(connector.speed_limit(), 102'400);
  EXPECT_THAT(connector.proxy, testing::FieldsAre(ProxyKind::kSocks5, "h", 1080, "u", "p"));

  for (const std::string& broken :
       {std::string("no JSON"), std::string("[]"),
        FormValues(R"({"contimeout":"0","maxtotal":"abc","speedlimit":"7"})")}) {
    EXPECT_EQ(connector.SetOpt("option_fields", broken.c_str()), AERROR::SUCCESS);
  }
  EXPECT_EQ(connector.connect_timeout, 25);
  EXPECT_EQ(connector.total_space(), 3ULL << 40);
  EXPECT_EQ(connector.speed_limit(), 7 * 1024);

  connector.SetOpt("speedlimit", "100");
  EXPECT_EQ(connector.speed_limit(), 100);
  EXPECT_EQ(connector.SetOpt(nullptr, ""), AERROR::INVALID_PARAMETER);
}

TEST(Charset, ConvertsWholeOrNotAtAll) {
  EXPECT_EQ(ConvertCharset("UTF-8", "EUC-KR", "\xC7\xD1.txt"), "한.txt");
  EXPECT_EQ(ConvertCharset("ISO-8859-1", "UTF-8", "ü한"), std::nullopt);
  EXPECT_EQ(ConvertCharset("UTF-16", "UTF-8", "\xC3"), std::nullopt);
  EXPECT_EQ(ConvertCharset("UTF-8", "no such set", "a"), std::nullopt);
}

// Its server takes only tokens that begin with "good".
class Tokens : public HttpTest {
 protected:
  Tokens() {
    WriteFile(server_.folder() / "f", "data");
    connector_.SetOpt("pid", "drive-1");
  }

  void Connect() {
    connector_.Connect(&host_, R"({"results":{"access_token":"old","refresh_token":"r1"}})");
  }
  AERROR Ask() {
    return connector_.GetFileInfo((server_.Url("http") + "/f").c_str(), nullptr, nullptr);
  }
  AERROR Credential(std::string* text) {
    return ReceiveText([&](char* buf, int* len) { return connector_.GetCredential(buf, len); },
                       text);
  }

  const Server server_{ServerKind::kApache,
                       OpenApache("RewriteEngine On\n"
                                  "RewriteCond %{HTTP:Authorization} \"!^Bearer good\"\n"
                                  "RewriteRule . - [R=401]")};
  Host host_;
  Bare connector_{&host_};
  std::atomic<int> renewals_ = 0;
};

TEST_F(Tokens, ARefusedTokenIsRenewedAndStored) {
  host_.renew = [&](const std::string& sign_in) {
    EXPECT_EQ(JsonObject(sign_in).TextAt("results/refresh_token"), "r1");
    ++renewals_;
    return R"({"results":{"access_token":"good","refresh_token":"r2"}})";
  };
  std::string credential;
  EXPECT_EQ(Credential(&credential), AERROR::FS_NEED_AUTHORIZE);
  Connect();
  EXPECT_EQ(Ask(), AERROR::SUCCESS);
  EXPECT_EQ(Ask(), AERROR::SUCCESS);
  EXPECT_EQ(renewals_, 1);
  EXPECT_EQ(host_.Stored("access_token"), "good");
  EXPECT_EQ(host_.Stored("refresh_token"), "r2");
  EXPECT_EQ(Credential(&credential), AERROR::SUCCESS);
  EXPECT_THAT(credential, testing::HasSubstr("r2"));
  EXPECT_EQ(host_.Stored("pid"), "drive-1");
}

TEST_F(Tokens, RenewalsRunOneAtATimeAndLetTheHostSetTokens) {
  std::atomic<bool> renewing = false;
  host_.renew = [&](const std::string&) {
    EXPECT_FALSE(renewing.exchange(true));
    std::async(std::launch::async, [&] { connector_.SetOpt("refresh_token", "r2"); }).wait();
    renewing = false;
    return R"({"results":{"access_token":"good"}})";
  };
  Connect();
  std::vector<std::future<AERROR>> calls;
  while (calls.size() < 8) calls.push_back(std::async(std::launch::async, [&] { return Ask(); }));
  for (auto& call : calls) EXPECT_EQ(call.get(), AERROR::SUCCESS);
}

TEST_F(Tokens, AStoredTokenOfAnyLengthWins) {
  host_.WriteConfiguration("", "access_token", ("good" + std::string(3000, 'x')).c_str(), true);
  Connect();
  EXPECT_EQ(Ask(), AERROR::SUCCESS);
}

TEST_F(Tokens, AfterASecondRefusalNothingIsSentUntilTheUserHasSignedInAgain) {
  setenv("TS_RETRY_SECOND_MS", "1", true);
  const std::string log = server_.state() / "access.log";
  const auto requests = [&] { return std::ranges::count(ReadFile(log), '\n'); };
  host_.renew = [](const std::string&) { return Host::kUnanswered; };
  Connect();
  for (int call = 0; call < 4; ++call) EXPECT_EQ(Ask(), AERROR::TIMEDOUT);
  host_.renew = [&](const std::string&) { return ++renewals_ % 2 ? "" : "no JSON"; };
  EXPECT_EQ(Ask(), AERROR::FAILED);
  EXPECT_FALSE(connector_.GetFeature() & kFeatureSignInRefused);
  EXPECT_EQ(Ask(), AERROR::AUTH_FAILED);
  EXPECT_TRUE(connector_.GetFeature() & kFeatureSignInRefused);
  ASSERT_TRUE(Eventually([&] { return requests() == 6; }));
  for (int call = 0; call < 4; ++call) EXPECT_EQ(Ask(), AERROR::AUTH_FAILED);
  EXPECT_EQ(renewals_, 2);

  connector_.SetOpt("access_token", "still bad");
  EXPECT_EQ(Ask(), AERROR::FAILED);
  EXPECT_EQ(renewals_, 3);
  EXPECT_EQ(Ask(), AERROR::AUTH_FAILED);
  connector_.SetOpt("Access_Token", "good");
  EXPECT_EQ(Ask(), AERROR::SUCCESS);
  EXPECT_TRUE(Eventually([&] { return requests() >= 9; }));
  EXPECT_EQ(requests(), 9) << "nothing came while the sign-in was refused";
}

}  // namespace
}  // namespace test
