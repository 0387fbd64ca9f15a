// Local changes, and the objects' keys and modes.
#include <unistd.h>

#include <climits>
#include <filesystem>

#include "cache/tests/fixture.h"

namespace cache {
namespace {

using WriteTest = CacheTest;

std::string Zeros(size_t count) { return std::string(count, '\0'); }

TEST_F(WriteTest, APartOfAMissingSectorIsWrittenWithoutLosingTheRest) {
  File& file = Open(1000, kCacheWrite);
  ASSERT_EQ(file.Write(100, "new"), AERROR::SUCCESS);
  EXPECT_TRUE(Holds(file.TryRead({100, 103}), "new"));
  EXPECT_THAT(file.source.requests(), testing::IsEmpty());
  EXPECT_FALSE(file.IsCached({99, 103}));
  EXPECT_TRUE(Holds(file.TryRead({0, 1000}), file.OnServer({0, 1000}).replace(100, 3, "new")));
}

TEST_F(WriteTest, AFetchUnderWayUndoesNeitherAWriteNorATruncation) {
  File& file = Open(1000, kCacheWrite);
  Stick(file);
  auto reader = StartWaitingRead(file, {0, 1000});
  ASSERT_EQ(file.Write(100, "new"), AERROR::SUCCESS);
  ASSERT_EQ(file.object->Truncate(500), AERROR::SUCCESS);
  ASSERT_EQ(file.object->Truncate(900), AERROR::SUCCESS);
  Unstick();
  EXPECT_TRUE(Holds(reader.get(), file.OnServer({0, 500}).replace(100, 3, "new") + Zeros(400)));
}

TEST_F(WriteTest, AFetchFromBeforeTheUploadBringsNoOldContentBack) {
  Restart(kMiB);
  File& file = Open(1000, kCacheWrite);
  Stick(file);
  auto reader = StartWaitingRead(file, {0, 1000});
  ASSERT_EQ(file.Write(0, std::string(1000, 'n')), AERROR::SUCCESS);
  EXPECT_TRUE(Holds(reader.get(), std::string(1000, 'n')));
  ASSERT_EQ(SetMode(file, kCacheRead), AERROR::SUCCESS);
  ASSERT_TRUE(Open(2 * kMiB).ReadsInOrder({0, 2 * kMiB}));
  ASSERT_FALSE(file.IsCached({0, 1}));
  Unstick();
  ASSERT_TRUE(test::Eventually([&] { return file.source.running() == 0; }));
  EXPECT_FALSE(file.IsCached({0, 1}));
}

TEST_F(WriteTest, WhatWasCutOffIsNeverFetched) {
  File& file = Open(kMiB, kCacheWrite);
  ASSERT_EQ(file.object->Truncate(10), AERROR::SUCCESS);
  ASSERT_EQ(file.object->Truncate(kMiB), AERROR::SUCCESS);
  EXPECT_TRUE(Holds(file.TryRead({0, kMiB}), file.OnServer({0, 10}) + Zeros(kMiB - 10)));
  EXPECT_THAT(file.source.requests(), testing::ElementsAre(Range{0, 10}));
}

TEST_F(WriteTest, EveryWayOfGrowingAddsZerosThatNeedNoServer) {
  File& file = Open(0);
  EXPECT_EQ(file.Write(0, "a"), AERROR::CACHE_INVALID_OPEN_MODE);
  ASSERT_EQ(cache_->SetCacheMode(file.object, kCacheWrite, 10, nullptr), AERROR::SUCCESS);
  ASSERT_EQ(file.Write(20, "a"), AERROR::SUCCESS);
  ASSERT_EQ(file.object->Truncate(30), AERROR::SUCCESS);
  ASSERT_EQ(cache_->SetCacheMode(file.object, kCacheWrite, 40, nullptr), AERROR::SUCCESS);
  // A slower writer comes with the size it saw.
  ASSERT_EQ(cache_->SetCacheMode(file.object, kCacheWrite, 5, nullptr), AERROR::SUCCESS);
  const std::string expected = Zeros(20) + "a" + Zeros(19);
  EXPECT_TRUE(Holds(file.TryReadOffline({0, 100}), expected));
  EXPECT_EQ(test::ReadFile(file.CompletePath()), expected);
}

TEST_F(WriteTest, AHugeFileCostsOnlyWhatIsWritten) {
  constexpr long long kSize = 100 * 1024 * kMiB;
  File& file = Open(0, kCacheWrite);
  ASSERT_EQ(file.Write(kSize - 3, "end"), AERROR::SUCCESS);
  EXPECT_TRUE(Holds(file.TryReadOffline({kSize - 5, kSize}), Zeros(2) + "end"));
  EXPECT_EQ(file.object->GetCachedBytes(), 3);
  EXPECT_LT(BytesOnDisk(), kMiB);
  EXPECT_EQ(file.Write(LLONG_MAX - 1, "end"), AERROR::INVALID_PARAMETER);
  EXPECT_EQ(file.object->Truncate(-1), AERROR::INVALID_PARAMETER);
}

TEST_F(WriteTest, OnlyCompleteWritableContentHasAPathAndALinkToItOutlivesTheObject) {
  File& file = Open(kMiB);
  ASSERT_TRUE(file.Reads({0, 100}));
  ASSERT_EQ(SetMode(file, kCacheWrite), AERROR::SUCCESS);
  EXPECT_TRUE(file.IsCached({0, 100}));
  EXPECT_EQ(file.CompletePath(), "");
  ASSERT_EQ(file.object->FillEmptySectors(&file.source), AERROR::SUCCESS);
  ASSERT_EQ(SetMode(file, kCacheRead), AERROR::SUCCESS);
  EXPECT_EQ(file.CompletePath(), "");
  ASSERT_EQ(SetMode(file, kCacheWrite), AERROR::SUCCESS);

  std::string path = file.CompletePath();
  EXPECT_FALSE(file.object->GetCompleteFilePath(std::string(path).data(), path.size()));
  const std::string kept = folder_ / "kept";
  ASSERT_EQ(link(path.c_str(), kept.c_str()), 0);
  ASSERT_EQ(cache_->Rehash(file.object->GetHashIndex(), "other", "name"), AERROR::SUCCESS);
  file.object->Close(true);
  EXPECT_FALSE(test::Exists(path));
  EXPECT_TRUE(test::ReadFile(kept) == *file.source.content());
  EXPECT_EQ(file.Write(0, "late"), AERROR::CACHE_NOT_OPENED);
}

TEST_F(WriteTest, UnsentFilesOutliveTheCacheAndTheNextOneLeavesThemAlone) {
  File& before = Open(0, kCacheWrite);
  ASSERT_EQ(before.Write(0, "unsent"), AERROR::SUCCESS);
  const std::string path = before.CompletePath();
  Restart(kMiB);
  before.object.reset();
  ASSERT_EQ(Open(0, kCacheWrite).Write(0, "others"), AERROR::SUCCESS);
  EXPECT_EQ(test::ReadFile(path), "unsent");
}

TEST_F(WriteTest, ManyFilesNeedFewDescriptors) {
  std::vector<File*> files;
  for (int i = 0; i < 600; ++i) {
    files.push_back(&Open(0, kCacheWrite));
    ASSERT_EQ(files.back()->Write(0, std::to_string(i)), AERROR::SUCCESS);
  }
  for (int i = 0; i < 600; ++i) EXPECT_TRUE(Holds(files[i]->TryRead({0, 9}), std::to_string(i)));
  EXPECT_LT(std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd")), 200);
}

using KeyTest = CacheTest;

TEST_F(KeyTest, AClosedObjectGoesOnUnderItsKeyUnlessItWasRemovedOrIsOutdated) {
  File& file = Open(100);
  const std::string key = file.object->GetHashIndex();
  const auto reopen = [&](bool remove, long long size) {
    file.object->Close(remove);
    EXPECT_EQ(file.TryRead({0, 1}).code, AERROR::CACHE_NOT_OPENED);
    file.object = cache_->Open(key, kCacheRead, size, &file.source);
  };
  ASSERT_TRUE(file.Reads({0, 100}));
  reopen(false, 100);
  EXPECT_TRUE(file.IsCached({0, 100}));
  reopen(false, 99);
  EXPECT_FALSE(file.IsCached({0, 1}));

  ASSERT_EQ(SetMode(file, kCacheWrite), AERROR::SUCCESS);
  ASSERT_EQ(file.Write(0, "unsent"), AERROR::SUCCESS);
  reopen(false, 3);
  EXPECT_EQ(file.object->GetMode(), kCacheWrite);
  EXPECT_TRUE(Holds(file.TryRead({0, 6}), "unsent"));

  const auto removed = file.object;
  reopen(true, 100);
  cache_->Close(removed);
  EXPECT_TRUE(file.Reads({0, 100}));
  EXPECT_EQ(cache_->Open(key, kCacheRead, 100, nullptr), file.object);
}

TEST_F(KeyTest, RehashMovesTheContentAndDeletesWhatWasThere) {
  File& moved = Open(100);
  File& replaced = Open(100);
  ASSERT_TRUE(moved.Reads({0, 100}) && replaced.Reads({0, 100}));
  const std::string from = moved.object->GetHashIndex(), to = replaced.object->GetHashIndex();
  EXPECT_EQ(cache_->Rehash(from, from, "name"), AERROR::SUCCESS);
  EXPECT_EQ(cache_->Rehash(from, to, "name"), AERROR::SUCCESS);
  EXPECT_EQ(cache_->Rehash(from, to, "name"), AERROR::CACHE_NOT_OPENED);
  EXPECT_EQ(replaced.TryRead({0, 1}).code, AERROR::CACHE_NOT_OPENED);
  EXPECT_EQ(cache_->Open(to, kCacheRead, 100, nullptr), moved.object);
  EXPECT_TRUE(Holds(moved.TryReadOffline({0, 100}), moved.OnServer({0, 100})));
}

TEST_F(KeyTest, ADetachedObjectServesOnOffItsKeyAndCanBePutBack) {
  File& file = Open(0, kCacheWrite);
  const std::string key = file.object->GetHashIndex();
  ASSERT_EQ(file.Write(0, "old"), AERROR::SUCCESS);
  ASSERT_EQ(SetMode(file, kCacheDetached), AERROR::SUCCESS);
  ASSERT_EQ(SetMode(file, kCacheWrite), AERROR::SUCCESS);
  ASSERT_EQ(file.Write(3, "er"), AERROR::SUCCESS);
  EXPECT_EQ(file.object->GetHashIndex(), key + "d");
  EXPECT_NE(cache_->Open(key, kCacheRead, 0, nullptr), file.object);
  EXPECT_NE(cache_->Open(key + "d", kCacheRead, 0, nullptr), file.object);

  ASSERT_EQ(cache_->Rehash(file.object->GetHashIndex(), key, "name"), AERROR::SUCCESS);
  EXPECT_EQ(file.object->GetMode(), kCacheWrite);
  EXPECT_TRUE(Holds(file.TryRead({0, 9}), "older"));
}

TEST_F(KeyTest, RefusesBadArguments) {
  ICache_V2* other = nullptr;
  EXPECT_EQ(InitCache((folder_ / "missing").c_str(), kMiB, &other), AERROR::PATH_NOT_FOUND);
  EXPECT_EQ(cache_->Open("key", 'x', 0, nullptr), nullptr);
  EXPECT_EQ(SetMode(Open(0), 'x'), AERROR::CACHE_INVALID_OPEN_MODE);
  EXPECT_EQ(cache_->SetCacheMode(nullptr, kCacheRead, 0, nullptr), AERROR::INVALID_PARAMETER);
}

}  // namespace
}  // namespace cache
