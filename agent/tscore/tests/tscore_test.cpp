#include "agent/tscore/tscore.h"

#include <gmock/gmock.h>

#include "common/text.h"
#include "connectors/tests/fake/service.h"
#include "standins/server/tests/account_server.h"

namespace {

constexpr char kAnn[] = "ann+1@example.org";

class Core : public testing::Test {
 protected:
  test::AccountServer server_;
  std::vector<std::string> errors_;
  TSCore core_{{.show_error = [this](const std::string& text) { errors_.push_back(text); }}};
};

TEST_F(Core, SignsInOrTellsWhyNot) {
  server_.AddAccount(kAnn);
  EXPECT_EQ(core_.Login(kAnn, "wrong"), AERROR::AUTH_FAILED);
  ASSERT_EQ(core_.Login(kAnn, test::kAccountPassword), AERROR::SUCCESS);
  ASSERT_EQ(core_.Refresh(), AERROR::SUCCESS);
  EXPECT_EQ(core_.GetUserInfo().email, kAnn);
  EXPECT_NE(core_.GetSession(), "");
  EXPECT_EQ(TSCore::Decrypt(core_.EncodeToken(), TSCore::QueryDeviceID()),
            server_.SignIn(kAnn, TSCore::QueryDeviceID()));
  EXPECT_EQ(TSCore::Decrypt("no hex", "key"), "");
  const std::string console = "/accounts/login/?email=" + URLEncode(kAnn, true) + "&sso=";
  EXPECT_EQ(server_.Call("GET", console + core_.GetSSOToken("")).status, 200);

  server_.Stop();
  EXPECT_EQ(core_.Login(kAnn, test::kAccountPassword), AERROR::SERVER_NOT_FOUND);
  EXPECT_EQ(errors_.size(), 2u);
}

TEST_F(Core, ATokenThatAwaitsApprovalIsOnlyTemporary) {
  server_.AddAccount(kAnn, "--two-factor");
  ASSERT_EQ(core_.Login(kAnn, test::kAccountPassword), AERROR::AUTH_WAIT_FOR_APPROVAL);
  EXPECT_EQ(core_.GetToken(), "");
  EXPECT_FALSE(core_.IsActivatedDevice());
  server_.Approve(kAnn);
  EXPECT_TRUE(core_.IsActivatedDevice());
  core_.MoveTempTokenToToken();
  EXPECT_EQ(core_.Refresh(), AERROR::SUCCESS);
}

TEST_F(Core, AVersionIsNewerNumberByNumber) {
  core_.SetToken(server_.NewUser(kAnn));
  server_.Set("RELEASE", "BUILD", "1");
  server_.Set("RELEASE", "DOWNLOAD_URL", "https://example.org/new");
  for (const auto& [version, newer] : std::map<std::string, bool>{
           {"4.0.95.1", false}, {"4.0.100", true}, {"3.99.99", false}, {"10.0", true}}) {
    server_.Set("RELEASE", "VERSION", version);
    EXPECT_EQ(core_.GetUpdateInfo(false).version, newer ? version : "");
  }
}

// Answers that the real server never gives.
class OddServer : public testing::Test {
 protected:
  void Answer(const char* path, std::string body) {
    replace_all(body, "@SELF@", server_.url());
    replace_all(body, "@PORT@", std::to_string(server_.port()));
    server_.OpenRoute("GET", path, [body](const auto&) { return fake::Response{.body = body}; });
  }

  fake::Running<fake::Service> server_;
  const TSCore core_{{.api_server = server_.url() + "/"}};
};

TEST_F(OddServer, HelpTopicsFollowPagesOnlyOnTheSameServer) {
  Answer(
      "/api/v1/help_topics/Tessara3/",
      R"({"next":"@SELF@/2","results":[{"keyword":"page:ok","id":1},{"keyword":"a:b:c","id":2}]})");
  Answer("/2", R"({"next":"http://localhost:@PORT@/3","results":[{"keyword":"page:ok","id":3},
                                                                 {"keyword":"page:no","id":4}]})");
  EXPECT_EQ(core_.GetHelpTopics(), (HelpTopics{{"page", {{"ok", 1}, {"no", 4}}}}));
  EXPECT_EQ(server_.Count(), 2u);
}

TEST_F(OddServer, AListThatCannotBeReadIsNotAnEmptyOne) {
  Answer("/api/v1/drives/", "<html>Welcome to our hotel</html>");
  std::vector<ServerDrive> drives;
  EXPECT_EQ(core_.GetDrives(drives), AERROR::SERVER_NOT_FOUND);
}

}  // namespace
