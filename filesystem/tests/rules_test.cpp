// The tables and rules of the engine that need no mount.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filesystem/base/exact_path.h"
#include "filesystem/base/office_rules.h"
#include "filesystem/base/settings.h"
#include "filesystem/engine/lock_table.h"
#include "filesystem/engine/negative_cache.h"
#include "filesystem/engine/quota_monitor.h"
#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;

TEST(ExactPath, HasOneSpelling) {
  const std::pair<const char*, const char*> cases[] = {
      {"/Docs/Report.TXT", "docs/report.txt"},
      {"//", ""},
      {nullptr, ""},
      {"a\\b", "a/b"},
      {"/a/./b/../c/", "a/c"},
      {"/../x", "x"},
      {"Ä/a..b", "ä/a..b"},
  };
  for (const auto& [path, exact] : cases) EXPECT_EQ(ToExactPath(path), exact);
  EXPECT_EQ(ToExactPath("/Docs//Ä", /*keep_case=*/true), "Docs/Ä");
  EXPECT_EQ(ToExactPath(L"/Docs/x/../Ä"), "docs/ä");
  EXPECT_EQ(GetObjectName(L"a/b\\Ä", L"\\/"), L"Ä");
  EXPECT_EQ(GetObjectName("abc", "/"), "abc");
}

TEST(ExactPath, OnlyTheRootsBookkeepingFoldersAreHidden) {
  for (const char* path : {".Trashes", ".trashes/501", ".fseventsd"}) {
    EXPECT_TRUE(IsHiddenMountPath(path)) << path;
  }
  for (const char* path : {".trashesx", "a/.trashes", ".trash", ""}) {
    EXPECT_FALSE(IsHiddenMountPath(path)) << path;
  }
}

void Record(NegativeCache& cache, const std::string& path) {
  cache.RecordNotFound(path, cache.Generation(), {});
}

TEST(NegativeCache, ForgetsByPathByFolderAndByAge) {
  NegativeCache cache;
  for (const char* path : {"a", "ab", "a/b", "a/b/c", "x"}) Record(cache, path);
  cache.InvalidateChildren("a");
  cache.InvalidateExact("x");
  for (const char* path : {"a/b", "a/b/c", "x"}) EXPECT_FALSE(cache.IsMissing(path)) << path;
  EXPECT_TRUE(cache.IsMissing("a") && cache.IsMissing("ab"));
  platform::AdvanceClockForTest(NegativeCache::kTimeToLive);
  EXPECT_FALSE(cache.IsMissing("a"));
}

TEST(NegativeCache, DoesNotRecordALookupThatACreationOvertook) {
  NegativeCache cache;
  const unsigned long long before_lookup = cache.Generation();
  cache.InvalidateExact("new");
  cache.RecordNotFound("new", before_lookup, {});
  EXPECT_FALSE(cache.IsMissing("new"));
}

TEST(NegativeCache, DropsTheOldestWhenFull) {
  NegativeCache cache;
  Record(cache, "oldest");
  for (size_t i = 0; i < NegativeCache::kCapacity; ++i) Record(cache, std::to_string(i));
  EXPECT_FALSE(cache.IsMissing("oldest"));
  EXPECT_TRUE(cache.IsMissing(std::to_string(NegativeCache::kCapacity - 1)));
}

TEST(LockTable, KnowsWhoMayUnlock) {
  LockTable locks;
  EXPECT_EQ(locks.ToJson(), R"({"files":null,"number_of_files":0})");
  locks.Lock("docs/a", "", true);
  EXPECT_EQ(locks.CheckPathNotLocked("docs/a", false), AERROR::SUCCESS);
  EXPECT_EQ(locks.CheckPathNotLocked("docs/a", true), AERROR::ACCESS_VIOLATION);
  EXPECT_EQ(locks.IsLockedFileInFolder("docs", true), AERROR::ACCESS_VIOLATION);
  EXPECT_EQ(locks.IsLockedFileInFolder("docs", false), AERROR::SUCCESS);
  EXPECT_EQ(locks.IsLockedFileInFolder("doc", true), AERROR::SUCCESS);
  EXPECT_EQ(locks.IsLockedFileInFolder("docs/a", true), AERROR::SUCCESS);

  locks.Lock("docs/a", "Kim", false);
  EXPECT_EQ(locks.ToJson(), R"({"files":[{"by_self":false,"operated_by":"Kim","path":"docs/a"}],)"
                            R"("number_of_files":1})");
  EXPECT_EQ(locks.Unlock("docs/a", /*by_self=*/true, /*force=*/false), AERROR::ACCESS_DENIED);
  EXPECT_EQ(locks.Unlock("docs/a", /*by_self=*/true, /*force=*/true), AERROR::SUCCESS);
  EXPECT_EQ(locks.Unlock("docs/a", /*by_self=*/false, /*force=*/false), AERROR::FILE_NOT_FOUND);
}

TEST(OfficeRules, RecognisesOwnerFiles) {
  using namespace MSOfficeHelper;
  EXPECT_EQ(GetOfficeTempFileName("dir/report.docx", OwnerName::kWhole), "dir/~$report.docx");
  EXPECT_EQ(GetOfficeTempFileName("dir/report.docx", OwnerName::kWithoutTwo), "dir/~$port.docx");
  EXPECT_EQ(GetOfficeTempFileName("dir/report.docx", OwnerName::kWithoutSix), "dir/~$.docx");
  EXPECT_EQ(GetOfficeTempFileName("a.doc", OwnerName::kWithoutTwo), "");
  EXPECT_EQ(GetOfficeTempFileName("long folder/a.doc", OwnerName::kWithoutSix), "long folder/~$");

  const struct {
    const char *process, *path;
    long long size;
    bool is_owner_file;
  } writes[] = {
      {"Microsoft Word", "a/~$r.DOCX", 162, true},
      {"microsoft word", "a/~$r.docx", 165, false},
      {"microsoft excel", "~$b.xlsx", 165, true},
      {"microsoft excel", "~$r.docx", 162, false},
      {"fskit", "~$s.pptx", 165, true},
      {"vim", "~$r.docx", 162, false},
      {"microsoft word", "a/x~$r.docx", 162, false},
  };
  for (const auto& [process, path, size, is_owner_file] : writes) {
    EXPECT_EQ(IsOfficeLockFileWrite(process, path, size), is_owner_file) << process << " " << path;
  }
}

TEST(Quota, IsLowByShareOnSmallStorageAndByAmountOnLarge) {
  constexpr unsigned long long kGiB = 1ULL << 30;
  EXPECT_TRUE(ShouldNotifyLowQuota(100 * kGiB, 95 * kGiB));
  EXPECT_FALSE(ShouldNotifyLowQuota(100 * kGiB, 94 * kGiB));
  EXPECT_FALSE(ShouldNotifyLowQuota(10 * kGiB, 8 * kGiB));
  EXPECT_TRUE(ShouldNotifyLowQuota(10 * kGiB, 11 * kGiB));
  EXPECT_TRUE(ShouldNotifyLowQuota(2048 * kGiB, 2008 * kGiB));
  EXPECT_FALSE(ShouldNotifyLowQuota(2048 * kGiB, 1988 * kGiB));
  EXPECT_FALSE(ShouldNotifyLowQuota(0, 0));
}

TEST(Settings, ComeFromTheIniFileAndThenFromJson) {
  const test::TempDir folder;
  test::WriteFile(folder / "tsfs.ini",
                  "[filesystem]\nop_timeout=45000\nrealtime_buffer_limit=-1\n"
                  "simultaneous_background_upload=99\n");
  Config config(folder / "tsfs.ini", 2);
  EXPECT_EQ(config.Get().fstimeout, 45'000u);
  EXPECT_EQ(config.Get().realtime_buffer_limit, 4'294'967'295u);
  EXPECT_EQ(config.Get().upload_retry_count, 2u);
  EXPECT_EQ(config.worker_count(), 8);

  EXPECT_EQ(
      config.Parse(R"({"fs": {"timeout": 30000, "fetch": {"sync": "7000"}, "callback": true}})"),
      AERROR::SUCCESS);
  EXPECT_EQ(config.Parse(R"({"fs": {"timeout": 1, "callback": []}})"), AERROR::JSON_PARSE_FAILED);
  EXPECT_EQ(config.Parse("{"), AERROR::JSON_PARSE_FAILED);
  const _FS_SETTINGS settings = config.Get();
  EXPECT_EQ(settings.fstimeout, 30'000u);
  EXPECT_EQ(settings.fetchsync, 7'000u);
  EXPECT_EQ(settings.callback_interval, 0u);
  EXPECT_EQ(settings.fetchasync, 120'000u);
}

TEST(Settings, ZeroIsTheDefaultOfWhatCannotBeZero) {
  const test::TempDir folder;
  test::WriteFile(folder / "tsfs.ini",
                  "[filesystem]\nupload_drain_timeout=0\nupload_cancel_timeout=0\n");
  Config config(folder / "tsfs.ini", 2);
  ASSERT_EQ(config.Parse(R"({"fs": {"samepar_settle_cap": 0, "upload_retry_backoff": 0}})"),
            AERROR::SUCCESS);
  const _FS_SETTINGS settings = config.Get();
  EXPECT_EQ(settings.upload_drain_timeout, 120'000u);
  EXPECT_EQ(settings.samepar_settle_cap, 240'000u);
  EXPECT_EQ(settings.upload_retry_backoff, 5'000u);
  EXPECT_EQ(settings.upload_cancel_timeout, 0u) << "means no limit";
}

}  // namespace
