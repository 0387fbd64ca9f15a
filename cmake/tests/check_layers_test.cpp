#include <gtest/gtest.h>

#include "common/text.h"
#include "tests/support/support.h"

namespace {

TEST(Layers, IncludesMustPointDown) {
  const struct {
    const char *file, *included;
    bool allowed;
  } cases[] = {
      {"cache/a.cpp", "taskq/taskq.h", true},
      {"cache/tests/a.cpp", "service/a.h", true},
      {"platform/linux/a.cpp", "common/log.h", false},
      {"connectors/box/a.h", "filesystem/a.h", false},
      {"fileview/a.cpp", "agent/tscore/a.h", true},
      {"fileview/a.cpp", "agent/a.h", false},
      {"ui/a.cpp", "standins/tray/a.h", false},
      {"ui/a.cpp", "<QString>", true},
      {"service/a.cpp", "<QString>", false},
      {"filesystem/tree/a.cpp", "filesystem/uploads/a.h", true},
      {"filesystem/uploads/a.cpp", "filesystem/tree/a.h", false},
      {"filesystem/engine/a.cpp", "filesystem/mount_manager.h", false},
      {"filesystem/exports.cpp", "filesystem/mount_manager.h", true},
      {"filesystem/unknown/a.cpp", "filesystem/base/a.h", false},
      {"service/drives/a.cpp", "service/locks/a.h", false},
      {"cache/a.cpp", "../service/a.h", false},
      {"cache/a.cpp", "cache/tests/fake.h", false},
  };
  for (const auto& [file, included, allowed] : cases) {
    const test::TempDir tree;
    test::WriteFile(
        tree / file,
        string_format(*included == '<' ? "#include %s\n" : "#include \"%s\"\n", included));
    const auto check =
        test::Shell("cd " + tree.path() + "; '" + test::SourcePath("cmake/check_layers") + "'");
    EXPECT_EQ(check.status == 0, allowed) << file << " includes " << included << "\n"
                                          << check.output;
  }
}

}  // namespace
