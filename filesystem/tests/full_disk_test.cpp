// Programs save while the local disk, on which the cache lies, has no room.
#include <fcntl.h>
#include <sys/mount.h>
#include <unistd.h>

#include "filesystem/tests/upload_fixture.h"

namespace test {
namespace {

class FullDisk : public UploadTest {
 protected:
  FullDisk() { EXPECT_EQ(Shell("mount -m -t tmpfs -o size=3m none " + disk_).status, 0); }
  ~FullDisk() override {
    server->Heal();
    drive.Unmount(true);
    umount2(disk_.c_str(), MNT_DETACH);
  }

  void MakeRoom() { EXPECT_EQ(Shell("mount -o remount,size=30m " + disk_).status, 0); }

  // As `cp`, a program's open("w") and vim do.
  int Empty(const std::string& path) { return open((drive / path).c_str(), O_WRONLY | O_TRUNC); }
  // Writes until the disk is full, and answers how much it took.
  size_t Fill(int fd) {
    size_t taken = 0;
    ssize_t written = 0;
    for (int i = 0; i < 5 && written >= 0; ++i) {
      written = write(fd, piece_.data(), piece_.size());
      if (written > 0) taken += written;
    }
    EXPECT_EQ(ErrnoOf(written), ENOSPC);
    return taken;
  }
  void SaveInVain(const std::string& path) {
    const int fd = Empty(path);
    close(dup(fd));  // As a shell does before it writes.
    EXPECT_EQ(write(fd, "half", 4), 4);
    close(dup(fd));  // As each process does at its end that the program has started.
    Fill(fd);
    EXPECT_EQ(ErrnoOf(close(fd)), ENOSPC);
  }
  int Save(const std::string& path, const std::string& content) {
    const int fd = Empty(path);
    EXPECT_EQ(write(fd, content.data(), content.size()), std::ssize(content));
    return ErrnoOf(close(fd));
  }

  const std::string disk_ = drive.cache_folder(), piece_ = std::string(1 << 20, 'x');
};
INSTANTIATE_FOR_KINDS(FullDisk, kRealIds, kStoredPaths, kPathIds, kReportsChanges);

TEST_P(FullDisk, AFileThatAProgramHasEmptiedGetsItsContentBack) {
  server->Put("a", "old");
  Mount();
  OpenFile reader(drive / "a", O_RDONLY);
  EXPECT_EQ(reader.Read(), "old");
  SaveInVain("a");
  ASSERT_TRUE(drive.Settle(1));
  // The kernel drops what it has of the file a moment later.
  EXPECT_TRUE(Eventually([&] { return reader.Read() == "old"; }));
  reader.Close();
  ExpectEverywhere({{"a", "old"}});
  EXPECT_EQ(Rename("a", "a~"), 0);  // Nobody else has saved it.
  EXPECT_EQ(server->Count(Op::kUpload), 0);
}

TEST_P(FullDisk, ASaveThatHasNotGoneUpYetOutlastsTheNext) {
  server->Put("a", "old");
  Mount();
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, 1);
  WriteFile(drive / "a", "saved");
  ASSERT_TRUE(drive.Settle());
  const int fd = Empty("a");
  Fill(fd);
  const Tree records = ReadTree(disk_ + "/unsent");  // For a crash.
  EXPECT_TRUE(std::ranges::any_of(records, [](auto& file) { return file.second == "saved"; }));
  EXPECT_EQ(ErrnoOf(close(fd)), ENOSPC);
  ExpectEverywhere({{"a", "saved"}});
}

TEST_P(FullDisk, ARetrySendsNothingThatAProgramStillWrites) {
  server->Put("a", "old");
  Mount();
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, 1);
  WriteFile(drive / "a", "saved");
  ASSERT_TRUE(drive.Settle());
  const int fd = Empty("a");
  Fill(fd);
  EXPECT_EQ(drive->UploadCacheRetry("a"), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle(1));
  EXPECT_EQ(server->ContentOf("a"), "old");
  EXPECT_EQ(ErrnoOf(close(fd)), ENOSPC);
  ExpectEverywhere({{"a", "saved"}});
  EXPECT_EQ(EndsOf("a"), std::vector({AERROR::ACCESS_DENIED, AERROR::SUCCESS}));
}

TEST_P(FullDisk, WhatAProgramWritesAfterAllCounts) {
  server->Put("a", "old");
  Mount();
  const int fd = Empty("a");
  size_t size = Fill(fd);
  MakeRoom();
  for (int i = 0; i < 2; ++i) size += write(fd, piece_.data(), piece_.size());
  EXPECT_EQ(close(fd), 0);
  ExpectEverywhere({{"a", std::string(size, 'x')}});
}

// What was refused may come in any order.
TEST_P(FullDisk, AGapThatSeveralWritesFillCostsNothing) {
  server->Put("a", "old");
  Mount();
  const int fd = Empty("a");
  const long long size = Fill(fd), piece = 512 << 10;
  MakeRoom();
  for (const long long offset : {size + piece, size})
    EXPECT_EQ(pwrite(fd, piece_.data(), piece, offset), piece);
  EXPECT_EQ(close(fd), 0);
  ExpectEverywhere({{"a", std::string(size + 2 * piece, 'x')}});
}

TEST_P(FullDisk, WhatAProgramTakesBackIsNotMissed) {
  server->Put("a", "old");
  Mount();
  const int fd = Empty("a");
  const size_t size = Fill(fd);
  EXPECT_EQ(ftruncate(fd, size), 0);
  EXPECT_EQ(close(fd), 0);
  ExpectEverywhere({{"a", std::string(size, 'x')}});
}

// A close returns before the drive hears of the release.
TEST_P(FullDisk, ASaveOutlastsTheNextThatComesBeforeItsRelease) {
  server->Put("a", "old");
  Mount();
  const int saved = Empty("a");
  EXPECT_EQ(write(saved, "saved", 5), 5);
  EXPECT_EQ(close(dup(saved)), 0);
  const int next = Empty("a");
  close(saved);
  Fill(next);
  EXPECT_EQ(ErrnoOf(close(next)), ENOSPC);
  ExpectEverywhere({{"a", "saved"}});
}

// Some programs keep a document open for its lock.
TEST_P(FullDisk, ASaveOutlastsWhatOthersWriteIntoTheOpenFile) {
  server->Put("a", "old");
  Mount();
  const int other = open((drive / "a").c_str(), O_RDWR);
  EXPECT_EQ(Save("a", "saved"), 0);
  ASSERT_TRUE(drive.Settle(1));
  lseek(other, 0, SEEK_END);
  Fill(other);
  close(other);
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(server->ContentOf("a").value_or("").starts_with("saved"));
}

TEST_P(FullDisk, AFileThatWasEmptyKeepsWhatHasCome) {
  server->Put("log", "");
  Mount();
  const int fd = Empty("log");
  const size_t size = Fill(fd);
  close(fd);
  ExpectEverywhere({{"log", std::string(size, 'x')}});
}

// Where a move would end the shares of what it replaces, the content goes up instead.
TEST_P(FullDisk, AFileThatIsRenamedAsItIsWrittenGetsItsContentBack) {
  server->ShowFeature(kFeatureMoveDropsReplaced);
  for (const char* name : {"a", "b"}) server->Put(name, name);
  Mount();
  Sh("cat a b");
  const int fd = Empty("a");
  EXPECT_EQ(Rename("a", "b"), 0);
  Fill(fd);
  EXPECT_EQ(ErrnoOf(close(fd)), ENOSPC);
  ExpectEverywhere({{"b", "a"}});
}

TEST_P(FullDisk, IsNotTheOnlyOneThatTakesNothing) {
  server->Put("a", "old");
  Mount();
  Sh("cat a");
  // On which new cache files would lie from now on.
  ASSERT_EQ(Shell("mount -t tmpfs -o ro none " + disk_).status, 0);
  const int fd = Empty("a");
  EXPECT_EQ(ErrnoOf(write(fd, "new", 3)), EIO);
  EXPECT_EQ(ErrnoOf(close(fd)), EIO);
  EXPECT_EQ(umount2(disk_.c_str(), MNT_DETACH), 0);
  ExpectEverywhere({{"a", "old"}});
  EXPECT_EQ(server->Count(Op::kUpload), 0);
}

// Vim's copy of the old version finds no room either; with `!` it goes on, and puts that back.
TEST_P(FullDisk, ABackupThatWasCutReplacesNothing) {
  server->Put("a", "the old text");
  Mount();
  for (const std::string cut : {"the old", ""}) {
    SaveInVain("a");
    EXPECT_EQ(Save("a", cut), ENOSPC);
    ExpectEverywhere({{"a", "the old text"}});
  }
  SaveInVain("a");
  EXPECT_EQ(Save("a", "the new"), 0);
  ExpectEverywhere({{"a", "the new"}});
  EXPECT_EQ(Save("a", "the"), 0);
  ExpectEverywhere({{"a", "the"}});
  SaveInVain("a");
  EXPECT_EQ(Shell("> " + (drive / "a")).status, 0);  // Somebody else means it.
  ExpectEverywhere({{"a", ""}});
}

TEST_P(FullDisk, WhatAnFsyncHasConfirmedGoesUp) {
  server->Put("a", "old");
  Mount();
  const int fd = Empty("a");
  EXPECT_EQ(write(fd, "confirmed", 9), 9);
  EXPECT_EQ(fsync(fd), 0);
  Fill(fd);
  close(fd);
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(server->ContentOf("a").value_or("").starts_with("confirmed"));
}

// It would undo what the database has done since.
TEST_P(FullDisk, AnEmptiedJournalDoesNotComeBack) {
  Mount();
  const int fd = open((drive / "journal").c_str(), O_RDWR | O_CREAT, 0644);
  EXPECT_EQ(write(fd, "undo", 4), 4);
  EXPECT_EQ(fsync(fd), 0);
  EXPECT_EQ(ftruncate(fd, 0), 0);
  lseek(fd, 0, SEEK_SET);
  Fill(fd);
  close(fd);
  ASSERT_TRUE(drive.Settle());
  EXPECT_FALSE(ReadFile(drive / "journal").starts_with("undo"));
}

TEST_P(FullDisk, AChangeOfWhatIsNotCachedSaysSo) {
  server->Put("a", RandomBytes(4 << 20));
  Mount();
  const OpenFile file(drive / "a", O_WRONLY);
  EXPECT_EQ(ErrnoOf(pwrite(file.fd(), "x", 1, 3)), ENOSPC);
}

}  // namespace
}  // namespace test
