#include "platform/logger.h"

#include <gmock/gmock.h>

#include "common/log.h"
#include "tests/support/support.h"

namespace {

using testing::HasSubstr;
using testing::Not;

TEST(Logger, WritesWhatItsLevelAdmitsUntilReleased) {
  test::TempDir dir;
  ILog* log = nullptr;
  ASSERT_EQ(InitLogger((dir / "logs").c_str()), 0);
  ASSERT_EQ(GetLogger(kFileLogger, "../a/b", LOGLEVEL::WARNING, &log), 0);
  __LOGM__A(log, kLogCache, LOGLEVEL::ERROR, "shown %d", 1);
  __LOGM__A(log, kLogCache, LOGLEVEL::MESSAGE, "hidden");
  __LOGM__A(log, kLogCache, LOGLEVEL::VERBOSE, "hidden");
  log->SetLevel(LOGLEVEL::VERBOSE);
  __LOGM__A(log, kLogCache, LOGLEVEL::DEBUG, "shown %d", 2);
  ReleaseLogger("../a/b");
  __LOGM__A(log, kLogCache, LOGLEVEL::ERROR, "hidden");
  EXPECT_THAT(
      test::ReadFile(dir / "logs/.._a_b.log"),
      AllOf(HasSubstr("[CACHE     ] shown 1\n"), HasSubstr("shown 2"), Not(HasSubstr("hidden"))));
}

TEST(Logger, KeepsOnlyTheNewestFiles) {
  test::TempDir dir;
  ILog* log = nullptr;
  ASSERT_EQ(InitLogger(dir.path().c_str()), 0);
  ASSERT_EQ(GetLogger(kFileLogger, "big", LOGLEVEL::ERROR, &log), 0);
  for (int file = 0; file < 8; ++file) {
    __LOGM__A(log, kLogCache, LOGLEVEL::ERROR, "file %d %*s", file, 10 << 20, "");
  }
  ReleaseLogger("big");
  EXPECT_THAT(test::ReadFile(dir / "big.log").substr(0, 99), HasSubstr("file 7"));
  EXPECT_THAT(test::ReadFile(dir / "big.log.5").substr(0, 99), HasSubstr("file 2"));
  EXPECT_FALSE(test::Exists(dir / "big.log.6"));
}

}  // namespace
