// The orders of events that the real service gives too rarely for a test.
#include "agent/mounts/mount_table.h"

#include <gtest/gtest.h>

#include "common/control/agent_codes.h"
#include "common/control/serving.h"

namespace agent {
namespace {

using List = std::vector<mount_service::LiveMount>;

class Table : public testing::Test {
 protected:
  Table() {
    table_.AddOwner("token");
    Compare(table_.Version(), {});
  }

  std::optional<MountTable::Findings> Compare(long long version, const List& live) {
    return table_.Compare(version, live, {"token"}, {mount_});
  }
  void MountIt() {
    ASSERT_EQ(table_.BeginMount(mount_, "7", {}), agent_code::kSuccess);
    table_.End("7", /*mounted=*/true);
  }

  MountTable table_;
  const Mount mount_{"7", "token", "Work", "/Volumes/Work"};
  const List with_it_{{"7", "/Volumes/Work", OwnerTag("token"), true}};
};

TEST_F(Table, AnOlderListUndoesNeitherAMountNorAnUnmount) {
  long long asked = table_.Version();
  MountIt();
  EXPECT_FALSE(Compare(asked, {}));

  asked = table_.Version();
  ASSERT_TRUE(table_.BeginUnmount("token", "7"));
  table_.End("7", /*mounted=*/false);
  EXPECT_FALSE(Compare(asked, with_it_));
  EXPECT_FALSE(table_.Find("token", "7"));
}

TEST_F(Table, AMountHasVanishedWhenItIsMissingTwice) {
  MountIt();
  EXPECT_TRUE(Compare(table_.Version(), {})->vanished.empty());
  EXPECT_TRUE(table_.WantsComparison());
  EXPECT_EQ(Compare(table_.Version(), {})->vanished.size(), 1u);
  EXPECT_FALSE(table_.Find("token", "7"));
}

TEST_F(Table, AMountThatOutlivesASilenceOfTheServiceIsNotMountedAgain) {
  MountIt();
  table_.ServiceLost();
  const auto findings = Compare(table_.Version(), with_it_);
  EXPECT_EQ(findings->adopted.size(), 1u);
  EXPECT_TRUE(findings->to_restore.empty());
  EXPECT_EQ(table_.Find("token", "7")->State(), 2);
}

TEST_F(Table, AMountThatWasPlannedBeforeAQuitDoesNotBegin) {
  const int plan = table_.Plan("token");
  table_.CancelPlans("token");
  EXPECT_NE(table_.BeginMount(mount_, "7", plan), agent_code::kSuccess);
}

}  // namespace
}  // namespace agent
