#include <gmock/gmock.h>

#include "connectors/tests/test_host.h"
#include "tests/support/support.h"

TEST(MegaWithoutSdk, SaysSoAndDoesNothing) {
  test::Connection drive({.library = "mega",
                          .type = "meganz",
                          .sign_in = test::FormValues(R"({"user":"tess","password":"secret"})")});
  EXPECT_EQ(drive.Connect(), AERROR::NOT_SUPPORTED);
  EXPECT_THAT(drive.log(), testing::HasSubstr("without the MEGA SDK"));
  std::vector<_FS_FILE_V2> items;
  EXPECT_EQ(drive.List(drive.Root(), &items), AERROR::INVALID_PARAMETER);
}
