// The drive, or a program on it, believes something of the server that isn't so. No file may pay
// for that.
#include <fcntl.h>
#include <gmock/gmock.h>

#include <future>

#include "filesystem/tests/upload_fixture.h"
#include "platform/clock.h"

namespace test {
namespace {

using testing::ElementsAre;

using MistakenView = UploadTest;
// The last kind joins two feature words, so it has stored path ids, server times and async listing
// at once.
INSTANTIATE_FOR_KINDS(MistakenView, kRealIds, kStoredPaths, kPathIds, kReportsChanges,
                      kStoredPaths | kAsyncListing);

// Each "!" turns a failed copy into success, so the chain gets to mv only when both copies were
// refused. With -T, mv takes "docs" as the new name itself, not as a folder to move into.
TEST_P(MistakenView, ACopyOntoAnotherSpellingOfItselfIsRefused) {
  server->Put("Docs/Report", "only copy");
  Mount();
  Sh("ls -l Docs; ! cp Docs/Report Docs/report && ! cp -r Docs/. docs/ && mv -T Docs docs");
  ExpectEverywhere({{"docs/", ""}, {"docs/Report", "only copy"}});
}

TEST_P(MistakenView, AFolderIsNotMovedOverOneThatTheServerHasJustGot) {
  server->Put("mine/a", "mine");
  Mount();
  Sh("ls");
  // Comes after the ls, so except on the kind that reports changes the drive still takes "photos"
  // for a free name.
  server->Put("photos/a", "theirs");
  EXPECT_NE(Rename("mine", "photos"), 0);
  EXPECT_EQ(server->ContentOf("photos/a"), "theirs");
  EXPECT_EQ(server->ContentOf("mine/a"), "mine");
}

TEST_P(MistakenView, ANameKeepsItsItemWhenATwinInAnotherCaseAppears) {
  server->Put("Notes", "mine");
  server->Put("Photos/a", "mine");
  Mount();
  Sh("ls");
  server->Put("notes", "theirs");
  server->Put("photos/b", "theirs");
  ASSERT_EQ(drive->ExistsPath("Notes"), AERROR::SUCCESS);  // Lists again.

  Sh("printf edited > Notes");
  ASSERT_TRUE(drive.Settle());
  EXPECT_NE(Rename("Notes", "notes"), 0);
  EXPECT_NE(Rename("Photos", "photos"), 0);
  ASSERT_TRUE(drive.Settle());
  // Six entries prove that the edit went to "Notes" alone, and that neither pair of twins was
  // merged by the refused renames.
  EXPECT_EQ(server->Content(), (Tree{{"Notes", "edited"},
                                     {"notes", "theirs"},
                                     {"Photos/", ""},
                                     {"Photos/a", "mine"},
                                     {"photos/", ""},
                                     {"photos/b", "theirs"}}));
  // With the twin gone, "Notes" must still lead to the edited file and not vanish along with the
  // other spelling.
  server->Remove("notes");
  EXPECT_EQ(ReadFile(drive / "Notes"), "edited");
}

TEST_P(MistakenView, AnAppendSeesTheServersVersionAlsoWhileSomebodyReads) {
  server->Put("log", "one ");
  Mount({.ini = "fetch_file_info=1"});
  // Stays open across the change on the server and the append. The drive knows 4 bytes by then
  // while the server has 8; an append to the old version would leave "one three".
  OpenFile reader(drive / "log", O_RDONLY);
  server->Put("log", "one two ");
  Sh("sleep 0.01; printf three >> log");
  reader.Close();
  ExpectEverywhere({{"log", "one two three"}});
}

TEST_P(MistakenView, AFileThatTheServerRewritesOnUploadIsNotReadAsAMixture) {
  server->RewriteUploads([](const std::string& sent) { return "stamp " + sent; });
  Mount();
  WriteFile(drive / "a", "content");
  ASSERT_TRUE(drive.Settle());
  // The drive sent 7 bytes and the server stores 13. New content cut to the old length would read
  // "stamp c", so it polls until the whole stored text shows.
  EXPECT_TRUE(Eventually([&] { return ReadFile(drive / "a") == "stamp content"; },
                         std::chrono::seconds(10)));
}

TEST_P(MistakenView, AnUnsentEditOfAFileThatHasLeftTheServerCanBeDeleted) {
  server->Put("a", "old");
  // The refusal leaves the edit on the drive only. The later delete then concerns a file that the
  // server no longer has, and must still succeed.
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  Mount();
  WriteFile(drive / "a", "edit");
  ASSERT_TRUE(drive.Settle());
  server->Remove("a");
  EXPECT_EQ(Unlink("a"), 0);
  ExpectEverywhere({});
}

TEST_P(MistakenView, AFileDeletedWhileItsFolderMovesDoesNotComeBack) {
  server->Put("d/a", "x");
  Mount();
  Sh("ls d");
  // The descriptor stands for the folder itself, so unlinkat reaches "a" whether the folder is
  // called "d" or "e" at that moment.
  const OpenFile folder(drive / "d", O_RDONLY | O_DIRECTORY);
  const auto moved = server->HoldAnswer(Op::kMove, "d", 1);
  auto renamed = std::async(std::launch::async, [&] { return Rename("d", "e"); });
  ASSERT_TRUE(moved->WaitForArrival());
  auto deleted =
      std::async(std::launch::async, [&] { return ErrnoOf(unlinkat(folder.fd(), "a", 0)); });
  deleted.wait_for(std::chrono::milliseconds(200));  // It may wait for the move, or not.
  // Must come before both get() calls: the rename waits for this answer, and the delete may wait
  // for the rename.
  moved->Open();
  EXPECT_EQ(renamed.get(), 0);
  EXPECT_EQ(deleted.get(), 0);
  ExpectEverywhere({{"e/", ""}});
}

TEST_P(MistakenView, AFolderIsMadeThoughItsAnswerIsLost) {
  Mount();
  Names(drive.path());
  for (const AERROR word : {AERROR::TIMEDOUT, AERROR::FAILED}) {
    // Each round names its folder after its error's number, so the second never meets the folder
    // of the first.
    const std::string name = std::to_string(word);
    server->FailAfterDoing(Op::kMakeDir, word);
    server->Fail(Op::kInfo, AERROR::TIMEDOUT, 1, name);  // As is that to the first look.
    server->Fail(Op::kList, AERROR::TIMEDOUT, 1, "");
    Sh("mkdir " + name + " && touch " + name + "/a");
    server->Heal();
    ASSERT_TRUE(drive.Settle());
    // An empty string here means that the file exists; for a missing one ContentOf returns
    // nothing, and the comparison fails.
    EXPECT_EQ(server->ContentOf(name + "/a"), "");
  }
}

// For servers whose ids follow the paths. A file that somebody moves onto another's name answers
// to that name's id, so an id alone doesn't show that the content is another.
class PathsForIds : public UploadTest {
 protected:
  // In the same second, however busy the machine is: nothing else tells some of them apart.
  void PutAtOnce(const Tree& files) {
    // Read once before the loop, so that all files share one time even if the second changes while
    // they are stored.
    const time_t now = time(nullptr);
    for (const auto& [path, content] : files) server->PutDated(path, content, now);
  }
};
// Only kPathIds starts with moves that overwrite. Tests that need this of both kinds call
// SetMovesOverwrite(true) first.
INSTANTIATE_FOR_KINDS(PathsForIds, kStoredPaths, kPathIds);

TEST_P(PathsForIds, WhereFoldersAreRealOneLookUpGuardsTheirRename) {
  server->SetWritesInPlace(true);
  server->SetMovesOverwrite(true);
  server->Put("in/mine/a", "mine");
  Mount();
  Sh("ls in");
  // Drops the listing made by ls from the record, so that the count below covers the rename alone.
  server->ForgetCalls();
  EXPECT_EQ(Rename("in/mine", "in/free"), 0);
  EXPECT_EQ(server->Count(Op::kList, "in"), 0);

  // The drive hasn't listed this folder, and the server's moves overwrite here, so the look-up
  // before the rename has to find it.
  server->Put("in/photos/a", "theirs");
  EXPECT_NE(Rename("in/free", "in/photos"), 0);
  EXPECT_EQ(server->ContentOf("in/photos/a"), "theirs");
  EXPECT_EQ(server->ContentOf("in/free/a"), "mine");
}

TEST_P(PathsForIds, AFolderThatHasTakenAFilesNameIsNotReadAsAnEmptyFileNorReplaced) {
  server->Put("doc", "old");
  server->Put("mine", "mine");
  Mount({.ini = "fetch_file_info=0"});
  Sh("ls");
  server->Remove("doc");
  server->Put("doc/inside", "theirs");
  Sh("! cat doc");
  // Tried only where moves overwrite from the start, since there a careless rename could cost the
  // folder that is now at "doc".
  if (Has(kFeaturePathIds)) {
    EXPECT_NE(Rename("mine", "doc"), 0);
  }
  EXPECT_EQ(server->ContentOf("doc/inside"), "theirs");
}

TEST_P(PathsForIds, AFileThatHasGrownIsNotReadCutToItsOldSize) {
  server->Put("small/a", "short");
  server->Put("large", RandomBytes(2 << 20, 1));
  Mount({.ini = "fetch_file_info=1\nfetch_list_async=500"});
  Sh("ls . small");
  // No listing gets through from here on, so the first read below has to learn the new size in
  // another way.
  server->Hold(Op::kList);
  server->Put("small/a", "longer than before");
  const std::string large = RandomBytes(3 << 20, 2);
  server->Put("large", large);

  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  // Grown from 2 to 3 MiB. Comparing inside EXPECT_TRUE keeps megabytes of random bytes out of a
  // failure message.
  EXPECT_TRUE(Sh("cat large") == large);
  EXPECT_EQ(Sh("sleep 0.5; cat small/a"), "longer than before");
}

TEST_P(PathsForIds, AFolderThatWasReadLongAgoIsReadWithWhatOthersHavePutThere) {
  server->Put("photos/a", "mine, ");
  Mount({.ini = "fetch_list_async=300"});
  Sh("ls photos");
  server->Put("photos/b", "theirs");
  server->Delay(Op::kList, std::chrono::milliseconds(100));
  EXPECT_EQ(Sh("sleep 0.3; cat photos/*"), "mine, theirs");
}

// All of one size, and all but the last saved in the same second.
TEST_P(PathsForIds, PagesThatSomebodyHasNumberedAnewAreReadUnderTheirNewNames) {
  PutAtOnce({{"1", "1"}, {"2", "2"}, {"3", "3"}});
  server->LetTimePass(std::chrono::minutes(5));
  server->Put("4", "4");
  Mount({.ini = "fetch_list_async=300"});
  EXPECT_EQ(Sh("cat *"), "1234");
  ASSERT_TRUE(drive.Settle());
  // Moved from the lowest up, so each target is the page just vacated or, at first, "1".
  // Afterwards "1" and "2" show the same size and time as before; only the later time of "3" and
  // the missing "4" betray the change.
  server->MoveItem("2", "1");
  server->MoveItem("3", "2");
  server->MoveItem("4", "3");
  EXPECT_EQ(Sh("sleep 0.3; cat *; printf ! >> 1"), "234");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"1", "2!"}, {"2", "3"}, {"3", "4"}}));
}

TEST_P(PathsForIds, PagesThatSomebodyHasNumberedAnewAreReadAndChangedBesideAViewer) {
  PutAtOnce({{"1", "1"}, {"2", "2"}, {"3", "3"}, {"4", "4"}});
  Mount({.ini = "fetch_list_async=300"});
  const OpenFile first(drive / "1", O_RDONLY), second(drive / "2", O_RDONLY);
  EXPECT_EQ(Sh("cat *"), "1234");
  // Adding 1 to the digit gives the next page: "2" moves onto "1", "3" onto "2" and "4" onto "3".
  for (const char* page : {"1", "2", "3"}) server->MoveItem(std::string(1, *page + 1), page);
  EXPECT_EQ(Sh("sleep 1.1; printf ! >> 1; cat 2"), "3");  // The kernel keeps names for 1 s.
  // The descriptors opened before the moves keep the old pages, "1" and "2", while the names
  // already lead to the new ones.
  EXPECT_EQ(first.Read() + second.Read(), "12");
  ASSERT_TRUE(drive.Settle(2));
  EXPECT_EQ(server->Content(), (Tree{{"1", "2!"}, {"2", "3"}, {"3", "4"}}));
}

TEST_P(PathsForIds, AFolderMovedToAnotherDiskLeavesWhatHasComeMeanwhile) {
  const TempDir disk;
  server->Put("project/a", "mine");
  Mount({.ini = "fetch_list_async=300"});
  // To another disk, mv copies and then deletes. Holding this read stops it in the middle of the
  // copy, after it has begun on the folder.
  const auto copying = server->Hold(Op::kRead, "project/a", 1);
  // The "!" expects mv to fail: the folder can't be removed while it holds the newcomer "b".
  auto moved = std::async(std::launch::async, [&] { Sh("! mv project " + disk.path()); });
  ASSERT_TRUE(copying->WaitForArrival());
  server->Put("project/b", "theirs");
  std::this_thread::sleep_for(std::chrono::milliseconds(400));  // The next listing is due.
  copying->Open();
  moved.get();
  EXPECT_EQ(ReadFile(disk / "project/a"), "mine");
  EXPECT_EQ(server->Content(), (Tree{{"project/", ""}, {"project/b", "theirs"}}));
}

TEST_P(PathsForIds, AMoveFindsFreeNamesForTheBackupsThatItMakes) {
  const TempDir disk;
  Mount();
  // The first round brings the files from another disk, where mv must copy; the second starts on
  // the drive itself, where it can rename.
  for (const std::string& from : {disk.path(), std::string(".")}) {
    Sh("cd " + from + "; mkdir 1 2 3; for i in 1 2 3; do printf $i > $i/f; done");
    // All three files are called "f": 1 ends as f.~1~, 2 as f.~2~, and 3 keeps the name, which
    // makes "123" below. The timeout ends an mv that would search for a free backup name without
    // end.
    Sh("mkdir to; timeout 20 mv --backup=numbered " + from + "/[123]/f to");
    EXPECT_EQ(Sh("cat to/f.~1~ to/f.~2~ to/f; rm -r to"), "123");
  }
}

TEST_P(PathsForIds, AFolderWhoseCapitalsSomebodyHasChangedIsWrittenIntoUnderItsNewName) {
  server->Put("Report/a", "one ");
  Mount({.ini = "fetch_list_async=300"});
  Sh("cat Report/a");
  server->MoveItem("Report", "report");
  // The first ls comes when the kernel has forgotten the name and lets the drive see that its
  // listing is old; the second must show the new spelling only, not both.
  EXPECT_EQ(Sh("sleep 1.1; ls > /dev/null; sleep 0.3; ls"), "report\n");
  Sh("printf two >> report/a; printf new > report/b");
  ExpectEverywhere({{"report/", ""}, {"report/a", "one two"}, {"report/b", "new"}});
}

TEST_P(PathsForIds, AFolderThatSomebodyHasJustMadeIsThereForWhoeverWantsToMakeIt) {
  // The drive's listing is older than "photos", so it may ask the server to make the folder and
  // meet this failure. mkdir -p goes on only if it learns that the folder exists.
  server->Fail(Op::kMakeDir, AERROR::FAILED);
  Mount();
  Sh("ls");
  server->Put("photos/a", "theirs");
  EXPECT_EQ(Sh("mkdir -p photos/mine; ls photos"), "a\nmine\n");
}

TEST_P(PathsForIds, AFileThatSomebodyHasDeletedIsGoneOnceThatIsKnown) {
  server->Put("a", "old");
  Mount();
  Sh("cat a");
  server->Remove("a");
  // Ages what the drive knows of "a" by four seconds without waiting for them.
  platform::AdvanceClockForTest(std::chrono::seconds(4));
  Sh("! cat a");
  EXPECT_TRUE(Eventually([&] { return Names(drive.path()).empty(); }));
}

TEST_P(PathsForIds, ProgramsGoOnWhenSomebodyDeletesAFileOfEqualSizeAndTime) {
  const std::string content = RandomBytes(1 << 20, 1);
  PutAtOnce({{"film", content}, {"letter", content}, {"other", content}});
  Mount({.ini = "fetch_list_async=300"});
  const OpenFile film(drive / "film", O_RDONLY);
  OpenFile letter(drive / "letter", O_RDWR);
  EXPECT_EQ(letter.Read(0, 1).size(), 1u);
  EXPECT_EQ(film.Read().size(), 1u << 20);
  // The remaining files have the size and time of the one that goes, so these can't tell whether
  // one of them is "other" under a new name. Open files must not suffer from that doubt.
  server->Remove("other");
  EXPECT_EQ(Sh("sleep 0.3; ls; head -c 1 film | wc -c"), "film\nletter\n1\n");
  // Drops the kernel's cached pages, so that the next read has to come from the drive again.
  EXPECT_EQ(posix_fadvise(film.fd(), 0, 0, POSIX_FADV_DONTNEED), 0);
  EXPECT_EQ(film.Read().size(), 1u << 20);
  // The offset is the old length, 1 MiB, so this adds one byte at the end and changes none before
  // it.
  EXPECT_EQ(pwrite(letter.fd(), "!", 1, 1 << 20), 1);
  letter.Close();
  ASSERT_TRUE(drive.Settle(1));
  EXPECT_TRUE(server->ContentOf("letter") == content + "!");
}

// As `mv` to another disk does.
TEST_P(PathsForIds, AReaderDeletesNoNewerVersionAlsoWhenAFileOfEqualSizeAndTimeHasGone) {
  PutAtOnce({{"film", "old"}, {"other", "old"}});
  Mount({.ini = "fetch_list_async=300"});
  {
    // The block closes this reader before the newer version arrives, so the delete below follows a
    // read of the old content.
    const OpenFile film(drive / "film", O_RDONLY);
    EXPECT_EQ(film.Read(), "old");
    server->Remove("other");
    EXPECT_EQ(Sh("sleep 0.3; ls"), "film\n");
  }
  server->Put("film", "theirs");
  EXPECT_EQ(Sh("sleep 0.3; ls; stat -c %s film"), "film\n6\n");
  // The result is left open; what counts is that the version which was never read stays on the
  // server.
  Unlink("film");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("film"), "theirs");
}

TEST_P(PathsForIds, AFolderThatCouldNotBeListedInAnOutageIsReadWithWhatOthersHavePutThere) {
  server->Put("photos/a", "mine, ");
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=300\nfetch_list_async=300"});
  Sh("ls photos");
  server->Put("photos/b", "theirs");
  server->Fail(Op::kList, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  // In the outage the old listing is still shown, but it must not pass for a fresh one once the
  // server answers again.
  EXPECT_EQ(Sh("sleep 0.3; ls photos"), "a\n");
  server->Heal();
  server->Delay(Op::kList, std::chrono::milliseconds(100));
  EXPECT_EQ(Sh("sleep 0.3; cat photos/*"), "mine, theirs");
}

TEST_P(PathsForIds, AWalkThroughFoldersThatWereReadLongAgoFindsWhatOthersHavePutThere) {
  for (const std::string name : {"1", "2", "3", "4", "5", "6"}) server->Put(name + "/a", "mine");
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=300\nfetch_list_async=300"});
  const std::string old = Sh("find . -type f");
  for (const std::string name : {"1", "2", "3", "4", "5", "6"}) server->Put(name + "/b", "theirs");
  server->OnCall(Op::kList, [](const Call& call) {
    // Paths compare as strings: folders "4" to "6" take 300 ms, and the others, with the top, 50
    // ms. The walk so meets both quick and slow listings.
    std::this_thread::sleep_for(std::chrono::milliseconds(call.path > "3" ? 300 : 50));
    return AERROR::SUCCESS;
  });
  // Six folders with two files each make 12. A folder served from its old listing would lower the
  // count.
  EXPECT_EQ(Sh("sleep 1.5; find . -type f | wc -l"), "12\n") << old;
}

TEST_P(PathsForIds, ANewNameInAnOverdueFolderWaitsForItsListing) {
  server->Put("one/a", "mine");
  server->Put("two/a", "mine");
  Mount({.ini = "fetch_list_async=300"});
  Sh("ls one two");
  server->Put("one/log", "theirs, ");
  server->Put("two/photos/a", "theirs");
  server->Delay(Op::kList, std::chrono::milliseconds(100));
  // If the drive took "log" for a new name, the append would start an empty file and lose "theirs,
  // ".
  Sh("sleep 0.3; printf mine >> one/log");
  EXPECT_NE(Rename("two/a", "two/photos"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("one/log"), "theirs, mine");
  EXPECT_EQ(server->ContentOf("two/photos/a"), "theirs");
}

TEST_P(PathsForIds, AFileWhoseLateMoveIsRefusedIsSentUnderItsNewName) {
  server->Put("log", "old");
  server->Fail(Op::kMove, AERROR::ACCESS_DENIED);
  Mount({.ini = "upload_drain_timeout=150\nupload_retry_count=5\nupload_retry_backoff=200"});
  const auto gate = WriteAndHold("log", Document(1));
  // Renamed while its upload is held, so the server's refusal comes after the program was told of
  // success. The content must then go up as "log.1", beside the new "log".
  EXPECT_EQ(Rename("log", "log.1"), 0);
  WriteFile(drive / "log", Document(2));
  AwaitUploadings(2);
  gate->Open();
  ExpectEverywhere({{"log", Document(2)}, {"log.1", Document(1)}});
}

// Some servers have no word of their own for a missing file.
TEST_P(PathsForIds, ASaveByRenameTakesTheNameOfADocumentThatSomebodyHasRemoved) {
  server->Put("doc", "old");
  Mount();
  Sh("cat doc; echo new > draft");
  ASSERT_TRUE(drive.Settle());
  server->Remove("doc");
  // Has() serves as the number of failures: one for kStoredPaths, none for kPathIds.
  server->Fail(Op::kMove, AERROR::FAILED, Has(kFeatureStoredPathIds));
  EXPECT_EQ(Rename("draft", "doc"), 0);
  ExpectEverywhere({{"doc", "new\n"}});
}

// Somebody has renamed it to capitals and back, and the drive has listed the folder in between.
TEST_P(PathsForIds, ASaveByRenameReplacesTheDocumentAlsoWhereItsCapitalsHaveChanged) {
  server->SetMovesOverwrite(true);
  server->Put("DOC", "old");
  Mount();
  Sh("cat doc; ls");
  server->MoveItem("DOC", "doc");
  // The second round replaces a document that the drive itself has put there, after the first has
  // replaced somebody else's.
  for (const char* text : {"new", "newer"}) {
    Sh("echo " + std::string(text) + " > draft");
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(Rename("draft", "doc"), 0);
    ExpectEverywhere({{"doc", text + std::string("\n")}});
  }
}

TEST_P(PathsForIds, AFolderIsMadeThoughItsRequestIsLost) {
  Mount();
  // Unlike FailAfterDoing, this leaves nothing on the server, so the folder exists only if the
  // drive asks again.
  server->Fail(Op::kMakeDir, AERROR::TIMEDOUT);
  Sh("mkdir new && touch new/a");
  ExpectEverywhere({{"new/", ""}, {"new/a", ""}});
}

TEST_P(PathsForIds, WhatTheServerHasMadeInSpiteOfAFailureShows) {
  server->MakeFolder("from");
  Mount();
  // The server does both things and denies them. The commands fail, yet the drive must come to
  // show "new" and "to".
  server->FailAfterDoing(Op::kMakeDir, AERROR::ACCESS_DENIED);
  server->FailAfterDoing(Op::kMove, AERROR::FILE_NOT_FOUND);
  Sh("! mkdir new && ! mv from to");
  EXPECT_TRUE(Eventually([&] {
    return Names(drive.path()) == std::vector<std::string>{"new", "to"};
  }));
  Sh("touch new/a to/a");
}

using LostAnswer = UploadTest;
INSTANTIATE_FOR_KINDS(LostAnswer, kStoredPaths);

TEST_P(LostAnswer, TheOldDocumentIsNotPutBackOverASaveThatHasArrived) {
  server->Put("doc", "old");
  server->Put("doc.new", "new");
  server->SetMovesOverwrite(true);
  Mount();
  // The move is carried out and reported as failed, and the look at its source then times out.
  // Putting the old document back on such evidence would destroy the save.
  server->FailAfterDoing(Op::kMove, AERROR::FAILED, 1, "doc.new");
  server->Fail(Op::kInfo, AERROR::TIMEDOUT, 1, "doc.new");
  EXPECT_EQ(Rename("doc.new", "doc"), 0);
  EXPECT_EQ(server->ContentOf("doc"), "new");
}

// Where ids are paths, a rename or delete has returned before the server refuses it.
using LateRefusal = UploadTest;
INSTANTIATE_FOR_KINDS(LateRefusal, kPathIds);

TEST_P(LateRefusal, AProgramThatCountsOnItsRenameDoesNotDestroyTheFile) {
  for (const char* name : {"a", "b", "c", "d", "e", "f", "other"}) server->Put(name, name);
  const Tree before = server->Content();
  // The 200 ms let the rename return before it is refused. Only "other" may move, so where its mv
  // fails the drive must have refused it, to save the file whose own move was turned down.
  server->OnCall(Op::kMove, [](const Call& call) {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    return call.path == "other" ? AERROR::SUCCESS : AERROR::ACCESS_DENIED;
  });
  Mount();
  // The next step comes before the refusal, and then after it.
  Sh("mv a a.1 && ! echo new > a && mv b b.1 && ! mv other b && mv c c.1");
  // Whether this rm succeeds is left open, since it may come before or after the refusal. Either
  // way "c" must be back in the end.
  Sh("rm -f c || true; mv d d.1; mv e e.1; mv f f.1");
  ASSERT_TRUE(drive.Settle());
  Sh("! echo new > d && ! mv other e && ! rm -f f");
  ExpectEverywhere(before);
}

TEST_P(LateRefusal, ARefusedDeleteIsReportedAndTheFileShowsAgain) {
  server->Put("a", "x");
  server->Fail(Op::kDelete, AERROR::ACCESS_DENIED);
  Mount({.ini = "fetch_list_sync=1"});
  // Succeeds at once; the refusal arrives later and can only be told by an event.
  EXPECT_EQ(Unlink("a"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(Eventually([&] { return Exists(drive / "a"); }));
  EXPECT_THAT(drive.events().ResultsOf(Event::kError, "a"), ElementsAre(AERROR::ACCESS_DENIED));
}

}  // namespace
}  // namespace test
