#include "filesystem/item/item_record.h"

#include <gtest/gtest.h>

#include "filesystem/item/stored_item.h"
#include "filesystem/tree/echoes.h"
#include "platform/clock.h"

namespace {

TEST(ItemRecord, AWindowsTimeBecomesSecondsSince1970) {
  const _FILETIME none, new_year_2001 = {.low = 0xC89DC000, .high = 0x01C07385};
  EXPECT_EQ(FileTimeToTimet(&none), 0);
  EXPECT_EQ(FileTimeToTimet(&new_year_2001), 978'307'200);
}

TEST(ItemRecord, FoldingLosesNothing) {
  const auto fields = [](const KnownVersion& item) {
    return std::tuple(item.id, item.attr, item.size, item.ctime, item.atime, item.mtime, item.name,
                      item.ctx, item.parents, item.parent, item.server_size, item.server_ctime,
                      item.server_atime, item.server_mtime, item.listed_mtime,
                      item.Versions().size(), item.Versions().back().mtime);
  };
  StoredItem stored{ServerTraits()};
  for (const size_t length : {0, 63, 64, 20'000}) {
    KnownVersion& item = stored.Unfold();
    item.id = item.name = std::string(length, '\xff');
    item.ctx = std::string("a\0b", 3);
    item.ctime = "c", item.atime = "a", item.mtime = item.listed_mtime = "m";
    item.server_ctime = "sc", item.server_atime = "", item.server_mtime = "sm";
    item.parent = "p", item.parents = {"q", "p", ""};
    item.attr = kAttrFile, item.size = 1LL << 40, item.server_size = 7;
    item.ExpectTime("em");
    const auto before = fields(item);
    stored.Fold();
    EXPECT_EQ(stored.Read(fields), before);
    EXPECT_EQ(stored.name(), std::get<0>(before));
    EXPECT_EQ(fields(stored.Unfold()), before);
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
    EXPECT_TRUE(IsSelfRenameEcho("/m", "7", "cafe\u0301"));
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
