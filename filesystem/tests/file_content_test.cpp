// What programs write is what they, and the server, get back.
#include <sys/stat.h>
#include <unistd.h>

#include <random>
#include <thread>

#include "filesystem/tests/drive_fixture.h"

namespace test {
namespace {

using FileContent = DriveTest;
INSTANTIATE_FOR_ALL_KINDS(FileContent);

TEST_P(FileContent, FilesGoUpAndComeDown) {
  const std::string big = RandomBytes(3'000'001);
  server->Put("docs/old.bin", big);
  Mount();
  EXPECT_TRUE(ReadFile(drive / "docs/old.bin") == big);

  WriteFile(drive / "docs/new/a.txt", "hello");
  WriteFile(drive / "empty", "");
  WriteFile(drive / "big", big);
  const Tree expected = {{"big", big},  {"docs/", ""},         {"docs/new/", ""},
                         {"empty", ""}, {"docs/old.bin", big}, {"docs/new/a.txt", "hello"}};
  EXPECT_TRUE(ReadTree(drive.path()) == expected);
  Remount();
  EXPECT_TRUE(server->Content() == expected);
  EXPECT_TRUE(ReadTree(drive.path()) == expected);
  EXPECT_EQ(drive.events().Failures(), "");
  EXPECT_THAT(drive.Journal(), testing::IsEmpty());
}

}  // namespace
}  // namespace test
