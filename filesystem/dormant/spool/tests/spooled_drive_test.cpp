// A really mounted drive with its spool switched on. Each mount is a process, as in the service.
#include <random>

#include "filesystem/dormant/spool/replays.h"
#include "filesystem/dormant/spool/room.h"
#include "filesystem/dormant/spool/tests/spool_support.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/tests/upload_fixture.h"
#include "platform/mounts.h"
#include "platform/process.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class SpooledDrive : public UploadTest {
 protected:
  // Mounts in a new process, lets `use` work there, and unmounts by force unless that has died.
  void WithMount(const std::function<void()>& use, const DriveOptions& options = {}) {
    InOwnProcess([&] {
      Mount(options);
      auto* file_system = static_cast<FileSystem*>(FS_GetFileSystemImpl(drive.path().c_str()));
      EXPECT_TRUE(file_system->SetSpoolPath(dir.c_str(), kVolume, cap));
      use();
      if (drive.IsMounted()) drive.Unmount(true);
      EXPECT_EQ(tsspool::ReservedBytes(), 0);
      if (HasFailure()) std::cerr << drive.log();
    });
    ASSERT_TRUE(Eventually([&] {
      return !platform::FindMount(drive.path()) || platform::Unmount(drive.path(), true) == 0;
    }));
  }

  // Returns when the kernel has handed us the close.
  void Save(const std::string& path, const std::string& content) {
    WriteFile(drive / path, content);
    EXPECT_TRUE(Eventually([&] { return drive.OpenFiles() == 0; }));
  }
  // By another process, which ends with this one. One that is killed with a file of its own drive
  // open waits for its own answer, and an unmount before the kill would close the file.
  void WriteAndNeverClose(const std::string& path, const std::string& content) {
    const pid_t writer = platform::Spawn(
        "setpriv", {"--pdeathsig", "KILL", "bash", "-ec",
                    R"(exec 1<> "$0"; printf %s "$1"; kill -STOP $$)", drive / path, content});
    int status = 0;
    ASSERT_EQ(waitpid(writer, &status, WUNTRACED), writer);
    EXPECT_TRUE(WIFSTOPPED(status));
  }
  void RefuseUploads() { server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways); }
  std::vector<std::string> Settled() {
    EXPECT_TRUE(drive.Settle());
    return Entries(dir);
  }
  std::vector<std::string> Forgotten() { return Entries(tsspool::ForgottenDir(dir)); }
  size_t CloseTimeRecords() {
    return tsspool::ListFiles(tsspool::AheadDir(dir), tsspool::kIntentSuffix).size();
  }
  // What a resume step does with the spool's only entry.
  std::string RegisterReplay(int attempts = 0) {
    const auto [uuid, entry] = tsspool::ListSidecars(dir).at(0);
    EXPECT_TRUE(tsspool::RegisterReplay(entry.remote_path, uuid, entry.content_at_ms, attempts));
    return uuid;
  }

  const TempDir temp;
  const std::string dir = temp / "spool";
  long long cap = 1 << 20;
};
INSTANTIATE_FOR_KINDS(SpooledDrive, kRealIds, kStoredPaths, kPathIds);

TEST_P(SpooledDrive, AClosedFileSurvivesAKillBeforeItsUpload) {
  const std::string large = RandomBytes(3'000'001);
  server->Put("doc", "on the server");
  server->MakeFolder("sub");
  WithMount([&] {
    TSFSSetPickHoldForTest(1);
    Save("sub/large", large);
    Save("twice", "first");
    Save("twice", "second");
    Save("draft", "edited");
    EXPECT_EQ(Rename("draft", "doc"), 0);
    Save("deleted", "x");
    EXPECT_EQ(Unlink("deleted"), 0);
    Save("half", "closed");
    // A write that no close has followed doesn't touch the closed version.
    WriteAndNeverClose("half", "OPEN");
    EXPECT_EQ(CloseTimeRecords(), 4u);
    EXPECT_THAT(Entries(dir), IsEmpty());
    Die();
  });
  WithMount([&] {
    EXPECT_TRUE(Entries(dir) == (std::vector<std::string>{"/doc=edited", "/half=closed",
                                                          "/sub/large=" + large, "/twice=second"}));
    EXPECT_THAT(Entries(dir, "base_size"),
                ElementsAre("/doc=13", "/half=", "/sub/large=", "/twice="));
    EXPECT_THAT(Entries(dir, "base_mtime"),
                testing::Contains("/doc=" + std::to_string(server->TimeOf("doc"))));
    EXPECT_EQ(CloseTimeRecords(), 0u);
  });
}

TEST_P(SpooledDrive, AKillDuringTheUploadLeavesAnEntryThatAReplaySettles) {
  WithMount([&] {
    WriteAndHold("a", "content");
    EXPECT_TRUE(Eventually([&] { return drive.OpenFiles() == 0; }));
    Die();
  });
  EXPECT_THAT(Entries(dir), ElementsAre("/a=content"));
  WithMount([&] {
    RefuseUploads();
    const std::string original = RegisterReplay(1);
    Save("a", "content");
    EXPECT_THAT(Settled(), ElementsAre("/a=content"));
    EXPECT_THAT(Entries(dir, "replay_of"), ElementsAre("/a=" + original));
    EXPECT_THAT(Entries(dir, "resume_attempts"), ElementsAre("/a=2"));
  });
  WithMount([&] {
    RegisterReplay();
    Save("a", "content");
    ExpectEverywhere({{"a", "content"}});
    EXPECT_THAT(tsspool::ListFiles(dir), IsEmpty());
  });
}

TEST_P(SpooledDrive, AFailedUploadsEntryFollowsVersionsAndNames) {
  server->MakeFolder("sub");
  WithMount([&] {
    RefuseUploads();
    Save("sub/a", "first");
    EXPECT_THAT(Settled(), ElementsAre("/sub/a=first"));
    EXPECT_THAT(Entries(dir, "last_error"), ElementsAre("/sub/a=AERROR::ACCESS_DENIED"));
    Save("sub/a", "second");
    Save("b", "replaced");
    Save("c", "deleted");
    EXPECT_THAT(Settled(), ElementsAre("/b=replaced", "/c=deleted", "/sub/a=second"));
    EXPECT_EQ(Rename("sub", "folder"), 0);
    EXPECT_EQ(Unlink("c"), 0);
    EXPECT_THAT(Settled(), ElementsAre("/b=replaced", "/folder/a=second"));
    EXPECT_EQ(Rename("folder/a", "b"), 0);
    EXPECT_THAT(Settled(), ElementsAre("/b=second"));
    EXPECT_THAT(Forgotten(), ElementsAre("/b=replaced", "/c=deleted"));

    server->Heal();
    EXPECT_EQ(drive->UploadCacheRetry("/b"), AERROR::SUCCESS);
    ExpectEverywhere({{"b", "second"}, {"folder/", ""}});
    EXPECT_THAT(tsspool::ListFiles(dir), IsEmpty());
    EXPECT_EQ(CloseTimeRecords(), 0u);
  });
}

// Nothing waits here, so renames and deletes overtake closes, picks and failures.
TEST_P(SpooledDrive, AfterAnyRushItHoldsExactlyTheUnsentFiles) {
  server->MakeFolder("x");
  WithMount([&] {
    RefuseUploads();
    std::mt19937 random(GetParam());
    std::string folder = "x", other = "y";
    const auto any_file = [&] { return folder + "/" + std::to_string(random() % 5); };
    for (int step = 0; step < 200; ++step) {
      const unsigned kind = random() % 10;
      if (kind < 5) {
        const std::string content = std::to_string(1000 + step);
        OpenFile(drive / any_file(), O_WRONLY | O_CREAT).Write(content);
      } else if (kind < 8) {
        Rename(any_file(), any_file());
      } else if (kind < 9) {
        Unlink(any_file());
      } else if (Rename(folder, other) == 0) {
        folder.swap(other);
      }
    }
    ASSERT_TRUE(drive.Settle());
    std::vector<std::string> unsent;
    for (const auto& [path, content] : ReadTree(drive.path())) {
      if (!path.ends_with('/')) unsent.push_back("/" + path + "=" + content);
    }
    EXPECT_EQ(Entries(dir), unsent);
    EXPECT_EQ(CloseTimeRecords(), 0u);
  });
}

TEST_P(SpooledDrive, ARenameDuringTheUploadIsFollowed) {
  WithMount(
      [&] {
        const auto gate = WriteAndHold("a", "content");
        EXPECT_EQ(Rename("a", "b"), 0);
        EXPECT_THAT(Entries(dir), ElementsAre("/b=content"));
        gate->Open();
        ExpectEverywhere({{"b", "content"}});
        EXPECT_THAT(Entries(dir), IsEmpty());
      },
      Impatient());
}

TEST_P(SpooledDrive, AnUploadWithoutAJobSupersedesToo) {
  WithMount([&] {
    RefuseUploads();
    Save("a", "refused");
    EXPECT_THAT(Settled(), ElementsAre("/a=refused"));
    server->Heal();
    Save("a", "");
    ExpectEverywhere({{"a", ""}});
    EXPECT_THAT(Entries(dir), IsEmpty());
  });
}

TEST_P(SpooledDrive, TheCapHoldsAndCostsNoUpload) {
  cap = 700'000;
  WithMount([&] {
    RefuseUploads();
    // The newer version of "a" fits only because the older one goes.
    for (const auto& [name, seed] : {std::pair{"a", 1}, {"b", 2}, {"c", 3}, {"a", 4}}) {
      Save(name, Document(seed));
      ASSERT_TRUE(drive.Settle());
    }
    EXPECT_THAT(Entries(dir, "size"), ElementsAre("/a=300004", "/b=300002"));
    EXPECT_TRUE(tsspool::HasRoom(dir, 0, cap));
    EXPECT_EQ(tsspool::RefusalCount(), 1);
    EXPECT_EQ(CloseTimeRecords(), 1u);

    server->Heal();
    EXPECT_EQ(drive->UploadCacheRetry("/c"), AERROR::SUCCESS);
    EXPECT_EQ(Settled().size(), 2u);
    EXPECT_TRUE(server->ContentOf("c") == Document(3));
    EXPECT_EQ(CloseTimeRecords(), 0u);
  });
}

TEST_P(SpooledDrive, AForcedUnmountSpoolsEachOutstandingUploadOnce) {
  WithMount(
      [&] {
        WriteAndHold("running", "1");
        Save("queued", "2");
        EXPECT_EQ(drive.Unmount(true), AERROR::SUCCESS);
        EXPECT_EQ(drive.Kept().size(), 2u);
      },
      {.ini = "simultaneous_background_upload=1"});
  EXPECT_THAT(Entries(dir), ElementsAre("/queued=2", "/running=1"));
  EXPECT_EQ(CloseTimeRecords(), 0u);
}

TEST_P(SpooledDrive, WhatTheUserCancelsOrDeletesIsNeverResumed) {
  Spool(dir, Version("/Earlier", "0"), "0");
  WithMount([&] {
    EXPECT_EQ(drive->UploadCacheCancel("/Earlier"), AERROR::SUCCESS);
    EXPECT_EQ(drive->UploadCacheCancel("/Earlier"), AERROR::FILE_NOT_FOUND);
    WriteAndHold("cancelled", "1");
    EXPECT_EQ(drive->UploadCacheCancel("/cancelled"), AERROR::SUCCESS);
    const auto gate = WriteAndHold("deleted", "2");
    EXPECT_EQ(Unlink("deleted"), 0);
    gate->Fail(AERROR::ACCESS_DENIED);
    EXPECT_THAT(Settled(), IsEmpty());
    EXPECT_THAT(Forgotten(), ElementsAre("/Earlier=0", "/cancelled=1", "/deleted=2"));
  });
}

TEST_P(SpooledDrive, AReplayThatWasCancelledMeanwhileIsNotSent) {
  server->Put("a", "on the server");
  Spool(dir, Version("/a", "spooled"), "spooled");
  WithMount([&] {
    RegisterReplay();
    EXPECT_EQ(drive->UploadCacheCancel("/a"), AERROR::SUCCESS);
    Save("a", "spooled");
    EXPECT_THAT(Settled(), IsEmpty());
    EXPECT_THAT(EndsOf("a"), ElementsAre(AERROR::UPLOAD_CANCELED));
    EXPECT_EQ(server->Count(Op::kUpload), 0);
    EXPECT_TRUE(Eventually([&] { return ReadWholeFile(drive / "a") == "on the server"; }));
    Save("a", "later");
    ExpectEverywhere({{"a", "later"}});
  });
}

TEST_P(SpooledDrive, ASpoolThatCannotBeWrittenHarmsNothing) {
  WriteFile(dir, "a file in its place");
  WithMount([&] {
    Save("a", "content");
    ExpectEverywhere({{"a", "content"}});
    EXPECT_THAT(drive.log(), HasSubstr("no close-time record"));
  });
}

TEST_P(SpooledDrive, ADriveWithoutOneNeverGetsNearIt) {
  Mount();
  RefuseUploads();
  Sh("printf 1 > a; mv a b; printf 2 > c; rm c");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(drive->UploadCacheCancel("/b"), AERROR::SUCCESS);
  server->Heal();
  WriteAndHold("d", "3");
  EXPECT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_THAT(drive.log(), testing::Not(testing::ContainsRegex("SPOOL-|spool ")));
}

}  // namespace
}  // namespace test
