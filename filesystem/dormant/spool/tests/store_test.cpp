// The spool's folder, without a drive.
#include <sys/stat.h>

#include <atomic>
#include <thread>

#include "filesystem/dormant/spool/ahead.h"
#include "filesystem/dormant/spool/config.h"
#include "filesystem/dormant/spool/identity.h"
#include "filesystem/dormant/spool/removal.h"
#include "filesystem/dormant/spool/rename.h"
#include "filesystem/dormant/spool/replays.h"
#include "filesystem/dormant/spool/supersede.h"
#include "filesystem/dormant/spool/tests/spool_support.h"
#include "platform/disk.h"

namespace test {
namespace {

using namespace tsspool;
using testing::ElementsAre;
using testing::IsEmpty;

class SpoolStore : public testing::Test {
 protected:
  std::string Add(const std::string& path, const std::string& content, unsigned long long seq = 1,
                  const std::string& session = "earlier") {
    return Spool(dir, Version(path, content, seq, session), content);
  }

  const TempDir temp;
  const std::string dir = temp / "new/spool";
};

TEST_F(SpoolStore, AnEntryHasItsFixedFormAndIsPrivate) {
  const Entry entry{"/d/a", "a", "v", 2, "FAILED", AERROR::FAILED, true, true, 7, 8,
                    9,      "s", "r", 3, 4};
  const EntryFiles files(dir, Spool(dir, entry, "hi"));
  JsonObject record(ReadFile(files.sidecar));
  EXPECT_NEAR(record.NumberAt("spooled_at"), time(nullptr), 60);
  EXPECT_NE(record.TextAt("boot_id"), "");
  record.Remove("spooled_at");
  record.Remove("boot_id");
  EXPECT_EQ(record.ToText(),
            R"({"base_exists":true,"base_mtime":8,"base_size":7,"content_at_ms":9,)"
            R"("last_error":"FAILED","last_error_code":1,"name":"a","remote_path":"/d/a",)"
            R"("replay_of":"r","resume_attempts":3,"schema":1,"seq":4,"session":"s","size":2,)"
            R"("volume_key":"v"})");
  EXPECT_THAT(JsonObject(BuildSidecarText({.last_error_code = AERROR::FAILED}, "")).GetKeys(),
              ElementsAre("name", "remote_path", "schema", "size", "spooled_at", "volume_key"));
  for (const std::string& path : {dir, files.sidecar, files.payload}) {
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 077, 0u) << path;
  }
}

TEST_F(SpoolStore, AFailedWriteLeavesNeitherFileNorReservation) {
  const std::pair<AERROR, AERROR> cases[] = {{AERROR::FILE_WRITE_FAILED, AERROR::FILE_WRITE_FAILED},
                                             {AERROR::SUCCESS, AERROR::SAVE_FAILED}};
  for (const auto& [saved, expected] : cases) {
    ASSERT_TRUE(ReserveRoom(dir, 5, 5));
    const auto save_half = [&, saved = saved](const std::string& partial) {
      WriteFile(partial, "wh");
      return saved;
    };
    EXPECT_EQ(Write(dir, Version("/a", "whole"), save_half, nullptr, 5), expected);
    EXPECT_THAT(ListFiles(dir), IsEmpty());
    EXPECT_EQ(ReservedBytes(), 0);
  }
  WriteFile(temp / "file", "");
  EXPECT_EQ(Write(temp / "file/spool", Version("/a", ""), {}, nullptr, 0),
            AERROR::FOLDER_CREATION_FAILED);
}

TEST_F(SpoolStore, AGrowingPayloadAndItsReservationCountOnce) {
  ASSERT_TRUE(ReserveRoom(dir, 50, 100));
  const auto expect_free = [&](long long bytes) {
    EXPECT_TRUE(HasRoom(dir, bytes, 100)) << bytes;
    EXPECT_FALSE(HasRoom(dir, bytes + 1, 100)) << bytes;
  };
  expect_free(50);
  const auto save = [&](const std::string& partial) {
    WriteFile(partial, std::string(10, 'x'));
    expect_free(50);
    WriteFile(partial, std::string(70, 'x'));
    expect_free(30);
    BeginResume(1000);
    expect_free(100);
    EndResume(1001);
    expect_free(30);
    return AERROR::FAILED;
  };
  Write(dir, Version("/a", ""), save, nullptr, 50);
  expect_free(100);
}

TEST_F(SpoolStore, WritersSideBySideStayUnderTheCap) {
  const std::string content(10'000, 'x');
  std::atomic<int> written = 0;
  std::vector<std::jthread> writers(8);
  for (std::jthread& writer : writers) {
    writer = std::jthread([&] {
      const auto save = [&](const std::string& partial) {
        WriteFile(partial, content);
        return AERROR::SUCCESS;
      };
      while (ReserveRoom(dir, content.size(), 125'000)) {
        written += Write(dir, Version("/a", content), save, nullptr, content.size()) == 0;
      }
    });
  }
  writers.clear();
  EXPECT_EQ(written, 12);
  EXPECT_EQ(ReservedBytes(), 0);
}

TEST_F(SpoolStore, OnlyOlderSavesOfThePathInTheSameMountAreSuperseded) {
  Add("/a", "old", 5);
  const std::string newer = Add("/a", "newer", 9);
  Add("/a", "newest", 10);
  Add("/a", "other mount", 1, "another");
  Add("/a/b", "below", 1);
  Entry replay = Version("/a", "", 0);
  replay.replay_of = "something";
  EXPECT_EQ(RemoveSuperseded(dir, replay, "", nullptr), 0);
  EXPECT_EQ(SupersededBytes(dir, Version("/a", "", 4)), 0);
  EXPECT_GT(SupersededBytes(dir, Version("/a", "", 5)), 3);
  EXPECT_EQ(RemoveSuperseded(dir, Version("/a", "", 9), newer, nullptr), 1);
  EXPECT_THAT(Entries(dir), ElementsAre("/a/b=below", "/a=newer", "/a=newest", "/a=other mount"));
}

TEST_F(SpoolStore, ARenameCarriesEntriesAndReplaysAndRetiresTheTargets) {
  InOwnProcess([&] {
    const std::string below = Add("/a/sub/x", "below");
    EXPECT_FALSE(RegisterReplay("/a/sub/x", below, 1, 0));
    ASSERT_TRUE(Configure(dir, kVolume, 0, 0));
    ASSERT_TRUE(RegisterReplay("/a/sub/x", below, 1, 0));
    ASSERT_TRUE(RegisterReplay("/b/y", Add("/b/y", "replaced"), 1, 0));
    Add("/a", "itself");
    Add("/ab", "sibling");
    WriteFile(dir + "/broken.json", "{");

    EXPECT_EQ(RenameRemotePath(dir, "/a", "/b"), 2);
    EXPECT_THAT(Entries(dir), ElementsAre("/ab=sibling", "/b/sub/x=below", "/b=itself"));
    EXPECT_THAT(Entries(dir, "name"), testing::Contains("/b=b"));
    EXPECT_THAT(Entries(ForgottenDir(dir)), ElementsAre("/b/y=replaced"));
    EXPECT_TRUE(PeekReplay("/b/sub/x", nullptr, kAnyJob));
    EXPECT_FALSE(PeekReplay("/a/sub/x", nullptr, kAnyJob));
    EXPECT_FALSE(PeekReplay("/b/y", nullptr, kAnyJob));

    Add("/B/new", "under the new capitals already");
    ASSERT_TRUE(RegisterReplay("/B/new", Add("/B/new", "later"), 1, 0));
    EXPECT_EQ(RenameRemotePath(dir, "/b", "/B"), 2);
    EXPECT_THAT(Entries(ForgottenDir(dir)), ElementsAre("/b/y=replaced"));
    EXPECT_TRUE(PeekReplay("/B/new", nullptr, kAnyJob));
  });
}

TEST_F(SpoolStore, AReplayBelongsToLaterJobsUntilItIsTaken) {
  InOwnProcess([&] {
    ASSERT_TRUE(Configure(dir, kVolume, 1, 1));
    const std::string session = SessionId();
    EXPECT_TRUE(Configure(dir, kVolume, 1, 1));
    EXPECT_FALSE(Configure(dir, kVolume, 2, 1));
    EXPECT_EQ(SessionId(), session);

    const std::string first = Add("/a", "1"), second = Add("/a", "2");
    const unsigned long long earlier_job = NextSeq();
    ASSERT_TRUE(RegisterReplay("/a", first, 1, -3));
    EXPECT_FALSE(RegisterReplay("/a", second, 1, 0));
    EXPECT_FALSE(AbandonReplay("/a", second));
    EXPECT_FALSE(TakeReplay("/a", nullptr, earlier_job));
    EXPECT_TRUE(PeekReplay("/a", nullptr, NextSeq()));
    EXPECT_FALSE(TakeCancelledReplay("/a", nullptr));

    EXPECT_EQ(CancelRemotePath(dir, "/a", nullptr), 2);
    Replay replay;
    EXPECT_TRUE(TakeCancelledReplay("/a", &replay));
    EXPECT_EQ(replay.attempts, 0);
    EXPECT_FALSE(RegisterReplay("/a", second, 1, 0));
    EXPECT_TRUE(RemoveAnywhere(dir, first));
    EXPECT_THAT(Entries(ForgottenDir(dir)), ElementsAre("/a=2"));
  });
}

TEST_F(SpoolStore, ACloseTimeRecordHoldsTheWholeVersionOrNothing) {
  const struct {
    const char* source;
    int limit;
    std::optional<long long> free_space;
    AERROR committed;
  } cases[] = {{"whole and more", 1, {}, AERROR::SUCCESS},
               {"who", 1, {}, AERROR::FAILED},
               {"whole", 0, {}, AERROR::FAILED},
               {"whole", 1, 0, AERROR::CANCEL}};
  for (const auto& [source, limit, free_space, committed] : cases) {
    WriteFile(temp / "source", source);
    std::string uuid;
    bool has_payload = false;
    platform::SetFreeSpaceForTest(free_space);
    BeginAhead(dir, Version("/a", "whole"), temp / "source", limit, &uuid, &has_payload);
    platform::SetFreeSpaceForTest(std::nullopt);
    WriteFile(temp / "source", "changed since");
    EXPECT_EQ(has_payload, committed == AERROR::SUCCESS) << source;
    if (has_payload) {
      EXPECT_EQ(CommitAhead(dir, uuid, 4), AERROR::RETRY);
    }
    EXPECT_EQ(CommitAhead(dir, uuid, 5), committed) << source;
    DropAhead(dir, uuid);
    EXPECT_THAT(ListFiles(AheadDir(dir)), IsEmpty());
    EXPECT_EQ(AheadPayloadCount(), 0);
  }
  EXPECT_THAT(Entries(dir), ElementsAre("/a=whole"));
}

}  // namespace
}  // namespace test
