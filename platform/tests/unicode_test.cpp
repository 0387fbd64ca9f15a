#include "platform/unicode.h"

#include <gmock/gmock.h>

namespace {

TEST(Unicode, NormalisesAndLowersUtf8) {
  EXPECT_EQ(unicodeNFC("cafe\xCC\x81"), "caf\xC3\xA9");
  EXPECT_EQ(unicodeNFD("caf\xC3\xA9"), "cafe\xCC\x81");
  EXPECT_EQ(platform::ToLower("ÄPFEL Дом I"), "äpfel дом i");
}

TEST(Unicode, KeepsOtherBytesApart) {
  EXPECT_FALSE(platform::IsUtf8("long enough \xC4"));
  EXPECT_EQ(unicodeNFC("A\xC4"), "A\xC4");
  EXPECT_EQ(platform::ToLower("A\xC4"), "a\xC4");
}

}  // namespace
