#include <gmock/gmock.h>

#include "service/backend/fskit_probe.h"

namespace {

using testing::FieldsAre;

TEST(FSKitProbe, FindsTheExtensionOnlyByItsWholeName) {
  const std::tuple<const char*, bool, bool> cases[] = {
      {"+    a.b(1.0)\n", true, true},
      {" \t+ a.b", true, true},
      {"     a.b(1.0)\n+    a.b(2.0)\n", true, false},
      {"+    x.y(1.0)\n-    a.b\t/path\n", true, false},
      {"+    a.b2 x.a.b a.b(1.0)", true, true},
      {"+    a.b2(1.0)\n+    x.a.b(1.0)\n", false, false},
      {"", false, false}};
  for (const auto& [listing, registered, enabled] : cases) {
    EXPECT_THAT(ParsePluginkitOutput(listing, "a.b"), FieldsAre(registered, enabled, true))
        << listing;
  }
}

TEST(FSKitProbe, TheClientsWordCountsForMoreThanTheListing) {
  EXPECT_THAT(MergeFSKitProbe({true, true, true}, false), FieldsAre(true, false, true));
  EXPECT_THAT(MergeFSKitProbe({}, true), FieldsAre(true, true, true));
  EXPECT_THAT(MergeFSKitProbe({}, std::nullopt), FieldsAre(false, false, false));
}

}  // namespace
