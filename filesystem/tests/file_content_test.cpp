// What programs write is what they, and the server, get back.
#include <sys/stat.h>
#include <unistd.h>

#include <future>
#include <random>
#include <thread>

#include "common/text.h"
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

TEST_P(FileContent, OverwritingTenBytesOfAnUnreadFileLeavesTheRest) {
  std::string content = RandomBytes(3'000'000);
  server->Put("f", content);
  Mount();
  OpenFile(drive / "f", O_WRONLY).Write("0123456789", 1'500'003);
  content.replace(1'500'003, 10, "0123456789");

  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(server->ContentOf("f") == content);
  EXPECT_TRUE(ReadFile(drive / "f") == content);
}

TEST_P(FileContent, WhatWasCutOffComesBackAsZeros) {
  const std::string old = RandomBytes(2'000'000);
  const std::string expected = old.substr(0, 10) + std::string(1'000'000 - 10, '\0');
  server->Put("by descriptor", old);
  server->Put("by name", old);
  Mount();
  {
    const OpenFile file(drive / "by descriptor", O_RDWR);
    ASSERT_EQ(ftruncate(file.fd(), 10), 0);
    ASSERT_EQ(ftruncate(file.fd(), 1'000'000), 0);
    EXPECT_TRUE(file.Read() == expected);
  }
  ASSERT_EQ(truncate((drive / "by name").c_str(), 10), 0);
  ASSERT_EQ(truncate((drive / "by name").c_str(), 1'000'000), 0);

  ASSERT_TRUE(drive.Settle());
  for (const char* name : {"by descriptor", "by name"}) {
    EXPECT_TRUE(server->ContentOf(name) == expected) << name;
    EXPECT_TRUE(ReadFile(drive / name) == expected) << name;
  }
}

TEST_P(FileContent, TwoProcessesAppendToAnUncachedFile) {
  const std::string old = RandomBytes(700'000);
  server->Put("log", old);
  Mount();
  // The second spelling is another file to the kernel, which so doesn't know where the end is.
  // It would split a line that crosses a page; these have eight bytes.
  Sh("for name in log LOG; do (for i in $(seq 100 199); do echo $name $i >> $name; done) & done; "
     "wait");

  ASSERT_TRUE(drive.Settle());
  const std::string content = server->ContentOf("log").value();
  ASSERT_TRUE(content.starts_with(old));
  std::vector<std::string> expected = {""};
  for (int i = 100; i < 200; ++i) {
    for (const char* name : {"log ", "LOG "}) expected.push_back(name + std::to_string(i));
  }
  EXPECT_THAT(tokenize(content.substr(old.size()), '\n'),
              testing::UnorderedElementsAreArray(expected));
  EXPECT_TRUE(ReadFile(drive / "log") == content);
}

TEST_P(FileContent, AnUnlinkedFileServesItsDescriptors) {
  const std::string old = RandomBytes(2'000'000);
  server->Put("f", old);
  Mount();
  {
    const OpenFile file(drive / "f", O_RDWR);
    ASSERT_EQ(unlink((drive / "f").c_str()), 0);
    EXPECT_FALSE(Exists(drive / "f"));
    ASSERT_TRUE(drive.Settle(1));

    file.Write("tail", old.size());
    EXPECT_TRUE(file.Read(0, 3'000'000) == old + "tail");
    EXPECT_EQ(ErrnoOf(ftruncate(file.fd(), 5)), 0);
    EXPECT_EQ(ErrnoOf(fchmod(file.fd(), 0600)), 0);
    EXPECT_EQ(ErrnoOf(futimens(file.fd(), nullptr)), 0);
    struct stat status;
    ASSERT_EQ(fstat(file.fd(), &status), 0);
    EXPECT_EQ(status.st_size, 5);
    EXPECT_EQ(status.st_nlink, 0u);

    WriteFile(drive / "f", "another file");
    EXPECT_EQ(file.Read(), old.substr(0, 5));
    ASSERT_EQ(unlink((drive / "f").c_str()), 0);
  }
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(server->Content(), testing::IsEmpty());
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(FileContent, AFileIsReadBackAtOnceWhileItsUploadHangs) {
  for (const MOUNTTYPE flags : {MOUNTTYPE{0}, MOUNTTYPE{MT_SYNC_UPLOAD}}) {
    const std::string name = "f" + std::to_string(flags);
    Mount({.flags = flags});
    const auto upload = server->Hold(Op::kUpload);
    auto written = std::async(std::launch::async, [&] { WriteFile(drive / name, "content"); });
    ASSERT_TRUE(upload->WaitForArrival());
    EXPECT_EQ(Sh("dd iflag=nocache count=0 status=none if=" + name + "; cat " + name), "content");
    upload->Open();
    written.get();
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf(name), "content");
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  }
}

TEST_P(FileContent, AFileCreatedForReadingOnlyIsUploaded) {
  Mount();
  OpenFile(drive / "lock", O_RDONLY | O_CREAT | O_EXCL);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"lock", ""}}));
}

// Nothing in these depends on the kind of server.
using FileContentOnce = DriveTest;
INSTANTIATE_FOR_KINDS(FileContentOnce, kRealIds);

TEST_P(FileContentOnce, ReadersAtRandomOffsetsPassAStuckOne) {
  const std::string content = RandomBytes(50'000'000);
  server->Put("big", content);
  server->Put("stuck", "slow");
  const auto stuck = server->Hold(Op::kRead, "stuck");
  server->Delay(Op::kRead, std::chrono::milliseconds(1));
  Mount({.cache_limit = 16 << 20});
  std::jthread waiter([&] { EXPECT_EQ(ReadFile(drive / "stuck"), "slow"); });
  ASSERT_TRUE(stuck->WaitForArrival());

  std::vector<std::jthread> readers;
  for (unsigned seed = 0; seed < 6; ++seed) {
    readers.emplace_back([&, seed] {
      std::mt19937 random(seed);
      const OpenFile file(drive / "big", O_RDONLY);
      for (int i = 0; i < 60; ++i) {
        const size_t offset = random() % content.size(), length = 1 + random() % 300'000;
        ASSERT_TRUE(file.Read(offset, length) == content.substr(offset, length)) << offset;
      }
    });
  }
  readers.clear();
  stuck->Open();
}

TEST_P(FileContentOnce, AFailedDownloadIsAnErrorAndNoShorterFile) {
  const std::string content = RandomBytes(5'000'000);
  server->Put("f", content);
  Mount();
  EXPECT_EQ(OpenFile(drive / "f", O_RDONLY).Read(0, 10), content.substr(0, 10));
  server->Fail(Op::kRead, AERROR::TIMEDOUT, CallScript::kAlways);
  const platform::ToolResult copy = Shell("cat '" + drive / "f" + "' > /dev/null");
  EXPECT_NE(copy.status, 0);
  EXPECT_THAT(copy.output, testing::HasSubstr("Input/output error"));

  server->Heal();
  EXPECT_TRUE(ReadFile(drive / "f") == content);
}

TEST_P(FileContentOnce, EverySpellingOfANameShowsTheSameBytes) {
  Mount();
  // The kernel lets go of a closed file a moment later, and hears of an open one's other spellings
  // after that.
  const auto is_closed = [&] { return Eventually([&] { return drive.OpenFiles() == 0; }); };
  WriteFile(drive / "Note", "first");
  EXPECT_EQ(ReadFile(drive / "note"), "first");
  OpenFile(drive / "Note", O_WRONLY).Write("FIRST");
  EXPECT_EQ(ReadFile(drive / "note"), "FIRST");
  ASSERT_TRUE(is_closed());
  OpenFile(drive / "note", O_WRONLY).Write("second, longer");
  EXPECT_EQ(ReadFile(drive / "Note"), "second, longer");

  ASSERT_TRUE(is_closed());
  ASSERT_EQ(unlink((drive / "Note").c_str()), 0);
  EXPECT_FALSE(Exists(drive / "note"));
  WriteFile(drive / "note", "third");
  EXPECT_EQ(ReadFile(drive / "Note"), "third");
}

TEST_P(FileContentOnce, AppendModeFollowsTheDescriptorAndSparesMappedPages) {
  server->Put("f", "0123456789");
  Mount();
  Sh(R"(python3 -c "
import fcntl, mmap, os
fd = os.open('f', os.O_RDWR | os.O_APPEND)
with mmap.mmap(fd, 10) as pages:
    pages[0:2] = b'AB'
    pages.flush()
os.write(fd, b'+')
fcntl.fcntl(fd, fcntl.F_SETFL, 0)
os.pwrite(fd, b'C', 2)
")");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("f"), "ABC3456789+");
}

// Random writes, truncations, mapped writes and reopenings, held against a copy in memory.
TEST_P(FileContent, RandomChangesMatchAModel) {
  const TempDir scratch;
  WriteFile(scratch / "start", RandomBytes(1'500'000));
  server->Put("f", ReadFile(scratch / "start"));
  Mount({.ini = "fetch_file_info=0", .cache_limit = 1 << 20});
  Sh("python3 " + SourcePath("filesystem/tests/random_changes.py") + " f " + scratch / "start");
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(server->ContentOf("f") == ReadFile(scratch / "start"));
  EXPECT_EQ(drive.events().Failures(), "");
}

}  // namespace
}  // namespace test
