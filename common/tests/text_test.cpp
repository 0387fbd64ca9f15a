#include "common/text.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

TEST(Text, SplitAndTokenizeDifferAtTheEnd) {
  EXPECT_THAT(split(";a;;b;", ";"), ElementsAre("", "a", "", "b"));
  EXPECT_THAT(split("", ";"), ElementsAre(""));
  EXPECT_THAT(tokenize(" a ,b,", ',', Trimmed), ElementsAre("a", "b", ""));
}

TEST(Text, ReplacingDoesNotLookAtItsOwnResult) {
  std::string text = "a'b'";
  replace_all(text, "'", "''");
  replace_all(text, "", "x");
  EXPECT_EQ(text, "a''b''");
}

TEST(Text, UrlEncoding) {
  EXPECT_EQ(URLEncode("/a b+ä~", false), "/a%20b%2B%C3%A4~");
  EXPECT_EQ(URLEncode("/", true), "%2F");
  EXPECT_EQ(URLDecode("a+%c3%A4%zz%-1%4"), "a+ä%zz%-1%4");
  EXPECT_EQ(URLDecode("%41"), "A");
}

TEST(Text, WideTextRefusesBrokenUtf8) {
  EXPECT_EQ(ws2s(s2ws("ä😀")), "ä😀");
  EXPECT_THROW(s2ws("a\xC3"), std::range_error);
  EXPECT_THROW(s2ws("\xFF"), std::range_error);
}

TEST(Text, EmailAddresses) {
  EXPECT_TRUE(is_email_valid("a.b+c@mail.example.org"));
  for (const std::string& bad : {std::string("A@b.org"), std::string("a..b@c.org"),
                                 std::string("a@b"), std::string(5000, 'a')}) {
    EXPECT_FALSE(is_email_valid(bad)) << bad;
  }
}

}  // namespace
