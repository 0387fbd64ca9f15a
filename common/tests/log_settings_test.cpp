#include "common/log_settings.h"

#include <gtest/gtest.h>

#include "tests/support/support.h"

namespace {

TEST(LogIni, AChosenLevelLastsUntilAnotherVersionIsInstalled) {
  const test::TempDir folder;
  const std::string ini = folder / "log.ini";
  test::WriteFile(ini, "[other]\nVERSION=1\n[log]\n version = 4.1.0 \n");
  ASSERT_TRUE(WriteLogIniPreservingVersion(ini, "WARNING", "4.0.95"));
  EXPECT_FALSE(WriteLogIni(ini, "DEBUG\nVERSION=9", "4.1.0"));
  EXPECT_FALSE(EnforceInstallLogLevelPolicy(ini, "4.1.0"));
  EXPECT_EQ(test::ReadFile(ini), "[LOG]\r\nLEVEL=WARNING\r\nVERSION=4.1.0\r\n");

  EXPECT_TRUE(EnforceInstallLogLevelPolicy(ini, "4.2.0"));
  EXPECT_EQ(test::ReadFile(ini), "[LOG]\r\nLEVEL=MESSAGE\r\nVERSION=4.2.0\r\n");
}

}  // namespace
