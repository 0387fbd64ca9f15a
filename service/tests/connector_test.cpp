// What the service is to a connector: its loader, its store, and the way to the sign-in broker.
#include <gmock/gmock.h>

#include "common/module_loader.h"
#include "common/text_result.h"
#include "connectors/tests/fake/service.h"
#include "service/connector/credential_refresh.h"
#include "service/connector/protocol_manager.h"
#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;

TEST(ModuleLoader, LoadsOnlyAnIntactLibraryThatServesTheType) {
  const struct {
    const char *prepare, *type, *failed_step;
  } cases[] = {
      {"cp $real libstore_localdisk.4.dylib; sign", "localdisk", nullptr},
      {"echo x > libstore_localdisk.0.dylib; cp $real libstore_localdisk.dylib; sign", "localdisk",
       nullptr},
      {":", "floppy", "unmapped"},
      {"rmdir $PWD", "localdisk", "opendir"},
      {"mkdir libstore_localdisk.dylib; cp $real libstore_localdisk.so", "localdisk",
       "no-candidate"},
      {"cp $real .", "localdisk", "signature"},
      {"echo x > libstore_localdisk.dylib; sign", "localdisk", "LoadLibrary"},
      {"cp $other libstore_localdisk.dylib; sign", "localdisk", "GetProcAddress"},
      {"cp $real libstore_webdav.dylib; sign", "dav", "type-mismatch"},
  };
  const std::string tools =
      "real='" + test::BundlePath("Frameworks/libstore_localdisk.4.dylib") + "' other='" +
      test::BundlePath("Frameworks/libtaskq.4.dylib") +
      "'; sign() { for f in *.dylib; do sha256sum < $f | cut -c1-64 > $f.sig; done; }; cd ";
  for (const auto& [prepare, type, failed_step] : cases) {
    const test::TempDir folder;
    ASSERT_EQ(test::Shell(tools + folder.path() + "; " + prepare).status, 0) << prepare;
    ModuleLoadDiag diag;
    const bool found = FindModuleIn(folder.path(), type, diag) != nullptr;
    EXPECT_EQ(found ? "" : diag.step, failed_step ? failed_step : "") << prepare;
  }
}

TEST(ProtocolManager, SendsEveryWriteOnWithAllThatIsStored) {
  std::vector<std::string> sent;
  ProtocolManager manager(JsonObject(R"({"pid":"p"})"), [&](const JsonObject& message) {
    sent.push_back(message.TextAt("write_force") + " " + message["data"].ToText());
  });
  EXPECT_EQ(manager.WriteConfiguration(nullptr, "a", "0", true), AERROR::INVALID_PARAMETER);
  EXPECT_EQ(manager.WriteConfiguration("", "a", "1", true), AERROR::SUCCESS);
  EXPECT_EQ(manager.WriteConfiguration("p", nullptr, R"({"a":"2","b":"3"})", false),
            AERROR::SUCCESS);
  EXPECT_EQ(manager.WriteConfiguration("p", "", "not JSON", true), AERROR::SUCCESS);
  EXPECT_THAT(sent, testing::ElementsAre(R"(false {"a":"2","b":"3","pid":"p"})",
                                         R"(true {"a":"2","b":"3","pid":"p"})"));

  const std::string long_token(5000, 't');
  manager.WriteConfiguration("p", "token", long_token.c_str(), true);
  std::string text;
  const auto read = [&](const char* key) {
    return ReceiveText(
        [&](char* buf, int* len) { return manager.ReadConfiguration("p", key, buf, len); }, &text);
  };
  EXPECT_EQ(read("absent"), AERROR::FAILED);
  EXPECT_EQ(read("token"), AERROR::SUCCESS);
  EXPECT_EQ(text, long_token);
}

TEST(CredentialRefresh, TakesOnlyAWholeAnswerAndTriesTwice) {
  constexpr char kSignIn[] = R"({"results":{"access_token":"old","refresh_token":"r1"}})";
  constexpr char kTokens[] = R"({"access_token":"new","token_type":"Bearer"})";
  constexpr char kRenewed[] =
      R"({"args":null,"results":{"access_token":"new","refresh_token":"r1","token_type":"Bearer"}})";
  const struct {
    const char* sign_in;
    std::vector<fake::Response> answers;  // All of them are asked for, and no more.
    std::optional<std::string> expected;
  } cases[] = {
      {kSignIn, {{.body = kTokens}}, kRenewed},
      {kSignIn, {{503}, {.body = kTokens}}, kRenewed},
      {kSignIn, {{503}, {400}}, ""},
      {kSignIn, {{400}, {503}}, std::nullopt},
      {kSignIn, {{.body = "<html>"}}, std::nullopt},
      {kSignIn, {{.body = R"({"token_type":"Bearer"})"}}, std::nullopt},
      {R"({"results":{"access_token":"old"}})", {}, ""},
      {R"({"args":{"client_id":"c","refresh_token":"r1"}})",
       {{.body =
             R"({"access_token":"new","token_type":"t","refresh_token":"r2","expires_in":60})"}},
       R"({"args":{"client_id":"c"},"results":{"access_token":"new","expires_in":"60",)"
       R"("refresh_token":"r2","token_type":"t"}})"},
  };
  for (const auto& row : cases) {
    fake::Running<fake::Service> broker;
    std::atomic<size_t> asked = 0;
    broker.OpenRoute("POST", "/token/", [&](const fake::Request& request) {
      EXPECT_EQ(JsonObject(request.body).TextAt("refresh_token"), "r1");
      return asked < row.answers.size() ? row.answers[asked++] : fake::Response{500};
    });
    EXPECT_EQ(CredentialRefresh(1ms).RefreshAccessTokenOAuth2({.url = broker.url()}, row.sign_in),
              row.expected);
    EXPECT_EQ(broker.Count(), row.answers.size());
  }
}

}  // namespace
