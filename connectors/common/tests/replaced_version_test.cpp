#include "connectors/common/replaced_version.h"

#include <gtest/gtest.h>

#include "common/http/host_call.h"
#include "platform/clock.h"

namespace {

// What the host has found there may not be what is noted then. But the service may always be slow.
TEST(ReplacedVersionTest, AVersionThatIsToldLateIsNotedOnlyAfterAnotherLook) {
  std::chrono::seconds time{3};
  const auto look = [&](std::string& tag) {
    platform::AdvanceClockForTest(time);
    tag = "tag";
    return AERROR::SUCCESS;
  };
  ReplacedVersion replaced(look, [] { return false; });
  const auto note = [&] {
    const HostCall host({.has_looked = true});
    const AERROR result = replaced.Note();
    EXPECT_EQ(host.has_look(), result != AERROR::SUCCESS) << "the parts may pause";
    return result;
  };
  EXPECT_EQ(note(), AERROR::RETRY);
  EXPECT_EQ(note(), AERROR::SUCCESS);
  EXPECT_EQ(note(), AERROR::RETRY);
  time = {};
  EXPECT_EQ(note(), AERROR::SUCCESS);
}

}  // namespace
