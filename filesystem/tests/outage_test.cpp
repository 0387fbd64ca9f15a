// What was saved goes out when the server is back, and only then.
#include <sys/stat.h>

#include <future>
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
  // Of "a", in an outage that goes on.
  void LeaveAChangeUnsent(AERROR word = AERROR::TIMEDOUT) {
    server->Put("a", "old");
    Mount();
    Sh("cat a");
    BeginOutage(word);
    Sh("echo new > a");
    ASSERT_TRUE(drive.Settle());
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
    if (in_place && !Has(kFeatureStoredPathIds)) continue;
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
    server->Clear();
  }
}

TEST_P(Outage, SoDoesANewFileInARootThatTheConnectorKnowsByItself) {
  for (Tree files : {Tree{}, Tree{{"other", "x"}}}) {
    SCOPED_TRACE(files.size());
    for (const auto& [name, content] : files) server->Put(name, content);
    Mount({.ini = "upload_retry_count=0"});
    Names(drive.path());
    BeginOutage();
    WriteFile(drive / "new", files["new"] = "new");
    ASSERT_TRUE(drive.Settle());
    server->Heal();
    ExpectAllSent(files);
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Remove("new");
  }
}

TEST_P(Outage, SoDoesAFileThatWasDeletedAndMadeAnew) {
  server->Put("a", "old");
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat a");
  const auto upload = WriteAndHold("a", "changed");
  EXPECT_EQ(Unlink("a"), 0);
  BeginOutage();
  server->ForgetCalls();
  upload->Fail(AERROR::TIMEDOUT);
  ASSERT_TRUE(Eventually([&] { return server->Count(Op::kInfo) > 0; }));  // The delete has begun.
  WriteFile(drive / "a", "new");
  LetMinutesPass();
  server->Heal();
  ExpectAllSent({{"a", "new"}});
}

TEST_P(Outage, WhatAColleagueHasSavedMeanwhileIsSparedWithoutBeingAskedFor) {
  server->Put("edited", "old");
  Mount();
  Sh("cat edited");
  BeginOutage();
  Sh("echo mine > edited; echo mine > new");
  ASSERT_TRUE(drive.Settle());
  server->LetTimePass(5min);
  const Tree theirs = {{"edited", "theirs"}, {"new", "theirs"}};
  for (const auto& [name, content] : theirs) server->Put(name, content);
  server->Heal();
  for (const auto& [name, content] : theirs) {
    EXPECT_TRUE(Eventually([&] {
      platform::AdvanceClockForTest(10s);
      return EndsOf(name).back() == AERROR::ALREADY_EXISTS;
    })) << name;
    EXPECT_EQ(ReadFile(drive / name), "mine\n");
  }
  EXPECT_EQ(server->Content(), theirs);
}

// As when a server restarts: the first calls and looks get no answer.
TEST_P(Outage, AShortOneBreaksNoProgram) {
  if (Has(kFeaturePathIds)) server->ServeDotNamesLikeNginx();
  for (const char* name : {"read", "written", "moved", "replaced", "new", "deleted", "full/x"})
    server->Put(name, "old");
  for (const char* name : {"unlisted", "empty"}) server->MakeFolder(name);
  Mount();
  Sh("ls");
  ShortenPatience();
  for (const char* command :
       {"cat read", "echo more >> written", "ls unlisted full", "mkdir made", "mkdir .made",
        "rmdir empty", "mv moved moved2", "mv -f new replaced", "rm deleted", "rm -r full"}) {
    server->Fail(Op::kAny, AERROR::TIMEDOUT, 6);
    Sh(command);
    server->Heal();
    ASSERT_TRUE(drive.Settle());
  }
  EXPECT_EQ(server->Content(), (Tree{{".made/", ""},
                                     {"made/", ""},
                                     {"moved2", "old"},
                                     {"read", "old"},
                                     {"replaced", "old"},
                                     {"unlisted/", ""},
                                     {"written", "oldmore\n"}}));
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(Outage, AShortOneDoesNotKeepAFileWhoseChangesWereNeverSent) {
  LeaveAChangeUnsent();
  server->Heal();
  ShortenPatience();
  server->Fail(Op::kAny, AERROR::TIMEDOUT, 6);
  Sh("rm a");
  ExpectAllSent({});
}

// Nobody waits for what the server will never give.
TEST_P(Outage, IsNotSuspectedBehindAFolderThatCannotBeListed) {
  server->Put("broken/a", "x");
  server->Put("b", "x");
  Mount();
  Sh("ls");
  server->Fail(Op::kList, AERROR::FAILED, CallScript::kAlways, "broken");
  const auto begun = std::chrono::steady_clock::now();
  Sh("! ls broken; cat b");
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 8s);
}

// The question whether the server is there must not bring a million names.
TEST_P(Outage, IsLookedForWithoutListingAnotherFolder) {
  server->Put("a/x", "1");
  server->Put("b/x", "1");
  Mount();
  Sh("ls");
  server->ForgetCalls();
  server->Fail(Op::kList, AERROR::TIMEDOUT, 1, "a");
  Sh("ls a");
  EXPECT_EQ(server->Count(Op::kList), 2) << server->DescribeCalls();
}

TEST_P(Outage, AReadGoesOnInTheVersionThatItBeganWithOrFails) {
  const std::string old = RandomBytes(8 << 20, 1);
  for (const bool is_saved : {false, true}) {
    server->Put("a", old);
    Mount();
    const OpenFile file(drive / "a", O_RDONLY);
    EXPECT_TRUE(file.Read(0, 4096) == old.substr(0, 4096));
    ShortenPatience();
    server->LetTimePass(1min);
    if (is_saved) server->Put("a", RandomBytes(8 << 20, 2));
    server->Fail(Op::kAny, AERROR::TIMEDOUT, 6);
    std::string rest(1 << 20, 0);
    const auto length = pread(file.fd(), rest.data(), rest.size(), 6 << 20);
    EXPECT_TRUE(is_saved ? length == -1 : rest == old.substr(6 << 20, rest.size())) << length;
    server->Heal();
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  }
}

TEST_P(Outage, AnUnmountSendsWhatHasWaitedForAServerThatIsBack) {
  LeaveAChangeUnsent();
  server->Heal();
  ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  EXPECT_EQ(server->ContentOf("a"), "new\n");
  EXPECT_THAT(drive.Journal(), IsEmpty());
}

// The connector tries the sign-in once more after a minute.
TEST_P(Outage, AnUnmountWaitsForASignInThatIsRefusedForNow) {
  ShortenPatience();
  LeaveAChangeUnsent(AERROR::AUTH_RETRY);
  const auto accounts_return = std::async(std::launch::async, [&] {
    std::this_thread::sleep_for(1s);
    server->Heal();
  });
  ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  EXPECT_EQ(server->ContentOf("a"), "new\n");
  EXPECT_THAT(drive.Journal(), IsEmpty());
}

// The kernel keeps the folder from all other programs until the rename is done.
TEST_P(Outage, ASaveByRenameDoesNotWaitThroughTheUploadsPauses) {
  for (const bool is_busy : {false, true}) {
    SCOPED_TRACE(is_busy);
    server->Put("doc", "old");
    Mount({.ini = "upload_retry_count=1\nupload_retry_backoff=8000"});
    Sh("cat doc");
    if (is_busy) {
      server->Fail(Op::kUpload, AERROR::RETRY, CallScript::kAlways);
    } else {
      BeginOutage();
    }
    const auto begun = std::chrono::steady_clock::now();
    EXPECT_EQ(Sh("echo new > temp; sleep 0.5; mv temp doc; cat doc"), "new\n");
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 7s);
    server->Heal();
    ExpectAllSent({{"doc", "new\n"}});
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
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

TEST_P(Outage, AFileThatFailsAloneOnceTheServerIsBackIsSentOnceMore) {
  server->Put("other", "x");
  Mount({.ini = "upload_retry_count=0"});
  Names(drive.path());
  BeginOutage();
  WriteFile(drive / "a", "x");
  ASSERT_TRUE(drive.Settle());
  server->ForgetCalls();
  server->Heal();
  server->Fail(Op::kUpload, AERROR::TIMEDOUT, CallScript::kAlways);
  LetMinutesPass();
  LetMinutesPass();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Count(Op::kUpload), 1);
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

// As when the server's accounts are away for a moment.
TEST_P(Outage, APassingRefusalOfTheSignInHoldsUpNoProgramAndNoPromiseForGood) {
  server->Put("a", "old");
  server->Put("b", "b");
  Mount();
  Sh("cat a");
  BeginOutage(AERROR::AUTH_RETRY);
  const auto begun = std::chrono::steady_clock::now();
  Sh("echo new > a; ! cat b; ! mkdir c");
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 5s);
  ASSERT_TRUE(drive.Settle());
  server->Heal();
  ExpectAllSent({{"a", "new\n"}, {"b", "b"}});
}

// It may have expired, and nothing secret goes out before it is checked.
TEST_P(Outage, AServerWhoseCertificateIsRefusedIsAskedAgain) {
  server->Put("a", "old");
  Mount();
  Sh("cat a");
  BeginOutage(AERROR::CERT_INVALID);
  WriteFile(drive / "a", "new");
  ASSERT_TRUE(drive.Settle());
  LetMinutesPass();
  server->Heal();
  ExpectAllSent({{"a", "new"}});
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

// The upload under the temporary name has not ended, or waits for its turn, and the replaced
// version still stands there.
TEST_P(Outage, WhatWasSavedByRenameAndThenDeletedDoesNotComeBack) {
  for (const bool waits : {false, true}) {
    SCOPED_TRACE(waits);
    for (const char* name : {"doc", "saved since"}) server->Put(name, "old");
    Mount({.ini = "upload_retry_count=2\nupload_retry_backoff=8000\n"
                  "simultaneous_background_upload=" +
                  std::string(waits ? "1" : "4")});
    Sh("cat *");
    const auto first = WriteAndHold("first", "x");
    BeginOutage();
    Sh("for i in doc 'saved since'; do echo new > \"$i~\"; sleep 0.5; mv \"$i~\" \"$i\"; rm "
       "\"$i\"; "
       "done");
    first->Open();
    LetMinutesPass();
    server->LetTimePass(5min);
    server->Put("saved since", "a colleague's");
    server->Heal();
    ExpectAllSent({{"first", "x"}, {"saved since", "a colleague's"}});
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  }
  EXPECT_THAT(drive.events().ResultsOf(Event::kError),
              ElementsAre(AERROR::ALREADY_EXISTS, AERROR::ALREADY_EXISTS));
}

using AsideOutage = Outage;
INSTANTIATE_FOR_KINDS(AsideOutage, kRealIds, kStoredPaths);

// There the old version steps aside for the new one, and is deleted last.
TEST_P(AsideOutage, ASaveByRenameLeavesNoOldVersionBehind) {
  server->Put("doc", "old");
  server->Put("new", "new");
  Mount();
  std::atomic<bool> is_away = false, is_back = false;
  server->OnCall(Op::kDelete, [&](const test::Call&) {
    is_away = !is_back;
    return is_away ? AERROR::TIMEDOUT : AERROR::SUCCESS;
  });
  server->OnCall(Op::kInfo, [&](const test::Call&) {
    return is_away && !is_back ? AERROR::TIMEDOUT : AERROR::SUCCESS;
  });
  EXPECT_EQ(Rename("new", "doc"), 0);
  EXPECT_EQ(server->Content().size(), 2u);
  is_back = true;
  ExpectAllSent({{"doc", "new"}});
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), IsEmpty());
}

// Its name may be somebody else's by then.
TEST_P(AsideOutage, ADeleteOrRenameThatHasFailedIsNotMadeLater) {
  const Tree files = {{"deleted", "x"}, {"moved", "x"}, {"new", "x"}, {"replaced", "x"}};
  for (const auto& [name, content] : files) server->Put(name, content);
  Mount();
  Sh("cat *");
  ShortenPatience();
  BeginOutage();
  EXPECT_NE(Unlink("deleted"), 0);
  EXPECT_NE(Rename("moved", "elsewhere"), 0);
  EXPECT_NE(Rename("new", "replaced"), 0);
  server->Heal();
  LetMinutesPass();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), files);
}

using QueuedOutage = Outage;
INSTANTIATE_FOR_KINDS(QueuedOutage, kPathIds);

TEST_P(QueuedOutage, AServerIsAskedEveryFiveMinutesAtLast) {
  Mount();
  Names(drive.path());
  BeginOutage();
  WriteFile(drive / "a", "x");
  ASSERT_TRUE(drive.Settle());
  const auto questions_after = [&](std::chrono::minutes time) {
    server->ForgetCalls();
    platform::AdvanceClockForTest(time);
    std::this_thread::sleep_for(1s);
    return server->Calls().size();
  };
  for (int pause = 0; pause < 5; ++pause) EXPECT_EQ(questions_after(5min), 1u);
  EXPECT_EQ(questions_after(4min), 0u);
  EXPECT_EQ(questions_after(1min), 1u);
}

// It is made when the upload has ended, which may be in the middle of an outage.
TEST_P(QueuedOutage, ARenameDuringALongUploadOutlastsARestart) {
  Mount(Impatient());
  const auto upload = WriteAndHold("temp", Document(1));
  EXPECT_EQ(Rename("temp", "name"), 0);
  const auto move = server->Hold(Op::kMove, "temp", 1);
  upload->Open();
  ASSERT_TRUE(move->WaitForArrival());
  BeginOutage();
  move->Fail(AERROR::TIMEDOUT);
  std::this_thread::sleep_for(5s);
  server->Heal();
  ExpectEverywhere({{"name", Document(1)}});
  EXPECT_EQ(server->Count(Op::kUpload), 1);
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), IsEmpty());
}

TEST_P(QueuedOutage, NoCopyStaysUnderATemporaryNameHoweverLongItLasts) {
  for (const Op lost : {Op::kUpload, Op::kMove}) {
    SCOPED_TRACE(static_cast<int>(lost));
    server->Put("doc", "old");
    Mount({.ini = "upload_drain_timeout=150\nupload_retry_count=0"});
    Sh("cat doc");
    const auto arrived = server->HoldAnswer(Op::kUpload, "temp", 1);
    const auto move = server->Hold(Op::kMove, "temp", 1);
    WriteFile(drive / "temp", Document(1));
    ASSERT_TRUE(arrived->WaitForArrival());
    EXPECT_EQ(Rename("temp", "doc"), 0);
    if (lost == Op::kMove) {
      arrived->Open();
      ASSERT_TRUE(move->WaitForArrival());
    }
    BeginOutage();
    (lost == Op::kMove ? move : arrived)->Fail(AERROR::TIMEDOUT);
    LetMinutesPass();
    std::this_thread::sleep_for(5s);
    server->Heal();
    ExpectAllSent({{"doc", Document(1)}});
    EXPECT_THAT(drive.events().ResultsOf(Event::kError), IsEmpty());
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  }
}

TEST_P(QueuedOutage, DeletesAndRenamesOutlastALongOneAndHoldUpNothingElse) {
  Tree left;
  for (const std::string i : {"1", "2", "3"}) {
    server->Put("deleted " + i, i);
    server->Put("renamed " + i, left["new " + i] = i);
  }
  server->Put("saved since", "old");
  server->Put("other", "x");
  Mount();
  Names(drive.path());
  const auto moves = server->Hold(Op::kMove);
  Sh("for i in 1 2 3; do mv 'renamed '$i 'new '$i; done");
  ASSERT_TRUE(moves->WaitForArrival(3));
  BeginOutage();
  moves->Fail(AERROR::TIMEDOUT);
  Sh("rm deleted* 'saved since'");
  LetMinutesPass();
  std::this_thread::sleep_for(10s);  // All have made their attempts.
  server->LetTimePass(5min);
  server->Put("saved since", "a colleague's");
  server->Heal();
  Sh("rm other");  // While those wait.
  EXPECT_TRUE(Eventually([&] { return !server->ContentOf("other"); }));
  left["saved since"] = "a colleague's";
  ExpectAllSent(left);
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), ElementsAre(AERROR::ALREADY_EXISTS));
}

// What the failed upload of the first may have left is to be deleted before the second goes out
// under the same name, and waits for the sign-in.
TEST_P(QueuedOutage, SavesByRenameWithOneTemporaryNameDoNotWaitForANewSignIn) {
  server->Put("doc", "old");
  Mount();
  Sh("cat doc");
  BeginOutage(AERROR::AUTH_FAILED);
  const auto begun = std::chrono::steady_clock::now();
  for (const std::string text : {"1", "2", "3"}) {
    EXPECT_EQ(Sh("echo " + text + " > new; sleep 0.5; mv new doc; cat doc"), text + "\n");
  }
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 20s);
  server->Heal();
  Sh("echo x > other");
  ExpectAllSent({{"doc", "3\n"}, {"other", "x\n"}});
}

TEST_P(QueuedOutage, AnEditorsBackupGoesOnceTheNewDocumentIsThere) {
  server->Put("doc", "old");
  Mount({.ini = "upload_retry_count=0"});
  Names(drive.path());
  EXPECT_EQ(Rename("doc", "doc~"), 0);
  ASSERT_TRUE(Eventually([&] { return server->ContentOf("doc~") == "old"; }));
  BeginOutage();
  WriteFile(drive / "doc", "new");
  EXPECT_EQ(Unlink("doc~"), 0);
  std::this_thread::sleep_for(3s);  // A failed upload passes for a running one at first.
  EXPECT_EQ(server->ContentOf("doc~"), "old");
  server->Heal();
  ExpectAllSent({{"doc", "new"}});
  EXPECT_THAT(drive.events().ResultsOf(Event::kError, "doc~"), IsEmpty());
}

// As when a colleague has locked the document, and an editor makes a backup of it before it saves.
TEST_P(QueuedOutage, ARenameThatABusyServerDoesNotTakeHoldsUpNoFolderForLong) {
  server->Put("doc", "old");
  Mount();
  Sh("cat doc");
  ShortenPatience();
  server->Fail(Op::kMove, AERROR::RETRY, CallScript::kAlways);
  EXPECT_EQ(Rename("doc", "doc~"), 0);
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_EQ(ErrnoOf(open((drive / "doc").c_str(), O_WRONLY | O_CREAT, 0600)), ETIMEDOUT);
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 4s);
}

TEST_P(QueuedOutage, NorDoesADeleteThatABusyServerDoesNotTake) {
  for (const char* name : {"docs/a", "more/b", "doc", "new"}) server->Put(name, "x");
  Mount();
  Sh("cat doc; ls docs more");
  ShortenPatience();
  server->Fail(Op::kDelete, AERROR::RETRY, CallScript::kAlways);
  for (const char* command : {"rm docs/a; ! rmdir docs", "rm more/b; ! mv more less"}) {
    const auto begun = std::chrono::steady_clock::now();
    Sh(command);
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 4s) << command;
  }
  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"doc", "x"}, {"docs/", ""}, {"more/", ""}, {"new", "x"}}));
}

TEST_P(QueuedOutage, OneDeleteElsewhereEndsNobodysWait) {
  for (const char* name : {"a", "docs/other"}) server->Put(name, "old");
  Mount();
  Sh("cat a docs/other");
  ShortenPatience();
  const auto upload = server->HoldAnswer(Op::kUpload, "a", 1);
  WriteFile(drive / "a", "changed");
  ASSERT_TRUE(upload->WaitForArrival());
  EXPECT_EQ(Unlink("a"), 0);
  auto made =
      std::async(std::launch::async, [&] { return ErrnoOf(mkdir((drive / "a").c_str(), 0700)); });
  std::this_thread::sleep_for(3s);
  server->Delay(Op::kDelete, 300ms);
  EXPECT_EQ(Unlink("docs/other"), 0);
  std::this_thread::sleep_for(1s);
  EXPECT_EQ(made.wait_for(0s), std::future_status::timeout);
  upload->Open();
  EXPECT_EQ(made.get(), 0);
}

// For a minute. Then they are told as refused.
TEST_P(QueuedOutage, ABusyServerIsGivenTime) {
  for (const char* name : {"deleted", "moved"}) server->Put(name, "x");
  Mount();
  Names(drive.path());
  ShortenPatience();
  for (const Op op : {Op::kDelete, Op::kMove}) server->Fail(op, AERROR::RETRY, 6);
  Sh("rm deleted; mv moved new");
  ExpectEverywhere({{"new", "x"}});
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(QueuedOutage, AnUnmountTellsOfThemAndDoesNotWait) {
  server->Put("deleted", "x");
  server->Put("renamed", "x");
  Mount();
  Names(drive.path());
  BeginOutage();
  Sh("rm deleted");
  LetMinutesPass();
  std::this_thread::sleep_for(10s);
  const auto begun = std::chrono::steady_clock::now();
  ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 10s);
  EXPECT_THAT(drive.events().ResultsOf(Event::kError, "deleted"), ElementsAre(AERROR::TIMEDOUT));
  server->Heal();
  EXPECT_EQ(server->Content().size(), 2u);
}

TEST_P(QueuedOutage, AForcedUnmountDoesNotWaitForAllAttemptsOfDeletes) {
  for (char name = 'a'; name < 'm'; ++name) server->Put({name}, "x");
  Mount();
  Names(drive.path());
  const auto deletes = server->Hold(Op::kDelete);
  Sh("rm *");
  ASSERT_TRUE(deletes->WaitForArrival(4));
  // A connector gives up its waits when it is told of the unmount.
  server->OnCall(Op::kAny, [&](const Call&) {
    for (int i = 0; i < 50 && server->Option("unmounting") != "on"; ++i)
      std::this_thread::sleep_for(100ms);
    return AERROR::TIMEDOUT;
  });
  deletes->Fail(AERROR::TIMEDOUT);
  const auto begun = std::chrono::steady_clock::now();
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 20s);
  EXPECT_EQ(drive.events().ResultsOf(Event::kError), std::vector(12, AERROR::TIMEDOUT));
}

// As a server that restarts its workers gives them.
TEST_P(QueuedOutage, ARenameIsNotGivenUpForTwoShortAnswersWithoutAWord) {
  for (const AERROR word : {AERROR::FAILED, AERROR::RETRY, AERROR::TIMEDOUT}) {
    for (int looks_before = 0; looks_before < 3; ++looks_before) {
      SCOPED_TRACE(std::to_string(word) + " " + std::to_string(looks_before));
      server->Put("temp", "new");
      Mount();
      Names(drive.path());
      bool was_refused = false;
      int looks = 0;
      server->OnCall(Op::kMove, [&](const Call&) {
        return std::exchange(was_refused, true) ? AERROR::SUCCESS : AERROR::TIMEDOUT;
      });
      server->OnCall(Op::kInfo, [&](const Call&) {
        return was_refused && looks++ == looks_before ? word : AERROR::SUCCESS;
      });
      EXPECT_EQ(Rename("temp", "name"), 0);
      ExpectEverywhere({{"name", "new"}});
      EXPECT_THAT(drive.events().ResultsOf(Event::kError), IsEmpty());
      server->Heal();
      ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
      server->Remove("name");
    }
  }
}

}  // namespace
}  // namespace test
