// The limit and the full disk.
#include <dlfcn.h>
#include <unistd.h>

#include <cstdlib>

#include "cache/tests/fixture.h"
#include "common/scope_exit.h"
#include "platform/disk.h"

namespace {
constexpr int kAnyNumber = -1;
std::atomic<int> writes_until_full = kAnyNumber;

// The system call itself, unless the disk is full.
template <class Call>
Call* OrFullDisk(const char* name, bool full) {
  errno = ENOSPC;
  return full ? nullptr : reinterpret_cast<Call*>(dlsym(RTLD_NEXT, name));
}
}  // namespace

// Some disks need room for overwriting and even for cutting a file.
extern "C" ssize_t pwrite(int fd, const void* data, size_t length, off_t offset) {
  const bool full = writes_until_full == 0;
  if (writes_until_full > 0) --writes_until_full;
  const auto write = OrFullDisk<decltype(pwrite)>("pwrite64", full);
  return write ? write(fd, data, length, offset) : -1;
}

extern "C" int ftruncate(int fd, off_t length) noexcept {
  const auto cut = OrFullDisk<int(int, off_t)>("ftruncate64", writes_until_full == 0);
  return cut ? cut(fd, length) : -1;
}

namespace cache {
namespace {

constexpr long long kLimit = 16 * kMiB;
constexpr Range kSmall = {0, 2 * kMiB};

// Counts the cache's two events.
struct Events final : IFSEvent {
  using Text = const char*;

  void InsufficientCacheDrive(Text, int gib) override {
    free_gib = gib;
    ++disk_low;
  }
  void ExceededCacheTotalSize(Text label) override {
    EXPECT_STREQ(label, "Drive");
    ++limit_reached;
  }

  void Release() override {}
  void BeginUpload(UPLOAD_TYPE, Text, Text, Text, Text, Text) override {}
  void Uploading(Text, Text, long long, long long, double, Text, Text) override {}
  void EndUpload(UPLOAD_TYPE, UploadEnd, Text, Text, Text, Text, Text) override {}
  void Error(FS_EVENT, AERROR, Text, Text, Text) override {}
  int UserAction(AERROR, Text, Text, char*, int) override { return 1; }
  void Unmounted(Text) override {}
  void BeginSave(Text, Text, Text) override {}
  void EndSave(AERROR, Text, Text, Text, Text) override {}
  void Unlock(Text, Text) override {}
  void InsufficientQuota(Text, unsigned long long, unsigned long long) override {}
  void ExceededWriteCache(Text, long long) override {}

  std::atomic<int> disk_low = 0, free_gib = -1, limit_reached = 0;
};

class SpaceTest : public CacheTest {
 protected:
  SpaceTest() { Restart(kLimit); }

  // Reads so much else that all that may be evicted is.
  File& Flood() {
    File& file = Open(2 * kLimit);
    EXPECT_TRUE(file.ReadsInOrder({0, 2 * kLimit}));
    return file;
  }

  void Watch() { cache_->SetFSEventInformation(events_, "Drive"); }

  std::shared_ptr<Events> events_ = std::make_shared<Events>();
};

TEST_F(SpaceTest, TheLimitHoldsAndTheLeastRecentlyUsedGoesFirst) {
  File& used = Open(kSmall.end);
  File& unused = Open(kSmall.end);
  ASSERT_TRUE(used.Reads(kSmall) && unused.Reads(kSmall));
  File& large = Open(3 * kLimit);
  for (long long at = 0; at < 3 * kLimit; at += kMiB) {
    ASSERT_TRUE(large.ReadsInOrder({at, at + kMiB}));
    queue_.RunAll();
    ASSERT_TRUE(used.IsCached(kSmall));
    ASSERT_LE(BytesOnDisk(), kLimit + 64 * kKiB);  // The disk's own records.
  }
  EXPECT_EQ(large.source.bytes_requested(), 3 * kLimit);
  EXPECT_EQ(unused.object->GetCachedBytes(), 0);
  EXPECT_TRUE(unused.Reads(kSmall));
  EXPECT_TRUE(large.Reads({0, 3 * kLimit})) << "one read may be larger than the cache";
}

TEST_F(SpaceTest, OnlyWhatTheServerCanGiveAgainIsEvicted) {
  File& edited = Open(2 * kSmall.end, kCacheWrite);
  ASSERT_TRUE(edited.Reads(kSmall));
  ASSERT_EQ(edited.Write(1000, "unsent"), AERROR::SUCCESS);
  File& complete = Open(kSmall.end, kCacheWrite);
  ASSERT_EQ(complete.object->FillEmptySectors(&complete.source), AERROR::SUCCESS);
  File& detached = Open(kSmall.end);
  ASSERT_TRUE(detached.Reads(kSmall));
  ASSERT_EQ(SetMode(detached, kCacheDetached), AERROR::SUCCESS);

  Flood();
  EXPECT_EQ(edited.object->GetCachedBytes(), 6);
  EXPECT_TRUE(Holds(edited.TryRead(kSmall), edited.OnServer(kSmall).replace(1000, 6, "unsent")));
  EXPECT_TRUE(Holds(complete.TryReadOffline(kSmall), complete.OnServer(kSmall)));
  EXPECT_TRUE(Holds(detached.TryReadOffline(kSmall), detached.OnServer(kSmall)));

  ASSERT_EQ(SetMode(complete, kCacheRead), AERROR::SUCCESS);
  Flood();
  EXPECT_EQ(complete.object->GetCachedBytes(), 0);
}

TEST_F(SpaceTest, UnsentContentMayExceedTheLimitUntilItIsSent) {
  File& file = Open(2 * kLimit, kCacheWrite);
  ASSERT_EQ(file.Write(0, file.OnServer({0, kLimit + kMiB})), AERROR::SUCCESS);
  ASSERT_EQ(file.object->FillEmptySectors(&file.source), AERROR::SUCCESS);
  EXPECT_LE(Flood().object->GetCachedBytes(), 3 * kMiB);
  EXPECT_TRUE(Holds(file.TryReadOffline({0, 2 * kLimit}), *file.source.content()));

  ASSERT_EQ(SetMode(file, kCacheRead), AERROR::SUCCESS);
  EXPECT_TRUE(test::Eventually([&] { return BytesOnDisk() <= kLimit; }));
}

TEST_F(SpaceTest, ReachingTheLimitIsReportedOnceForEachCrossing) {
  Watch();
  File& first = Flood();
  ASSERT_TRUE(test::Eventually([&] { return events_->limit_reached == 1; }));
  first.object->Close(true);
  Flood();
  ASSERT_TRUE(test::Eventually([&] { return events_->limit_reached >= 2; }));
  Restart(kLimit);
  EXPECT_EQ(events_->limit_reached, 2);
  EXPECT_EQ(events_.use_count(), 1);
}

TEST_F(SpaceTest, ANearlyFullDiskIsReportedOnceUnlessThatIsSwitchedOff) {
  const test::TempDir settings;
  ReleaseCache(folder_.path().c_str());  // Its thread reads the environment.
  setenv("TS_TSFS_INI", (settings / "tsfs.ini").c_str(), 1);
  const ScopeExit unset([&] {
    ReleaseCache(folder_.path().c_str());
    unsetenv("TS_TSFS_INI");
  });
  struct Case {
    const char* setting;
    int free_gib;
    int events;
  };
  for (const Case& one : {Case{"", 10, 1},
                          {"", 11, 0},
                          {"notify_cache_path_size=20", 20, 1},
                          {"notify_cache_path_size=0", 0, 0}}) {
    SCOPED_TRACE(one.setting);
    test::WriteFile(settings / "tsfs.ini", std::string("[CACHE]\n") + one.setting);
    Restart(kLimit);
    platform::SetFreeSpaceForTest((one.free_gib * 1024 + 500) * kMiB);
    events_ = std::make_shared<Events>();
    Watch();
    Flood();  // Makes it look again.
    ASSERT_TRUE(test::Eventually([&] { return events_->limit_reached == 1; }));
    ReleaseCache(folder_.path().c_str());
    EXPECT_EQ(events_->disk_low, one.events);
    EXPECT_EQ(events_->free_gib, one.events ? one.free_gib : -1);
  }
}

TEST_F(SpaceTest, WhatIsOnlyReadLeavesOtherProgramsRoomOnTheDisk) {
  Restart(1024 * kMiB);
  const unsigned long long spare =
      std::min<unsigned long long>(256 * kMiB, platform::GetDiskSpace(folder_.path())->total / 10);
  platform::SetFreeSpaceForTest(spare + 8 * kMiB);
  File& file = Open(2 * kLimit);
  EXPECT_TRUE(file.ReadsInOrder({0, 2 * kLimit}));
  EXPECT_GE(platform::GetDiskSpace(folder_.path())->available, spare);
  EXPECT_GT(file.object->GetCachedBytes(), 0);
  // Unsent content has the room that there is.
  File& written = Open(0, kCacheWrite);
  EXPECT_EQ(written.Write(0, std::string(kLimit, 'w')), AERROR::SUCCESS);
}

TEST_F(SpaceTest, UnsentContentThatFillsTheDiskLeavesOtherProgramsTheLastOfIt) {
  const std::string piece(kMiB, 'w');
  File& large = Open(0, kCacheWrite);
  ASSERT_EQ(large.Write(0, piece), AERROR::SUCCESS);
  platform::SetFreeSpaceForTest(2 * kMiB);
  ASSERT_EQ(large.Write(kMiB, piece), AERROR::SUCCESS) << "others have filled it";

  platform::SetFreeSpaceForTest(std::nullopt);
  for (int i = 2; i < 260; ++i) ASSERT_EQ(large.Write(i * kMiB, piece), AERROR::SUCCESS);
  platform::SetFreeSpaceForTest(2 * kMiB);
  EXPECT_EQ(large.Write(260 * kMiB, piece), AERROR::CACHE_WRITE_FAILED);
  EXPECT_EQ(large.Write(0, piece), AERROR::SUCCESS) << "takes no room";
}

TEST_F(SpaceTest, OnAFullDiskCleanContentMakesRoom) {
  File& clean = Open(kSmall.end);
  ASSERT_TRUE(clean.Reads(kSmall));
  platform::SetFreeSpaceForTest(0);
  File& written = Open(0, kCacheWrite);
  EXPECT_EQ(written.Write(0, std::string(kMiB / 2, 'w')), AERROR::SUCCESS);
  EXPECT_TRUE(Open(4 * kMiB).ReadsInOrder({0, 4 * kMiB}));
  EXPECT_TRUE(Holds(written.TryReadOffline(kSmall), std::string(kMiB / 2, 'w')));
}

TEST_F(SpaceTest, OnAFullDiskWithNothingToEvictRequestsFailAndChangeNothing) {
  File& file = Open(0, kCacheWrite);
  ASSERT_EQ(file.Write(1000, "unsent"), AERROR::SUCCESS);
  File& other = Open(kMiB);
  platform::SetFreeSpaceForTest(1500);
  EXPECT_EQ(other.TryRead({0, kMiB}).code, AERROR::FILE_READ_FAILED);
  EXPECT_EQ(file.Write(0, std::string(kMiB, 'x')), AERROR::CACHE_WRITE_FAILED);
  EXPECT_TRUE(Holds(file.TryRead({0, kMiB}), std::string(1000, '\0') + "unsent"));

  platform::SetFreeSpaceForTest(std::nullopt);
  EXPECT_TRUE(other.Reads({0, kMiB}));
}

TEST_F(SpaceTest, WhatAFullDiskHasHalfOverwrittenIsFetchedAgainUnlessTheFileHadChanged) {
  for (const std::string change : {"", "x"}) {
    File& file = Open(kMiB, kCacheWrite);
    ASSERT_EQ(file.object->FillEmptySectors(&file.source), AERROR::SUCCESS);
    ASSERT_EQ(file.Write(kMiB - 1, change), AERROR::SUCCESS);
    writes_until_full = 1;
    EXPECT_EQ(file.Write(0, std::string(kMiB / 2, 'x')), AERROR::CACHE_WRITE_FAILED);
    writes_until_full = kAnyNumber;
    EXPECT_EQ(file.object->IsComplete(), !change.empty());
    EXPECT_EQ(file.Reads({0, kMiB / 2}), change.empty());
  }
}

TEST_F(SpaceTest, WhatAFailedWriteLeavesBeyondTheEndIsNeverShown) {
  const std::function<AERROR(File&)> ways_to_grow[] = {
      [](File& file) { return file.Write(1000, "x"); },
      [](File& file) { return file.object->Truncate(1001); },
      [&](File& file) { return cache_->SetCacheMode(file.object, kCacheWrite, 1001, nullptr); },
  };
  for (const auto& grow : ways_to_grow) {
    File& file = Open(0, kCacheWrite);
    writes_until_full = 1;
    EXPECT_EQ(file.Write(0, std::string(kMiB, 'x')), AERROR::CACHE_WRITE_FAILED);
    writes_until_full = kAnyNumber;
    ASSERT_EQ(grow(file), AERROR::SUCCESS);
    EXPECT_TRUE(Holds(file.TryReadOffline({0, 1000}), std::string(1000, 0)));
  }
}

// A real disk takes the first part of a write before it fails.
TEST_F(SpaceTest, AWriteThatFillsARealDiskLeavesNoTrace) {
  ASSERT_EQ(test::Shell("mount -t tmpfs -o size=2m small " + folder_.path()).status, 0);
  const ScopeExit unmount([&] { test::Shell("umount -l " + folder_.path()); });
  File& file = Open(kMiB, kCacheWrite);
  ASSERT_EQ(file.object->FillEmptySectors(&file.source), AERROR::SUCCESS);
  ASSERT_EQ(file.object->Truncate(kSmall.end), AERROR::SUCCESS);
  EXPECT_EQ(file.Write(kMiB / 2, std::string(3 * kMiB, 'x')), AERROR::CACHE_WRITE_FAILED);
  EXPECT_EQ(file.object->GetFileSize(), kSmall.end);
  EXPECT_TRUE(test::ReadFile(file.CompletePath()) == *file.source.content() + std::string(kMiB, 0));
  EXPECT_EQ(file.Write(kMiB, "there is room again"), AERROR::SUCCESS);
}

}  // namespace
}  // namespace cache
