// What the next start makes of writes that a crash has cut.
#include "filesystem/dormant/spool/recovery.h"

#include "filesystem/dormant/spool/ahead.h"
#include "filesystem/dormant/spool/config.h"
#include "filesystem/dormant/spool/tests/spool_support.h"
#include "platform/system.h"

namespace test {
namespace {

using namespace tsspool;
using testing::ElementsAre;
using testing::IsEmpty;

class SpoolRecovery : public testing::Test {
 protected:
  // A write of "whole" whose process is killed when `saved` has been written.
  void KillWrite(const std::string& into, const std::string& path, const char* saved) {
    InOwnProcess([&] {
      const auto save = [&](const std::string& partial) {
        if (saved) WriteFile(partial, saved);
        Die();
        return AERROR::FAILED;
      };
      Write(into, Version(path, "whole", 2), save, nullptr, 0);
    });
  }

  EntryFiles Intent(const std::string& uuid, const std::string& boot) {
    const EntryFiles files(dir, uuid);
    WriteFile(files.intent, BuildSidecarText(Version("/" + uuid, "whole"), boot));
    return files;
  }

  const TempDir temp;
  const std::string dir = temp / "spool";
};

TEST_F(SpoolRecovery, KilledWritesAreFinishedOrSetAside) {
  Spool(dir, Version("/done", "older"), "older");
  Spool(dir, Version("/cut", "older"), "older");
  KillWrite(dir, "/done", "whole");
  KillWrite(dir, "/cut", "wh");
  KillWrite(dir, "/long", "whole!");
  KillWrite(dir, "/nothing", nullptr);
  KillWrite(ForgottenDir(dir), "/done", "whole");
  KillWrite(ForgottenDir(dir), "/cut", "wh");

  EXPECT_EQ(RecoverInterrupted(dir, kVolume), 6);
  EXPECT_THAT(Entries(dir), ElementsAre("/cut=older", "/done=whole"));
  EXPECT_EQ(ListFiles(dir).size(), 4u);
  EXPECT_THAT(Entries(FailedDir(dir), "incomplete_reason"),
              ElementsAre("/cut=partial", "/long=size_mismatch", "/nothing=no_payload"));
  EXPECT_THAT(Entries(FailedDir(dir), "present_size"),
              ElementsAre("/cut=2", "/long=6", "/nothing=0"));
  EXPECT_EQ(ListFiles(FailedDir(dir), ".bin.part").size(), 2u);
  EXPECT_THAT(Entries(ForgottenDir(dir), "incomplete_reason"),
              ElementsAre("/cut=partial", "/done="));
  EXPECT_EQ(RecoverInterrupted(dir, kVolume), 0);
}

TEST_F(SpoolRecovery, AfterARestartOnlyAFlushedPayloadIsTrusted) {
  WriteFile(Intent("flushed", "another boot").payload, "whole");
  WriteFile(Intent("other", "another boot").partial, "whole");
  WriteFile(Intent("unknown", "").partial, "whole");
  EXPECT_EQ(RecoverInterrupted(dir, kVolume), 3);
  EXPECT_THAT(Entries(dir), ElementsAre("/flushed=whole"));
  EXPECT_THAT(Entries(FailedDir(dir), "incomplete_reason"),
              ElementsAre("/other=other_boot", "/unknown=unknown_boot"));

  // A recovery that is cut itself does not overwrite what it had found out.
  Intent("other", "another boot");
  EXPECT_EQ(RecoverInterrupted(dir, kVolume), 1);
  EXPECT_THAT(Entries(FailedDir(dir), "present_size"), ElementsAre("/other=5", "/unknown=5"));
}

TEST_F(SpoolRecovery, WhatIsLiveForeignOrUnreadableStays) {
  InOwnProcess([&] {
    ASSERT_TRUE(Configure(dir, kVolume, 0, 0));
    WriteFile(dir + "/broken.json.intent", R"({"remote_path":"/a","size":-1})");
    WriteFile(dir + "/empty.json.intent", "");
    Entry foreign = Version("/a", "");
    foreign.volume_key = "another drive";
    WriteFile(dir + "/foreign.json.intent", BuildSidecarText(foreign, platform::BootId()));
    BeginAhead(dir, Version("/queued", "x", 1, SessionId()), "", 0, nullptr, nullptr);

    const auto save = [&](const std::string& partial) {
      WriteFile(partial, "wh");
      EXPECT_EQ(RecoverInterrupted(dir, kVolume), 0);
      WriteFile(partial, "whole");
      return AERROR::SUCCESS;
    };
    EXPECT_EQ(Write(dir, Version("/live", "whole"), save, nullptr, 0), AERROR::SUCCESS);
    EXPECT_EQ(ListFiles(dir, kIntentSuffix).size(), 3u);
    EXPECT_THAT(ListFiles(FailedDir(dir)), IsEmpty());
  });
}

}  // namespace
}  // namespace test
