// Whose is the server's copy? No clock decides it, nor does the order in which things have failed.
#include "filesystem/tests/upload_fixture.h"
#include "platform/clock.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

using ColleaguesSave = UploadTest;
INSTANTIATE_FOR_ALL_KINDS(ColleaguesSave);

TEST_P(ColleaguesSave, IsSparedByALateUploadWhateverItsTimeSays) {
  const struct {
    const char* name;
    std::chrono::seconds clock;  // The server's, against ours.
    std::chrono::seconds age;    // Of the colleague's file, as after `cp -p`.
    const char* next;            // What is done here once the server answers again.
  } cases[] = {
      {"clock behind", -30s, 0s, ""},
      {"clock ahead", 1min, 0s, ""},
      {"clock an hour behind", -1h, 0s, "echo again > \"$f\""},
      {"same clock, saved again", 0s, 0s, "echo again > \"$f\""},
      {"old file", 0s, 24h, ""},
      {"old file, saved again", 0s, 24h, "echo again > \"$f\""},
  };
  for (const auto& [name, clock, age, next] : cases) {
    server->LetTimePass(clock);
    server->Put(name, "old");
    Mount({.ini = "upload_retry_count=0"});
    server->SetReporting(false);
    server->Fail(Op::kUpload, AERROR::TIMEDOUT, CallScript::kAlways);
    Sh("cat '" + std::string(name) + "'; echo mine > '" + name + "'");
    ASSERT_TRUE(drive.Settle());
    server->PutDated(name, "theirs", server->TimeOf(name) + 1 - age.count());
    server->Heal();
    if (*next) {
      Sh("f='" + std::string(name) + "'; " + next);
    } else {
      ASSERT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
    }
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf(name), "theirs") << name;
    EXPECT_EQ(EndsOf(name).back(), AERROR::ALREADY_EXISTS) << name;
    EXPECT_EQ(ReadFile(drive / name), *next ? "again\n" : "mine\n") << name;
    server->LetTimePass(-clock);
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    server->Remove(name);
  }
}

}  // namespace
}  // namespace test
