#include "common/files.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/disk.h"
#include "tests/support/support.h"

namespace {

TEST(Files, FoldersAreMadeWithTheirParentsButNotOverAFile) {
  test::TempDir dir;
  EXPECT_TRUE(CreateDirectoryRecursively(dir / "a/b//c/"));
  EXPECT_TRUE(CreateDirectoryRecursively(dir / "a/b/c"));
  test::WriteFile(dir / "file", "");
  for (const char* blocked : {"file", "file/below"}) {
    EXPECT_FALSE(CreateDirectoryRecursively(dir / blocked));
    EXPECT_EQ(errno, ENOTDIR);
  }
}

TEST(Files, AFailedReplacementLeavesTheOldContentAndNothingElse) {
  test::TempDir dir;
  ASSERT_TRUE(ReplaceFile(dir / "f", "old", 0600));
  platform::SetFreeSpaceForTest(0);
  EXPECT_FALSE(ReplaceFile(dir / "f", "new", 0600));
  EXPECT_EQ(errno, ENOSPC);
  platform::SetFreeSpaceForTest(std::nullopt);
  EXPECT_EQ(ReadWholeFile(dir / "f"), "old");
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir.path()), {}), 1);
}

}  // namespace
