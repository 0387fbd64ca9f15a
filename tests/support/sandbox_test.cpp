// The sandbox itself, started inside another one.
#include <gtest/gtest.h>

#include "tests/support/support.h"

namespace test {
namespace {

// As when ctest ends a test that takes too long, or the user all of them.
TEST(Sandbox, NothingIsLeftOfItWhicheverOfItsProcessesIsKilled) {
  const std::string start = "setsid -f bash -c '\"$0\" sleep 300; true' '" +
                            SourcePath("tests/support/sandbox") + "' &> /dev/null";
  const auto remains = [] {
    return Shell("pgrep -fx 'sleep 300' || true; find /var/tmp -maxdepth 1 -name 'tessara-test.*'")
        .output;
  };
  for (const std::string killed :
       {"bash -c \"", "/bin/bash .* --outside", "unshare", "/bin/bash .* --inside"}) {
    Shell(start);
    ASSERT_TRUE(Eventually([] { return Shell("pgrep -fx 'sleep 300'").status == 0; }));
    EXPECT_EQ(Shell("pkill -KILL -nf '^" + killed + "'").status, 0) << killed;
    EXPECT_TRUE(Eventually([&] { return remains().empty(); })) << killed << ": " << remains();
  }
}

}  // namespace
}  // namespace test
