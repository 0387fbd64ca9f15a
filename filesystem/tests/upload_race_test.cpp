// Files that are changed, renamed or deleted while their upload runs.
#include <sys/stat.h>

#include <filesystem>
#include <future>
#include <random>

#include "filesystem/base/wait_budget.h"
#include "filesystem/tests/upload_fixture.h"
#include "platform/clock.h"

namespace test {
namespace {

using testing::ElementsAre;

using UploadRace = UploadTest;
INSTANTIATE_FOR_ALL_KINDS(UploadRace);

// A slow line, as the gates never open.
TEST_P(UploadRace, NoChangeWaitsForTheEndOfAnUpload) {
  UploadWaitBudget::SetGraceForTest(100);
  const struct {
    const char* command;
    Tree expected;
  } cases[] = {
      {"printf edit 1<> old; printf edit 1<> new",
       {{"old", "edit" + Document(1).substr(4)}, {"new", "edit" + Document(2).substr(4)}}},
      {"printf saved > old; printf saved > new", {{"old", "saved"}, {"new", "saved"}}},
      {"truncate -s 3 old new",
       {{"old", Document(1).substr(0, 3)}, {"new", Document(2).substr(0, 3)}}},
      {"for name in old new; do printf saved > x; mv x $name; done",
       {{"old", "saved"}, {"new", "saved"}}},
      {"mv old new", {{"new", Document(1)}}},
      {"mv new old", {{"old", Document(2)}}},
      {"mv old a; printf edit 1<> a; mv new b; printf edit 1<> b",
       {{"a", "edit" + Document(1).substr(4)}, {"b", "edit" + Document(2).substr(4)}}},
      {"rm old new", {}},
  };
  for (const auto& [command, expected] : cases) {
    SCOPED_TRACE(command);
    server->Put("dir/old", "old");
    Mount();
    const auto gates = {WriteAndHold("dir/old", Document(1)), WriteAndHold("dir/new", Document(2))};
    Sh(std::string("cd dir; ") + command);
    Sh("mv dir moved");
    if (!Has(kFeaturePathIds | kFeatureStoredPathIds)) {
      for (const auto& gate : gates) gate->Open();  // There what goes on is in nobody's way.
    }
    Tree all = {{"moved/", ""}};
    for (const auto& [name, content] : expected) all["moved/" + name] = content;
    ExpectEverywhere(all);
    EXPECT_EQ(drive.events().Failures(), "");
    Sh("rm -r moved");
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Heal();
  }
}

// The server has been sent all, and carries it out late, or has done so and answers late.
TEST_P(UploadRace, WhatIsAllSentIsHeardOutBeforeAnythingElseReachesTheServer) {
  UploadWaitBudget::SetGraceForTest(30);
  const struct {
    const char* command;
    Tree expected;
  } cases[] = {
      {"rm old new", {}},
      {"for name in old new; do rm $name; printf anew > $name; done",
       {{"old", "anew"}, {"new", "anew"}}},
      {"for name in old new; do printf 2 >> $name; printf 3 >> $name; done",
       {{"old", "123"}, {"new", "123"}}},
      {"for name in old new; do printf 2 >> $name; rm $name; done", {}},
      {"for name in old new; do printf saved > $name; printf saved2 > $name; done",
       {{"old", "saved2"}, {"new", "saved2"}}},
      {"for name in old new; do printf 2 >> $name; mv $name $name.txt; printf 3 >> $name.txt; done",
       {{"old.txt", "123"}, {"new.txt", "123"}}},
      {"for name in old new; do mv $name $name.txt; printf 2 >> $name.txt; rm $name.txt; done", {}},
      {"for name in old new; do printf saved > x; mv x $name; done",
       {{"old", "saved"}, {"new", "saved"}}},
      // Of the second, nothing has been sent yet.
      {"for name in old new; do printf saved > x.Ab12Cd; mv x.Ab12Cd $name; rm $name; done", {}},
      {"for name in old new; do printf saved > x.Ab12Cd; mv x.Ab12Cd $name; mv $name $name.2; done",
       {{"old.2", "saved"}, {"new.2", "saved"}}},
      {"mv other new; mv new old", {{"old", "other"}}},
      {"mv new other; printf anew > new; mv old x", {{"other", "1"}, {"new", "anew"}, {"x", "1"}}},
  };
  enum Late { kStored, kAnswered, kAnsweredAtSecondAttempt };
  for (const Late late : {kStored, kAnswered, kAnsweredAtSecondAttempt}) {
    for (const auto& [command, expected] : cases) {
      SCOPED_TRACE(command + std::to_string(late));
      server->Put("old", "old");
      server->Put("other", "other");
      Mount();
      std::vector<std::shared_ptr<Gate>> gates;
      for (const std::string name : {"old", "new"}) {
        if (late == kAnsweredAtSecondAttempt) server->Fail(Op::kUpload, AERROR::FAILED, 1, name);
        gates.push_back(late == kStored
                            ? server->Hold(Op::kUpload, name, 1)
                            : server->HoldAnswer(Op::kUpload, name, 1, /*hangs=*/false));
        WriteFile(drive / name, "1");
        ASSERT_TRUE(gates.back()->WaitForArrival());
      }
      auto changed = std::async(std::launch::async, [&] { Sh(command); });
      changed.wait_for(std::chrono::milliseconds(400));
      for (const auto& gate : gates) gate->Open();
      changed.get();
      Tree all = expected;
      if (std::string(command).find("other") == std::string::npos) all["other"] = "other";
      ExpectEverywhere(all);
      EXPECT_EQ(drive.events().Failures(), "");
      ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
      server->Heal();
      server->Clear();
    }
  }
}

// Such as one that still puts a large file's parts together.
TEST_P(UploadRace, AConnectorThatDoesNotEndWhatIsAllSentFailsNoWrite) {
  UploadWaitBudget::SetGraceForTest(30);
  Mount({.ini = "upload_cancel_timeout=200"});
  const auto gate = server->HoldAnswer(Op::kUpload, "new", 1, /*hangs=*/true);
  WriteFile(drive / "new", Document(1));
  ASSERT_TRUE(gate->WaitForArrival());
  Sh("printf edit 1<> new");
  gate->Open();
  ExpectEverywhere({{"new", "edit" + Document(1).substr(4)}});
}

// Whose the server's copy is. It stands still for a minute, say.
TEST_P(UploadRace, AnUploadThatOnlyAsksFailsNoWrite) {
  UploadWaitBudget::SetGraceForTest(30);
  server->Put("doc", "old");
  Mount({.ini = "upload_cancel_timeout=200"});
  OpenFile first(drive / "doc", O_RDWR);
  first.Write("first");
  const auto gate = server->Hold(Op::kInfo, "doc");
  first.Close();
  ASSERT_TRUE(gate->WaitForArrival());
  Sh("printf , >> doc; printf second >> doc");
  OpenFile open(drive / "doc", O_RDWR);
  open.Write("F");
  gate->Open();
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(server->ContentOf("doc"), "old") << "it is still being changed";
  open.Write("!", 12);
  open.Close();
  ExpectEverywhere({{"doc", "First,second!"}});
  EXPECT_EQ(drive.events().Failures(), "");
}

// It has moved along with the folder, where the next upload waits for its turn, or looks at it.
TEST_P(UploadRace, APartThatIsLeftOfADeletedFileKeepsNoFolder) {
  UploadWaitBudget::SetGraceForTest(100);
  const bool goes_on = !Has(kFeaturePathIds | kFeatureStoredPathIds);
  server->SetWritesInPlace(!goes_on);
  for (const bool is_looking : {false, true}) {
    SCOPED_TRACE(is_looking);
    server->MakeFolder("dir");
    Mount({.ini = "simultaneous_background_upload=1"});
    const auto first = WriteAndHold("dir/new", Document(1));
    const auto busy =
        is_looking ? server->Hold(Op::kInfo, "moved/new", 1) : server->Hold(Op::kUpload, "busy", 1);
    if (!is_looking) WriteFile(drive / "busy", "x");
    Sh("mv dir moved");
    if (goes_on) first->Open();
    if (!is_looking || !goes_on) {
      ASSERT_TRUE(busy->WaitForArrival());
    }
    auto deleted = std::async(std::launch::async, [&] { Sh("rm -r moved"); });
    deleted.wait_for(std::chrono::milliseconds(500));
    busy->Open();
    deleted.get();
    ExpectEverywhere(is_looking ? Tree() : Tree{{"busy", "x"}});
    Sh("rm -f busy");
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Heal();
  }
}

TEST_P(UploadRace, ASecondSaveWaitsForTheFirstAndWins) {
  Mount();
  const auto gate = WriteAndHold("a", Document(1));
  auto second = std::async(std::launch::async, [&] { WriteFile(drive / "a", Document(2)); });
  ASSERT_TRUE(Eventually([&] { return drive.OpenFiles() > 0; }));
  gate->Open();
  second.get();
  ExpectEverywhere({{"a", Document(2)}});
}

TEST_P(UploadRace, OfSavesThatWaitForAWorkerOnlyTheNewestIsSent) {
  Mount({.ini = "simultaneous_background_upload=1"});
  const auto gate = WriteAndHold("busy", "x");
  for (const unsigned version : {1, 2, 3}) {
    WriteFile(drive / "a", Document(version));
    AwaitUploadings(2);
  }
  gate->Open();
  ExpectEverywhere({{"a", Document(3)}, {"busy", "x"}});
  EXPECT_EQ(server->Count(Op::kUpload, "a"), 1);
}

TEST_P(UploadRace, ADeleteReturnsAtOnceAndLeavesNothing) {
  server->Put("replaced", "old");
  server->Put("failing", "old");
  Mount();
  const auto created = WriteAndHold("created", Document(1));
  const auto replaced = WriteAndHold("replaced", Document(2));
  const auto failing = WriteAndHold("failing", Document(3));
  for (const char* name : {"created", "replaced", "failing"}) EXPECT_EQ(Unlink(name), 0);
  EXPECT_EQ(drive->ExistsPath("replaced"), AERROR::PATH_NOT_FOUND);
  created->Open();
  replaced->Open();
  failing->Fail(AERROR::FAILED);
  ExpectEverywhere({});
  EXPECT_EQ(server->Count(Op::kUpload), 3);
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(UploadRace, ADeleteEndsThePauseBeforeARetry) {
  server->Put("a", "old");
  server->Fail(Op::kUpload, AERROR::FAILED);
  Mount({.ini = "upload_retry_backoff=600000"});
  WriteFile(drive / "a", "new");
  ASSERT_TRUE(Eventually([&] { return drive.log().find("UPLOAD-RETRY") != std::string::npos; }));
  EXPECT_EQ(Unlink("a"), 0);
  EXPECT_TRUE(Eventually([&] { return server->Content().empty(); }, std::chrono::seconds(20)));
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(UploadRace, ANameTakenAgainHoldsTheNewFileOnly) {
  Mount();
  const auto again = WriteAndHold("again", Document(1));
  const auto twice = WriteAndHold("twice", Document(1));
  for (const char* name : {"again", "twice"}) {
    EXPECT_EQ(Unlink(name), 0);
    WriteFile(drive / name, Document(2));
  }
  EXPECT_EQ(Unlink("twice"), 0);
  again->Open();
  twice->Open();
  ExpectEverywhere({{"again", Document(2)}});
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(UploadRace, ARenameOntoTheNameOfADeletedUploadIsNotOverwritten) {
  server->Put("other", "other's");
  Mount();
  const auto gate = WriteAndHold("a", Document(1));
  EXPECT_EQ(Unlink("a"), 0);
  auto renamed = std::async(std::launch::async, [&] { return Rename("other", "a"); });
  renamed.wait_for(std::chrono::milliseconds(200));  // It may wait for the upload, or not.
  gate->Open();
  EXPECT_EQ(renamed.get(), 0);
  ExpectEverywhere({{"a", "other's"}});
}

TEST_P(UploadRace, ARenamedNewFileIsWholeOnTheServerAtEveryMoment) {
  Mount(Impatient());
  const auto gate = WriteAndHold("download.part", Document(1));
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, 1, "film");
  EXPECT_EQ(Rename("download.part", "film"), 0);
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  if (!Has(kFeaturePathIds)) {  // There the item is moved, elsewhere sent anew.
    EXPECT_EQ(server->Content(), Tree());
    EXPECT_EQ(EndsOf("film").back(), AERROR::ACCESS_DENIED);
    ASSERT_EQ(drive->UploadCacheRetry("film"), AERROR::SUCCESS);
  }
  ExpectEverywhere({{"film", Document(1)}});
}

TEST_P(UploadRace, AFileMovedTwiceDuringItsUploadEndsInTheLastPlaceOnce) {
  server->Put("old", "old");
  server->MakeFolder("dir");
  Mount(Impatient());
  const auto overwrite = WriteAndHold("old", Document(1));
  const auto creation = WriteAndHold("new", Document(2));
  for (const std::string name : {"old", "new"}) {
    EXPECT_EQ(Rename(name, name + "2"), 0);
    EXPECT_EQ(Rename(name + "2", "dir/" + name), 0);
  }
  overwrite->Open();
  creation->Open();
  ExpectEverywhere({{"dir/", ""}, {"dir/old", Document(1)}, {"dir/new", Document(2)}});
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(UploadRace, ANewFileUnderTheOldNameIsNotCarriedAwayByTheLateMove) {
  server->Put("log", "old");
  Mount({.ini = "upload_drain_timeout=150\nupload_retry_count=5\nupload_retry_backoff=200"});
  const auto gate = WriteAndHold("log", Document(1));
  EXPECT_EQ(Rename("log", "log.1"), 0);
  WriteFile(drive / "log", Document(2));
  AwaitUploadings(2);
  gate->Open();
  ExpectEverywhere({{"log", Document(2)}, {"log.1", Document(1)}});
}

TEST_P(UploadRace, AFileMovedAndThenDeletedDuringItsUploadLeavesNothing) {
  server->Put("old", "old");
  server->MakeFolder("dir");
  Mount(Impatient());
  for (const std::string name : {"old", "new"}) {
    const auto gate = WriteAndHold(name, Document(1));
    EXPECT_EQ(Rename(name, "dir/" + name), 0);
    EXPECT_EQ(Unlink("dir/" + name), 0);
    gate->Open();
  }
  ExpectEverywhere({{"dir/", ""}});
}

TEST_P(UploadRace, AFolderCanBeRemovedRightAfterItWasWritten) {
  server->Delay(Op::kUpload, std::chrono::milliseconds(20));
  Mount();
  Sh("mkdir -p d/e; for i in $(seq 12); do echo $i > d/$i; echo $i > d/e/$i; done; rm -r d");
  ExpectEverywhere({});
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(UploadRace, AFolderGoesAfterTheUploadsOfItsDeletedFiles) {
  UploadWaitBudget::SetGraceForTest(100);
  for (const bool is_used : {false, true}) {
    SCOPED_TRACE(is_used);
    server->MakeFolder("d/e");
    Mount();
    const auto gates = {WriteAndHold("d/new", "all sent"), WriteAndHold("d/e/new", "all sent")};
    Sh("rm -r d");
    EXPECT_FALSE(Exists(drive / "d"));
    if (is_used) server->Put("d/theirs", "theirs");
    for (const auto& gate : gates) gate->Open();
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->Content(), is_used ? (Tree{{"d/", ""}, {"d/theirs", "theirs"}}) : Tree());
    if (is_used) {
      EXPECT_THAT(drive.events().ResultsOf(Event::kError), ElementsAre(AERROR::DIR_NOT_EMPTY));
      EXPECT_TRUE(Eventually([&] { return Exists(drive / "d/theirs"); }));
    } else {
      EXPECT_EQ(drive.events().Failures(), "");
    }
    if (is_used) server->Remove("d");
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Heal();
  }
}

// No order of their steps is the right one, but the server must end with what the drive shows.
TEST_P(UploadRace, ProgramsThatFightOverAFewNamesLeaveDriveAndServerAlike) {
  server->MakeFolder("d");
  server->Delay(Op::kAny, std::chrono::milliseconds(1));
  Mount({.ini = "fetch_file_info=5\nupload_drain_timeout=20000"});
  const auto work = [&](unsigned seed) {
    std::mt19937 random(seed);
    const auto any_name = [&] { return std::array{"a", "b", "c", "d/a", "d/b"}[random() % 5]; };
    for (int step = 0; step < 150; ++step) {
      const std::string name = any_name();
      if (const unsigned choice = random() % 8; choice < 2) {
        Rename(name, any_name());
      } else if (choice == 2) {
        Unlink(name);
      } else {
        const int flags = O_RDWR | O_CREAT | O_CLOEXEC | (choice % 2 ? O_TRUNC : O_APPEND);
        const platform::UniqueFd file(open((drive / name).c_str(), flags, 0644));
        const std::string data = RandomBytes(random() % 3 * 40'000, random());
        EXPECT_TRUE(!file || write(file.get(), data.data(), data.size()) == std::ssize(data));
      }
    }
  };
  {
    std::vector<std::jthread> programs;
    for (int i = 0; i < 4; ++i) programs.emplace_back(work, std::random_device()());
  }
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Summary(server->Content()), Summary(ReadTree(drive.path())));
  EXPECT_EQ(drive.log().find("TIMED OUT"), std::string::npos);
  EXPECT_EQ(drive.events().Failures(), "");
}

using UploadTimes = UploadTest;
INSTANTIATE_FOR_KINDS(UploadTimes, kRealIds, kStoredPaths);

TEST_P(UploadTimes, TheServerEndsWithTheLastTimeSet) {
  Mount();
  const auto pushing = server->Hold(Op::kSetTime, "a", 1);
  const auto uploading = WriteAndHold("a", Document(1));
  Sh("touch -c -d @1000000000 a");
  uploading->Open();
  ASSERT_TRUE(pushing->WaitForArrival());
  Sh("touch -c -d @1100000000 a");
  pushing->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->TimeOf("a"), 1'100'000'000);
  EXPECT_EQ(Sh("stat -c %Y a"), "1100000000\n");
  EXPECT_EQ(server->Count(Op::kUpload), 1);
}

// The server's copy, which still has the old text, is no colleague's for that.
TEST_P(UploadTimes, AFileThatIsSavedAnewWhileItGetsItsTimeGoesUp) {
  server->Put("doc", "old");
  Mount();
  ReadFile(drive / "doc");
  const auto timed = server->Hold(Op::kSetTime, "doc", 1);
  Sh("touch -d @1600000000 doc");
  ASSERT_TRUE(timed->WaitForArrival());
  Sh("timeout 20 sh -c 'printf new > doc'");
  timed->Open();
  ExpectEverywhere({{"doc", "new"}});
  EXPECT_EQ(drive.events().Failures(), "");
}

using LastingIds = UploadTest;
INSTANTIATE_FOR_KINDS(LastingIds, kRealIds, kReportsChanges);

// Its shares and former versions hang on it.
TEST_P(LastingIds, AnItemWhoseLateRenameWasRefusedIsNotDeletedWhenTheFileIsSavedOver) {
  server->Put("doc", "old");
  Mount(Impatient());
  const auto gate = WriteAndHold("doc", Document(1));
  server->Fail(Op::kMove, AERROR::ACCESS_DENIED);
  EXPECT_EQ(Rename("doc", "renamed"), 0);
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  Sh("exec 3> temp; echo mine >&3; mv -f temp renamed; exec 3>&-");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Count(Op::kDelete), 0);
  EXPECT_EQ(server->ContentOf("doc"), "mine\n");
}

// What closing the connection then still ends is the answer, which alone tells the new file's id.
TEST_P(LastingIds, ANewFileThatIsRenamedWhenAllOfItIsSentStandsThereOnce) {
  UploadWaitBudget::SetGraceForTest(100);
  for (const char* name : {"free", "taken"}) {
    SCOPED_TRACE(name);
    server->Put("taken", "old");
    Mount();
    const auto gate = server->HoldAnswer(Op::kUpload, "new", 1, /*hangs=*/false);
    WriteFile(drive / "new", Document(1));
    ASSERT_TRUE(gate->WaitForArrival());
    const auto again = server->Hold(Op::kUpload, "taken", 1);
    EXPECT_EQ(Rename("new", name), 0);
    gate->Open();
    if (name == std::string("taken")) {
      ASSERT_TRUE(again->WaitForArrival());
      server->EchoOwnChanges();  // So the drive hears of the old copy.
      again->Open();
    }
    Tree expected = {{"taken", "old"}};
    expected[name] = Document(1);
    ExpectEverywhere(expected);
    EXPECT_EQ(drive.events().Failures(), "");
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Clear();
    server->Heal();
  }
}

// The late rename has yet to learn the new file's id when the file takes over the document's item.
TEST_P(LastingIds, ANewFileThatIsRenamedTwiceLeavesTheDocumentInItsPlace) {
  UploadWaitBudget::SetGraceForTest(30);
  struct Case {
    bool is_stored, is_doc_queued;
  };
  for (const auto& [is_stored, is_doc_queued] :
       std::vector<Case>{{false, false}, {true, false}, {true, true}}) {
    SCOPED_TRACE(testing::Message() << is_stored << is_doc_queued);
    if (!is_doc_queued) server->Put("doc", "old");
    Mount({.ini = "simultaneous_background_upload=1"});
    const auto gate = is_stored ? server->HoldAnswer(Op::kUpload, "draft", 1, /*hangs=*/false)
                                : server->Hold(Op::kUpload, "draft", 1);
    WriteFile(drive / "draft", "new");
    ASSERT_TRUE(gate->WaitForArrival());
    if (is_doc_queued) WriteFile(drive / "doc", "old");
    EXPECT_EQ(Rename("draft", "other"), 0);
    EXPECT_EQ(Rename("other", "doc"), 0);
    if (is_stored) {
      gate->Open();
    } else {
      gate->Fail(AERROR::TIMEDOUT);
    }
    ExpectEverywhere({{"doc", "new"}});
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Clear();
    server->Heal();
  }
}

// The upload lands under the old name, which the file has left, and that copy stays until the
// content has gone up under the new one.
TEST_P(LastingIds, WhatIsSavedUnderTheOldNameOfARenamedNewFileStays) {
  UploadWaitBudget::SetGraceForTest(100);
  for (const bool is_colleague : {false, true}) {
    SCOPED_TRACE(is_colleague);
    server->Put("doc", "old");
    Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=0"});
    const auto first = server->HoldAnswer(Op::kUpload, "new", 1, /*hangs=*/false);
    WriteFile(drive / "new", "mine");
    ASSERT_TRUE(first->WaitForArrival());
    const auto again = server->Hold(Op::kUpload, "doc", 1);
    EXPECT_EQ(Rename("new", "doc"), 0);
    first->Open();
    ASSERT_TRUE(again->WaitForArrival());
    platform::AdvanceClockForTest(std::chrono::hours(1));
    EXPECT_THAT(Names(drive.path()), ElementsAre("doc"));
    if (is_colleague) {
      server->Put("new", "a colleague's");
    } else {
      WriteFile(drive / "new", "the next");
    }
    again->Open();
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->Content(),
              (Tree{{"doc", "mine"}, {"new", is_colleague ? "a colleague's" : "the next"}}));
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Heal();
    server->Clear();
  }
}

TEST_P(LastingIds, ANewFileThatIsDeletedWhenAllOfItIsSentLeavesItsNameFree) {
  server->Put("other", "other's");
  Mount();
  const auto gate = server->HoldAnswer(Op::kUpload, "new", 1, /*hangs=*/false);
  WriteFile(drive / "new", Document(1));
  ASSERT_TRUE(gate->WaitForArrival());
  EXPECT_EQ(Unlink("new"), 0);
  auto renamed = std::async(std::launch::async, [&] { return Rename("other", "new"); });
  renamed.wait_for(std::chrono::milliseconds(300));  // It comes after the upload.
  gate->Open();
  EXPECT_EQ(renamed.get(), 0);
  ExpectEverywhere({{"new", "other's"}});
}

// It would be marked as sent right after the write.
TEST_P(LastingIds, WhatIsWrittenWhileASavedFileGetsItsTimeIsNotTakenForSent) {
  UploadWaitBudget::SetGraceForTest(30);
  Mount({.ini = "upload_cancel_timeout=200"});
  for (const std::string name : {"sent", "saved"}) {  // By then.
    Sh("printf 1 > " + name);
    if (name == "sent") {
      ASSERT_TRUE(drive.Settle());
    }
    // Only now: the upload may set a time of its own.
    const auto timed = server->Hold(Op::kSetTime, name, 1);
    Sh("touch -d @1600000000 " + name);
    ASSERT_TRUE(timed->WaitForArrival());
    Sh("timeout 20 sh -c 'printf 2 >> " + name + "'");
    timed->Open();
  }
  ExpectEverywhere({{"saved", "12"}, {"sent", "12"}});
}

// Until that has gone up it is only here.
TEST_P(LastingIds, ASaveGoesFromTheServerOnlyWhenTheNextOneIsSafeOnTheDisk) {
  UploadWaitBudget::SetGraceForTest(30);
  Mount();
  const auto sent = server->HoldAnswer(Op::kUpload, "new", 1, /*hangs=*/false);
  WriteFile(drive / "new", "first");
  ASSERT_TRUE(sent->WaitForArrival());
  WriteFile(drive / "x.Ab12Cd", "second");
  const std::string records = drive.cache_folder() + "/unsent";
  std::filesystem::remove_all(records);
  WriteFile(records, "");  // As on a disk that takes no more.
  server->Hold(Op::kUpload, "new");
  Sh("mv x.Ab12Cd new");
  sent->Open();
  std::this_thread::sleep_for(std::chrono::seconds(1));
  EXPECT_EQ(server->ContentOf("new"), "first");
}

// The delete may meet the end of the first upload, at which the file gets its id.
TEST_P(LastingIds, AFileThatIsDeletedSoonAfterItsCloseStaysDeleted) {
  Mount();
  const auto work = [&](unsigned program) {
    std::mt19937 random(program);
    for (int step = 0; step < 500; ++step) {
      const std::string name = std::to_string(program) + "." + std::to_string(step);
      WriteFile(drive / name, "x");
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 1000));
      EXPECT_EQ(Unlink(name), 0);
    }
  };
  {
    std::vector<std::jthread> programs;
    for (unsigned i = 0; i < 4; ++i) programs.emplace_back(work, i);
  }
  ExpectEverywhere({});
}

using PathIds = UploadTest;
INSTANTIATE_FOR_KINDS(PathIds, kStoredPaths, kPathIds);

// Such a server has emptied its file when the upload began.
TEST_P(PathIds, AFileWhoseDeleteIsRefusedIsThereAsAWhole) {
  ShortenPatience();
  server->SetWritesInPlace(true);
  server->Put("doc", "old");
  Mount();
  const auto gate = WriteAndHold("doc", Document(1));
  server->Fail(Op::kDelete, AERROR::ACCESS_DENIED, CallScript::kAlways);
  EXPECT_EQ(Unlink("doc"), 0);
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Summary(server->Content()), Summary({{"doc", Document(1)}}));
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), ElementsAre(AERROR::ACCESS_DENIED));
  EXPECT_TRUE(Eventually([&] { return Exists(drive / "doc"); }));
}

// The server has stored it, but a proxy in between has waited no longer.
TEST_P(PathIds, ANewFileThatIsRenamedBeforeItsAnswerIsLostLeavesItsNameFree) {
  UploadWaitBudget::SetGraceForTest(30);
  const std::pair<const char*, const char*> cases[] = {{"mv new moved", "1"},
                                                       {"mv new moved; printf 2 >> moved", "12"}};
  for (const auto& [command, expected] : cases) {
    SCOPED_TRACE(command);
    Mount();
    const auto sent = server->HoldAnswer(Op::kUpload, "new", 1, /*hangs=*/false);
    WriteFile(drive / "new", "1");
    ASSERT_TRUE(sent->WaitForArrival());
    auto changed = std::async(std::launch::async, [&] { Sh(command); });
    changed.wait_for(std::chrono::milliseconds(300));
    sent->Fail(AERROR::TIMEDOUT);
    changed.get();
    ExpectEverywhere({{"moved", expected}});
    EXPECT_EQ(drive.events().Failures(), "");
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Clear();
  }
}

// The gates never open. So whoever needs the place to which an upload writes can only end it,
// wherever its file is by now.
TEST_P(PathIds, AnUploadWhoseFileHasGoneKeepsNobodyFromItsPlace) {
  UploadWaitBudget::SetGraceForTest(100);
  const struct {
    const char* command;
    Tree expected;
  } cases[] = {
      {"mv dir/old .; mv dir/new .; mv dir moved",
       {{"moved/", ""}, {"new", Document(2)}, {"old", Document(1)}}},
      {"rm dir/*; mv dir moved", {{"moved/", ""}}},
      {"rm dir/*; echo 1 > dir/old; echo 2 > dir/new",
       {{"dir/", ""}, {"dir/old", "1\n"}, {"dir/new", "2\n"}}},
  };
  for (const bool in_place : {false, true}) {
    server->SetWritesInPlace(in_place);
    for (const auto& [command, expected] : cases) {
      SCOPED_TRACE(command + std::string(in_place ? " in place" : ""));
      server->Put("dir/old", "old");
      Mount({.ini = "upload_drain_timeout=5000"});
      WriteAndHold("dir/old", Document(1));
      WriteAndHold("dir/new", Document(2));
      Sh(command);
      ExpectEverywhere(expected);
      EXPECT_EQ(drive.events().Failures(), "");
      ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
      server->Clear();
      server->Heal();
    }
  }
}

// On a slow line that takes minutes.
TEST_P(PathIds, APartThatIsBeingReadBackKeepsNobodyFromItsPlace) {
  UploadWaitBudget::SetGraceForTest(100);
  server->SetWritesInPlace(true);
  const struct {
    std::string command, next;
    Tree expected;
  } cases[] = {
      {"rm dir/sub/new",
       "mv dir moved; ls -R moved",
       {{"moved/", ""}, {"moved/sub/", ""}, {"x", "x"}}},
      {"mv dir/sub/new .",
       "mv dir moved; ls -R moved",
       {{"moved/", ""}, {"moved/sub/", ""}, {"new", Document(1)}, {"x", "x"}}},
      {"rm dir/sub/new",
       "python3 -c 'import os; os.rename(\"dir\", \"Dir\")'",
       {{"Dir/", ""}, {"Dir/sub/", ""}, {"x", "x"}}},
      {"rm dir/sub/new",
       "mv x dir/sub/new",
       {{"dir/", ""}, {"dir/sub/", ""}, {"dir/sub/new", "x"}}},
  };
  for (const auto& [command, next, expected] : cases) {
    SCOPED_TRACE(command + "; " + next);
    server->Put("x", "x");
    server->MakeFolder("dir/sub");
    Mount({.ini = "upload_drain_timeout=5000"});
    WriteAndHold("dir/sub/new", Document(1));
    const auto reading = server->Hold(Op::kRead, "dir/sub/new", 1);
    Sh(command);
    // Else the upload ends only for the folder.
    ASSERT_TRUE((command.starts_with("mv") && Has(kFeaturePathIds)) || reading->WaitForArrival());
    platform::AdvanceClockForTest(std::chrono::minutes(3));  // So folders are listed anew.
    Sh(next);
    ExpectEverywhere(expected);
    EXPECT_EQ(drive.events().Failures(), "");
    Sh("rm -r *");
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Heal();
  }
}

// The delete of its folder counts on that.
TEST_P(PathIds, APartThatIsBeingReadBackGoesBeforeItsDeletedFolder) {
  UploadWaitBudget::SetGraceForTest(100);
  server->SetWritesInPlace(true);
  server->MakeFolder("dir/sub");
  Mount();
  WriteAndHold("dir/sub/film", Document(1));
  const auto reading = server->Hold(Op::kRead, "dir/sub/film", 1);
  Sh("rm -r dir/sub");
  ASSERT_TRUE(reading->WaitForArrival());
  const auto move = std::async(std::launch::async, [this] { Sh("mv dir moved"); });
  move.wait_for(std::chrono::seconds(1));  // It should not end.
  reading->Open();
  move.wait();
  ExpectEverywhere({{"moved/", ""}});
  EXPECT_EQ(drive.events().Failures(), "");
}

// The program itself has read only its end.
TEST_P(PathIds, AnOldFileThatIsBeingReadBackKeepsItsFolderFromNobody) {
  UploadWaitBudget::SetGraceForTest(100);
  server->SetWritesInPlace(true);
  server->Put("x", "x");
  server->Put("dir/doc", "old");
  Mount({.ini = "upload_drain_timeout=5000"});
  WriteAndHold("dir/doc", Document(1));
  std::atomic<bool> has_read_end = false;
  std::promise<std::shared_ptr<Gate>> gate;
  server->OnCall(Op::kRead, [&](const Call&) {
    if (!has_read_end.exchange(true))
      gate.set_value(server->Hold(Op::kRead, CallScript::kAnyPath, 1));
    return AERROR::SUCCESS;
  });
  Sh("mv x dir/doc");
  std::future<std::shared_ptr<Gate>> reading = gate.get_future();
  ASSERT_EQ(reading.wait_for(std::chrono::seconds(30)), std::future_status::ready);
  ASSERT_TRUE(reading.get()->WaitForArrival());
  Sh("mv dir moved");
  ExpectEverywhere({{"moved/", ""}, {"moved/doc", "x"}});
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(PathIds, WhatAnUploadHasLeftGoesWithTheFileThatHasTakenTheNameAndLeftIt) {
  UploadWaitBudget::SetGraceForTest(100);
  server->SetWritesInPlace(true);
  Mount();
  WriteAndHold("doc", Document(1));
  const auto upload = WriteAndHold("x", Document(2));
  const auto reading = server->Hold(Op::kRead, "doc", 1);  // Whose that is.
  EXPECT_EQ(Rename("x", "doc"), 0);
  // The server is to move it there, or it goes up anew.
  ASSERT_TRUE(Has(kFeaturePathIds) || reading->WaitForArrival());
  EXPECT_EQ(Rename("doc", "renamed"), 0);
  upload->Open();
  reading->Open();
  ExpectEverywhere({{"renamed", Document(2)}});
}

// Some servers take both names for one, so no delete may follow.
TEST_P(PathIds, ANewFileWhoseCapitalsChangeWhileItGoesUpStandsThereOnce) {
  UploadWaitBudget::SetGraceForTest(30);
  server->SetWritesInPlace(GetParam() == kStoredPaths);
  Mount();
  const auto gate = WriteAndHold("film", Document(1));
  EXPECT_EQ(Rename("film", "Film"), 0);
  gate->Open();
  ExpectEverywhere({{"Film", Document(1)}});

  const auto part = WriteAndHold("new", Document(1));
  EXPECT_EQ(Rename("new", "New"), 0);
  WriteFile(drive / "New", Document(2));
  part->Open();
  ExpectEverywhere({{"Film", Document(1)}, {"New", Document(2)}});

  const auto first = WriteAndHold("plan", Document(1));
  WriteFile(drive / "plan", Document(3));
  EXPECT_EQ(Rename("plan", "Plan"), 0);
  first->Open();
  ExpectEverywhere({{"Film", Document(1)}, {"New", Document(2)}, {"Plan", Document(3)}});
}

TEST_P(PathIds, AListingDoesNotBringBackWhatANewFileLeavesBehindAsItMoves) {
  UploadWaitBudget::SetGraceForTest(30);
  server->Put("sub/other", "x");
  Mount({.flags = MT_NETWORK_DRIVE | MT_NO_DELAYED_LISTING});
  const auto first = server->HoldAnswer(Op::kUpload, "film", 1, /*hangs=*/false);
  WriteFile(drive / "film", Document(1));
  ASSERT_TRUE(first->WaitForArrival());
  const auto second = server->Hold(Op::kUpload, "sub/film", 1);
  EXPECT_EQ(Rename("film", "sub/film"), 0);
  first->Open();
  ASSERT_TRUE(Has(kFeaturePathIds) || second->WaitForArrival());
  platform::AdvanceClockForTest(std::chrono::seconds(6));
  EXPECT_THAT(Names(drive.path()), ElementsAre("sub"));
  second->Open();
  ExpectEverywhere({{"sub/", ""}, {"sub/other", "x"}, {"sub/film", Document(1)}});
}

// The server stands still, so that the upload ends only after the rename.
TEST_P(PathIds, AListingDoesNotBringBackThePartThatANewFileLeavesBehindAsItMoves) {
  UploadWaitBudget::SetGraceForTest(30);
  server->SetWritesInPlace(true);
  server->Put("sub/other", "x");
  Mount({.flags = MT_NETWORK_DRIVE | MT_NO_DELAYED_LISTING, .ini = "upload_cancel_timeout=300"});
  const auto second = server->Hold(Op::kUpload, "sub/film", 1);
  std::promise<void> arrived, wakes;
  std::atomic<bool> is_first = true;
  server->OnCall(Op::kUpload, [&](const Call&) {
    if (!is_first.exchange(false)) return AERROR::SUCCESS;
    arrived.set_value();
    wakes.get_future().wait();
    return AERROR::FILE_WRITE_FAILED;
  });
  WriteFile(drive / "film", Document(1));
  arrived.get_future().wait();
  EXPECT_EQ(Rename("film", "sub/film"), 0);
  wakes.set_value();
  ASSERT_TRUE(Has(kFeaturePathIds) || second->WaitForArrival());
  platform::AdvanceClockForTest(std::chrono::seconds(6));
  EXPECT_THAT(Names(drive.path()), ElementsAre("sub"));
  second->Open();
  ExpectEverywhere({{"sub/", ""}, {"sub/other", "x"}, {"sub/film", Document(1)}});
}

// Its delete waits for that of the backup, and this one for the document.
TEST_P(PathIds, AFolderIsMadeAnewWhileAFileThatHasLeftItIsStillOpen) {
  UploadWaitBudget::SetGraceForTest(30);
  server->Put("to/other", "x");
  server->Put("from/doc", "old");
  Mount({.ini = "upload_drain_timeout=3000"});
  ASSERT_EQ(Rename("from/doc", "from/doc~"), 0);
  {
    const OpenFile document(drive / "from/doc", O_WRONLY | O_CREAT);
    document.Write("new");
    ASSERT_EQ(Unlink("from/doc~"), 0);
    ASSERT_EQ(Rename("from/doc", "to/doc"), 0);
    Sh("rmdir from; mkdir from; ls from; echo x > from/next");
  }
  ExpectEverywhere(
      {{"from/", ""}, {"from/next", "x\n"}, {"to/", ""}, {"to/other", "x"}, {"to/doc", "new"}});
  Sh("rm from/next; rmdir from");
  ExpectEverywhere({{"to/", ""}, {"to/other", "x"}, {"to/doc", "new"}});
}

// What is still to be deleted there waits for the upload of what has left it, which the rename
// would hold back.
TEST_P(PathIds, AFolderTakesTheNameOfOneWhoseFileIsOnItsWay) {
  UploadWaitBudget::SetGraceForTest(30);
  for (const bool is_deleted : {true, false}) {
    SCOPED_TRACE(is_deleted);
    server->Put("new/other", "x");
    Mount({.ini = "upload_drain_timeout=3000"});
    Sh("mkdir old");
    const auto first = server->HoldAnswer(Op::kUpload, "old/film", 1, /*hangs=*/false);
    WriteFile(drive / "old/film", Document(1));
    ASSERT_TRUE(first->WaitForArrival());
    const auto second = server->Hold(Op::kUpload, "new/film", 1);
    EXPECT_EQ(Rename("old/film", "new/film"), 0);
    first->Open();
    ASSERT_TRUE(Has(kFeaturePathIds) || second->WaitForArrival());
    if (is_deleted) Sh("rmdir old");
    auto moved = std::async(std::launch::async, [&] { return Rename("new", "old"); });
    moved.wait_for(std::chrono::milliseconds(300));
    second->Open();
    EXPECT_EQ(moved.get(), 0);
    ExpectEverywhere({{"old/", ""}, {"old/other", "x"}, {"old/film", Document(1)}});
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Clear();
  }
}

TEST_P(PathIds, AFolderTakesTheNameOfAFileThatIsDeletedWhileItGoesUp) {
  UploadWaitBudget::SetGraceForTest(30);
  server->SetWritesInPlace(true);
  server->Put("film", "old");
  server->Put("dir/other", "x");
  Mount({.ini = "upload_drain_timeout=3000"});
  const auto gate = WriteAndHold("film", Document(1));
  EXPECT_EQ(Unlink("film"), 0);
  EXPECT_EQ(Rename("dir", "film"), 0);
  ExpectEverywhere({{"film/", ""}, {"film/other", "x"}});
}

// Where ids are paths, deletes and renames reach the server after they have returned.
using QueuedServerOps = UploadTest;
INSTANTIATE_FOR_KINDS(QueuedServerOps, kPathIds);

TEST_P(QueuedServerOps, ASaveWhoseMoveTimesOutOnceStillArrives) {
  server->Put("doc", "old");
  server->Fail(Op::kMove, AERROR::TIMEDOUT);
  Mount();
  WriteFile(drive / "doc.new", "new");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Rename("doc.new", "doc"), 0);
  ExpectEverywhere({{"doc", "new"}});
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(QueuedServerOps, AMoveThatIsGivenUpIsReported) {
  server->Put("doc.new", "new");
  server->Fail(Op::kMove, AERROR::ACCESS_DENIED);
  Mount();
  EXPECT_EQ(Rename("doc.new", "doc"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), ElementsAre(AERROR::ACCESS_DENIED));
  EXPECT_TRUE(Eventually([&] { return Exists(drive / "doc.new"); }));
  EXPECT_EQ(ReadFile(drive / "doc.new"), "new");
}

TEST_P(QueuedServerOps, AnUploadNeverOvertakesASlowDelete) {
  server->Put("created", "old");
  server->Put("renamed", "old");
  Mount(Impatient());
  WriteFile(drive / "scratch.tmp", "new");
  const auto gate = server->Hold(Op::kDelete);
  EXPECT_EQ(Unlink("created"), 0);
  EXPECT_EQ(Unlink("renamed"), 0);
  WriteFile(drive / "created", "new");
  EXPECT_EQ(Rename("scratch.tmp", "renamed"), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(700));  // Longer than all their waits.
  EXPECT_EQ(server->Count(Op::kUpload), 0);

  gate->Open();
  ASSERT_TRUE(drive.Settle());
  if (EndsOf("renamed").back() == AERROR::TIMEDOUT) {
    ASSERT_EQ(drive->UploadCacheRetry("renamed"), AERROR::SUCCESS);
  }
  ExpectEverywhere({{"created", "new"}, {"renamed", "new"}});
}

TEST_P(QueuedServerOps, ALateMoveThatNeverGetsItsTurnBecomesAnUpload) {
  server->Put("b", "old");
  Mount(Impatient());
  const auto deleting = server->Hold(Op::kDelete, "b", 1);
  const auto uploading = WriteAndHold("a", Document(1));
  EXPECT_EQ(Unlink("b"), 0);
  EXPECT_EQ(Rename("a", "b"), 0);
  uploading->Open();
  ASSERT_TRUE(Eventually(
      [&] { return drive.log().find("skipping the deferred MOVE") != std::string::npos; }));
  deleting->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Count(Op::kMove), 0);
  EXPECT_TRUE(server->ContentOf("b") == Document(1));
}

TEST_P(QueuedServerOps, AnEditorsBackupStaysUntilTheNewDocumentHasLanded) {
  server->Put("lands", "old");
  server->Put("fails", "old");
  Mount();
  for (const std::string name : {"lands", "fails"}) {
    EXPECT_EQ(Rename(name, name + "~"), 0);
    const auto gate = WriteAndHold(name, "new");
    EXPECT_EQ(Unlink(name + "~"), 0);
    EXPECT_EQ(server->ContentOf(name + "~"), "old");
    gate->Fail(name == "lands" ? AERROR::SUCCESS : AERROR::ACCESS_DENIED);
  }
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"lands", "new"}, {"fails~", "old"}}));
}

TEST_P(QueuedServerOps, AnEditorsBackupWaitsForTheDocumentHoweverLongThatTakes) {
  server->Put("doc", "old");
  Mount(Impatient());
  EXPECT_EQ(Rename("doc", "doc~"), 0);
  const auto gate = WriteAndHold("doc", "new");
  EXPECT_EQ(Unlink("doc~"), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(700));
  EXPECT_EQ(server->ContentOf("doc~"), "old");
  gate->Open();
  ExpectEverywhere({{"doc", "new"}});
  EXPECT_EQ(drive.events().Failures(), "");
}

// The new document goes up under its temporary name, and the server is slow to rename it.
TEST_P(QueuedServerOps, AnEditorsBackupWaitsForADocumentThatIsStillToGetItsName) {
  server->Put("doc", "old");
  Mount();
  EXPECT_EQ(Rename("doc", "doc~"), 0);
  const auto upload = WriteAndHold("new", Document(1));
  EXPECT_EQ(Rename("new", "doc"), 0);
  const auto move = server->Hold(Op::kMove, "new");
  EXPECT_EQ(Unlink("doc~"), 0);
  upload->Open();
  ASSERT_TRUE(move->WaitForArrival());
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  move->Open();
  ExpectEverywhere({{"doc", Document(1)}});
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(QueuedServerOps, AGuardedBackupDoesNotHoldUpTheNextFileOfItsName) {
  server->Put("doc", "old");
  Mount();
  EXPECT_EQ(Rename("doc", "doc~"), 0);
  const OpenFile unfinished(drive / "doc", O_WRONLY | O_CREAT);
  unfinished.Write("new");
  EXPECT_EQ(Unlink("doc~"), 0);
  WriteFile(drive / "doc~", "next");
  EXPECT_TRUE(Eventually([&] { return server->ContentOf("doc~") == "next"; }));
}

TEST_P(QueuedServerOps, QuickSavesWithBackupsDoNotBlockEachOther) {
  server->Put("doc", "0");
  server->Delay(Op::kAny, std::chrono::milliseconds(15));
  Mount();
  Sh("for i in 1 2 3 4 5; do mv doc doc~; printf $i > doc; rm doc~; done");
  ExpectEverywhere({{"doc", "5"}});
}

}  // namespace
}  // namespace test
