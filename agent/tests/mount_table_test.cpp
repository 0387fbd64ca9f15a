// The orders of events that the real service gives too rarely for a test.
#include "agent/mounts/mount_table.h"

#include <gtest/gtest.h>

#include "common/control/agent_codes.h"
#include "common/control/result_codes.h"

namespace agent {
namespace {

using List = std::vector<mount_service::LiveMount>;
using Phase = Mount::Phase;

class Table : public testing::Test {
 protected:
  Table() {
    table_.AddOwner("ann");
    Compare({});
  }

  std::optional<MountTable::Findings> Compare(const List& live, const char* service = "first") {
    return table_.Compare(table_.Version(), service, live, {"ann"}, {mount_});
  }
  void MountIt() {
    ASSERT_EQ(table_.BeginMount(mount_), agent_code::kSuccess);
    table_.End("g", /*mounted=*/true);
  }
  std::optional<Phase> PhaseOfIt() const {
    const auto mount = table_.Find("ann", "g");
    return mount ? std::optional(mount->phase) : std::nullopt;
  }

  MountTable table_;
  const Mount mount_{"g", "ann", "Work", "/Volumes/Work"};
  const List with_it_{{"g", "/Volumes/Work", "ann", true}};
};

TEST_F(Table, AnOlderListUndoesNeitherAMountNorAnUnmount) {
  const auto compare_late = [&](long long asked, const List& live) {
    return table_.Compare(asked, "first", live, {"ann"}, {mount_});
  };
  long long asked = table_.Version();
  MountIt();
  EXPECT_FALSE(compare_late(asked, {}));

  asked = table_.Version();
  ASSERT_TRUE(table_.BeginUnmount("ann", "g"));
  table_.End("g", /*mounted=*/false);
  EXPECT_FALSE(compare_late(asked, with_it_));
  EXPECT_FALSE(PhaseOfIt());
}

TEST_F(Table, AMountHasVanishedWhenItIsMissingTwice) {
  MountIt();
  EXPECT_TRUE(Compare({})->vanished.empty());
  EXPECT_TRUE(table_.WantsComparison());
  EXPECT_EQ(Compare({})->vanished.size(), 1u);
  EXPECT_FALSE(PhaseOfIt());
}

TEST_F(Table, OnlyAMountThatWentWithItsServiceIsRestored) {
  const struct {
    const char* name;
    const char* service_now;
    bool is_listed, needed_password;
    std::optional<Phase> expected;
  } kCases[] = {
      {"the service was silent", "first", true, true, Phase::kMounted},
      {"it was ended while the service was silent", "first", false, false, std::nullopt},
      {"the service died", "second", false, false, Phase::kMounting},
      {"the service died, and the password is not kept", "second", false, true, std::nullopt},
  };
  for (const auto& [name, service_now, is_listed, needed_password, expected] : kCases) {
    SCOPED_TRACE(name);
    Mount mount = mount_;
    mount.needed_one_time_values = needed_password;
    ASSERT_EQ(table_.BeginMount(mount), agent_code::kSuccess);
    table_.End("g", /*mounted=*/true);
    table_.ServiceLost("first");
    EXPECT_EQ(table_.BeginMount(mount), agent_code::kInTransition);
    const auto findings = Compare(is_listed ? with_it_ : List(), service_now);
    EXPECT_EQ(PhaseOfIt(), expected);
    EXPECT_EQ(findings->to_restore.size(), expected == Phase::kMounting ? 1u : 0u);
    if (expected) table_.End("g", /*mounted=*/false);
  }
}

TEST_F(Table, WhatItsServiceHasEndedIsNotRestored) {
  MountIt();
  table_.ServiceLost("run pid=12");
  EXPECT_TRUE(table_.RemoveEnded("").empty());
  EXPECT_TRUE(table_.RemoveEnded(" pid=2").empty());
  EXPECT_EQ(table_.RemoveEnded(" pid=12").size(), 1u);
  EXPECT_FALSE(PhaseOfIt());
}

TEST_F(Table, APathHasOneDriveAlsoWhileThatIsLost) {
  MountIt();
  table_.ServiceLost("first");
  EXPECT_EQ(table_.BeginMount({"other", "ann", "Work", mount_.path}), ret_code::kAlreadyMounted);
}

TEST_F(Table, AMountForTheStartDoesNotBeginAfterAQuit) {
  table_.WantStart("ann", true);
  table_.WantStart("ann", false);
  EXPECT_NE(table_.BeginMount(mount_, /*for_start=*/true), agent_code::kSuccess);
}

}  // namespace
}  // namespace agent
