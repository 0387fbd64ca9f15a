// Renames and moves, with uploads in the way and servers that refuse.
#include <atomic>
#include <cstdio>
#include <future>
#include <thread>

#include "common/scope_exit.h"
#include "filesystem/engine/rename_over_table.h"
#include "filesystem/item/file_base.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/tests/drive_fixture.h"

namespace {

using namespace std::chrono_literals;
using test::ErrnoOf;
using test::Event;
using test::Eventually;
using test::Names;
using test::Op;
using test::OpenFile;
using test::ReadFile;
using test::ReadTree;
using test::Tree;
using test::WriteFile;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

// Renames on the drive and checks both sides. Move calls rename itself, so that a test sees the
// exact error number, while sequences as programs issue them go through the shell.
// ExpectEverywhere closes most stories: the drive has to be right before anything is sent, and
// both drive and server afterwards. Gates, delays and refusals set on the server decide which step
// of a rename is interrupted.
class Rename : public test::DriveTest {
 protected:
  int Move(const std::string& from, const std::string& to) {
    return ErrnoOf(rename((drive / from).c_str(), (drive / to).c_str()));
  }

  // At once on the drive, and on the server when all has been sent.
  void ExpectEverywhere(const Tree& tree) {
    // Compared before Settle, as a program expects its rename to show at once. The second look at
    // the drive finds what the sending itself may have upset.
    EXPECT_EQ(ReadTree(drive.path()), tree);
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->Content(), tree);
    EXPECT_EQ(ReadTree(drive.path()), tree);
  }
};
INSTANTIATE_FOR_ALL_KINDS(Rename);

TEST_P(Rename, MovesNoContent) {
  server->LetTimePass(
      std::chrono::minutes(-1));  // Or a second save could have the time of the first.
  server->Put("cached", "one");
  server->Put("docs/deep/unread", "two");
  Mount();
  ASSERT_EQ(ReadFile(drive / "cached"), "one");
  const time_t time = server->TimeOf("cached");
  // Covers a new name, a move into a folder, a move out with a new name, and a folder moved with
  // its content.
  Sh("mv cached a; mv a docs/b; mv docs/b c; mkdir to; mv docs/deep/unread docs/deep/d; mv docs "
     "to/papers");

  ExpectEverywhere({{"c", "one"},
                    {"to/", ""},
                    {"to/papers/", ""},
                    {"to/papers/deep/", ""},
                    {"to/papers/deep/d", "two"}});
  // One read for "cached" above and one for "d" in the first look at the tree. The later look has
  // to do without the server.
  EXPECT_EQ(server->Count(Op::kRead), 2);
  EXPECT_EQ(server->Count(Op::kUpload), 0);
  EXPECT_EQ(server->TimeOf("c"), time);
}

TEST_P(Rename, ASafeSaveLeavesOneItemWithTheNewContent) {
  server->Put("doc", "old");
  Mount();
  // A file that stays local, one that is on the server by then, and one that may be on its way.
  for (const std::string temporary : {"x.tmp", "uploaded", "quick"}) {
    // Taken anew in each round, because a round may leave another item under the name.
    const std::string id = server->IdOf("doc");
    WriteFile(drive / temporary, "saved through " + temporary);
    // Makes the temporary file an item of its own on the server before it replaces the document.
    if (temporary == "uploaded") {
      ASSERT_TRUE(drive.Settle());
    }
    ASSERT_EQ(Move(temporary, "doc"), 0);
    ExpectEverywhere({{"doc", "saved through " + temporary}});
    if (temporary == "x.tmp") {
      // A file that was only local goes up as new content of the old item, so whatever hangs on
      // that id stays with the document.
      EXPECT_EQ(server->IdOf("doc"), id) << "a new version of the same item";
    }
  }
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(Rename, TheSecondOfTwoSavesWinsWhileTheFirstStillUploads) {
  server->Put("doc", "old");
  for (const char* settings : {"", "upload_drain_timeout=300"}) {
    Mount({.ini = settings});
    // Keeps the first save in the middle of its upload while the second one comes.
    const auto gate = server->Hold(Op::kUpload, "doc", 1);
    Sh("echo -n first > x.tmp; mv x.tmp doc");
    ASSERT_TRUE(gate->WaitForArrival());
    auto second = std::async([&] { Sh("echo -n second > x.tmp; mv x.tmp doc"); });
    // With the short timeout the second save has to finish while the gate is still shut. With the
    // default it may wait for the first upload, so waiting here could block the test.
    if (*settings) second.wait();
    gate->Open();
    second.get();
    ExpectEverywhere({{"doc", "second"}});
    // The loop mounts again, so this round has to end its own mount.
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  }
}

TEST_P(Rename, ASaveWithABackupLeavesOnlyTheNewDocument) {
  server->Put("doc", "old");
  Mount();
  // Slows each call a little, so that the steps of the save overtake one another on their way to
  // the server.
  server->Delay(Op::kAny, 3ms);
  for (const std::string text : {"second", "third"}) {
    // The name "doc" is vacant for a moment and then taken by a new file, and the backup is
    // deleted while earlier steps may still be under way.
    Sh("echo -n " + text + " > new.tmp; mv doc doc~; mv new.tmp doc; rm doc~");
    ExpectEverywhere({{"doc", text}});
  }
}

TEST_P(Rename, WhatIsDoneToASavedFileBeforeItsUploadReachesTheOldItem) {
  for (const char* name : {"deleted", "renamed", "cancelled"}) server->Put(name, "old");
  Mount();
  // One refusal for each of the three saves. The retry further down then goes through.
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, 3);
  Sh("for name in deleted renamed cancelled; do echo -n new > x.tmp; mv x.tmp $name; done");
  ASSERT_TRUE(drive.Settle());

  // The server has only the old items at this point, so both commands must act on those although
  // the drive shows unsent files in their place. Otherwise "deleted" or "renamed" would be left on
  // the server.
  Sh("rm deleted; mv renamed other");
  EXPECT_EQ(drive->UploadCacheRetry("/other"), AERROR::SUCCESS);
  // Gives up the unsent content, after which the old version has to come back.
  EXPECT_EQ(drive->UploadCacheCancel("/cancelled"), AERROR::SUCCESS);
  ASSERT_TRUE(Eventually([&] { return ReadFile(drive / "cancelled") == "old"; }));
  ExpectEverywhere({{"cancelled", "old"}, {"other", "new"}});
}

TEST_P(Rename, AReaderOfTheReplacedFileReadsOn) {
  const std::string old = test::RandomBytes(900'000);
  server->Put("doc", old);
  server->Put("new", "new");
  Mount();
  // Opened but not read yet, so the old content still has to be found after another file has taken
  // the name.
  const OpenFile reader(drive / "doc", O_RDONLY);
  ASSERT_EQ(Move("new", "doc"), 0);
  ASSERT_TRUE(drive.Settle(1));
  // Compared inside EXPECT_TRUE to keep 900,000 random bytes out of a failure message.
  EXPECT_TRUE(reader.Read() == old);
  EXPECT_EQ(ReadFile(drive / "doc"), "new");
}

TEST_P(Rename, AFileThatIsBeingReplacedCanBeRead) {
  server->Put("doc", "old");
  server->Put("new", "newer");
  Mount();
  Sh("ls -l");
  // The server has already moved the file, but the drive has no answer yet: the moment when the
  // two disagree about "doc".
  const auto move = server->HoldAnswer(Op::kMove, "new", 1);
  auto replaced = std::async([&] { return Move("new", "doc"); });
  ASSERT_TRUE(move->WaitForArrival());
  auto content = std::async([&] { return ReadFile(drive / "doc"); });
  // The result doesn't matter. The pause gives the reader time to run into the unfinished move
  // before it ends.
  content.wait_for(100ms);
  move->Open();
  EXPECT_EQ(replaced.get(), 0);
  // Either version is right, depending on who comes first; an error or a mixture isn't.
  EXPECT_THAT(content.get(), testing::AnyOf("old", "newer"));
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(Rename, AFileWhoseNameWasRefusedIsSentUnderItsNextOne) {
  Mount();
  // The refusal holds for this name for good, so trying the same name again can't succeed. Only
  // the rename can get the file sent.
  server->Fail(Op::kUpload, AERROR::INVALID_NAME, server->kAlways, "what?");
  WriteFile(drive / "what?", "text");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), Tree{});
  EXPECT_EQ(Move("what?", "what"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"what", "text"}}));
}

TEST_P(Rename, ARefusalLeavesBothFilesAsTheyWere) {
  const Tree before = {{"doc", "old"}, {"new", "other"}};
  for (const auto& [path, content] : before) server->Put(path, content);
  Mount();
  ASSERT_EQ(ReadTree(drive.path()), before);
  // Refuses just the moves of "new". A kind that first moves "doc" aside succeeds with that and
  // then has to put it back.
  server->Fail(Op::kMove, AERROR::ACCESS_DENIED, server->kAlways, "new");

  EXPECT_EQ(Move("new", "doc"), EACCES);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), before);
  EXPECT_TRUE(Eventually([&] { return ReadTree(drive.path()) == before; }));
  EXPECT_THAT(drive.events().Failures(), testing::HasSubstr("ACCESS_DENIED"));
}

// Most kinds free the name first.
TEST_P(Rename, AnOutageInTheMiddleOfASaveLeavesBothFilesAsTheyWere) {
  const Tree before = {{"doc", "old"}, {"new", "other"}};
  for (const auto& [path, content] : before) server->Put(path, content);
  Mount();
  ASSERT_EQ(ReadTree(drive.path()), before);
  // Counts the questions that still go unanswered. The handlers below set it and count it down,
  // possibly on other threads, hence the atomics.
  std::atomic<int> unanswered = 0;
  std::atomic<bool> begins = true;
  // The first move of "new" begins the outage: it sets the count to 3 and fails. Later moves of
  // "new" are denied, and other moves, such as the one that puts "doc" back, fail for as long as
  // the count is above zero.
  server->OnCall(Op::kMove, [&](const test::Call& call) {
    if (call.path == "new" && !begins.exchange(false)) return AERROR::ACCESS_DENIED;
    if (call.path == "new") unanswered = 3;
    return unanswered > 0 ? AERROR::FAILED : AERROR::SUCCESS;
  });
  // Each question takes one off: 3, 2 and 1 fail, and from 0 on the server answers again. The
  // drive has to hold out that long before it can restore the old name.
  server->OnCall(Op::kInfo, [&](const test::Call&) {
    return unanswered-- > 0 ? AERROR::FAILED : AERROR::SUCCESS;
  });

  EXPECT_NE(Move("new", "doc"), 0);
  EXPECT_EQ(server->Content(), before);
}

TEST_P(Rename, ASaveWhoseAnswerIsLostInAnOutageIsFoundDone) {
  server->Put("doc", "old");
  server->Put("new", "other");
  Mount();
  std::atomic<int> unanswered = 0;
  std::atomic<bool> begins = true;
  const AERROR lost = Has(kFeaturePathIds) ? AERROR::TIMEDOUT : AERROR::FAILED;
  // The move is carried out and only then reported as failed, so the drive has to find out by
  // itself that it is done.
  server->FailAfterDoing(Op::kMove, lost, 1, "new");
  // Counts from the first move of "new" only; success lets the call through to the server.
  server->OnCall(Op::kMove, [&](const test::Call& call) {
    if (call.path == "new" && begins.exchange(false)) unanswered = Has(kFeaturePathIds) ? 1 : 2;
    return AERROR::SUCCESS;
  });
  // The looks at "doc" fail once or twice, depending on the kind, before one shows the moved file.
  // Giving up at the first failed look would report a save as lost that has happened.
  server->OnCall(Op::kInfo, [&](const test::Call& call) {
    return call.path == "doc" && unanswered-- > 0 ? AERROR::FAILED : AERROR::SUCCESS;
  });
  EXPECT_EQ(Move("new", "doc"), 0);
  ExpectEverywhere({{"doc", "other"}});
}

TEST_P(Rename, ADocumentThatIsRefusedItsNameBackIsTold) {
  server->Put("doc", "old");
  server->Put("new", "other");
  Mount();
  // "doc" may be moved aside, but a move from any other path is refused, and that includes the way
  // back.
  server->OnCall(Op::kMove, [](const test::Call& call) {
    return call.path == "doc" ? AERROR::SUCCESS : AERROR::ACCESS_DENIED;
  });
  EXPECT_EQ(Move("new", "doc"), EACCES);
  const bool replaces = Has(kFeaturePathIds);
  // Kinds whose ids are paths don't move the document aside, so their messages must not mention
  // the substitute name. For the others the user has to learn under which name the document now
  // stands.
  EXPECT_EQ(drive.events().Failures().find("doc.replaced-") == std::string::npos, replaces);
}

// The kernel delivers a close after it has returned.
TEST_P(Rename, TheRowOfAFileThatIsClosedMeanwhileMovesAlong) {
  for (const char* name : {"doc", "new", "from/a"}) server->Put(name, "old");
  Mount();
  const std::pair<std::string, std::string> moves[] = {{"new", "doc"}, {"from", "to"}};
  for (const auto& [from, to] : moves) {
    // The open file is "new" itself in the first round and "from/a", inside the moved folder, in
    // the second.
    const std::string below = from == "from" ? "/a" : "";
    OpenFile editor(drive / (from + below), O_WRONLY);
    editor.Write("NEW");
    const auto gate = server->Hold(Op::kMove);
    auto moved = std::async([&] { return Move(from, to); });
    ASSERT_TRUE(gate->WaitForArrival());
    editor.Close();
    // The gate is still shut here, so the drive deals with the close while the move is unanswered.
    ASSERT_TRUE(Eventually([&] { return drive.OpenFiles() == 0; }));
    gate->Open();
    EXPECT_EQ(moved.get(), 0);
    ASSERT_TRUE(drive.Settle());
    // Exactly one begin and one end under each name: the row of the old name is finished, and the
    // new name gets a single one.
    for (const std::string& name : {from + below, to + below}) {
      EXPECT_EQ(drive.events().Of(Event::kBeginUpload, name).size(), 1u) << name;
      EXPECT_EQ(drive.events().Of(Event::kEndUpload, name).size(), 1u) << name;
    }
  }
  ExpectEverywhere({{"doc", "NEW"}, {"to/", ""}, {"to/a", "NEW"}});
}

TEST_P(Rename, AMoveWhoseAnswerIsLostIsFoundDone) {
  server->Put("doc", "old");
  server->Put("from/new", "new");
  Mount();
  // Each move loses its answer, so both the file and the folder have to be found at their new
  // place by asking.
  server->FailAfterDoing(Op::kMove, AERROR::TIMEDOUT, server->kAlways);
  EXPECT_EQ(Move("from/new", "doc"), 0);
  EXPECT_EQ(Move("from", "to"), 0);
  ExpectEverywhere({{"doc", "new"}, {"to/", ""}});
}

TEST_P(Rename, ASourceThatHasGoneFromTheServerCostsNoTarget) {
  server->Put("doc", "old");
  server->Put("from/new", "new");
  Mount();
  ASSERT_THAT(Names(drive / "from"), ElementsAre("new"));
  // The drive has listed the file and isn't told that it goes, so it learns of the loss only when
  // it tries the move.
  server->SetReporting(false);
  server->Remove("from/new");
  EXPECT_EQ(Move("from/new", "doc"), ENOENT);
  // The target must survive, also on kinds that free its name before they move the source.
  EXPECT_EQ(ReadFile(drive / "doc"), "old");
  EXPECT_EQ(server->Content(), (Tree{{"doc", "old"}, {"from/", ""}}));
}

TEST_P(Rename, ARefusalLosesNoUnsentEditOfEitherFile) {
  server->Put("doc", "old");
  server->Put("docs/new", "old");
  Mount();
  // Keeps both edits waiting in the queue, so the refusal meets two files that have unsent
  // content.
  TSFSSetPickHoldForTest(1);
  WriteFile(drive / "doc", "edited target");
  WriteFile(drive / "docs/new", "edited source");
  ASSERT_TRUE(Eventually([&] { return drive->CountUploadings() == 2; }));
  server->Fail(Op::kMove, AERROR::ACCESS_DENIED, server->kAlways, "docs/new");

  EXPECT_EQ(Move("docs/new", "doc"), EACCES);
  // Has to come before ExpectEverywhere, which waits for the two edits to be sent.
  TSFSSetPickHoldForTest(0);
  ExpectEverywhere({{"doc", "edited target"}, {"docs/", ""}, {"docs/new", "edited source"}});
}

TEST_P(Rename, AFolderTakesAlongWhatIsOnlyHere) {
  const std::string large = test::RandomBytes(3'000'000);
  server->Put("docs/deep/failed", "old");
  server->Put("docs/deep/open", large);
  server->Put("docs/read", large);
  server->Put("docs/clean", "clean");
  Mount();
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  WriteFile(drive / "docs/deep/failed", "edited");
  WriteFile(drive / "docs/scratch.tmp", "local");
  ASSERT_TRUE(drive.Settle());
  // Both handles stay open across the rename of the folder above them, and must go on working
  // under the new path.
  OpenFile writer(drive / "docs/deep/open", O_WRONLY), reader(drive / "docs/read", O_RDONLY);
  writer.Write("before");

  ASSERT_EQ(Move("docs", "papers"), 0);
  // The reader's first access comes after the rename and begins 2,500,000 bytes in.
  EXPECT_TRUE(reader.Read(2'500'000) == large.substr(2'500'000));
  // "before" took bytes 0 to 5, so this goes on at 6. Together they cover 11 bytes, and the
  // expected content continues with the old bytes from 11.
  writer.Write("after", 6);
  writer.Close();
  reader.Close();
  // The failed upload is listed under the new path after the rename, and the retry below has to
  // find it there.
  EXPECT_THAT(drive.events().ResultsOf(Event::kEndUpload, "papers/deep/failed"),
              ElementsAre(AERROR::ACCESS_DENIED));
  EXPECT_EQ(drive->UploadCacheRetry("/papers/deep/failed"), AERROR::SUCCESS);
  // Under its new name the file is no longer one that stays local, so it has to reach the server
  // now.
  ASSERT_EQ(Move("papers/scratch.tmp", "papers/scratch"), 0);

  ASSERT_TRUE(drive.Settle());
  const Tree expected = {{"papers/", ""},
                         {"papers/clean", "clean"},
                         {"papers/deep/", ""},
                         {"papers/deep/failed", "edited"},
                         {"papers/deep/open", "beforeafter" + large.substr(11)},
                         {"papers/read", large},
                         {"papers/scratch", "local"}};
  EXPECT_TRUE(server->Content() == expected);
  EXPECT_TRUE(ReadTree(drive.path()) == expected);
}

TEST_P(Rename, WaitingUploadsArriveAtTheNewPlaceOnly) {
  server->Put("from/edited", "old");
  server->MakeFolder("to");
  Mount();
  // Slow uploads make sure that most files are still waiting when they are moved.
  server->Delay(Op::kUpload, 30ms);
  // The second half makes files under the names that were just vacated. An upload that still went
  // by the old path would put "moved" where "fresh" belongs.
  Sh(R"(mkdir -p from/sub/deep
        for i in 1 2 3 4 5 6; do echo -n moved > from/sub/deep/$i; done
        echo -n moved > from/edited; echo -n moved > from/new
        mv from/new from/edited from/sub to/
        mkdir -p from/sub/deep
        for name in new edited sub/deep/1; do echo -n fresh > from/$name; done)");

  Tree expected;
  for (const std::string top : {"from/", "to/"}) {
    for (const char* folder : {"", "sub/", "sub/deep/"}) expected[top + folder] = "";
    for (const char* file : {"new", "edited", "sub/deep/1"})
      expected[top + file] = top == "to/" ? "moved" : "fresh";
  }
  // The files 2 to 6 were not made again, so they exist at the new place only.
  for (int i = 2; i <= 6; ++i) expected["to/sub/deep/" + std::to_string(i)] = "moved";
  ExpectEverywhere(expected);
  EXPECT_EQ(drive.events().Failures(), "");
}

// Where ids are paths they begin again there.
TEST_P(Rename, AFolderDoesNotWaitForTheUploadsBelowIt) {
  server->Put("docs/a", "old");
  Mount();
  // All three uploads are stopped on their way before the folder is renamed.
  const auto gate = server->Hold(Op::kUpload, test::CallScript::kAnyPath, 3);
  Sh("cd docs; printf text > a; printf text > b; mkdir deep; printf text > deep/c");
  ASSERT_TRUE(gate->WaitForArrival(3));

  const auto begun = std::chrono::steady_clock::now();
  EXPECT_EQ(Move("docs", "papers"), 0);
  // The gate opens only after this, so a rename that waited for the uploads would use up the time.
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 5s);
  gate->Open();
  ExpectEverywhere({{"papers/", ""},
                    {"papers/a", "text"},
                    {"papers/b", "text"},
                    {"papers/deep/", ""},
                    {"papers/deep/c", "text"}});
}

TEST_P(Rename, AListingThatIsBeingAppliedDoesNotGiveAMovedFolderItsOldId) {
  server->Put("docs/a", "old");
  server->Put("docs/sub/b", "text");
  Mount();
  ASSERT_THAT(Names(drive / "docs"), ElementsAre("a", "sub"));
  server->SetReporting(false);
  // Gives the next listing a changed file, which is what calls the hook while the rest is still
  // being applied.
  server->Put("docs/a", "a colleague's");

  // The listing tells of "a" before it comes to "sub".
  std::function<void()> meanwhile = [&] { EXPECT_EQ(Move("docs/sub", "moved"), 0); };
  // The hook takes a plain function and a pointer, so the action travels as void* and is cast back
  // here. It has to live for as long as the hook is set.
  const auto hook = [](void* action, IFileSystemInternal*, const std::string&) {
    (*static_cast<std::function<void()>*>(action))();
  };
  SetRemoteContentChangeHook(hook, &meanwhile);
  // Declared after the action and therefore run before the action is destroyed, also when an
  // assertion leaves the test early.
  const ScopeExit unhook([] { SetRemoteContentChangeHook(nullptr, nullptr); });
  ASSERT_EQ(drive->ExistsPath("/docs/a"), AERROR::SUCCESS);

  ExpectEverywhere(
      {{"docs/", ""}, {"docs/a", "a colleague's"}, {"moved/", ""}, {"moved/b", "text"}});
}

TEST_P(Rename, AMoveIntoAFolderWaitsForThatFoldersRename) {
  server->Put("docs/a", "old");
  server->Put("other/a", "new");
  Mount();
  ASSERT_EQ(ReadTree(drive.path()).size(), 4u);
  // The handles name the folders themselves, so the second move can still address "docs" while its
  // path is changing.
  const OpenFile docs(drive / "docs", O_DIRECTORY), other(drive / "other", O_DIRECTORY);
  const auto gate = server->HoldAnswer(Op::kMove, "docs", 1);
  auto renamed = std::async([&] { return Move("docs", "papers"); });
  ASSERT_TRUE(gate->WaitForArrival());
  auto moved_in = std::async([&] { return ErrnoOf(renameat(other.fd(), "a", docs.fd(), "a")); });
  // Has to be waiting still: until the first rename is answered, the target has no settled path.
  EXPECT_EQ(moved_in.wait_for(100ms), std::future_status::timeout);
  gate->Open();

  EXPECT_THAT((std::array{renamed.get(), moved_in.get()}), testing::Each(0));
  ExpectEverywhere({{"other/", ""}, {"papers/", ""}, {"papers/a", "new"}});
}

// The server has the folder under its new name before the drive knows.
TEST_P(Rename, ALookIntoAFolderThatIsBeingRenamedWaits) {
  server->Put("docs/sub/a", "text");
  Mount();
  const OpenFile sub(drive / "docs/sub", O_DIRECTORY);
  const auto gate = server->HoldAnswer(Op::kMove, "docs", 1);
  auto renamed = std::async([&] { return Move("docs", "papers"); });
  ASSERT_TRUE(gate->WaitForArrival());
  // From here on a listing can only come from the look into the folder that follows.
  server->ForgetCalls();
  auto found = std::async([&] { return ErrnoOf(faccessat(sub.fd(), "a", F_OK, 0)); });
  ASSERT_TRUE(Eventually([&] { return server->Count(Op::kList) > 0; }));
  found.wait_for(100ms);  // Where ids don't change, it needs no more.
  gate->Open();

  EXPECT_THAT((std::array{renamed.get(), found.get()}), testing::Each(0));
  EXPECT_EQ(drive.events().Failures(), "");
  ExpectEverywhere({{"papers/", ""}, {"papers/sub/", ""}, {"papers/sub/a", "text"}});
}

TEST_P(Rename, AFolderThatIsBeingRenamedIsNotReadAsEmpty) {
  server->Put("docs/sub/a", "text");
  Mount();
  const OpenFile sub(drive / "docs/sub", O_DIRECTORY);
  const auto gate = server->HoldAnswer(Op::kMove, "docs", 1);
  auto renamed = std::async([&] { return Move("docs", "papers"); });
  ASSERT_TRUE(gate->WaitForArrival());
  // Reads the folder through the open handle, whose path is changing at that moment.
  auto names = std::async([&] { return Names("/proc/self/fd/" + std::to_string(sub.fd())); });
  names.wait_for(100ms);
  gate->Open();
  EXPECT_EQ(renamed.get(), 0);
  // An empty answer would look like lost files to the program that asked, so it has to be the real
  // content.
  EXPECT_THAT(names.get(), ElementsAre("a"));
}

// The path that such a program works with is wrong at times, and right again a moment later.
TEST_P(Rename, WorkInAFolderGoesOnWhileThatIsRenamedThereAndBack) {
  server->MakeFolder("dir");
  Mount();
  // Stretches each call to the server, so that the work in the folder often meets a rename
  // halfway.
  server->OnCall(Op::kAny, [](const auto&) {
    std::this_thread::sleep_for(2ms);
    return AERROR::SUCCESS;
  });
  const platform::UniqueFd dir(open((drive / "dir").c_str(), O_DIRECTORY));
  std::atomic<bool> is_over = false;
  // The future waits for its thread when it is destroyed. Hence is_over has to be set before the
  // end of the test, and is declared first so that it is still there.
  const auto renames = std::async(std::launch::async, [&] {
    while (!is_over) {
      EXPECT_EQ(Move("dir", "other"), 0);
      EXPECT_EQ(Move("other", "dir"), 0);
    }
  });
  const auto end = std::chrono::steady_clock::now() + 2s;
  for (int i = 0; std::chrono::steady_clock::now() < end && !HasFailure(); ++i) {
    const std::string name = "file" + std::to_string(i % 3);
    const platform::UniqueFd file(openat(dir.get(), name.c_str(), O_RDWR | O_CREAT, 0644));
    EXPECT_EQ(ErrnoOf(file.get()), 0);
    EXPECT_EQ(write(file.get(), "x", 1), 1);
    const platform::UniqueFd again(openat(dir.get(), name.c_str(), O_RDONLY));
    EXPECT_EQ(ErrnoOf(again.get()), 0);
    // Only "file2" is deleted in each round of three. The other two are opened again as existing
    // files, so both ways are tried.
    if (i % 3 == 2) {
      EXPECT_EQ(ErrnoOf(unlinkat(dir.get(), name.c_str(), 0)), 0);
    }
  }
  is_over = true;
}

TEST_P(Rename, AFolderWaitsForADeleteThatIsUnderWayInIt) {
  server->MakeFolder("docs/one/gone");
  Mount();
  const auto gate = server->Hold(Op::kDelete);
  auto removed = std::async([&] { return ErrnoOf(rmdir((drive / "docs/one/gone").c_str())); });
  ASSERT_TRUE(gate->WaitForArrival());
  auto renamed = std::async([&] { return Move("docs", "papers"); });
  // The delete inside the folder is still at the gate, and the rename must not change its path
  // under it.
  EXPECT_EQ(renamed.wait_for(100ms), std::future_status::timeout);
  gate->Open();

  EXPECT_THAT((std::array{removed.get(), renamed.get()}), testing::Each(0));
  ExpectEverywhere({{"papers/", ""}, {"papers/one/", ""}});
}

TEST_P(Rename, AFolderReplacesOnlyAnEmptyOne) {
  server->Put("source/a", "text");
  server->MakeFolder("empty");
  server->MakeFolder("filled");
  Mount();
  // The drive has seen this folder empty. The file that arrives next is not reported, so only a
  // fresh look at the server can prevent the folder from being replaced.
  ASSERT_THAT(Names(drive / "filled"), testing::IsEmpty());
  server->SetReporting(false);
  server->Put("filled/just-arrived", "text");

  EXPECT_EQ(Move("source", "filled"), ENOTEMPTY);
  EXPECT_EQ(Move("source", "empty"), 0);
  ExpectEverywhere(
      {{"empty/", ""}, {"empty/a", "text"}, {"filled/", ""}, {"filled/just-arrived", "text"}});
}

TEST_P(Rename, CaseIsKeptButIgnored) {
  server->Put("File", "text");
  server->MakeFolder("Empty");
  server->Put("Full/a", "text");
  server->Put("Doc", "old");
  Mount();

  // Names differ by capitals only, so this would move the folder into itself.
  EXPECT_EQ(Move("Full", "full/inside"), EINVAL);
  EXPECT_EQ(Move("File", "a:b"), EOPNOTSUPP);
  // With -T, mv renames onto the target instead of moving into a folder that it finds under that
  // name, which "empty" would be for "Empty".
  Sh("mv -T File file; mv -T Empty empty; mv -T Full full; echo -n new > x.tmp; mv x.tmp doc");
  ExpectEverywhere(
      {{"doc", "new"}, {"empty/", ""}, {"file", "text"}, {"full/", ""}, {"full/a", "text"}});
}

TEST_P(Rename, AColleaguesLockProtectsBothNames) {
  for (const char* path : {"docs/theirs", "ours", "free"}) server->Put(path, path);
  Mount();
  drive->FileLock("/docs/theirs", "colleague", false);
  drive->FileLock("/ours", "me", true);

  EXPECT_NE(Move("docs/theirs", "other"), 0);
  EXPECT_NE(Move("free", "docs/theirs"), 0);
  // A folder can't be renamed either while it holds a file that a colleague has locked.
  EXPECT_NE(Move("docs", "papers"), 0);
  // The user's own lock forbids moving the file away, while replacing it, as the next line does,
  // is allowed.
  EXPECT_NE(test::Shell("mv " + drive / "ours " + drive / "other").status, 0);
  EXPECT_EQ(Move("free", "ours"), 0) << "a program saves the file that its user has locked";
  ExpectEverywhere({{"docs/", ""}, {"docs/theirs", "docs/theirs"}, {"ours", "free"}});
}

using WrappedIdRename = Rename;
INSTANTIATE_FOR_KINDS(WrappedIdRename, test::kStoredPaths);

TEST_P(WrappedIdRename, WhatStaysOpenLearnsItsNewIdFromTheServer) {
  server->WrapIds();
  server->Put("docs/deep/open", "old content");
  Mount();
  // Opened before its folder is renamed and written only afterwards, so the upload has to use an
  // id that the handle didn't have when it was opened.
  OpenFile writer(drive / "docs/deep/open", O_WRONLY);
  ASSERT_EQ(Move("docs", "papers"), 0);
  writer.Write("new");
  writer.Close();
  ExpectEverywhere({{"papers/", ""}, {"papers/deep/", ""}, {"papers/deep/open", "new content"}});
}

using QueuedRename = Rename;
INSTANTIATE_FOR_KINDS(QueuedRename, test::kPathIds);

TEST_P(QueuedRename, ReturnsAtOnceAndHoldsBackWhatIsDoneToBothNames) {
  server->Put("new", "NEW");
  Mount();
  const auto gate = server->Hold(Op::kMove);
  // The gate is still shut, so a rename that waited for the server would not return here.
  ASSERT_EQ(Move("new", "doc"), 0);
  ASSERT_TRUE(gate->WaitForArrival());
  // The server still has the file under this name, but the drive must already deny it.
  EXPECT_EQ(drive->ExistsPath("/new"), AERROR::PATH_NOT_FOUND);
  // Runs on its own thread, as the write may have to wait for the queued move. Sent too early, it
  // would go into the file that is about to leave.
  auto written = std::async([&] { WriteFile(drive / "new", "third"); });

  auto read = std::async([&] { return ReadFile(drive / "doc"); });
  // The server doesn't know "doc" yet, so the reader has to wait instead of getting an error.
  EXPECT_EQ(read.wait_for(100ms), std::future_status::timeout);
  gate->Open();
  EXPECT_EQ(read.get(), "NEW");
  written.get();
  ExpectEverywhere({{"doc", "NEW"}, {"new", "third"}});
}

// It is told while the refused operation still has its place in line.
TEST_P(QueuedRename, WhoHearsOfARefusalFindsTheFile) {
  for (const std::string refused :
       {"mv doc new", "mv doc DOC", "mv doc new; mv new last", "rm doc"}) {
    SCOPED_TRACE(refused);
    server->Put("doc", "text");
    Mount({.ini = "fetch_list_sync=0"});
    std::vector<std::vector<std::string>> found;
    // Lists the drive at the very moment of the message, before the refused operation has left the
    // line.
    drive.events().before_error = [&](const std::string&) { found.push_back(Names(drive.path())); };
    const auto gate = server->Hold(Op::kMove);
    for (const Op op : {Op::kMove, Op::kDelete}) server->Fail(op, AERROR::ACCESS_DENIED, 99);
    Sh(refused);
    gate->Open();
    ASSERT_TRUE(drive.Settle());
    // There has to be at least one message, and the file has to be visible at each of them.
    EXPECT_THAT(found, AllOf(Not(IsEmpty()), Each(Not(IsEmpty()))));
    EXPECT_EQ(ReadTree(drive.path()), (Tree{{"doc", "text"}}));
    drive.Unmount(true);
    // Ends the refusals, so that the next command starts with a working server.
    server->Heal();
  }
}

TEST_P(QueuedRename, ARefusalInTheMiddleOfTheNextRenameLeavesOneFile) {
  server->Put("doc", "text");
  Mount();
  // Two gates stop two operations: the first rename at its move, and the second at its look at the
  // target "last".
  const auto first = server->Hold(Op::kMove), look = server->Hold(Op::kInfo, "last");
  ASSERT_EQ(Move("doc", "new"), 0);
  auto next = std::async([&] { return Move("new", "last"); });
  ASSERT_TRUE(first->WaitForArrival() && look->WaitForArrival());
  first->Fail(AERROR::ACCESS_DENIED);
  // The refused rename has to be gone from the line before the second goes on, so that it resumes
  // with "doc" back under its old name on the server.
  ASSERT_TRUE(Eventually([&] { return PathOpChain::Instance().PendingCount() == 0; }));
  look->Open();
  EXPECT_EQ(next.get(), 0);
  ExpectEverywhere({{"last", "text"}});
}

TEST_P(QueuedRename, AFolderTakesABackupAlongWhoseDocumentItHoldsBack) {
  server->Put("docs/a", "old");
  Mount({.ini = "upload_drain_timeout=3000\nsamepar_settle_cap=100"});
  // Keeps the new "a" unsent, and with it the delete of the backup, which has to wait for the
  // document.
  TSFSSetPickHoldForTest(1);
  Sh("cd docs; mv a a~; printf new > a; rm a~");
  EXPECT_EQ(Move("docs", "papers"), 0);
  EXPECT_EQ(Move("papers", "texts"), 0);
  // The backup is gone from the drive but is still the server's only copy, so it has to travel
  // through both renames of the folder.
  EXPECT_EQ(server->ContentOf("texts/a~"), "old");
  EXPECT_THAT(Names(drive / "texts"), ElementsAre("a"));
  TSFSSetPickHoldForTest(0);
  ASSERT_TRUE(drive.Settle());
  ExpectEverywhere({{"texts/", ""}, {"texts/a", "new"}});
}

// The delete of a backup waits for the document's upload, which must not wait for that delete.
TEST_P(Rename, AFileMadeUnderItsBackupsNameBecomesTheDocument) {
  server->Put("doc", "old");
  Mount({.ini = "upload_drain_timeout=3000"});
  ASSERT_EQ(Move("doc", "x.tmp"), 0);
  OpenFile editor(drive / "doc", O_WRONLY | O_CREAT);
  editor.Write("first");  // Not sent yet, so the server keeps the backup.
  // Reuses the backup's name while its delete is pending. The new file then replaces the document
  // whose upload that delete waits for, which would close a circle of waits.
  Sh("rm x.tmp; echo -n second > x.tmp; mv x.tmp doc");
  editor.Close();
  ExpectEverywhere({{"doc", "second"}});
  // Ending well isn't enough: the log must not show that a wait was ended by its time limit.
  EXPECT_EQ(drive.log().find("past budget"), std::string::npos);
  EXPECT_EQ(drive.events().Failures(), "");
}

// Each of them becomes the document in the middle of the backup's delete asking for it.
TEST_P(Rename, ABackupOutlivesSavesThatFollowOneAnother) {
  server->Put("doc", "old");
  Mount();
  ASSERT_EQ(Move("doc", "backup"), 0);
  auto editor = std::make_unique<OpenFile>(drive / "doc", O_WRONLY | O_CREAT);
  editor->Write("first");
  Sh("rm backup");

  // Asks again without a pause whether the backup may go, so that some of the questions fall into
  // the middle of a save.
  std::jthread guard_asker([](const std::stop_token& stop) {
    while (!stop.stop_requested()) PathOpChain::Instance().AskGuardsAgain();
  });
  for (int save = 0; save < 100; ++save) {
    auto next = std::make_unique<OpenFile>(drive / "x.tmp", O_WRONLY | O_CREAT);
    next->Write("last");
    ASSERT_EQ(Move("x.tmp", "doc"), 0);
    // Closes the replaced file and keeps the new one open. The other order would leave a moment
    // without an unsent document.
    editor = std::move(next);  // Open, so that nothing is sent yet.
  }
  // After a hundred saves nothing has been sent, so the backup must still be there.
  EXPECT_EQ(server->Content(), (Tree{{"backup", "old"}}));
  // Assigning an empty thread asks the running one to stop and joins it.
  guard_asker = {};
  editor.reset();
  ExpectEverywhere({{"doc", "last"}});
}

TEST(RenameOverTable, HoldsUpOtherThreadsOnThatNameOnly) {
  RenameOverTable table;
  // Declared outside the block because the future waits for its thread when it is destroyed.
  // Inside, it would wait for a guard that is still held.
  std::future<void> other;
  {
    const RenameOverTable::Guard guard(table, "doc");
    // The thread that holds the guard passes at once, or a rename would wait for itself.
    table.WaitSettled("doc", "getattr", "self");
    std::async([&] { table.WaitSettled("other", "getattr", "test"); }).get();
    other = std::async([&] { table.WaitSettled("doc", "getattr", "test"); });
    // Another thread on the same name must still be waiting, until the end of the block releases
    // the guard.
    EXPECT_EQ(other.wait_for(100ms), std::future_status::timeout);
  }
  EXPECT_EQ(other.wait_for(20s), std::future_status::ready);
}

}  // namespace
