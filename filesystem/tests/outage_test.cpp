// What was saved goes out when the server is back, and only then.
#include <sys/stat.h>

#include <thread>

#include "filesystem/tests/upload_fixture.h"
#include "platform/clock.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

class Outage : public UploadTest {
 protected:
  void BeginOutage(AERROR word = AERROR::TIMEDOUT) {
    server->Fail(Op::kAny, word, CallScript::kAlways);
  }
  // The longest that a drive lets pass before it asks again.
  static void LetMinutesPass() {
    for (int i = 0; i < 8; ++i) {
      platform::AdvanceClockForTest(1min);
      std::this_thread::sleep_for(100ms);
    }
    std::this_thread::sleep_for(1s);
  }
  void ExpectAllSent(const Tree& files) {
    EXPECT_TRUE(Eventually([&] {
      platform::AdvanceClockForTest(10s);
      return server->Content() == files;
    })) << server->DescribeCalls();
    ASSERT_TRUE(drive.Settle());
    EXPECT_THAT(drive.events().UploadRows(), IsEmpty());
  }
};
INSTANTIATE_FOR_KINDS(Outage, kRealIds, kStoredPaths, kPathIds);

TEST_P(Outage, WhatWasSavedMeanwhileGoesOutOnceTheServerIsBack) {
  for (const bool in_place : {false, true}) {
    if (in_place && Has(kFeaturePathIds)) continue;
    SCOPED_TRACE(in_place);
    server->SetWritesInPlace(in_place);
    Tree files;
    for (int i = 0; i < 8; ++i) server->Put("old " + std::to_string(i), "old");
    Mount();
    Names(drive.path());
    BeginOutage();
    for (int i = 0; i < 16; ++i) {
      const std::string name = (i < 8 ? "old " : "new ") + std::to_string(i);
      WriteFile(drive / name, files[name] = Document(i));
    }
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(drive.events().UploadRows().size(), files.size());
    const int uploads = server->Count(Op::kUpload);
    LetMinutesPass();
    EXPECT_EQ(server->Count(Op::kUpload), uploads);
    server->Heal();
    ExpectAllSent(files);
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    for (const auto& [name, content] : files) server->Remove(name);
  }
}

TEST_P(Outage, AFileThatTheServerHasRefusedOrThatFailsAloneIsNotSentAgain) {
  server->Put("other", "x");
  Mount({.ini = "upload_retry_count=0"});
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways, "refused");
  server->Fail(Op::kUpload, AERROR::TIMEDOUT, CallScript::kAlways, "hangs");
  server->Fail(Op::kUpload, AERROR::FILE_WRITE_FAILED, CallScript::kAlways, "too large");
  for (const char* name : {"refused", "hangs", "too large"}) WriteFile(drive / name, "x");
  ASSERT_TRUE(drive.Settle());
  LetMinutesPass();
  EXPECT_EQ(server->Count(Op::kUpload), 3);
}

// Each question with an old password may lock the account.
TEST_P(Outage, AServerThatWantsANewSignInIsAskedForNothingUntilItHasAnswered) {
  server->Put("a", "old");
  server->Put("b", "b");
  Mount();
  Sh("cat a b");
  BeginOutage(AERROR::AUTH_FAILED);
  WriteFile(drive / "a", "new");
  ASSERT_TRUE(drive.Settle());
  LetMinutesPass();
  server->ForgetCalls();
  LetMinutesPass();
  EXPECT_EQ(server->DescribeCalls(), "");
  server->Heal();
  Sh("echo new > b");
  ExpectAllSent({{"a", "new"}, {"b", "new\n"}});
}

TEST_P(Outage, AFileOfWhichOnlyTheAnswersAreLostIsThere) {
  for (const bool in_place : {false, true}) {
    SCOPED_TRACE(in_place);
    server->SetWritesInPlace(in_place);
    server->Put("a", "old");
    Mount({.ini = "upload_retry_count=0"});
    Sh("cat a");
    server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, CallScript::kAlways);
    WriteFile(drive / "a", Document(1));
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(EndsOf("a").back(), AERROR::SUCCESS);
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    EXPECT_THAT(drive.Journal(), IsEmpty());
    server->Heal();
  }
}

}  // namespace
}  // namespace test
