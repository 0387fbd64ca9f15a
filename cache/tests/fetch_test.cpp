// What a read makes of the server's answers, and of its silence.
#include <thread>

#include "cache/tests/fixture.h"

namespace cache {
namespace {

using namespace std::chrono_literals;
using FetchTest = CacheTest;

constexpr Range kBlock = {kMiB, kMiB + 4 * kKiB};

TEST_F(FetchTest, FetchesOnceAndEndsAtTheEndOfTheFile) {
  File& file = Open(100'000);
  EXPECT_EQ(file.TryReadOffline({0, 1}).code, AERROR::FILE_READ_FAILED);
  EXPECT_TRUE(file.Reads({0, 200'000}));
  EXPECT_TRUE(file.Reads({99'999, 200'000}));
  EXPECT_TRUE(Holds(file.TryRead({100'001, 200'000}), ""));
  EXPECT_THAT(file.source.requests(), testing::ElementsAre(Range{0, 100'000}));
}

TEST_F(FetchTest, WhatDidNotArriveIsNotPresentAndTheNextReadTriesAgain) {
  struct Case {
    const char* name;
    std::function<AERROR(FakeSource&, Range, IFetchCallback&)> fetch;
    AERROR expected;
  };
  const Case cases[] = {
      {"refused", [](auto&, Range, auto&) { return AERROR::ACCESS_DENIED; }, AERROR::ACCESS_DENIED},
      {"cut off",
       [](auto& source, Range range, auto& sink) {
         source.Deliver({range.begin, range.begin + 100}, sink);
         return AERROR::FILE_READ_FAILED;
       },
       AERROR::FILE_READ_FAILED},
      {"skips bytes and reports success",
       [](auto& source, Range range, auto& sink) {
         source.Deliver({range.begin + 100, range.end}, sink);
         return AERROR::SUCCESS;
       },
       AERROR::FILE_READ_FAILED},
      {"throws", [](auto&, Range, auto&) -> AERROR { throw AERROR::JSON_ERROR; },
       AERROR::JSON_ERROR},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    File& file = Open(2 * kMiB);
    file.source.SetHook(
        [&](Range range, auto&, auto& sink) { return one.fetch(file.source, range, sink); });
    EXPECT_EQ(file.TryRead(kBlock).code, one.expected);
    EXPECT_FALSE(file.IsCached(kBlock));
    file.source.SetHook(nullptr);
    EXPECT_TRUE(file.Reads(kBlock));
  }
}

TEST_F(FetchTest, BeyondTheServersCopyThereAreZeros) {
  File& file = Open(1000);
  file.source.SetContent("short");
  EXPECT_TRUE(Holds(file.TryRead({0, 1000}), "short" + std::string(995, '\0')));
}

TEST_F(FetchTest, IgnoresBytesItDidNotAskFor) {
  File& file = Open(2 * kMiB);
  file.source.SetHook([&](Range range, auto&, IFetchCallback& sink) {
    std::string all(2 * kMiB, 'x');
    all.replace(range.begin, range.length(), file.OnServer(range));
    EXPECT_EQ(sink.FetchWrite(0, all.data(), 100, nullptr), AERROR::SUCCESS);
    EXPECT_EQ(sink.FetchWrite(100, all.data() + 100, all.size() - 100, nullptr), AERROR::SUCCESS);
    return AERROR::SUCCESS;
  });
  EXPECT_TRUE(file.Reads(kBlock));
  EXPECT_TRUE(file.Reads({0, 100}));
  EXPECT_TRUE(file.Reads({2 * kMiB - 100, 2 * kMiB}));
  EXPECT_TRUE(test::Eventually([&] { return file.source.running() == 0; }));
}

TEST_F(FetchTest, FollowsAFileThatGrewOnTheServer) {
  File& file = Open(5);
  file.source.SetContent("first second");
  char buffer[12];
  _READDATA request = {.buffer = buffer, .length = 12, .file_size = 12, .fetch = &file.source};
  ASSERT_EQ(file.object->Read(&request), AERROR::SUCCESS);
  EXPECT_EQ(std::string(buffer, request.done), "first second");
}

TEST_F(FetchTest, ReadersOfOneSectorShareAFetchAndItsFailure) {
  File& file = Open(2 * kMiB);
  std::atomic<bool> fail = false;
  file.source.SetHook([&](Range, auto&, auto&) {
    EXPECT_TRUE(test::Eventually([&] { return fail.load(); }));
    return AERROR::SOCK_TIMEOUT;
  });
  auto first = StartWaitingRead(file, kBlock);
  auto second = StartWaitingRead(file, {kBlock.end, kBlock.end + 10});
  fail = true;
  EXPECT_EQ(first.get().code, AERROR::SOCK_TIMEOUT);
  EXPECT_EQ(second.get().code, AERROR::SOCK_TIMEOUT);
  EXPECT_EQ(file.source.requests().size(), 1);
}

TEST_F(FetchTest, AClosedReaderLeavesAtOnceAndBreaksNoOther) {
  File& file = Open(2 * kMiB);
  Stick(file);
  const auto handle = std::make_shared<_FS_HANDLE>();
  auto first = StartWaitingRead(file, kBlock, handle);
  auto second = StartWaitingRead(file, kBlock);
  handle->SetClose();
  EXPECT_EQ(first.get().code, AERROR::INVALID_HANDLE);
  Unstick();
  EXPECT_TRUE(Holds(second.get(), file.OnServer(kBlock)));
  EXPECT_EQ(file.source.requests().size(), 1);
  EXPECT_EQ(file.TryRead(kBlock, handle).code, AERROR::INVALID_HANDLE);
}

TEST_F(FetchTest, SilenceEndsAReadAndTheNextOneDoesNotJoinTheStuckFetch) {
  File& file = Open(2 * kMiB);
  Stick(file);
  EXPECT_EQ(file.TryRead(kBlock, {}, 50).code, AERROR::TIMEDOUT);
  file.source.SetDelay(30ms);
  EXPECT_TRUE(Holds(file.TryRead(kBlock, {}, 20'000), file.OnServer(kBlock)));
}

// The line may be slow, and other files have their turn, also those that were asked for later.
TEST_F(FetchTest, AReadWaitsAsLongAsAnythingComes) {
  constexpr long long kSilenceMs = 300;
  File& behind = Open(2 * kMiB);
  Stick(behind);
  auto read = std::async([&] { return behind.TryRead(kBlock, {}, kSilenceMs); });
  ASSERT_TRUE(test::Eventually([&] { return behind.source.running() == 1; }));

  std::atomic<bool> comes = true;
  File& slow = Open(2 * kMiB);
  slow.source.SetHook([&](Range range, auto&, auto& sink) {
    for (; comes; std::this_thread::sleep_for(10ms)) {
      slow.source.Deliver({range.begin, range.begin + 1}, sink);
      ++range.begin;
    }
    return slow.source.Deliver(range, sink);
  });
  auto other = std::async([&] { return slow.TryRead(kBlock, {}, kSilenceMs); });
  std::this_thread::sleep_for(std::chrono::milliseconds(2 * kSilenceMs));
  EXPECT_EQ(read.wait_for(0s), std::future_status::timeout);
  comes = false;
  EXPECT_TRUE(Holds(other.get(), slow.OnServer(kBlock)));
  EXPECT_EQ(read.get().code, AERROR::TIMEDOUT);
}

// Of an answer that may be a page in the file's place the first pieces are kept back.
TEST_F(FetchTest, AReadWaitsForBytesThatOnlyShowThatTheyCome) {
  File& file = Open(2 * kMiB);
  file.source.SetHook([&](Range range, auto&, IFetchCallback& sink) {
    for (int i = 0; i < 60; ++i, std::this_thread::sleep_for(10ms))
      EXPECT_EQ(sink.FetchWrite(range.begin, nullptr, 0, nullptr), AERROR::SUCCESS);
    return file.source.Deliver(range, sink);
  });
  EXPECT_TRUE(Holds(file.TryRead(kBlock, {}, 300), file.OnServer(kBlock)));
}

TEST_F(FetchTest, OnASlowLineOnePartComesAfterTheOther) {
  File& first = Open(128 * kKiB);
  first.source.SetDelay(1100ms);  // What it shows of the line.
  ASSERT_TRUE(first.Reads({0, 128 * kKiB}));

  File& file = Open(8 * kMiB);
  Stick(file);
  const Range parts[] = {{0, kMiB}, {kMiB, 2 * kMiB}, {2 * kMiB, 3 * kMiB}};
  std::vector<std::future<File::Result>> reads;
  for (const Range part : parts) reads.push_back(StartWaitingRead(file, part));
  EXPECT_THAT(file.source.requests(), testing::ElementsAre(parts[0]));
  EXPECT_EQ(queue_.size(), 0);
  auto elsewhere = StartWaitingRead(file, {6 * kMiB, 7 * kMiB});
  EXPECT_EQ(file.source.requests().size(), 2);
  Unstick();
  for (size_t i = 0; i < reads.size(); ++i)
    EXPECT_TRUE(Holds(reads[i].get(), file.OnServer(parts[i])));
  EXPECT_TRUE(Holds(elsewhere.get(), file.OnServer({6 * kMiB, 7 * kMiB})));
}

TEST_F(FetchTest, AReadReturnsWithItsOwnPieceOfALongRange) {
  File& file = Open(kMiB);
  std::atomic<bool> returned = false;
  file.source.SetHook([&](Range range, auto&, auto& sink) {
    file.source.Deliver({0, 100}, sink);
    EXPECT_TRUE(test::Eventually([&] { return returned.load(); }));
    return file.source.Deliver({100, range.end}, sink);
  });
  EXPECT_TRUE(file.Reads({0, 100}));
  returned = true;
  file.object->Close(true);
}

TEST_F(FetchTest, ClosingAndDetachingCancelFetchesAndWaitForThem) {
  for (const bool detach : {false, true}) {
    File& file = Open(2 * kMiB);
    file.source.SetHook([&](Range, _FS_HANDLE& handle, auto&) -> std::optional<AERROR> {
      file.source.SetHook(nullptr);
      EXPECT_TRUE(test::Eventually([&] { return !handle.IsOpened(); }));
      std::this_thread::sleep_for(50ms);
      file.source.SetContent("ended");
      return AERROR::READ_CANCELED;
    });
    auto reader = StartWaitingRead(file, kBlock);
    if (detach) {
      EXPECT_EQ(SetMode(file, kCacheDetached), AERROR::SUCCESS);
    } else {
      file.object->Close(false);
    }
    EXPECT_TRUE(*file.source.content() == "ended");
    // A detached object goes on serving its readers.
    EXPECT_EQ(reader.get().code, detach ? AERROR::SUCCESS : AERROR::CACHE_NOT_OPENED);
  }
}

TEST_F(FetchTest, ASourceMayCloseTheObjectFromItsOwnFetch) {
  File& file = Open(100);
  file.source.SetHook([&](Range, auto&, auto&) {
    file.object->Close(true);
    return AERROR::FAILED;
  });
  EXPECT_EQ(file.TryRead({0, 100}).code, AERROR::CACHE_NOT_OPENED);
  EXPECT_TRUE(test::Eventually([&] { return file.source.running() == 0; }));
}

TEST_F(FetchTest, FillingCanBeCancelledAndTakenUpAgain) {
  File& file = Open(40 * kMiB, kCacheWrite);
  // Out of reach of the first downloads, which on a fast link are up to 32 MiB long.
  Stick(file, {39 * kMiB, kAnyFile.end});
  const auto handle = std::make_shared<_FS_HANDLE>();
  auto fill = std::async([&] { return file.object->FillEmptySectors(&file.source, handle); });
  EXPECT_TRUE(test::Eventually([&] { return file.object->GetCachedBytes() >= 4 * kMiB; }));
  handle->SetClose();
  EXPECT_EQ(fill.get(), AERROR::INVALID_HANDLE);
  EXPECT_EQ(file.object->FillEmptySectors(&file.source, {}, 30), AERROR::TIMEDOUT);
  EXPECT_EQ(file.object->FillEmptySectors(nullptr), AERROR::FILE_READ_FAILED);

  Unstick();
  EXPECT_EQ(file.object->FillEmptySectors(&file.source), AERROR::SUCCESS);
  EXPECT_TRUE(Holds(file.TryReadOffline({0, 40 * kMiB}), *file.source.content()));
}

TEST_F(FetchTest, StuckFetchesHoldUpOnlyThoseWhoNeedTheirBytes) {
  UseRealQueue();
  File& slow = Open(16 * kMiB);
  Stick(slow, {640 * kKiB, 8 * kMiB});
  ASSERT_TRUE(slow.Reads({0, 640 * kKiB}));
  ASSERT_TRUE(slow.Reads({512 * kKiB, 640 * kKiB}));
  // Its read-ahead now fills the data queue.
  ASSERT_TRUE(test::Eventually([&] { return slow.source.running() == 2; }));

  std::vector<File*> others;
  for (int i = 0; i < 64; ++i) others.push_back(&Open(kMiB));
  std::vector<std::jthread> readers;
  for (File* file : others) {
    readers.emplace_back([file] { EXPECT_TRUE(file->ReadsInOrder({0, kMiB})); });
  }
  for (int i = 0; i < 16; ++i) {
    readers.emplace_back([&] { EXPECT_TRUE(slow.ReadsInOrder({8 * kMiB, 16 * kMiB})); });
  }
  readers.clear();
  EXPECT_GE(slow.source.running(), 2);
  EXPECT_LE(slow.source.bytes_requested(), 10 * kMiB);
}

}  // namespace
}  // namespace cache
