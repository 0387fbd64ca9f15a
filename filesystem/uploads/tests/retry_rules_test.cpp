#include "filesystem/uploads/retry_rules.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "filesystem/base/wait_budget.h"

namespace {

TEST(RetryRules, PausesDoubleUpToHalfAMinute) {
  const _FS_SETTINGS settings{.upload_retry_count = 9, .upload_retry_backoff = 5'000};
  std::vector<unsigned long long> pauses;
  for (unsigned long long n = 1; n <= UploadRetryCount(settings); ++n) {
    pauses.push_back(UploadRetryBackoffMs(settings, n));
  }
  EXPECT_THAT(pauses, testing::ElementsAre(5'000, 10'000, 20'000, 30'000, 30'000));
}

TEST(RetryRules, OnlyWhatTimeCanMendIsRetried) {
  for (const int code : {1, 2, 11, 15, 18, 34, 43, 8001, 8006, 9001, 9003}) {
    EXPECT_FALSE(IsHardUploadFailure(static_cast<AERROR>(code))) << code;
  }
  for (const int code : {3, 10, 14, 19, 24, 42, 1000, 3007, 4002, 7003, 8004, 8014, 9002}) {
    EXPECT_TRUE(IsHardUploadFailure(static_cast<AERROR>(code))) << code;
  }
}

TEST(WaitBudget, TheOutermostOneBoundsItsThread) {
  {
    const UploadWaitBudget request(1);
    { const UploadWaitBudget inner(60'000); }
    const UploadWaitBudget inner(60'000);
    EXPECT_EQ(UploadWaitBudget::RemainingMs(500), 1u);
    std::thread([] { EXPECT_EQ(UploadWaitBudget::RemainingMs(500), 500u); }).join();
  }
}

}  // namespace
