// Uploads that fail, what the user can do about them, and what an ordinary one costs.
#include <sys/stat.h>

#include <future>
#include <thread>

#include "common/path.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/tests/upload_fixture.h"
#include "platform/clock.h"
#include "platform/disk.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using Clock = std::chrono::steady_clock;

using UploadRetry = UploadTest;
// The kinds are flags. Where the outcome depends on one, a test compares GetParam() with these
// constants, as the folder test below does.
INSTANTIATE_FOR_KINDS(UploadRetry, kRealIds, kStoredPaths, kPathIds);

// The list grows before it is compared, so calls 1 and 2 see sizes 1 and 2 and fail, and call 3
// succeeds. With a backoff of 100 the pauses must last at least 100 ms and then 200 ms. Only lower
// bounds are checked, so a slow machine does no harm, and the two failures that were retried must
// leave no end event of their own.
TEST_P(UploadRetry, PassingFailuresAreRetriedWithGrowingPauses) {
  std::vector<Clock::time_point> attempts;
  server->OnCall(Op::kUpload, [&](const Call&) {
    attempts.push_back(Clock::now());
    return attempts.size() < 3 ? AERROR::FAILED : AERROR::SUCCESS;
  });
  Mount({.ini = "upload_retry_backoff=100"});
  WriteFile(drive / "a", Document(1));
  ExpectEverywhere({{"a", Document(1)}});
  ASSERT_EQ(attempts.size(), 3u);
  EXPECT_GE(attempts[1] - attempts[0], 100ms);
  EXPECT_GE(attempts[2] - attempts[1], 200ms);
  EXPECT_THAT(EndsOf("a"), ElementsAre(AERROR::SUCCESS));
}

// Like WebDAV, where a missing folder passes for a busy server.
TEST_P(UploadRetry, AFolderThatHasGoneHoldsUpNoUploads) {
  // False for kRealIds alone. There a folder that is made anew is not the one the uploads were
  // meant for, so even the user's retry changes nothing on the server.
  const bool has_real_folders = GetParam() != kRealIds;
  server->SetWritesInPlace(GetParam() == kStoredPaths);  // Else its folders are mere prefixes.
  for (const bool is_disk_lost : {false, true}) {
    SCOPED_TRACE(is_disk_lost);
    server->MakeFolder("docs/deep");
    server->Put("papers/old", "x");
    // With a single slot, whatever time one file spends on its retries is added to the wait of the
    // next. The limit of 5 s further down covers the three files together.
    Mount({.ini = "simultaneous_background_upload=1\nupload_retry_count=5"});
    // Holds the first upload at the server, so that the folder vanishes while file 1 is on its way
    // and 2 and 3 are still queued.
    const auto gate = server->Hold(Op::kUpload, "docs/deep/1", 1);
    Sh("ls docs/deep papers; for i in 1 2 3; do printf $i > docs/deep/$i; done");
    ASSERT_TRUE(gate->WaitForArrival());
    server->Remove("docs");
    if (is_disk_lost) server->Remove("papers");
    // Answers RETRY as long as the parent folder has no id on the server, so a folder that is gone
    // looks just like a server that is busy.
    server->OnCall(Op::kUpload, [this](const Call& call) {
      return server->IdOf(ParentPath(call.path)).empty() ? AERROR::RETRY : AERROR::SUCCESS;
    });
    const auto begun = Clock::now();
    gate->Open();
    ASSERT_TRUE(drive.Settle());
    EXPECT_LT(Clock::now() - begun, 5s);

    Tree expected = {{"docs/", ""}, {"docs/deep/", ""}};
    for (const std::string name : {"1", "2", "3"}) expected["docs/deep/" + name] = name;
    // With "papers" gone too, the drive can't tell a deleted folder from a lost disk, so it must
    // store nothing. With "papers" still there, only "docs" was deleted, and the kinds other than
    // kRealIds get it back together with its files.
    if (is_disk_lost) {
      EXPECT_EQ(server->Content(), Tree()) << "what is stored now would be hidden later";
      server->MakeFolder("docs/deep");
    } else {
      expected.insert({{"papers/", ""}, {"papers/old", "x"}});
    }
    if (!has_real_folders) expected = server->Content();  // A folder that is made has another id.
    for (const char* path : {"docs/deep/1", "docs/deep/2", "docs/deep/3"}) {
      // With kRealIds the uploads wait for the user in both rounds, with the other kinds only in
      // the round where the disk is lost.
      const bool waits = is_disk_lost || !has_real_folders;
      EXPECT_EQ(EndsOf(path).back(), waits ? AERROR::PATH_NOT_FOUND : AERROR::SUCCESS);
      if (waits) {
        EXPECT_EQ(drive->UploadCacheRetry(path), AERROR::SUCCESS);
      }
    }
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->Content(), expected);
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    // The script and the files go, so that the second round begins with an empty server that obeys
    // no rule of the first.
    server->Heal();
    server->Clear();
  }
}

TEST_P(UploadRetry, EachKindOfFailureGetsItsNumberOfAttemptsAndOneReport) {
  // The retry count is 1, so a timeout gets 1 + 1 = 2 attempts. RETRY_UPLOAD gets one more than
  // that, and the last two codes end the upload at once.
  const std::map<AERROR, int> attempts = {{AERROR::TIMEDOUT, 2},
                                          {AERROR::RETRY_UPLOAD, 3},
                                          {AERROR::ACCESS_DENIED, 1},
                                          {AERROR::FILE_NOT_FOUND, 1}};
  Mount({.ini = "upload_retry_count=1"});
  for (const auto& [code, count] : attempts) {
    const std::string name = std::to_string(code);
    // Each file is named after its code and the rule holds for that name only, so rules that stay
    // in force for good don't touch the files that follow.
    server->Fail(Op::kUpload, code, CallScript::kAlways, name);
    WriteFile(drive / name, "x");
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->Count(Op::kUpload, name), count) << name;
    EXPECT_THAT(EndsOf(name), ElementsAre(code));
  }
}

// With no retries allowed, a file can arrive after being kept back only if that doesn't count as
// an attempt. The callback runs during the delay: for "a" nothing changes and the save goes
// through, for "b" a colleague's file appears and must win.
TEST_P(UploadRetry, OneThatIsKeptBackLooksAgainAndLosesNoAttempt) {
  server->Put("a", "old");
  server->Put("b", "old");
  Mount({.ini = "upload_retry_count=0"});
  // Reading both first lets the drive know the version that the saves are to replace.
  Sh("cat a b");
  server->KeepBackNextUpload([] {});
  WriteFile(drive / "a", "mine");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), "mine");
  server->KeepBackNextUpload([&] { server->Put("b", "a colleague's"); });
  WriteFile(drive / "b", "mine");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("b"), "a colleague's");
  EXPECT_THAT(EndsOf("b"), ElementsAre(AERROR::ALREADY_EXISTS));
  EXPECT_EQ(drive.log().find("UPLOAD-RETRY"), std::string::npos);
}

// Of many a server only this look keeps what somebody has saved in the pause.
TEST_P(UploadRetry, OneThatABusyServerRefusesLooksAgainBeforeEachRepeat) {
  for (const char* name : {"a", "b"}) server->Put(name, "old");
  // Zero retries, yet "a" must arrive after one refusal: the answer RETRY is not charged to this
  // count.
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat a b");
  server->Fail(Op::kUpload, AERROR::RETRY, 1, "a");
  server->Fail(Op::kUpload, AERROR::RETRY, 1, "b");
  WriteFile(drive / "a", "mine");
  WriteFile(drive / "b", "mine");
  // The colleague's save has to fall into the pause between the refused attempt and its repeat, so
  // it waits until the first attempt has been counted.
  ASSERT_TRUE(Eventually([&] { return server->Count(Op::kUpload, "b") == 1; }));
  server->Put("b", "a colleague's");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), "mine");
  EXPECT_EQ(server->ContentOf("b"), "a colleague's");
  EXPECT_THAT(EndsOf("b"), ElementsAre(AERROR::ALREADY_EXISTS));
}

TEST_P(UploadRetry, OneThatHasWaitedForItsTurnGivesABusyServerAllOfItsTime) {
  server->Put("a", "old");
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat a");
  const auto held = server->Hold(Op::kDelete, "a");
  // Runs in a thread of its own because the shell may block on the held delete, which only this
  // test can release.
  std::jthread save([&] { Sh("rm a; echo new > a"); });
  ASSERT_TRUE(held->WaitForArrival());
  // A real pause, in which the shell gets as far as it can before the clock jumps. The 2 minutes
  // then pass while the save waits for the delete, and they must not use up the patience for the
  // one RETRY that follows.
  std::this_thread::sleep_for(500ms);
  platform::AdvanceClockForTest(2min);
  server->Fail(Op::kUpload, AERROR::RETRY, 1, "a");
  held->Open();
  save.join();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), "new\n");
}

TEST_P(UploadRetry, WhatTheServerHasThoughItsAnswerWasLostIsNotSentAgain) {
  server->Put("a", "old");
  Mount({.ini = "upload_retry_backoff=100"});
  Sh("cat a");
  // The server stores the file and then reports a timeout. The drive has to find its own content
  // there and end with SUCCESS, hence a count of 1 although the only answer was a failure.
  server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, 1, "a");
  WriteFile(drive / "a", Document(1));
  ExpectEverywhere({{"a", Document(1)}});
  EXPECT_EQ(server->Count(Op::kUpload, "a"), 1);
  EXPECT_THAT(EndsOf("a"), ElementsAre(AERROR::SUCCESS));

  // The version found in that way must now count as the drive's own, or this save would be taken
  // for a conflict.
  WriteFile(drive / "a", Document(2));
  ExpectEverywhere({{"a", Document(2)}});
}

// A rename no longer waits for the upload then, and the next save replaces a file that is still on
// its way.
TEST_P(UploadRetry, SavesByRenameDuringALongOutageArrive) {
  server->Put("doc", "old");
  Mount({.ini = "upload_drain_timeout=150\nupload_retry_count=9\nupload_retry_backoff=300"});
  Sh("cat doc");
  // From here on every request hangs, so the first rename over "doc" leaves an upload that cannot
  // finish.
  const auto outage = server->Hold(Op::kAny);
  Sh("echo second > t; mv t doc; echo third one > t");
  std::jthread next([&] { EXPECT_EQ(Rename("t", "doc"), 0); });
  // Gives the second rename time to begin while the requests still hang. Only then do they fail,
  // and the retries of "second" compete with the newer content.
  std::this_thread::sleep_for(100ms);
  outage->Fail(AERROR::TIMEDOUT);
  next.join();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("doc"), "third one\n");
}

TEST_P(UploadRetry, AConnectorThatThrowsFailsOneUploadOnly) {
  server->OnCall(Op::kUpload, [](const Call& call) {
    if (call.path == "bad") throw std::runtime_error("broken");
    return AERROR::SUCCESS;
  });
  // With only one slot, "good" can arrive only if the exception has not taken the slot with it.
  Mount({.ini = "simultaneous_background_upload=1"});
  WriteFile(drive / "bad", "x");
  WriteFile(drive / "good", "y");
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(EndsOf("bad"), ElementsAre(AERROR::FAILED));
  EXPECT_EQ(server->Content(), (Tree{{"good", "y"}}));
}

TEST_P(UploadRetry, ARefusedFileCanBeReadSavedAndRetried) {
  server->Put("a", "old");
  server->Put("large", RandomBytes(8 << 20));
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  // Reading the 8 MiB file through a cache of 1 MiB presses for room. The refused "a" must not be
  // given up for it, since the server still has "old".
  Mount({.cache_limit = 1 << 20});
  WriteFile(drive / "a", Document(1));
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(EndsOf("a"), ElementsAre(AERROR::ACCESS_DENIED));

  // Neither a full cache nor a new listing takes the only copy.
  ReadFile(drive / "large");
  ASSERT_EQ(drive->ExistsPath("a"), AERROR::SUCCESS);
  EXPECT_TRUE(ReadFile(drive / "a") == Document(1));

  const TempDir local;
  ASSERT_EQ(drive->UploadCacheSave("a", (local / "copy").c_str()), AERROR::SUCCESS);
  // Success means only that the request was accepted. The folder "missing" does not exist, and
  // that shows later, as FAILED in the second kEndSave event, which is why the results are read
  // after Settle().
  ASSERT_EQ(drive->UploadCacheSave("a", (local / "missing/copy").c_str()), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(drive.events().ResultsOf(Event::kEndSave),
              ElementsAre(AERROR::SUCCESS, AERROR::FAILED));
  EXPECT_TRUE(ReadFile(local / "copy") == Document(1));
  EXPECT_EQ(server->ContentOf("a"), "old");

  server->Fail(Op::kUpload, AERROR::FAILED);  // A retry by the user has its own retries again.
  ASSERT_EQ(drive->UploadCacheRetry("a"), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(server->ContentOf("a") == Document(1));
  EXPECT_THAT(EndsOf("a"), ElementsAre(AERROR::ACCESS_DENIED, AERROR::SUCCESS));
}

TEST_P(UploadRetry, CancelBringsBackWhatTheServerHas) {
  server->Put("running", "old");
  server->Put("queued", "old");
  // "running" takes the only slot, so "queued" and "new" are sure to be waiting when they are
  // cancelled.
  Mount({.ini = "simultaneous_background_upload=1"});
  WriteAndHold("running", Document(1));
  WriteFile(drive / "queued", "changed");
  WriteFile(drive / "new", "changed");
  AwaitUploadings(3);
  // A cancel spares a file that is still open, so the writers must have closed theirs first.
  ASSERT_TRUE(Eventually([&] { return drive.OpenFiles() == 0; }));

  // "running" comes last, since cancelling it frees the slot and would let the other two start. It
  // alone reports UPLOAD_CANCELED; a file that was still waiting ends with SUCCESS.
  for (const std::string name : {"queued", "new", "running"}) {
    EXPECT_EQ(drive->UploadCacheCancel(name.c_str()), AERROR::SUCCESS);
    EXPECT_THAT(EndsOf(name),
                ElementsAre(name == "running" ? AERROR::UPLOAD_CANCELED : AERROR::SUCCESS));
  }
  ExpectEverywhere({{"running", "old"}, {"queued", "old"}});
  // After a new mount the journal must be empty, or a cancelled upload could be taken up again.
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  Mount();
  EXPECT_THAT(drive.Journal(), IsEmpty());
}

// The server has been sent all of that one, and has yet to answer, or has done so just now.
TEST_P(UploadRetry, CancelOfANewSaveLeavesTheFormerOne) {
  UploadWaitBudget::SetGraceForTest(30);
  const std::string write = "head -c 300000 /dev/urandom > ",
                    save = write + "x.Ab12Cd; mv x.Ab12Cd new";
  // The three ways to save again: by a rename over the name, by two such renames in a row, and by
  // writing into the file itself.
  for (const std::string& command : {save, save + "; " + save, write + "new"}) {
    for (const bool is_answered : {false, true}) {
      SCOPED_TRACE(command + (is_answered ? ", answered" : ""));
      Mount();
      // Unlike Hold(), this lets the server store "first" and keeps back only the answer, so the
      // drive doesn't yet know that the file exists there.
      const auto first = server->HoldAnswer(Op::kUpload, "new", 1, /*hangs=*/false);
      WriteFile(drive / "new", "first");
      ASSERT_TRUE(first->WaitForArrival());
      const auto second = server->Hold(Op::kUpload, "new");
      Sh(command);
      ASSERT_TRUE(Eventually([&] { return drive.OpenFiles() == 0; }));
      if (is_answered) first->Open();
      // The second upload can be expected at the server only once the first has its answer. In the
      // other rounds it is still queued behind it, and nothing is waited for.
      ASSERT_TRUE(!is_answered || second->WaitForArrival());
      EXPECT_EQ(drive->UploadCacheCancel("new"), AERROR::SUCCESS);
      // Releases the first upload in the rounds where it has had no answer until now. In both
      // cases "first" must remain, neither deleted nor replaced.
      first->Open();
      ASSERT_TRUE(drive.Settle());
      EXPECT_EQ(server->Content(), (Tree{{"new", "first"}}));
      ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
      server->Heal();
      server->Clear();
    }
  }
}

// The name is free here, and the server is still to tell that it has taken it.
TEST_P(UploadRetry, ASaveAfterACancelledOneGoesOverTheFormerOne) {
  UploadWaitBudget::SetGraceForTest(30);
  Mount();
  const auto first = server->HoldAnswer(Op::kUpload, "new", 1, /*hangs=*/false);
  WriteFile(drive / "new", "first");
  ASSERT_TRUE(first->WaitForArrival());
  Sh("printf second > x.Ab12Cd; mv x.Ab12Cd new");
  ASSERT_TRUE(Eventually([&] { return drive.OpenFiles() == 0; }));
  EXPECT_EQ(drive->UploadCacheCancel("new"), AERROR::SUCCESS);
  // Written while the answer to "first" is still outstanding. When that comes, the drive must see
  // "first" as its own earlier version and replace it, not report a conflict.
  WriteFile(drive / "new", "third");
  first->Open();
  ExpectEverywhere({{"new", "third"}});
}

// As by a backup that runs in the outage.
TEST_P(UploadRetry, WhatACancelledSaveWasToReplaceIsNotReadAsEmptyWhileTheServerIsSilent) {
  server->Put("doc", "old");
  Mount({.ini = "simultaneous_background_upload=1\nupload_cancel_timeout=50"});
  ShortenPatience();
  Sh("cat doc");
  const auto others = WriteAndHold("busy", "x");
  Sh("echo mine > draft; mv draft doc");
  // The upload of "doc" begins by asking for the server's state. Holding that request catches the
  // upload after it has left the queue but before any content is sent; opening "others" frees the
  // slot for it.
  const auto look = server->Hold(Op::kInfo, "doc", 1);
  others->Open();
  ASSERT_TRUE(look->WaitForArrival());
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  EXPECT_EQ(drive->UploadCacheCancel("doc"), AERROR::SUCCESS);
  // The read has to fail, which the "!" turns into success for the shell. An empty result would
  // pass for the real content, while "old" can be fetched again once the server answers.
  Sh("! cat doc");
  server->Heal();
  ExpectEverywhere({{"busy", "x"}, {"doc", "old"}});
}

TEST_P(UploadRetry, WhatIsSavedAfterACancelIsRetriedAsEver) {
  server->Put("a", "old");
  Mount({.ini = "upload_retry_backoff=100"});
  const auto upload = WriteAndHold("a", Document(1));
  EXPECT_EQ(drive->UploadCacheCancel("a"), AERROR::SUCCESS);
  server->Heal();
  // One passing failure after the cancel. The new save arrives only if the cancel was meant for
  // the former upload and not for the path.
  server->Fail(Op::kUpload, AERROR::FAILED);
  WriteFile(drive / "a", Document(2));
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(server->ContentOf("a") == Document(2));
}

TEST_P(UploadRetry, CancelSparesAReaderAndTakesEffectAtTheNextOpen) {
  server->Put("a", "the server's version");
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  Mount();
  WriteFile(drive / "a", "mine");
  ASSERT_TRUE(drive.Settle());
  // Opened before the cancel, so this reader must go on seeing "mine" to its end. Only after
  // Close() may the file change to the server's version.
  OpenFile reader(drive / "a", O_RDONLY);
  ASSERT_EQ(drive->UploadCacheCancel("a"), AERROR::SUCCESS);
  EXPECT_EQ(reader.Read(), "mine");
  reader.Close();
  ExpectEverywhere({{"a", "the server's version"}});
}

TEST_P(UploadRetry, SaveAndRetryDoNotWaitForEverForAStuckUpload) {
  Mount({.ini = "upload_cancel_timeout=50"});
  const auto gate = WriteAndHold("a", Document(1));
  const TempDir local;
  EXPECT_EQ(drive->UploadCacheSave("a", (local / "copy").c_str()), AERROR::SUCCESS);
  EXPECT_EQ(drive->UploadCacheRetry("a"), AERROR::SUCCESS);
  // ACCESS_DENIED is not repeated by itself, so the file can arrive only through the retry that
  // was asked for while the upload was stuck.
  gate->Fail(AERROR::ACCESS_DENIED);
  ExpectEverywhere({{"a", Document(1)}});
  EXPECT_TRUE(ReadFile(local / "copy") == Document(1));
}

TEST_P(UploadRetry, AnUploadCutInPlaceIsRepeatedFromTheCacheAlone) {
  std::string content = RandomBytes(6 << 20);
  server->Put("a", content);
  server->Put("large", RandomBytes(8 << 20, 2));
  server->SetWritesInPlace(true);
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  Mount({.cache_limit = 1 << 20});
  // Changes 10 bytes at offset 3 MiB of a 6 MiB file. The failed upload leaves the server's file
  // cut short, so the rest can no longer be fetched from there and the cache must hold the file as
  // a whole.
  OpenFile(drive / "a", O_WRONLY).Write("0123456789", 3 << 20);
  ASSERT_TRUE(drive.Settle());
  ASSERT_LT(server->ContentOf("a")->size(), content.size());

  // Puts pressure on the small cache before the retry. Had any part of "a" been dropped, the final
  // comparison would fail.
  ReadFile(drive / "large");
  ASSERT_EQ(drive->UploadCacheRetry("a"), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(server->ContentOf("a") == content.replace(3 << 20, 10, "0123456789"));
}

// "refused" and "running" have begun to overwrite "old" on the server, so a cancel must put the
// local content aside. "unsent" never reached the server, whose version is whole, and nothing is
// kept for it.
TEST_P(UploadRetry, CancelKeepsTheOnlyCopyThatAnUploadInPlaceHasLeft) {
  for (const char* name : {"running", "refused", "unsent"}) server->Put(name, "old");
  server->SetWritesInPlace(true);
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, 1, "refused");
  server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED, 1, "unsent");
  Mount();
  WriteFile(drive / "refused", Document(1));
  WriteFile(drive / "unsent", Document(2));
  ASSERT_TRUE(drive.Settle());
  WriteAndHold("running", Document(3));
  for (const char* name : {"running", "refused", "unsent"}) {
    EXPECT_EQ(drive->UploadCacheCancel(name), AERROR::SUCCESS);
  }
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"refused", Document(1)}, {"running", Document(3)}}));
}

TEST_P(UploadRetry, CancelKeepsItAlsoWhereNothingTellsOfUploadsInPlace) {
  server->Put("running", "old");
  Mount();
  // Switched on only after the mount, so the drive cannot have learned then that uploads overwrite
  // the file.
  server->SetWritesInPlace(true);
  WriteAndHold("running", Document(1));
  EXPECT_EQ(drive->UploadCacheCancel("running"), AERROR::SUCCESS);
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"running", Document(1)}}));
}

// The retry has seen that part, and doesn't take it for somebody else's work.
TEST_P(UploadRetry, CancelKeepsItAlsoAfterARetryThatHasChangedNothing) {
  server->Put("a", "old");
  Mount();
  server->SetWritesInPlace(true);
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  WriteFile(drive / "a", Document(1));
  ASSERT_TRUE(drive.Settle());
  // The retry now fails without touching the file, which stays as the first attempt cut it. The
  // cancel must still remember that the server has neither "old" nor the whole new content.
  server->SetWritesInPlace(false);
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  ASSERT_EQ(drive->UploadCacheRetry("a"), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  ASSERT_LT(server->ContentOf("a")->size(), Document(1).size());
  EXPECT_EQ(drive->UploadCacheCancel("a"), AERROR::SUCCESS);
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"a", Document(1)}}));
}

// The tests play the server's late write themselves, by a Put() after the second save. The drive
// is expected to look at the file again for some time and to put its own version back. These looks
// depend on the platform's clock, so the polling loops advance it by 100 ms a round instead of
// really waiting.
class LateWrites : public UploadTest {
 protected:
  // The uploads of Document(1) fail, and the server may still write that into the files. After
  // `pause` each is saved as `second`, which arrives.
  void SaveAgainAfterFailedUploads(const std::vector<std::string>& names,
                                   const std::string& second = "second",
                                   std::chrono::minutes pause = 0min) {
    for (const std::string& name : names) server->Put(name, "old");
    server->SetWritesInPlace(true);
    // One failure for each file. The server stores Document(1) and yet reports an error, and the
    // rule is used up before the second saves, which therefore succeed.
    server->FailAfterDoing(Op::kUpload, AERROR::ACCESS_DENIED, std::ssize(names));
    Mount();
    for (const std::string& name : names) WriteFile(drive / name, Document(1));
    ASSERT_TRUE(drive.Settle());
    platform::AdvanceClockForTest(pause);
    for (const std::string& name : names) WriteFile(drive / name, second);
    ASSERT_TRUE(drive.Settle());
  }
  void AwaitLooks(int count) {
    // Earlier requests are forgotten, so that only looks made from now on are counted.
    server->ForgetCalls();
    EXPECT_TRUE(Eventually([&] {
      platform::AdvanceClockForTest(100ms);
      return server->Count(Op::kInfo) >= count;
    }));
  }
  void ExpectUndone(const std::string& written = Document(1), const std::string& second = "second",
                    const std::string& name = "a") {
    // Put() has overwritten the file before the first poll, so `second` can be back only because
    // the drive has sent it again.
    server->Put(name, written);
    EXPECT_TRUE(Eventually([&] {
      platform::AdvanceClockForTest(100ms);
      return server->ContentOf(name) == second;
    }));
  }
};
INSTANTIATE_FOR_KINDS(LateWrites, kRealIds, kStoredPaths, kPathIds);

TEST_P(LateWrites, AreUndone) {
  SaveAgainAfterFailedUploads({"a"});
  ExpectUndone();
}

TEST_P(LateWrites, AreUndoneAlsoInAFileThatWasRenamedWithItsFolder) {
  // Both the file and its folder get new names after the saves, so the drive has to carry what it
  // knows of the failed upload over to "moved/b".
  SaveAgainAfterFailedUploads({"folder/a"});
  EXPECT_EQ(Rename("folder/a", "folder/b"), 0);
  EXPECT_EQ(Rename("folder", "moved"), 0);
  ASSERT_TRUE(drive.Settle());
  ExpectUndone(Document(1), "second", "moved/b");
  EXPECT_TRUE(ReadFile(drive / "moved/b") == "second");
}

TEST_P(LateWrites, AreUndoneAlsoInTheSaveAfterTheOneThatWasRetried) {
  server->Put("a", "old");
  server->SetWritesInPlace(true);
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  Mount();
  WriteFile(drive / "a", Document(1));
  ASSERT_TRUE(drive.Settle());
  // The retry succeeds, but the failed first attempt may still be written later. That must not be
  // forgotten when the retry arrives, nor with the save after it.
  ASSERT_EQ(drive->UploadCacheRetry("a"), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(ReadFile(drive / "a") == Document(1));
  WriteFile(drive / "a", "second");
  ASSERT_TRUE(drive.Settle());
  server->LetTimePass(1min);
  ExpectUndone();
}

TEST_P(LateWrites, AreUndoneAlsoWhenOnlyAPartArrives) {
  SaveAgainAfterFailedUploads({"a"});
  ExpectUndone(Document(1).substr(0, 100'000));
}

TEST_P(LateWrites, AreUndoneAlsoWhenBothFilesAreOfOneSize) {
  // With equal sizes the length can't tell the late write from the good version.
  const std::string second = RandomBytes(Document(1).size(), 7);
  SaveAgainAfterFailedUploads({"a"}, second);
  server->LetTimePass(1min);
  ExpectUndone(Document(1), second);
}

// It may be a colleague's as well: so both versions stay.
TEST_P(LateWrites, ThatStopHalfWayLeaveTheGoodVersionHere) {
  SaveAgainAfterFailedUploads({"a"});
  // The 6 bytes of "second" followed by 100,000 bytes of Document(1) from offset 6, as if a late
  // write had gone on behind the good version. It equals neither of the two.
  const std::string mix = "second" + Document(1).substr(6, 100'000);
  server->LetTimePass(1min);
  server->Put("a", mix);
  EXPECT_TRUE(Eventually([&] {
    platform::AdvanceClockForTest(100ms);
    return EndsOf("a").back() == AERROR::ALREADY_EXISTS;
  }));
  EXPECT_EQ(ReadFile(drive / "a"), "second");
  EXPECT_TRUE(server->ContentOf("a") == mix);
}

TEST_P(LateWrites, AreUndoneAlsoAfterTheServerHasStoredOurFileLate) {
  SaveAgainAfterFailedUploads({"a"});
  server->LetTimePass(1min);
  server->Put("a", "second");
  // Finding its own content under a newer version must not end the watch, so the drive gets at
  // least three looks before the real late write comes.
  AwaitLooks(3);
  ExpectUndone();
}

TEST_P(LateWrites, AreNoColleaguesFileWhileTheyAreUnderWay) {
  SaveAgainAfterFailedUploads({"a"});
  // The same mixture as above, but here the rest follows. The drive must not settle for a conflict
  // at its first look, or the complete Document(1) would stay.
  server->Put("a", "second" + Document(1).substr(6, 100'000));
  AwaitLooks(1);
  std::this_thread::sleep_for(100ms);  // The look goes on.
  ExpectUndone();
}

TEST_P(LateWrites, KeepNoFileThatAColleagueHasDeleted) {
  SaveAgainAfterFailedUploads({"a"});
  server->Remove("a");
  // Measured on the clock that the loop advances: the file must leave the listing before 4 minutes
  // of that time are over.
  const platform::TimePoint removed = platform::Now();
  EXPECT_TRUE(Eventually([&] {
    platform::AdvanceClockForTest(100ms);
    return Names(drive.path()).empty();
  }));
  EXPECT_LT(platform::Now() - removed, 4min);
}

TEST_P(LateWrites, HideNoColleaguesSaveOnceTheyCanComeNoMore) {
  // The 4 minutes pass between the failed upload and the second save, and 70 s follow, so the
  // failure is 5 min 10 s old. By then other content must count as a colleague's, and it must be
  // shown without the clock moving on.
  SaveAgainAfterFailedUploads({"a"}, "second", 4min);
  platform::AdvanceClockForTest(70s);
  server->Put("a", "a colleague's");
  EXPECT_TRUE(Eventually([&] { return ReadFile(drive / "a") == "a colleague's"; }));
}

TEST_P(LateWrites, HoldNoUnmountUpWhileAFileIsReadForThem) {
  SaveAgainAfterFailedUploads({"a"});
  server->LetTimePass(1min);
  // Same content, new version: the drive has to read the file to find that out, and the held read
  // keeps it busy while the unmount is tried.
  server->Put("a", "second");
  const auto gate = server->Hold(Op::kRead);
  server->ForgetCalls();
  EXPECT_TRUE(Eventually([&] {
    platform::AdvanceClockForTest(100ms);
    return server->Count(Op::kRead) > 0;
  }));
  auto unmount = std::async(std::launch::async, [&] { return drive.Unmount(false); });
  EXPECT_EQ(unmount.wait_for(10s), std::future_status::ready);
  // Needed also when the wait has timed out: the future's destructor waits for the unmount, which
  // might otherwise never end.
  gate->Open();
}

TEST_P(LateWrites, AreNotSeenInAColleaguesFileWhateverItsSize) {
  SaveAgainAfterFailedUploads({"as the first", "as the second"});
  // One file has the size of Document(1), the other the 6 bytes of "second". Neither may be taken
  // for a late write or overwritten because of its size.
  const Tree theirs = {{"as the first", RandomBytes(Document(1).size(), 7)},
                       {"as the second", "theirs"}};
  server->LetTimePass(1min);
  for (const auto& [name, content] : theirs) server->Put(name, content);
  EXPECT_TRUE(Eventually([&] {
    platform::AdvanceClockForTest(100ms);
    return std::ranges::all_of(
        theirs, [&](const auto& file) { return ReadFile(drive / file.first) == file.second; });
  }));
  EXPECT_EQ(Summary(server->Content()), Summary(theirs));
}

// Which needs the content that is cached, also where an open would rather fetch the server's.
TEST_P(LateWrites, AreUndoneAlsoInAFileThatWasReadWhenItWasSaved) {
  const std::string film = RandomBytes(30'500'000, 1);  // More than an open fetches.
  const std::string first = RandomBytes(200'000, 2), second = "the end";
  server->Put("film", film);
  server->SetWritesInPlace(true);
  Mount();
  Sh("cat film > /dev/null");
  server->FailAfterDoing(Op::kUpload, AERROR::ACCESS_DENIED);
  // Appends 200,000 bytes at offset 30,500,000, and the next save adds 7 more at 30,700,000. To
  // undo the late write, the drive must send the full 30,700,007 bytes.
  OpenFile(drive / "film", O_WRONLY).Write(first, film.size());
  ASSERT_TRUE(drive.Settle());
  platform::AdvanceClockForTest(4s);
  OpenFile(drive / "film", O_WRONLY).Write(second, film.size() + first.size());
  ASSERT_TRUE(drive.Settle());
  platform::AdvanceClockForTest(4s);
  Sh("head -c 1 film > /dev/null");
  server->Put("film", film + first);
  EXPECT_TRUE(Eventually([&] {
    platform::AdvanceClockForTest(100ms);
    return server->ContentOf("film") == film + first + second;
  }));
}

TEST_P(UploadRetry, AFileThatAnOutageHasDelayedIsReadAsAColleagueHasSavedItSince) {
  server->Put("a", "old");
  server->SetWritesInPlace(true);
  // The connection failed, so nothing of "first" can turn up late. What appears on the server is
  // therefore a colleague's and must soon be shown, unlike in the LateWrites tests.
  server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED);
  Mount({.ini = "upload_retry_count=0"});
  WriteFile(drive / "a", "first");
  ASSERT_TRUE(drive.Settle());
  WriteFile(drive / "a", "the second");
  ASSERT_TRUE(drive.Settle());
  server->Put("a", "a colleague's");
  platform::AdvanceClockForTest(10s);
  EXPECT_EQ(ReadFile(drive / "a"), "a colleague's");
}

TEST_P(UploadRetry, AFullCacheDiskFailsTheWriteAndLeavesNoTail) {
  Mount();
  OpenFile file(drive / "a", O_WRONLY | O_CREAT);
  file.Write("head");
  platform::SetFreeSpaceForTest(0);
  // Four bytes at offset 1 MiB. If the failed write had already lengthened the file, it would
  // arrive as "head" followed by a long gap rather than as 4 bytes.
  const int failure = platform::WriteAt(file.fd(), "tail", 4, 1 << 20);
  platform::SetFreeSpaceForTest(std::nullopt);
  EXPECT_NE(failure, 0);
  file.Close();
  ExpectEverywhere({{"a", "head"}});
}

TEST_P(UploadRetry, WithSynchronousUploadAFailureIsShownAndTheFileStays) {
  Mount({.flags = MT_NETWORK_DRIVE | MT_SYNC_UPLOAD});
  const auto gate = server->Hold(Op::kUpload, "a", 1);
  const int file = creat((drive / "a").c_str(), 0644);
  ASSERT_EQ(platform::WriteAt(file, Document(1).data(), Document(1).size(), 0), 0);
  // With synchronous uploads close() returns only when the upload has ended, so it needs its own
  // thread while this one holds the upload and looks at the file.
  auto closed = std::async(std::launch::async, [&] { return ErrnoOf(close(file)); });
  EXPECT_TRUE(gate->WaitForArrival());
  EXPECT_TRUE(ReadFile(drive / "a") == Document(1));
  // Refused while the upload runs. Once it has failed, the same call succeeds and the content is
  // kept on this side.
  EXPECT_EQ(drive.Unmount(false), AERROR::FS_UNMOUNT_EXIST_UPLOADING);
  gate->Fail(AERROR::FAILED);
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(EndsOf("a"), ElementsAre(AERROR::FAILED));
  EXPECT_EQ(closed.get(), EIO);
  ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"a", Document(1)}}));
}

using UploadCost = UploadTest;
INSTANTIATE_FOR_KINDS(UploadCost, kPathIds);

TEST_P(UploadCost, ANewFileIsOneRequestAndFourAreInFlightTogether) {
  Mount();
  // Lists the folder beforehand, so that this request is not among those counted. The 20 that
  // remain are the uploads, which leaves none for looks or for reading the files back.
  Names(drive.path());
  server->ForgetCalls();
  const auto gate = server->Hold(Op::kUpload);
  for (int i = 0; i < 20; ++i) WriteFile(drive / std::to_string(i), "x");
  EXPECT_TRUE(gate->WaitForArrival(4));
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  for (int i = 0; i < 20; ++i) EXPECT_EQ(ReadFile(drive / std::to_string(i)), "x");
  EXPECT_EQ(server->Count(Op::kAny), 20) << server->DescribeCalls();
}

TEST_P(UploadCost, AFileDeletedBeforeItsTurnCostsNothing) {
  Mount({.ini = "simultaneous_background_upload=1"});
  const auto gate = WriteAndHold("busy", "x");
  // The upload of "busy" has already reached the server, so from here on the record should stay
  // empty.
  server->ForgetCalls();
  WriteFile(drive / "scratch", "x");
  AwaitUploadings(2);
  EXPECT_EQ(Unlink("scratch"), 0);
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->DescribeCalls(), "");
  EXPECT_THAT(EndsOf("scratch"), ElementsAre(AERROR::SUCCESS));
}

TEST_P(UploadCost, ADatabasesJournalIsSentOnlyWhenItStays) {
  Mount();
  // "a-journal" is gone after 0.2 s and must not be sent at all, while "b-journal" stays and
  // accounts for the single upload.
  Sh("echo x > a-journal; sleep 0.2; rm a-journal; echo x > b-journal");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"b-journal", "x\n"}}));
  EXPECT_EQ(server->Count(Op::kUpload), 1);
}

TEST_P(UploadCost, AFileThatHasAPassingNameFirstIsSentOnce) {
  Mount();
  // Each file keeps its passing name for 0.2 s, long enough for a hasty upload to start, and then
  // becomes 1, 2 or 3. Three uploads mean that no passing name was sent.
  Sh(R"(i=0; for name in .goutputstream-Ab12Cd .photo.jpg.aB3dEf letter.odt.XyZabc; do
          echo x > $name; sleep 0.2; mv $name $((++i)); done)");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"1", "x\n"}, {"2", "x\n"}, {"3", "x\n"}}));
  EXPECT_EQ(server->Count(Op::kUpload), 3);
}

TEST_P(UploadCost, CopiedJournalsHoldUpNoOtherFiles) {
  Mount({.ini = "simultaneous_background_upload=1"});
  Sh("for i in {1..20}; do echo x > $i-wal; done; echo x > document");
  // The twenty files ahead must not occupy the one slot while they are held back. value_or()
  // covers the time before "document" exists.
  EXPECT_TRUE(Eventually([&] { return !server->ContentOf("document").value_or("").empty(); }));
}

TEST_P(UploadCost, OnlyTheEmptyFileThatAnOfficeProgramBeginsWithIsNotSent) {
  server->Put("old.docx", "the old document");
  Mount();
  const TempDir programs;
  const std::string word = "'" + programs / "Microsoft Word" + "'";
  // The copied shell runs under the program's name and does both redirections itself, without a
  // child process. "new.docx" is new and empty and is left out, but emptying the existing
  // "old.docx" is a real change and must be sent.
  Sh("cp /bin/bash " + word + "; " + word + " -c ': > new.docx; : > old.docx'");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"old.docx", ""}}));
}

// Some services want a file to exist from its creation on.
using UploadOnCreate = UploadTest;
INSTANTIATE_FOR_KINDS(UploadOnCreate, kRealIds | kFeatureUploadOnCreate);

TEST_P(UploadOnCreate, TheContentGoesIntoTheItemThatWasCreated) {
  Mount();
  OpenFile file(drive / "a", O_WRONLY | O_CREAT);
  // Already there, and empty, while the file is still open and unwritten.
  EXPECT_EQ(server->ContentOf("a"), "");
  file.Write("content");
  file.Close();
  ExpectEverywhere({{"a", "content"}});

  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  // Here the creation itself needs the server, so a refusal shows at once as an error of creat(),
  // and no "b" is left on either side.
  EXPECT_EQ(ErrnoOf(creat((drive / "b").c_str(), 0644)), EROFS);
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), ElementsAre(AERROR::ACCESS_DENIED));
  ExpectEverywhere({{"a", "content"}});
}

}  // namespace
}  // namespace test
