// What is fetched for the ways in which files are read.
#include "cache/read_pattern.h"
#include "cache/tests/fixture.h"
#include "platform/clock.h"

namespace cache {
namespace {

using namespace std::chrono_literals;

constexpr long long kReadSize = 128 * kKiB;

Range Block(long long offset, long long length = 4 * kKiB) { return {offset, offset + length}; }

// Blocks of a file of 256 MiB, far from each other.
Range Scattered(int number) { return Block((number + 1) * 40503LL % 65536 * 4 * kKiB); }

using ReadAheadTest = CacheTest;

TEST_F(ReadAheadTest, StaysAheadOfAReaderWhoseReadsOvertakeEachOther) {
  File& file = Open(32 * kMiB);
  ASSERT_TRUE(file.Reads(Block(kReadSize, kReadSize)));
  ASSERT_TRUE(file.Reads(Block(0, kReadSize)));
  for (long long at = 2 * kReadSize; at < 32 * kMiB; at += 2 * kReadSize) {
    queue_.RunAll();
    const bool reads_on = at > 512 * kKiB;
    ASSERT_TRUE(test::Eventually([&] {
      return !reads_on || file.IsCached(Block(at, 2 * kReadSize));
    })) << at;
    ASSERT_TRUE(file.Reads(Block(at + kReadSize, kReadSize)));
    ASSERT_TRUE(file.Reads(Block(at, kReadSize)));
  }
  EXPECT_LE(file.source.bytes_requested(), 32 * kMiB + kReadSize);
  EXPECT_LE(file.source.requests().size(), 40);
}

// What the kernel asks for when a program reads 64 KiB in small pieces.
TEST_F(ReadAheadTest, WhoOnlyLooksIntoAFileLoadsNoMoreOfIt) {
  File& file = Open(4 * kMiB);
  file.object->FetchHead(&file.source);
  const Range looks[] = {{0, 16 * kKiB}, {16 * kKiB, 80 * kKiB}, {80 * kKiB, 208 * kKiB}};
  for (const Range look : looks) ASSERT_TRUE(file.Reads(look));
  EXPECT_EQ(queue_.size(), 0);
  EXPECT_EQ(file.source.bytes_requested(), 208 * kKiB);
}

TEST_F(ReadAheadTest, ASmallFileFromADistantServerComesInOneRequest) {
  const auto open = [&](std::chrono::milliseconds distance) -> File& {
    File& file = Open(600 * kKiB);
    file.source.SetDelay(distance);
    file.object->FetchHead(&file.source);
    EXPECT_TRUE(file.ReadsInOrder({0, 600 * kKiB}));
    return file;
  };
  for (int i = 0; i < 2; ++i)
    EXPECT_THAT(open(400ms).source.requests(), testing::ElementsAre(Range{0, 600 * kKiB}));
  open(1ms);  // What it shows of the line.
  EXPECT_GT(open(1ms).source.requests().size(), 1);
}

TEST_F(ReadAheadTest, StopsWhenTheFileIsClosed) {
  File& file = Open(32 * kMiB);
  ASSERT_TRUE(file.ReadsInOrder({0, kMiB}));
  ASSERT_GT(queue_.size(), 0);
  const long long requested = file.source.bytes_requested();
  file.object->EndReadAhead();
  queue_.RunAll();
  EXPECT_EQ(file.source.bytes_requested(), requested);
  EXPECT_TRUE(file.Reads({kMiB, 2 * kMiB}));
  EXPECT_GT(queue_.size(), 0);
}

TEST_F(ReadAheadTest, StopsWhenTheReaderJumps) {
  File& file = Open(32 * kMiB);
  ASSERT_TRUE(file.ReadsInOrder({0, kMiB}));
  ASSERT_GT(queue_.size(), 0);
  ASSERT_TRUE(file.Reads(Block(20 * kMiB)));
  const long long requested = file.source.bytes_requested();
  queue_.RunAll();
  EXPECT_EQ(file.source.bytes_requested(), requested);
}

TEST_F(ReadAheadTest, NobodyWaitsForAJobThatHasNotBegunOrWasCancelled) {
  File& file = Open(32 * kMiB);
  ASSERT_TRUE(file.ReadsInOrder({0, 4 * kMiB}));
  queue_.Uninitialize();
  ASSERT_TRUE(file.ReadsInOrder({4 * kMiB, 5 * kMiB}));
  EXPECT_GT(queue_.size(), 0);

  file.object->Close(true);
  const size_t requests = file.source.requests().size();
  queue_.RunAll();
  EXPECT_EQ(file.source.requests().size(), requests);
}

TEST_F(ReadAheadTest, AFailureIsNotRepeatedUnasked) {
  File& file = Open(32 * kMiB);
  ASSERT_TRUE(file.ReadsInOrder({0, kMiB}));
  const size_t requests = file.source.requests().size();
  file.source.SetHook([&](Range, auto&, auto&) -> std::optional<AERROR> {
    if (file.source.requests().size() > requests + 5) return std::nullopt;
    return AERROR::FAILED;
  });
  queue_.RunAll();
  EXPECT_EQ(file.source.requests().size(), requests + 1);
}

TEST_F(ReadAheadTest, AScatteredReadFetchesOneSector) {
  File& file = Open(8 * kMiB);
  ASSERT_TRUE(file.Reads(Block(5 * kMiB + 4 * kKiB)));
  ASSERT_TRUE(file.Reads(Block(kMiB)));
  queue_.RunAll();
  EXPECT_THAT(file.source.requests(),
              testing::ElementsAre(Block(5 * kMiB, kSectorSize), Block(kMiB, kSectorSize)));
}

TEST_F(ReadAheadTest, AFileReadAllOverIsFetchedWholeInFewRequests) {
  File& file = Open(16 * kMiB);
  file.source.SetDelay(20ms);
  int reads = 0;
  for (; !file.object->IsComplete() && reads < 40; ++reads) {
    ASSERT_TRUE(file.Reads(Block((reads + 1) * 2531LL % 4096 * 4 * kKiB)));
    queue_.RunAll();
  }
  EXPECT_LT(reads, 40);
  EXPECT_LT(file.source.requests().size(), 40);
  EXPECT_TRUE(file.Reads({0, 16 * kMiB}));
}

TEST_F(ReadAheadTest, AReadFarBehindASlowDownloadGetsARequestOfItsOwn) {
  File& file = Open(8 * kMiB);
  Stick(file, Block(kMiB));
  auto slow = StartWaitingRead(file, {kMiB, 5 * kMiB});
  EXPECT_TRUE(file.Reads(Block(4 * kMiB)));
  Unstick();
  EXPECT_TRUE(Holds(slow.get(), file.OnServer({kMiB, 5 * kMiB})));
}

// A request of its own would end the download, and with it mostly a session.
TEST_F(ReadAheadTest, AReadWaitsForADownloadThatHasOnlyJustBegun) {
  File& file = Open(16 * kMiB);
  file.source.SetDelay(50ms);
  const auto began = std::chrono::steady_clock::now();
  const auto whole = std::async(std::launch::async, [&] { return file.Reads({0, 16 * kMiB}); });
  ASSERT_TRUE(test::Eventually([&] { return file.source.running() == 1; }));
  EXPECT_TRUE(file.Reads(Block(15 * kMiB)));
  whole.wait();
  // A busy machine can make it a slow one after all.
  if (std::chrono::steady_clock::now() - began < 1s) {
    EXPECT_EQ(file.source.requests().size(), 1);
  }
}

TEST_F(ReadAheadTest, AReadWaitsLongerForADistantServer) {
  File& measured = Open(kSectorSize);
  measured.source.SetDelay(600ms);
  ASSERT_TRUE(measured.Reads({0, kSectorSize}));
  File& file = Open(16 * kMiB);
  file.source.SetDelay(1300ms);
  const auto began = std::chrono::steady_clock::now();
  const auto whole = std::async(std::launch::async, [&] { return file.Reads({0, 16 * kMiB}); });
  std::this_thread::sleep_for(1100ms);
  const bool is_early = std::chrono::steady_clock::now() - began < 1700ms;  // On a busy machine.
  EXPECT_TRUE(file.Reads(Block(15 * kMiB)));
  whole.wait();
  if (is_early) {
    EXPECT_EQ(file.source.requests().size(), 1);
  }
}

// As after an hour on a hotel's line.
TEST(LinkMeter, ASmallFileShowsThatTheLineIsNotSlow) {
  LinkMeter link;
  link.NoteRest(kMiB, 10s);
  EXPECT_TRUE(link.IsSlow());
  link.NoteWhole(300 * kKiB, 200ms);
  EXPECT_FALSE(link.IsSlow());
}

TEST(LinkMeter, RangesStartShortAndGrowOnlyOnAQuickLink) {
  LinkMeter quick, slow;
  EXPECT_EQ(slow.LongRange(), 256 * kKiB);
  for (int i = 0; i < 4; ++i) {
    quick.NoteWhole(quick.LongRange(), 20ms);
    slow.NoteWhole(slow.LongRange(), Seconds(slow.LongRange() / (200.0 * kKiB)));
  }
  EXPECT_EQ(quick.LongRange(), 4 * kMiB);
  EXPECT_EQ(slow.LongRange(), kMiB);
  EXPECT_NEAR(slow.bytes_per_second().value_or(0), 200 * kKiB, 1);
}

TEST(ReadPattern, SweepsOnlyWhereItPays) {
  struct Case {
    const char* name;
    Seconds latency;
    long long mib_per_second;
    long long limit;
    int misses;
    bool sweeps;
  };
  const Case cases[] = {
      {"distant and fast", 20ms, 500, 4096 * kMiB, 4, true},
      {"a few seeks", 20ms, 500, 4096 * kMiB, 3, false},
      {"near", 200us, 500, 4096 * kMiB, 1000, false},
      {"near, but an eighth is fetched", 200us, 500, 4096 * kMiB, 2200, true},
      {"slow", 20ms, 2, 4096 * kMiB, 100, false},
      {"slow, but so are the misses", 20ms, 2, 4096 * kMiB, 500, true},
      {"it would fill the cache", 20ms, 500, 512 * kMiB, 1000, false},
  };
  for (const Case& one : cases) {
    LinkMeter link;
    link.NoteFirstPiece(one.latency);
    link.NoteRest(one.mib_per_second * kMiB, 1s);
    const Space space(one.limit, [] {});
    ReadPattern pattern(link, space);
    for (int i = 0; i < one.misses; ++i) pattern.NoteRead(Scattered(i), nullptr, true);
    EXPECT_EQ(pattern.WantsSweep(256 * kMiB), one.sweeps) << one.name;
    platform::AdvanceClockForTest(3s);
    EXPECT_FALSE(pattern.WantsSweep(256 * kMiB)) << one.name << ", and the reader has stopped";
  }
}

}  // namespace
}  // namespace cache
