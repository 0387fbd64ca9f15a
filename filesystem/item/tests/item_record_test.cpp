#include "filesystem/item/item_record.h"

#include <gtest/gtest.h>

#include "filesystem/tree/echoes.h"
#include "platform/clock.h"

namespace {

TEST(ItemRecord, AListedWholeMinuteMatchesAnySecondOfIt) {
  const struct {
    const char *known, *listed;
    bool same;
  } cases[] = {
      {"2024-05-01T10:31:42Z", "2024-05-01T10:31:42Z", true},
      {"2024-05-01T10:31:42Z", "2024-05-01T10:31:00Z", true},
      {"2024-05-01T10:31:00Z", "2024-05-01T10:31:42Z", false},
      {"2024-05-01T10:31:42Z", "2024-05-01T10:32:00Z", false},
      {"2024-05-01T10:31:42.5Z", "2024-05-01T10:31:00Z", false},
      {"", "2024-05-01T10:31:00Z", false},
      {"2024-05-01T10:31:42Z", "2024", false},
  };
  for (const auto& [known, listed, same] : cases) {
    EXPECT_EQ(SameServerTime(known, listed), same) << known << " against " << listed;
  }
}

TEST(ItemRecord, TheDiffNamesWhatDiffersAndNotWhatIsUnreported) {
  _FS_FILE_EXT known;
  known.size = 10;
  known.atime = "then";
  known.mtime = "local";
  known.server_mtime = "2024-05-01T10:31:42Z";
  _FS_FILE_V2 listed;
  listed.size = 12;
  listed.mtime = "2024-05-01T10:31:00Z";
  EXPECT_EQ(DescribeListingDiff(known, listed, false),
            " size=10->12 mtime=local->2024-05-01T10:31:00Z");
  EXPECT_EQ(DescribeListingDiff(known, listed, true), " size=10->12");
}

TEST(Echoes, ARenameIsOursOnlyWhileItRunsAndOnlyToItsName) {
  {
    const SelfRenameInFlight rename("/m", "7", "Caf\u00e9");
    EXPECT_TRUE(IsSelfRenameEcho("/m", "7", " cafe\u0301"));
    EXPECT_FALSE(IsSelfRenameEcho("/m", "7", "other"));
    EXPECT_FALSE(IsSelfRenameEcho("/other", "7", "Caf\u00e9"));
  }
  EXPECT_FALSE(IsSelfRenameEcho("/m", "7", "Caf\u00e9"));
}

TEST(Echoes, ReplacedItemsAreForgottenByAgeAndByNumber) {
  for (int id = 0; id <= 256; ++id) NoteSelfReplacedId("/m", std::to_string(id));
  EXPECT_FALSE(IsSelfReplacedId("/m", "0"));
  EXPECT_TRUE(IsSelfReplacedId("/m", "1"));
  ForgetSelfReplacedId("/m", "1");
  EXPECT_FALSE(IsSelfReplacedId("/m", "1"));
  platform::AdvanceClockForTest(std::chrono::seconds(121));
  EXPECT_FALSE(IsSelfReplacedId("/m", "256"));
}

}  // namespace
