#include "ui/drives/drive.h"

#include <gtest/gtest.h>

#include "common/json_object.h"

namespace ui {
namespace {

std::optional<Drive> read(const char* entry) { return driveFromListItem(JsonObject(entry)); }

TEST(Drive, ReadsAFullEntry) {
  const auto drive = read(R"({"id":"7_local","guid":"g","state":2,"mounted":"e","data":{"info":{
      "type":"dav","item_type":"team","is_published":"TRUE","team_drive_can_unpublish":"no",
      "mount_info":{"name":"Work"},
      "connect_info":{"values":{"saveuserpassword":{"value":false}}}}}})");
  ASSERT_TRUE(drive);
  EXPECT_EQ(drive->state, DriveState::connected);
  EXPECT_TRUE(drive->name == "Work" && drive->mountPath == "E:\\");
  EXPECT_TRUE(drive->isLocal && drive->needsPassword && drive->isPublished);
  EXPECT_TRUE(!drive->teamCanUnpublish && drive->canUnpublish());
  EXPECT_TRUE(driveNeedsTeamAction(*drive, /*multiUser=*/true, /*maintainer=*/false));
  EXPECT_FALSE(driveNeedsTeamAction(*drive, /*multiUser=*/true, /*maintainer=*/true));
}

TEST(Drive, FillsInWhatAnEntryLacksAndSkipsWhatIsNoDrive) {
  const auto drive =
      read(R"({"id":42,"guid":"1f2e3d4c","state":7,"data":{"info":{"type":"dav"}}})");
  ASSERT_TRUE(drive);
  EXPECT_TRUE(*drive == (Drive{.id = "42",
                               .guid = "1f2e3d4c",
                               .name = "dav (1f2e3d)",
                               .type = "dav",
                               .mountType = "network drive"}))
      << qUtf8Printable(drive->toString());
  for (const char* entry : {R"({"guid":"ORDER_DRIVE","data":{"info":{"type":"dav"}}})",
                            R"({"data":{"info":3}})", R"({"data":{"info":{"type":""}}})"}) {
    EXPECT_FALSE(read(entry)) << entry;
  }
}

}  // namespace
}  // namespace ui
