#include "connectors/common/account_info.h"

#include <gtest/gtest.h>

#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;

TEST(AccountInfo, AsksOnceAMinuteAndAgainAfterAFailure) {
  AERROR answer = AERROR::SUCCESS;
  unsigned long long asked = 0, used = 0;
  AccountInfo info([&](Account& account, bool first) {
    if (first) account.user = "Tess";
    account.used = ++asked;
    return answer;
  });
  EXPECT_EQ(info.GetQuota(nullptr, &used), AERROR::FS_NEED_AUTHORIZE);
  ASSERT_EQ(info.Load(), AERROR::SUCCESS);
  EXPECT_EQ(info.GetQuota(nullptr, &used), AERROR::SUCCESS);
  EXPECT_EQ(asked, 1u);

  platform::AdvanceClockForTest(61s);
  answer = AERROR::TIMEDOUT;
  EXPECT_EQ(info.GetQuota(nullptr, &used), AERROR::ACCESS_VIOLATION);
  EXPECT_EQ(info.Get()->used, 1u);
  answer = AERROR::SUCCESS;
  EXPECT_EQ(info.GetQuota(nullptr, &used), AERROR::SUCCESS);
  EXPECT_EQ(used, 3u);
  EXPECT_EQ(info.Get()->user, "Tess");
}

}  // namespace
