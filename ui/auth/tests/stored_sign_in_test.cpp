#include <gmock/gmock.h>

#include "common/json_object.h"
#include "common/passphrase.h"
#include "common/ts_crypto.h"
#include "tests/support/qt_support.h"
#include "tests/support/support.h"
#include "ui/auth/account.h"
#include "ui/auth/legacy_core_file.h"
#include "ui/prefs/tests/fresh_prefs.h"

namespace ui {
namespace {

class TokenStoreTest : public testing::Test {
 protected:
  test::FreshPrefs prefs_;
  TokenStore store_;
};

TEST_F(TokenStoreTest, OnlyAKeptTokenOutlivesTheProcess) {
  store_.writeToken("passing", false);
  EXPECT_EQ(store_.readToken(), "passing");
  EXPECT_FALSE(TokenStore().readToken());
  EXPECT_TRUE(store_.wasSignedOut());

  store_.writeToken("kept-é");
  EXPECT_EQ(TokenStore().readToken(), "kept-é");
  EXPECT_FALSE(store_.wasSignedOut());
  EXPECT_THAT(test::ReadFile(prefs_.file()), testing::Not(testing::HasSubstr("kept")));
}

TEST_F(TokenStoreTest, TheLastAddressBecomesTheSuggestionOnlyWhereThereIsNone) {
  store_.writeLastEmail("ann@example.org");
  store_.clear();
  EXPECT_EQ(store_.readLoginEmail(), "ann@example.org");
  EXPECT_FALSE(store_.readLastEmail() || store_.wasSignedOut());

  store_.writeLoginEmail("");
  store_.writeLastEmail("social@example.org");
  store_.clear(true);
  EXPECT_EQ(store_.readLoginEmail(), "");
  EXPECT_TRUE(store_.wasSignedOut());
}

TEST_F(TokenStoreTest, AValueThatCannotBeReadIsAbsentAndStays) {
  for (const std::string& stored : {std::string("xyz"), tsEncode(std::string(64, 't'), "other")}) {
    writeUiPref("orvel.auth.token", QString::fromStdString(stored));
    EXPECT_FALSE(store_.readToken());
    EXPECT_TRUE(readUiPref("orvel.auth.token"));
  }
}

TEST(LegacyCredentialsTest, TheOlderInterfacesFileGoesBeforeTheAgents) {
  const test::TempDir folder;
  const auto read = [&](const std::string& core, const std::string& agent) {
    test::WriteFile(folder / "core.dat",
                    " " + tsEncode(core, *GetPassphrase(kLegacyCredentialsPassphrase)) + "\n");
    test::WriteFile(folder / "tscore.dat", tsEncode(agent, *GetPassphrase(kAgentTokensPassphrase)));
    const auto found = readLegacyCredentialsOrAgentAt((folder / "core.dat").c_str(), std::nullopt);
    return found ? found->token + " " + found->email.value_or("-") : "none";
  };
  EXPECT_EQ(read(R"({"token":"T","email":"a@b"})", R"(["A"])"), "T a@b");
  EXPECT_EQ(read(R"({"token":"T","email":""})", ""), "T -");
  EXPECT_EQ(read(R"({"token":""})", "[\"\",5,\"A\"]\xff\x01z"), "A -");
  EXPECT_EQ(read("[]", R"(["A","B"])"), "none");
  EXPECT_FALSE(resolveLegacyCoreFilePath(QProcessEnvironment()));
}

TEST(AccountRoleTest, ReadsFlagsAsTheServerWritesThem) {
  const JsonObject user(R"({"email":5,"license":{"multi_user":"TRUE"},"is_team_maintainer":1})");
  EXPECT_EQ(AccountRole::fromUserInfo(user).toString(),
            "AccountRole(multiUser: true, maintainer: false)");
  EXPECT_EQ(AccountProfile::fromUserInfo(user), AccountProfile());
  EXPECT_EQ(AccountRole::fromUserInfo(JsonObject("[1]")), AccountRole());
}

}  // namespace
}  // namespace ui
