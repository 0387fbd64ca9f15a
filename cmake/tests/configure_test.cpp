// Each ./run configures the build folder anew. What then has another command is compiled again.
#include <gtest/gtest.h>

#include "tests/support/support.h"

namespace test {
namespace {

TEST(Configure, ASecondTimeChangesNoCommand) {
  const TempDir build;
  const std::string configure =
      "cmake -G Ninja -S '" + SourcePath("") + "' -B " + build.path() + " > /dev/null; ";
  const std::string commands = build / "compile_commands.json";
  const platform::ToolResult result = Shell(configure + "mv " + commands + " " + build / "first; " +
                                                configure + "diff " + build / "first " + commands,
                                            std::chrono::seconds(500));
  EXPECT_EQ(result.status, 0) << result.output.substr(0, 2000);
}

}  // namespace
}  // namespace test
