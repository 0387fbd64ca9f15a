// Files that colleagues use too: the team's locks, and the owner files of office programs.
#include <filesystem>

#include "filesystem/tests/drive_fixture.h"

namespace test {
namespace {

using Sharing = DriveTest;
INSTANTIATE_FOR_KINDS(Sharing, kRealIds, kPathIds);

TEST_P(Sharing, AColleaguesLockLeavesOnlyReading) {
  server->Put("Docs/Plan.txt", "theirs");
  server->Put("mine", "mine");
  Mount();
  const std::string path = drive / "Docs/Plan.txt";
  ASSERT_EQ(drive->FileLock("/docs/PLAN.txt", "Kim", false), AERROR::SUCCESS);

  EXPECT_EQ(ReadFile(path), "theirs");
  EXPECT_EQ(ErrnoOf(open(path.c_str(), O_WRONLY)), EIO);
  EXPECT_EQ(ErrnoOf(open(path.c_str(), O_RDONLY | O_TRUNC)), EIO);
  EXPECT_EQ(ErrnoOf(truncate(path.c_str(), 0)), EIO);
  EXPECT_EQ(ErrnoOf(unlink(path.c_str())), EIO);
  EXPECT_EQ(ErrnoOf(rename(path.c_str(), (drive / "elsewhere").c_str())), EIO);
  EXPECT_EQ(ErrnoOf(rename((drive / "mine").c_str(), path.c_str())), EIO);
  EXPECT_EQ(ErrnoOf(rename((drive / "Docs").c_str(), (drive / "Other").c_str())), EIO);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"Docs/", ""}, {"Docs/Plan.txt", "theirs"}, {"mine", "mine"}}));

  ASSERT_EQ(drive->FileUnlock("/Docs/Plan.txt", "Kim", false, false), AERROR::SUCCESS);
  EXPECT_EQ(ErrnoOf(unlink(path.c_str())), 0);
}

TEST_P(Sharing, OnesOwnLockAllowsWritingAndGoesWithTheFile) {
  server->Put("plan", "old");
  Mount();
  ASSERT_EQ(drive->FileLock("/plan", "", true), AERROR::SUCCESS);
  WriteFile(drive / "plan", "new");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("plan"), "new");

  EXPECT_EQ(ErrnoOf(unlink((drive / "plan").c_str())), 0);
  EXPECT_EQ(drive.events().Of(Event::kUnlock, "plan").size(), 1u);
}

// Runs the command line in a shell that goes by the name of the word processor.
platform::ToolResult AsWord(const Drive& drive, const std::string& command) {
  const TempDir programs;
  std::filesystem::copy_file("/bin/bash", programs / "Microsoft Word");
  return platform::RunTool(programs / "Microsoft Word",
                           {"-ec", "cd \"$0\"; " + command, drive.path()},
                           std::chrono::seconds(60));
}

TEST_P(Sharing, WordStaysOutOfADocumentThatIsOpenElsewhere) {
  server->Put("report.docx", "text");
  server->Put("~$port.docx", "somebody");
  Mount();
  EXPECT_THAT(AsWord(drive, "exec 3>> report.docx").output, testing::HasSubstr("denied"));
  EXPECT_THAT(AsWord(drive, "exec 3>> '~$port.docx'").output, testing::HasSubstr("denied"));
  EXPECT_EQ(AsWord(drive, "exec 3< report.docx").status, 0);
  Sh("exec 3>> report.docx");
}

TEST_P(Sharing, WordsOwnerFileIsOnTheServerWhileItIsOpen) {
  server->Put("report.docx", "text");
  Mount();
  const platform::ToolResult word = AsWord(
      drive, "exec 3> '~$port.docx'; printf %162s >&3; exec 4>> report.docx; echo x > scratch");
  EXPECT_EQ(word.status, 0) << word.output;
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"report.docx", "text"}, {"~$port.docx", std::string(162, ' ')}}));
  const std::vector<Event> uploads = drive.events().Of(Event::kBeginUpload, "~$port.docx");
  ASSERT_FALSE(uploads.empty());
  EXPECT_EQ(uploads[0].value, static_cast<int>(UPLOAD_TYPE::kSync));
}

}  // namespace
}  // namespace test
