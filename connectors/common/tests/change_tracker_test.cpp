#include "connectors/common/change_tracker.h"

#include <atomic>

#include "connectors/tests/fake/cloud_test.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

TEST(ChangeTracker, ALongPollThatKeepsFailingIsRepeatedWithGrowingPauses) {
  fake::ShortenPauses();
  fake::RecordedChanges changes;
  std::atomic<int> waits = 0, passes = 0;
  ChangeTracker tracker([&](ChangeReport&) { return ++passes, AERROR::SUCCESS; });
  const Clock::time_point start = Clock::now();
  tracker.LongPoll(&changes, [&]() -> AERROR {
    if (++waits % 2) throw AERROR::JSON_ERROR;
    return AERROR::FAILED;
  });
  ASSERT_TRUE(test::Eventually([&] { return waits >= 6; }));
  EXPECT_GE(Clock::now() - start, (1 + 2 + 4 + 8 + 16) * 10ms);
  EXPECT_GE(passes, 5) << "changes must still arrive";
}

TEST(ChangeTracker, APassThatWasAskedForIsRepeatedUntilItSucceeds) {
  fake::ShortenPauses();
  fake::RecordedChanges changes;
  int passes = 0;
  ChangeTracker tracker([&](ChangeReport& report) {
    return report.ResyncFrom(++passes < 3 ? AERROR::FAILED : AERROR::SUCCESS);
  });
  tracker.shown().Listed("folder");
  tracker.SetPolling(false);
  tracker.Poll(&changes);
  tracker.Wake();
  EXPECT_TRUE(changes.Await("Refresh folder"));
}

TEST(ChangeTracker, ARemovalWithoutAParentIsReportedWhereTheItemWasListed) {
  fake::RecordedChanges changes;
  ChangeTracker tracker([&](ChangeReport& report) {
    report.Removed("", "17");
    report.Removed("", "never shown");
    report.Removed("never listed", "18");
    return AERROR::FAILED;
  });
  _FS_FILE_V2 record = fake::Named("file");
  record.id = "17";
  ShownItems::Listing(tracker.shown(), "folder", nullptr).AddFile(&record);
  EXPECT_EQ(tracker.RunPass(&changes), AERROR::FAILED);
  EXPECT_THAT(changes.Take(), testing::ElementsAre("Removed folder 17", "Removed never listed 18",
                                                   "Refresh folder"));
}

}  // namespace
