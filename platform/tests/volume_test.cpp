#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "platform/mounts.h"
#include "platform/process.h"
#include "platform/tsfuse.h"
#include "platform/unique_fd.h"
#include "tests/support/support.h"

namespace platform::tsfuse {
namespace {

constexpr off_t kPage = 4096;
const MountOptions kOptions = {.source_name = "test", .subtype = "test"};

// One file full of "x", whose size somebody else changes.
class OneFile : public Operations {
 public:
  int GetAttr(const Target& file, struct stat* out) override {
    *out = {};
    out->st_nlink = 1;
    out->st_ino = file.path == "/" ? 1 : 2;
    out->st_mode = file.path == "/" ? S_IFDIR | 0755 : S_IFREG | 0644;
    if (file.path == "/") return 0;
    if (file.path != "/file") return -ENOENT;
    out->st_size = size;
    if (crossed) volume->Invalidate("/file", Stale::kAttributes);
    return 0;
  }
  int Open(const std::string& path, int, OpenedFile* out) override {
    out->handle = 1;
    out->attributes.st_ino = 2;
    out->attributes.st_size = size;
    return path == "/file" ? 0 : -ENOENT;
  }
  int Read(Handle, char* buffer, size_t length, long long offset) override {
    ++reads;
    std::lock_guard lock(reading);
    const bool is_readahead = length > kPage;
    if (crossed && is_readahead) volume->Invalidate("/file", Stale::kAttributes);
    length = std::clamp<off_t>(size - offset, 0, length);
    std::memset(buffer, 'x', length);
    return length;
  }
  int Flush(Handle) override { return 0; }
  int Sync(Handle) override { return 0; }
  int Release(Handle) override { return 0; }
  int OpenDir(const std::string&) override { return 0; }
  int ReadDir(const std::string&, std::vector<DirEntry>*) override { return 0; }
  int ReleaseDir(const std::string&) override { return 0; }
  int StatFs(struct statvfs*) override { return 0; }

  int ChangeMode(const Target&, mode_t) override { return -EPERM; }
  int ChangeOwner(const Target&, uid_t, gid_t) override { return -EPERM; }
  int Truncate(const Target&, long long) override { return -EPERM; }
  int SetTimes(const Target&, time_t, time_t) override { return -EPERM; }
  int MakeNode(const std::string&, mode_t, dev_t) override { return -EPERM; }
  int MakeDir(const std::string&, mode_t) override { return -EPERM; }
  int Unlink(const std::string&) override { return -EPERM; }
  int RemoveDir(const std::string&) override { return -EPERM; }
  int Rename(const std::string&, const std::string&) override { return -EPERM; }
  int RefuseUnseen(const std::string&, bool) override { return -EEXIST; }
  int Create(const std::string&, mode_t, int, OpenedFile*) override { return -EPERM; }
  int Write(Handle, const char*, size_t, long long, bool) override { return -EPERM; }

  Volume* volume = nullptr;
  std::atomic<off_t> size = 0;
  // Whether notices cross the answers that tell the size, so that the kernel doesn't heed it. A
  // single page is answered too soon for that.
  std::atomic<bool> crossed = false;
  std::mutex reading;
  std::atomic<int> reads = 0;
};

class VolumeTest : public testing::Test {
 protected:
  void SetUp() override {
    std::string error;
    volume_ = Volume::Mount("/Volumes/test", kOptions, file_, &error);
    ASSERT_TRUE(volume_) << error;
    file_.volume = volume_.get();
    server_ = std::thread([this] { volume_->Serve(); });
  }

  void TearDown() override {
    if (!volume_) return;
    EXPECT_EQ(volume_->ForceOff(), 0);
    server_.join();
  }

  void TellSize(off_t size) {
    file_.size = size;
    struct stat attributes = {};
    EXPECT_EQ(stat(kPath, &attributes), 0);
    EXPECT_EQ(attributes.st_size, size);
  }

  void ChangeSizeUnheeded(off_t size) {
    file_.size = size;
    file_.crossed = true;
  }

  void ExpectWholeFile(const UniqueFd& file) {
    std::string content;
    char page[kPage];
    ssize_t length;
    while ((length = read(file.get(), page, sizeof page)) > 0) content.append(page, length);
    EXPECT_EQ(length, 0) << strerror(errno);
    EXPECT_EQ(content.size(), file_.size);
    EXPECT_EQ(content.find('\0'), std::string::npos);
  }

  static constexpr char kPath[] = "/Volumes/test/file";
  OneFile file_;
  std::unique_ptr<Volume> volume_;
  std::thread server_;
};

TEST_F(VolumeTest, AFileThatBecameShorterBeforeItsOpenEndsWithoutZeros) {
  TellSize(20 * kPage);
  ChangeSizeUnheeded(13 * kPage - 328);
  ExpectWholeFile(UniqueFd(open(kPath, O_RDONLY)));
}

// Of 13 pages the kernel would ask for the last one alone.
TEST_F(VolumeTest, AnOpenFileThatLosesItsLastBytesEndsWithoutZeros) {
  TellSize(15 * kPage - 328);
  const UniqueFd file(open(kPath, O_RDONLY));
  ChangeSizeUnheeded(15 * kPage - 337);
  ExpectWholeFile(file);
}

TEST_F(VolumeTest, AReadPastTheNewEndOfAShorterFileIsNoError) {
  TellSize(20 * kPage);
  const UniqueFd file(open(kPath, O_RDONLY));
  file_.size = 13 * kPage;
  char pages[3 * kPage];
  EXPECT_EQ(pread(file.get(), pages, sizeof pages, 15 * kPage), 0);
}

// Else a program could save into it after the death of the drive's process.
TEST_F(VolumeTest, TheFolderBelowTheVolumeTakesNoFiles) {
  ASSERT_EQ(umount2("/Volumes/test", MNT_DETACH), 0);
  struct stat bare = {};
  ASSERT_EQ(stat("/Volumes/test", &bare), 0);
  EXPECT_EQ(bare.st_mode & 0222, 0u);
}

// What is saved there after an unmount would be his.
TEST_F(VolumeTest, AnotherUsersFolderIsNotMountedOn) {
  const std::string path = "/Volumes/theirs";
  ASSERT_EQ(test::Shell("mkdir -m 777 " + path + "; chown nobody " + path).status, 0);
  std::string error;
  EXPECT_FALSE(Volume::Mount(path, kOptions, file_, &error));
  EXPECT_FALSE(IsMounted(path));
}

// As for a plain user on a machine that gives him no right to end the kernel's side.
TEST_F(VolumeTest, ACopyOfTheMountElsewhereDoesNotHoldUpTheEnd) {
  TellSize(kPage);
  const pid_t elsewhere = Spawn("unshare", {"--mount", "sleep", "100"});
  const std::string look =
      "nsenter -m -r -t " + std::to_string(elsewhere) + " stat -f /Volumes/test";
  ASSERT_TRUE(test::Eventually([&] { return ProcessName(elsewhere) == "sleep"; }));
  ASSERT_EQ(umount2("/sys/fs/fuse/connections", MNT_DETACH), 0);
  UniqueFd file(open(kPath, O_RDONLY));

  std::unique_lock lock(file_.reading);
  char page[kPage];
  auto running = std::async([&] { return pread(file.get(), page, sizeof page, 0); });
  ASSERT_TRUE(test::Eventually([&] { return file_.reads > 0; }));
  ASSERT_EQ(umount2("/Volumes/test", MNT_DETACH), 0);
  EXPECT_EQ(test::Shell(look).status, 0);
  EXPECT_EQ(volume_->ForceOff(), 0);
  EXPECT_NE(test::Shell(look).status, 0);
  lock.unlock();
  EXPECT_EQ(running.get(), kPage) << "what has begun is answered";

  server_.join();
  volume_.reset();  // Or the fixture would end it again.
  kill(elsewhere, SIGKILL);
  waitpid(elsewhere, nullptr, 0);
  EXPECT_EQ(mount("none", "/sys/fs/fuse/connections", "fusectl", 0, nullptr), 0);
}

}  // namespace
}  // namespace platform::tsfuse
