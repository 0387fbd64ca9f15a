#include "platform/profile.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "tests/support/support.h"

namespace {

TEST(Profile, ReadsWithoutRegardToCaseAndBlanks) {
  test::TempDir dir;
  const std::string ini = dir / "a.ini";
  test::WriteFile(
      ini, "\xEF\xBB\xBF[other]\r\nport=1\r\n[ net ]\r\n;port=2\r\n Port = 3 \r\nurl=a=b\nword=x");
  EXPECT_EQ(GetPrivateProfileInt("NET", "PORT", 9, ini), 3);
  EXPECT_EQ(GetPrivateProfileInt("OTHER", "PORT", 9, ini), 1);
  EXPECT_EQ(GetPrivateProfileInt("NET", "word", 9, ini), 0);
  EXPECT_EQ(GetPrivateProfileInt("other", "word", 9, ini), 9);
  EXPECT_EQ(GetPrivateProfileInt("NET", "PORT", 9, dir / "missing"), 9);
  char buffer[3];
  EXPECT_EQ(GetPrivateProfileString("net", "url", "", buffer, sizeof buffer, ini), 2);
  EXPECT_STREQ(buffer, "a=");
}

TEST(Profile, WritingKeepsTheRest) {
  test::TempDir dir;
  const std::string ini = dir / "a.ini";
  test::WriteFile(ini, "; mine\n[NET]\nPORT=1\n[mount]\nbackend=fuse");
  EXPECT_TRUE(WritePrivateProfileString("net", "PORT", "2", ini));
  EXPECT_TRUE(WritePrivateProfileString("NET", "NEW", "3", ini));
  EXPECT_TRUE(WritePrivateProfileString("API", "URL", "u", ini));
  EXPECT_EQ(test::ReadFile(ini),
            "; mine\n[NET]\nNEW=3\nPORT=2\n[mount]\nbackend=fuse\n[API]\nURL=u\n");
  EXPECT_FALSE(WritePrivateProfileString("a", "b", "c", dir / "no/folder.ini"));

  // It opens, but can't be read.
  const std::string broken = dir / "broken.ini";
  std::filesystem::create_symlink("/proc/self/mem", broken);
  EXPECT_FALSE(WritePrivateProfileString("a", "b", "c", broken));
  EXPECT_TRUE(std::filesystem::is_symlink(broken));
}

}  // namespace
