// Loading a drive's connector and signing it in.
#include <dlfcn.h>

#include <mutex>
#include <regex>

#include "agent/tscore/tscore.h"
#include "common/file_list.h"
#include "common/json_of.h"
#include "connectors/box/tests/fake_box.h"
#include "fileview/connector/find_module.h"
#include "fileview/connector/protocol_connecter.h"
#include "signin/signin.h"
#include "standins/server/tests/oauth_provider.h"
#include "widgets/tests/host.h"

namespace {

class Connecter : public test::HostTest, public IProtocolInfoSink, public IAuthCallback_V2 {
 protected:
  void WriteProtocolInfo(const char* json) override {
    const std::lock_guard lock(mutex);
    written = JsonObject(json);
  }
  void AuthComplete(AERROR result) override { outcome = result; }
  WId GetParent() override { return 0; }
  int GetBrowserFlags() override { return 0; }

  TSCore core;
  std::mutex mutex;
  JsonObject written;
  std::atomic<AERROR> outcome = AERROR::PENDING;
};

TEST_F(Connecter, AChangedLibraryIsRefusedBeforeItIsLoaded) {
  const test::TempDir folder;
  const std::string name = "libstore_localdisk.4.dylib", copy = folder / name;
  const std::string shipped = test::BundlePath("Frameworks/" + name);
  test::WriteFile(copy, test::ReadFile(shipped) + "x");
  test::WriteFile(copy + ".sig", test::ReadFile(shipped + ".sig"));
  ModuleLoadDiag diag;
  EXPECT_FALSE(CheckProtocolLibrary(copy, "localdisk", &diag));
  EXPECT_EQ(diag.step, "signature");
  EXPECT_EQ(dlopen(copy.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);

  EXPECT_TRUE(FindModule("ftps", &diag));
  for (const char* type : {"ftps", "seafile", ""})
    EXPECT_FALSE(ProtocolConnecter(&core, JsonOf({{"type", type}}).ToText(), nullptr).Load());
  ProtocolConnecter without_client(nullptr, R"({"type": "localdisk"})", nullptr);
  ASSERT_TRUE(without_client.Load());
  IProtocol_V2* connector = nullptr;
  EXPECT_EQ(without_client.ConnectProtocol(&connector, {}), -1);
}

TEST_F(Connecter, SignsInThroughTheBrowserAndRenewsAnExpiredToken) {
  test::AccountServer server;
  fake::Running<fake::Box> box;
  fake::Running<fake::OAuthProvider> provider(&box);
  provider.RegisterAt(server, "box");
  box.tree().Put("/a.txt", "a");
  core.SetToken(server.NewUser("ann@example.org"));

  ProtocolConnecter connecter(&core, R"({"type": "box", "protocol_info": {"pid": "p", "n": 1}})",
                              this);
  ASSERT_TRUE(connecter.Load());
  // Others can find out the device and the port, and send the user a link of their own.
  std::string nonce = "nonce=of-another";
  const test::Browser browser([&](const QUrl& url) {
    test::Browse(
        std::regex_replace(url.toEncoded().toStdString(), std::regex("nonce=[^&]+"), nonce));
  });
  auto auth = connecter.GetProtocol()->MakeOAuth();
  ASSERT_TRUE(connecter.GetProtocol()->DoOAuth(&core, auth, this, false));
  ASSERT_TRUE(test::RunUntil([&] { return outcome != AERROR::PENDING; }));
  EXPECT_EQ(outcome, AERROR::AUTH_FAILED);

  nonce = "$&";
  auth = connecter.GetProtocol()->MakeOAuth();
  ASSERT_TRUE(connecter.GetProtocol()->DoOAuth(&core, auth, this, false));
  ASSERT_TRUE(test::RunUntil([&] { return outcome == AERROR::SUCCESS; }));

  IProtocol_V2* made = nullptr;
  ASSERT_EQ(connecter.ConnectProtocol(&made, JsonObject(auth->ToJson())), 0);
  const auto connector = ShareRefObject(made);
  box.ExpireToken();
  FileList list;
  EXPECT_EQ(connector->GetFileList("0", &list, nullptr), AERROR::SUCCESS);
  const std::lock_guard lock(mutex);
  EXPECT_EQ(written.TextAt("access_token"), box.access_token());
  EXPECT_EQ(written["n"].ToText(), "\"1\"");
  EXPECT_EQ(connecter.GetProtocolInfo()["protocol_info"].ToText(), written.ToText());
}

TEST(NeedAuthInfo, AsksForWhatTheRecordLacks) {
  const auto values = [](const std::string& members) { return "{\"values\": {" + members + "}}"; };
  const std::string both = R"("user": {"value": "u"}, "password": {"value": ""})";
  const std::tuple<PT_AUTH, std::string, int> cases[] = {
      {kAuthForm, values(both), 0},
      {kAuthForm, values(R"("user": {"value": "u"}, "password": {})"), 1},
      {kAuthForm, values(both + R"(, "saveuserpassword": {"value": false})"), 1},
      {kAuthForm, values(both + R"(, "savepassphrase": {"value": "no"})"), 2},
      {kAuthForm, values(R"("password": {"value": ""}, "anonymous": {"value": true})"), 0},
      {kAuthForm, "7", 3},
      {kAuthOAuth2, "{}", 0},
      {kAuthOAuth2, "null", 4},
      {kAuthOAuth1, R"({"save_auth": false})", 4},
      {kAuthNone, "null", 0}};
  for (const auto& [type, sign_in, needs] : cases) {
    const JsonObject drive("{\"connect_info\": " + sign_in + "}");
    EXPECT_EQ(NeedAuthInfo(type, drive, "user", "password"), needs) << sign_in;
  }
}

}  // namespace
