// What a drive's record tells.
#include <gtest/gtest.h>

#include "agent/store/drive.h"
#include "common/text.h"

namespace agent {
namespace {

TEST(Storage, IsAnotherWhenFilesWouldLandElsewhere) {
  const auto record = [](const char* type, const char* folder, const char* sign_in) {
    return JsonObject(
        string_format(R"({"type":"%s","mount_info":{"remote_path":"%s"},"connect_info":%s})", type,
                      folder, sign_in));
  };
  const char* const kAnns = R"({"values":{"url":{"value":"a"},"user":{"value":"ann"},
      "password":{"value":"1"},"ssl":{"value":true}}})";
  const JsonObject known = record("dav", "/docs", kAnns);
  EXPECT_TRUE(NamesOtherStorage(known, record("sftp", "/docs", kAnns)));
  EXPECT_TRUE(NamesOtherStorage(known, record("dav", "/", kAnns)));
  EXPECT_FALSE(NamesOtherStorage(record("dav", "", kAnns), record("dav", "/", kAnns)));
  for (const auto& [sign_in, is_other] : std::initializer_list<std::pair<const char*, bool>>{
           {R"({"values":{"url":{"value":"b"},"user":{"value":"ann"}}})", true},
           {R"({"values":{"url":{"value":"a"},"user":{"value":"bob"}}})", true},
           {R"({"values":{"url":{"value":"a"},"password":{"value":"2"}}})", false},
           {R"({"values":{"url":{"value":"a"},"user":{"value":""},"ssl":{"value":false}}})", false},
       }) {
    EXPECT_EQ(NamesOtherStorage(known, record("dav", "docs", sign_in)), is_other) << sign_in;
  }

  JsonObject browser(R"({"type":"box","user_info":"ann","connect_info":{"results":{"x":"1"}}})");
  JsonObject again = browser.Copy();
  again["connect_info"]["results"].Insert("x", "2");
  EXPECT_FALSE(NamesOtherStorage(browser, again));
  again.Insert("user_info", "bob");
  EXPECT_TRUE(NamesOtherStorage(browser, again));
  // Two may have one name, and one may get another.
  browser.Insert("protocol_info", JsonObject(R"({"account_id":"1"})"));
  EXPECT_TRUE(NamesOtherStorage(browser, again));
  again.Insert("protocol_info", JsonObject(R"({"account_id":"1"})"));
  EXPECT_FALSE(NamesOtherStorage(browser, again));
  again = browser.Copy();
  again.Insert("protocol_info", JsonObject(R"({"account_id":"2"})"));
  EXPECT_TRUE(NamesOtherStorage(browser, again));
}

// B2 gives each secret an id of its own, so a mounted drive needs both.
TEST(Storage, ANewKeyIsHandedOverWithItsId) {
  const auto record = [](const char* id, const char* secret) {
    return JsonObject(string_format(
        R"({"type":"backblazeb2","connect_info":{"values":{"account_id":{"value":"%s"},
            "application_key":{"value":"%s"}}}})",
        id, secret));
  };
  EXPECT_FALSE(NamesOtherStorage(record("id1", "old"), record("id2", "new")));
  EXPECT_EQ(SignInOf(record("id2", "new")).TextAt("password"), "id2:new");
}

}  // namespace
}  // namespace agent
