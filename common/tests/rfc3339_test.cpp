#include "common/rfc3339.h"

#include <gmock/gmock.h>

namespace {

constexpr time_t kNoon = 1782907200;  // 2026-07-01 12:00 UTC

// In a zone two hours east of UTC in summer, where mixing up local time and UTC shows.
class Times : public testing::Test {
 protected:
  Times() {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
  }
};

TEST_F(Times, EveryWayToWriteAnInstantGivesIt) {
  for (const char* text : {"2026-07-01T12:00:00.000Z", "2026-07-01T12:00:00",
                           "2026-07-01T21:30:00.1234567+09:30", "2026-07-01T07:00:00-0500"}) {
    EXPECT_EQ(RFC3339ToLocalTM(text), kNoon) << text;
  }
  for (const char* text : {"Wed, 01 Jul 2026 12:00:00 GMT", "Wednesday, 01-Jul-26 12:00:00 GMT",
                           " 2026-07-01T14:00:00+02:00"}) {
    EXPECT_EQ(convert_last_modified_to_rfc3339(text), "2026-07-01T12:00:00.000Z") << text;
  }
  EXPECT_EQ(TimeToHttpDate(kNoon), "Wed, 01 Jul 2026 12:00:00 GMT");
}

TEST_F(Times, WallClockTimesGoBothWays) {
  EXPECT_EQ(RFC3339ToTM("2026-07-01T14:00:00.000Z"), kNoon);
  EXPECT_EQ(AdjustOffsetForServerTime(kNoon), "2026-07-01T14:00:00.000Z");
  EXPECT_EQ(AdjustServerTimeOffset("2026-01-01T00:30:00.000Z"), "2025-12-31T23:30:00.000Z");
  EXPECT_EQ(AdjustOffsetHoursAndMins("2026-07-01T00:00:00Z", -1, -30), "2026-06-30T22:30:00.000Z");
}

TEST_F(Times, WhatIsUnreadableCountsAsNotReported) {
  for (const std::string text : {"", "soon", "2026-13-01T00:00:00Z", "2026-07"}) {
    EXPECT_EQ(RFC3339ToLocalTM(text), 0) << text;
    EXPECT_EQ(RFC3339ToTM(text), 0) << text;
    EXPECT_EQ(convert_last_modified_to_rfc3339(text), "") << text;
    EXPECT_EQ(AdjustServerTimeOffset(text), text);
  }
}

}  // namespace
