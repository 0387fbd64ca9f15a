// A write, rename or delete that has returned success is carried out, or kept and told.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <deque>
#include <filesystem>
#include <future>

#include "common/scope_exit.h"
#include "filesystem/tests/upload_fixture.h"
#include "platform/clock.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// Scripts failures on a fake server, uses the mounted drive as a program would, and then compares
// the server's content with the errors that were told. Settle stands between the two wherever a
// test needs the background work to have come to rest.
class DoneOrTold : public UploadTest {
 protected:
  std::vector<AERROR> ErrorsOf(const std::string& path = {}) {
    return drive.events().ResultsOf(Event::kError, path);
  }
  // The refusal is scripted for one upload, so a later write to the same path can get through.
  // Settling before the return makes sure that the refusal has been met and the content is left
  // unsent when the test goes on.
  void WriteRefused(const std::string& path, const std::string& content) {
    server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, 1, path);
    WriteFile(drive / path, content);
    ASSERT_TRUE(drive.Settle());
  }
  // Each attempt at a delete or a rename looks the file up, and some begin with that.
  bool IsRepeated(const std::string& path) { return server->Count(Op::kInfo, path) > 3; }
  // Of those who wait for a server that is away only one asks it, for all.
  bool AreRepeated(const std::string& path, const std::string& other) {
    // Counts of 2 and 5 pass, as both names were asked for more than once and 7 is over 6. Counts
    // of 1 and 9 fail on the smaller one, and 3 and 3 fail on the sum.
    const int first = server->Count(Op::kInfo, path), second = server->Count(Op::kInfo, other);
    return std::min(first, second) > 1 && first + second > 6;
  }
};
// Tests of this suite have to hold for each of the four kinds named here. What only holds for some
// of them stands in the suites Once and Queued further down.
INSTANTIATE_FOR_KINDS(DoneOrTold, kRealIds, kStoredPaths, kPathIds, kReportsChanges);

// A reader learns of the refusal from open. A writer can still open the file, but its one byte at
// offset 3 leaves the other six of "content" to be fetched, so there it is pwrite that fails.
TEST_P(DoneOrTold, AMissingRightToAFilesContentIsNamed) {
  server->Put("a", "content");
  server->Fail(Op::kRead, AERROR::ACCESS_DENIED, CallScript::kAlways);
  Mount();
  EXPECT_EQ(ErrnoOf(open((drive / "a").c_str(), O_RDONLY)), EACCES);
  const OpenFile writer(drive / "a", O_WRONLY);
  EXPECT_EQ(ErrnoOf(pwrite(writer.fd(), "x", 1, 3)), EACCES);
}

// The old content exists only as the backup until the new document has arrived. Its delete
// therefore returns success at once but must wait for the document, and has to be given up when
// the document is refused.
TEST_P(DoneOrTold, ABackupOutlastsADocumentThatStaysOpenAndHoldsNothingElseUp) {
  Tree backups;
  for (const std::string name : {"1", "2", "3", "4", "5"}) {
    server->Put(name, "old");
    backups[name + "~"] = "old";
  }
  server->Put("other", "x");
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways);
  Mount();
  // A deque builds its elements in place and does not move them when it grows, so the files stay
  // open and OpenFile need not be movable.
  std::deque<OpenFile> documents;
  for (const std::string name : {"1", "2", "3", "4", "5"}) {
    ASSERT_EQ(Rename(name, name + "~"), 0);
    documents.emplace_back(drive / name, O_WRONLY | O_CREAT).Write("new");
    platform::AdvanceClockForTest(4min);
    ASSERT_EQ(Unlink(name + "~"), 0);
  }
  // Five deletes are waiting for open documents by now. This one has nothing to wait for and must
  // reach the server while they still do.
  EXPECT_EQ(Unlink("other"), 0);
  EXPECT_TRUE(Eventually([&] { return !server->ContentOf("other"); }));
  std::this_thread::sleep_for(2500ms);  // No time is long enough.
  // The closes let the five uploads start, and all are refused. The backups must then still be
  // there under their new names, and the dropped delete is told as cancelled.
  documents.clear();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), backups);
  EXPECT_THAT(ErrorsOf("1~"), ElementsAre(AERROR::CANCEL));
}

// Here the backup itself is still on its way up when it is renamed and deleted. The rounds cover a
// document that the server has and a new one, each with the later uploads accepted and refused.
TEST_P(DoneOrTold, ABackupThatIsStillBeingSentOutlastsARefusedDocumentToo) {
  size_t told = 0;
  for (const bool is_new : {false, true}) {
    for (const bool refused : {false, true}) {
      if (is_new && refused && !Has(kFeaturePathIds)) continue;  // It has no id yet.
      // The trace number tells the rounds apart: 0 is an existing document, 1 a new one, 2 an
      // existing one that is refused, and 3 a new one that is refused.
      SCOPED_TRACE(is_new + 2 * refused);
      if (!is_new) server->Put("doc", "first");
      Mount({.ini = "upload_drain_timeout=150\nupload_retry_count=5\nupload_retry_backoff=200"});
      // The upload of "second" is held at the server, so the rename, the next save and the delete
      // below all happen while it is unfinished.
      const auto gate = WriteAndHold("doc", "second");
      EXPECT_EQ(ReadFile(drive / "doc"), "second");
      if (refused) server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways);
      ASSERT_EQ(Rename("doc", "doc~"), 0);
      WriteFile(drive / "doc", "third");
      // A new file that the server can't move goes up again under that name, behind the answer.
      AwaitUploadings(is_new && Has(kFeatureStoredPathIds) ? 3 : 2);
      ASSERT_EQ(Unlink("doc~"), 0);
      // Only now can "second" arrive. The delete of the backup was accepted before that and must
      // still hang on the fate of "third".
      gate->Open();
      ASSERT_TRUE(drive.Settle());
      EXPECT_EQ(server->Content(), refused ? (Tree{{"doc~", "second"}}) : (Tree{{"doc", "third"}}));
      // The events pile up over the rounds, so the expected number does too: 0 and 1 for the
      // existing document, then 1 and 2 for the new one.
      EXPECT_EQ(ErrorsOf("doc~").size(), told += refused);
      // The refusal was scripted without an end, so it has to be lifted before the unmount and the
      // next round.
      server->Heal();
      ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
      server->Clear();
    }
  }
}

// Both files have a failed upload behind them. Deleting the one and renaming another file over the
// other leaves nothing to retry, so neither may keep its row.
TEST_P(DoneOrTold, WhatIsDeletedOrReplacedIsNoLongerShownAsAnUpload) {
  Mount();
  WriteRefused("deleted", "x");
  WriteRefused("replaced", "x");
  Sh("rm deleted; echo new > new; mv new replaced");
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(drive.events().UploadRows(), IsEmpty());
}

// The kernel delivers a close after it has returned: here so late that all is done by then.
TEST_P(DoneOrTold, AFileThatIsRenamedBeforeItsCloseIsToldLeavesNoRow) {
  server->Put("u", "old");
  std::promise<void> told;
  // The callback blocks the report for t until the test sets the promise. A shared_future can be
  // copied along with the lambda and waited on repeatedly, and the limit of 10 seconds keeps a
  // test that breaks off from hanging.
  drive.events().before_begin = [&, late = told.get_future().share()](const std::string& path) {
    if (path.ends_with("/t")) late.wait_for(10s);
  };
  Mount();
  Sh("echo x > t; mv t u");
  EXPECT_TRUE(Eventually([&] { return server->ContentOf("u") == "x\n"; }));
  std::this_thread::sleep_for(100ms);  // The upload's end is told after that.
  // By now the content has arrived under u, so the begin for t is told after the work it announces
  // is over. It must not leave a row that nothing would end.
  told.set_value();
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(drive.events().UploadRows(), IsEmpty());
}

// Content of length zero must not be mistaken for nothing to send, whether the file is new,
// truncated, renamed, retried after a timeout or written again after a refusal.
TEST_P(DoneOrTold, AnEmptyFileIsAnUploadLikeAnyOther) {
  server->Put("old.xls", "old");
  Mount();
  server->Fail(Op::kUpload, AERROR::TIMEDOUT, 1, "retried");
  WriteRefused("failed", "x");
  Sh(": > retried; : > failed; : > old.xls; : > new.docx; touch a.docx; mv a.docx b.txt");
  ExpectEverywhere(
      {{"retried", ""}, {"failed", ""}, {"old.xls", ""}, {"new.docx", ""}, {"b.txt", ""}});
  // The first end belongs to the refused "x", the second to the empty content that replaced it.
  EXPECT_THAT(EndsOf("failed"), ElementsAre(AERROR::ACCESS_DENIED, AERROR::SUCCESS));
}

// There is no Settle before the first checks: the server must have the content as soon as the
// shell returns, although each upload is delayed by 100 ms.
TEST_P(DoneOrTold, ASynchronousUploadIsPartOfCloseAndFsync) {
  server->Put("doc", "old");
  server->Delay(Op::kUpload, 100ms);
  Mount({.flags = MT_NETWORK_DRIVE | MT_SYNC_UPLOAD});
  Sh("printf new > doc");
  EXPECT_EQ(server->ContentOf("doc"), "new");
  EXPECT_EQ(server->Count(Op::kUpload), 1);
  // Each end of a process closes it, and so does who opens it meanwhile.
  Sh("(/bin/echo -n half; touch doc; /bin/echo -n whole) > doc");
  EXPECT_EQ(server->ContentOf("doc"), "halfwhole");
  // One upload was counted before, so the whole group may add only one. An upload at each close
  // would have sent "half" on its own and raised the count further.
  EXPECT_EQ(server->Count(Op::kUpload), 2);
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways);
  // dd has to fail through its fsync and cp through its close. The chain succeeds only if both
  // commands fail.
  Sh("! dd if=/dev/zero of=synced count=1 conv=fsync && ! cp doc copied");
  ASSERT_TRUE(drive.Settle());
  // The refusal has already reached the program through close. The single end shows that it is not
  // followed by further attempts in the background.
  EXPECT_THAT(EndsOf("copied"), ElementsAre(AERROR::ACCESS_DENIED));
}

// Both deletes return or are implied before the server has refused them: one waits behind a held
// upload, the other belongs to a rename over an existing file.
TEST_P(DoneOrTold, ARefusedDeleteBehindAnUploadOrASaveIsTold) {
  server->Put("doc", "old");
  server->Put("doc.new", "new");
  server->Fail(Op::kDelete, AERROR::ACCESS_DENIED, CallScript::kAlways);
  Mount();
  const auto gate = WriteAndHold("a", Document(1));
  EXPECT_EQ(Unlink("a"), 0);
  gate->Open();
  EXPECT_EQ(Rename("doc.new", "doc"), 0);
  ASSERT_TRUE(drive.Settle());
  // The loop goes by what the server still holds. The document itself must have been saved without
  // an error, and anything left beside it must have been told exactly once.
  for (const auto& [path, content] : server->Content()) {
    EXPECT_EQ(ErrorsOf(path).size(), path == "doc" ? 0 : 1) << path;
  }
}

// The server carries out the delete and then answers with a timeout. A second attempt must take
// the missing file for success, and must not hit the new file that has taken the name meanwhile.
TEST_P(DoneOrTold, ADeleteWhoseAnswerIsLostIsDone) {
  server->Put("a", "old");
  server->FailAfterDoing(Op::kDelete, AERROR::TIMEDOUT);
  Mount();
  EXPECT_EQ(Unlink("a"), 0);
  Sh("! test -e a; printf new > a");
  ExpectEverywhere({{"a", "new"}});
  EXPECT_THAT(ErrorsOf(), IsEmpty());
}

TEST_P(DoneOrTold, ADeleteDoesNotWaitForItsReadersDownload) {
  const std::string content = RandomBytes(4 << 20);
  server->Put("a", content);
  Mount();
  const OpenFile reader(drive / "a", O_RDONLY);
  const auto gate = server->Hold(Op::kRead);
  // The empty output shows that rm finished within its limit and that ls no longer lists the file,
  // while the download is held.
  EXPECT_EQ(Sh("timeout 20 rm a; ls; printf next > a"), "");
  // The server must keep the old content as long as the reader still needs it. Comparing inside
  // EXPECT_TRUE keeps 4 MiB of random bytes out of a failure message.
  EXPECT_TRUE(server->ContentOf("a") == content);
  gate->Open();
  EXPECT_TRUE(Eventually([&] { return server->ContentOf("a") == "next"; }));
  EXPECT_TRUE(reader.Read(0, content.size()) == content);
}

TEST_P(DoneOrTold, ARenameOntoAnotherSpellingTakesTheNewOne) {
  for (const char* name : {"readme.md", "sent", "notes"}) server->Put(name, name);
  Mount();
  // The first rename is of a file that the server has, the second of one that was written just
  // before. In both the old spelling must be gone afterwards and not stand beside the new one.
  Sh("mv sent README.md; printf unsent > n.tmp; mv n.tmp Notes");
  ExpectEverywhere({{"README.md", "sent"}, {"Notes", "unsent"}});
}

TEST_P(DoneOrTold, AnOfficeSaveArrivesAlsoWhereItsTemporaryFilesStayLocal) {
  server->Put("a.docx", "old");
  Mount({.flags = MT_PREVENT_OFFICE_TEMP});
  const TempDir programs;
  // A copy of the Perl interpreter under this file name makes the calls below come from a process
  // of that name.
  Sh("cp /usr/bin/perl '" + programs / "Microsoft Word" + "'");
  const auto word = [&](const std::string& script) {
    Sh("'" + programs / "Microsoft Word" + "' -e '" + script + "'");
  };
  // The script is passed to the shell in single quotes, so it may contain only double ones. It
  // saves by writing a new file, moving the old document aside and moving the new file into its
  // place.
  const std::string save =
      R"(open F, ">new.tmp"; print F "new"; close F;
         rename "a.docx", "old.tmp" or die; rename "new.tmp", "a.docx" or die;)";
  // The first save removes its backup itself. The second leaves it lying, and the shell, a
  // different program, removes it after everything has settled.
  word(save + R"(unlink "old.tmp" or die)");
  ExpectEverywhere({{"a.docx", "new"}});
  word(save);
  ASSERT_TRUE(drive.Settle());
  Sh("rm -f old.tmp");
  ExpectEverywhere({{"a.docx", "new"}});
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(DoneOrTold, AnOfficeSaveThatGoesUpUnderItsBackupsNameIsDeletedWithThat) {
  Mount({.flags = MT_PREVENT_OFFICE_TEMP, .ini = "simultaneous_background_upload=1"});
  const TempDir programs;
  Sh("cp /usr/bin/perl '" + programs / "Microsoft Word" + "'");
  const auto word = [&](const std::string& script) {
    Sh("'" + programs / "Microsoft Word" + "' -e '" + script + "'");
  };
  // With one upload at a time, the held "busy" keeps a.docx in the queue until it has been
  // renamed. Its content then goes up as old.tmp, and the later unlink has to remove that from the
  // server too.
  const auto gate = WriteAndHold("busy", "x");
  word(R"(open F, ">a.docx"; print F "first"; close F; rename "a.docx", "old.tmp" or die;)");
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  word(R"(open F, ">a.docx"; print F "second"; close F; unlink "old.tmp" or die;)");
  ExpectEverywhere({{"busy", "x"}, {"a.docx", "second"}});
}

TEST_P(DoneOrTold, OnePassingFailureDoesNotFailASaveWhoseOldDocumentHasStoodAside) {
  // Each file holds its own name as content, so the tree expected at the end shows which file
  // ended up where.
  for (const char* name : {"moved", "moved.new", "deleted", "deleted.new"}) server->Put(name, name);
  Mount();
  ASSERT_EQ(Rename("moved", "moved~"), 0);
  ASSERT_EQ(Unlink("deleted"), 0);
  ASSERT_TRUE(drive.Settle());
  for (const std::string name : {"moved", "deleted"}) {
    // One lookup of the target and one move of the new file time out. The old document is already
    // renamed or deleted, so a save that failed here would leave no document under the name.
    server->Fail(Op::kInfo, AERROR::TIMEDOUT, 1, name);
    server->Fail(Op::kMove, AERROR::TIMEDOUT, 1, name + ".new");
    EXPECT_EQ(Rename(name + ".new", name), 0) << name;
  }
  ExpectEverywhere({{"moved~", "moved"}, {"moved", "moved.new"}, {"deleted", "deleted.new"}});
}

using Once = DoneOrTold;
// The alias gives these tests a suite name of their own on the same fixture, so they run for this
// kind alone. Refused deletes are expected here as the result of unlink itself.
INSTANTIATE_FOR_KINDS(Once, kStoredPaths);

TEST_P(Once, NamesThatCouldNeverBeSentAreRefused) {
  server->SetWritesInPlace(true);
  server->Put("a", "x");
  Mount();
  const std::pair<std::string, int> names[] = {
      {std::string(256, 'n'), ENAMETOOLONG}, {"two\nlines", EINVAL}, {"two\tcolumns", EINVAL}};
  for (const auto& [name, error] : names) {
    EXPECT_EQ(ErrnoOf(creat((drive / name).c_str(), 0644)), error);
    EXPECT_EQ(ErrnoOf(mkdir((drive / name).c_str(), 0755)), error);
    EXPECT_EQ(Rename("a", name), error);
  }
  // The limit is inclusive: 255 bytes pass where 256 were refused above.
  EXPECT_EQ(Rename("a", std::string(255, 'n')), 0);
}

TEST_P(Once, ARefusedDeleteOfAFileThatWasUsedFails) {
  server->SetWritesInPlace(true);
  // The server's clock goes back for the Put and forward again, so "read" is already an hour old
  // when the drive is mounted, while "written" is fresh.
  server->LetTimePass(-1h);
  server->Put("read", "x");
  server->LetTimePass(1h);
  Mount();
  Sh("cat read; echo x > written");
  ASSERT_TRUE(drive.Settle());
  server->Fail(Op::kDelete, AERROR::ACCESS_DENIED, CallScript::kAlways);
  for (const char* name : {"read", "written"}) EXPECT_EQ(Unlink(name), EACCES) << name;
}

TEST_P(Once, ARefusedDeleteLeavesTheFileEvictable) {
  server->Put("a", RandomBytes(512 << 10));
  server->Put("large", RandomBytes(8 << 20));
  // The cache holds 1 MiB. The file of 512 KiB fits, and reading the 8 MiB afterwards has to push
  // it out, unless the refused delete has left it pinned.
  Mount({.cache_limit = 1 << 20});
  const OpenFile reader(drive / "a", O_RDONLY);
  reader.Read();
  server->Fail(Op::kDelete, AERROR::ACCESS_DENIED);
  EXPECT_EQ(Unlink("a"), EACCES);
  ReadFile(drive / "large");
  server->ForgetCalls();
  // This drops the kernel's own pages. Otherwise the next read could be answered from them and
  // would say nothing about the drive's cache.
  ASSERT_EQ(posix_fadvise(reader.fd(), 0, 0, POSIX_FADV_DONTNEED), 0);
  reader.Read();
  EXPECT_GT(server->Count(Op::kRead, "a"), 0);
}

TEST_P(Once, AnUploadThatWasConfirmedAndNotStoredIsNoSuccess) {
  // The versions differ in length, 23 bytes against 3. The server confirms the upload but keeps
  // the old one, which has to end as a failure with the new content still readable.
  server->Put("a", "the old, longer version");
  server->SwallowUploads(true);
  Mount();
  WriteFile(drive / "a", "new");
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(EndsOf("a"), ElementsAre(AERROR::TIMEDOUT));
  EXPECT_EQ(ReadFile(drive / "a"), "new");
}

TEST_P(Once, AnFsyncRecordsTheContentOrFailsAlsoThroughAReader) {
  Mount();
  const OpenFile writer(drive / "a", O_WRONLY | O_CREAT), reader(drive / "a", O_RDONLY);
  writer.Write("content");
  const std::string unsent = drive.cache_folder() + "/unsent";
  // The data was written through the other descriptor, so fsync has to act on the file and not on
  // what this descriptor has done.
  EXPECT_EQ(fsync(reader.fd()), 0);
  EXPECT_EQ(Shell("cat " + unsent + "/*.data").output, "content");
  // Nothing is written between the two calls. The second must still notice that the record is
  // gone, and not rest on the success of the first.
  std::filesystem::remove_all(unsent);
  EXPECT_EQ(ErrnoOf(fsync(reader.fd())), EIO);
}

TEST_P(Once, SavingLocallyDestroysNothing) {
  server->Put("a", "the server's");
  Mount();
  WriteRefused("a", Document(1));
  const TempDir local;
  // The mount is too small for the document, which makes the copy fail for lack of room after it
  // has been accepted.
  ASSERT_EQ(mount("tmpfs", local.path().c_str(), "tmpfs", 0, "size=64k"), 0);
  // Declared after the folder, this runs before the folder is removed, which could not succeed
  // while something is mounted on it.
  const ScopeExit unmount([&] { umount(local.path().c_str()); });
  ASSERT_EQ(symlink(drive.path().c_str(), (local / "folder").c_str()), 0);
  ASSERT_EQ(symlink((drive / "a").c_str(), (local / "file").c_str()), 0);
  // The targets lead back into the drive directly, through a linked folder or through a linked
  // file, and the last is not absolute. All are turned down by the call itself.
  for (const std::string& target :
       {drive / "a", drive / "b", local / "folder/a", local / "file", std::string("relative")}) {
    EXPECT_EQ(drive->UploadCacheSave("a", target.c_str()), AERROR::INVALID_PARAMETER) << target;
  }

  WriteFile(local / "old", "old");
  // Success only means that the save was accepted. The outcome follows as an event, and the file
  // that was to be replaced must be untouched, with no partial copy beside it.
  ASSERT_EQ(drive->UploadCacheSave("a", (local / "old").c_str()), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(drive.events().ResultsOf(Event::kEndSave), ElementsAre(AERROR::CACHE_WRITE_FAILED));
  EXPECT_EQ(ReadFile(local / "old"), "old");
  EXPECT_THAT(Names(local.path()), ElementsAre("file", "folder", "old"));

  Remount();
  EXPECT_EQ(ReadFile(drive / "a"), "the server's");
  EXPECT_EQ(drive->UploadCacheSave("a", (local / "old").c_str()), AERROR::CACHE_NOT_OPENED);
  EXPECT_EQ(drive->UploadCacheRetry("a"), AERROR::CACHE_NOT_OPENED);
}

TEST_P(Once, TheRowOfAQueuedUploadThatIsCancelledOrSavedEndsWithoutAnError) {
  Mount({.ini = "simultaneous_background_upload=1"});
  const auto gate = WriteAndHold("busy", "x");
  Sh("echo x > cancelled; echo x > saved; echo x > unsaved");
  // The four are the held "busy" and the three files queued behind it.
  AwaitUploadings(4);
  const TempDir local;
  EXPECT_EQ(drive->UploadCacheCancel("cancelled"), AERROR::SUCCESS);
  EXPECT_EQ(drive->UploadCacheSave("saved", (local / "copy").c_str()), AERROR::SUCCESS);
  // The folder "no" does not exist, so the copy fails after the call has succeeded. The upload
  // must then go ahead, or the content would be lost.
  EXPECT_EQ(drive->UploadCacheSave("unsaved", (local / "no/copy").c_str()), AERROR::SUCCESS);
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(EndsOf("cancelled"), ElementsAre(AERROR::SUCCESS));
  EXPECT_THAT(EndsOf("saved"), ElementsAre(AERROR::SUCCESS));
  EXPECT_EQ(server->ContentOf("unsaved"), "x\n");
}

TEST_P(Once, ANewFileThatIsDeletedDuringItsUploadLeavesNoPartBehindAndSparesAnothers) {
  server->SetWritesInPlace(true);
  Mount();
  const auto gate = WriteAndHold("a", Document(1));
  EXPECT_EQ(Unlink("a"), 0);
  // The timeout leaves open whether the server kept a part of the file, so the delete still has to
  // clean up there.
  gate->Fail(AERROR::TIMEDOUT);
  WriteRefused("b", Document(2));
  // The drive's own "b" never arrived, and the one on the server is someone else's. Deleting the
  // local file succeeds but must not touch that one.
  server->Put("b", "theirs");
  EXPECT_EQ(Unlink("b"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Summary(server->Content()), (Tree{{"b", "theirs"}}));
}

TEST_P(Once, ANewFileThatIsGivenUpWhileOpenGoesWithItsLastClose) {
  Mount();
  WriteRefused("a", "mine");
  OpenFile reader(drive / "a", O_RDONLY);
  // The server has no version to fall back on. The content stays readable for the open descriptor,
  // and the file disappears once that is closed.
  ASSERT_EQ(drive->UploadCacheCancel("a"), AERROR::SUCCESS);
  EXPECT_EQ(reader.Read(), "mine");
  reader.Close();
  ExpectEverywhere({});
}

using Queued = DoneOrTold;
// For this kind, unlink and rename return success before the server has answered. The tests check
// what becomes of that promise when the server is away or has changed.
INSTANTIATE_FOR_KINDS(Queued, kPathIds);

TEST_P(Queued, DeletesAndRenamesOutlastAnOutage) {
  for (const char* name : {"deleted", "renamed"}) server->Put(name, name);
  Mount();
  // Only one move is held, so the rename is already under way when the outage begins. The delete
  // starts within the outage.
  const auto gate = server->Hold(Op::kMove, "renamed", 1);
  EXPECT_EQ(Rename("renamed", "new"), 0);
  ASSERT_TRUE(gate->WaitForArrival());
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  gate->Fail(AERROR::TIMEDOUT);
  EXPECT_EQ(Unlink("deleted"), 0);
  EXPECT_TRUE(Eventually([&] { return AreRepeated("deleted", "renamed"); }));
  server->Heal();
  ExpectEverywhere({{"new", "renamed"}});
  EXPECT_THAT(ErrorsOf(), IsEmpty());
}

TEST_P(Queued, ADeleteThatOutlastsAnOutageSparesWhatAColleagueHasSavedMeanwhile) {
  server->Put("report", "old");
  Mount();
  // Listing the folder first lets the drive learn which version it is about to delete. Only by
  // that can it later tell a colleague's version from the old one.
  EXPECT_THAT(Names(drive.path()), testing::SizeIs(1));
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  EXPECT_EQ(Unlink("report"), 0);
  ASSERT_TRUE(Eventually([&] { return IsRepeated("report"); }));
  server->LetTimePass(std::chrono::minutes(5));
  server->Put("report", "new");
  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"report", "new"}}));
  EXPECT_THAT(ErrorsOf("report"), ElementsAre(AERROR::ALREADY_EXISTS));
}

TEST_P(Queued, ASaveBehindADeleteOrRenameInAnOutageSparesWhatAColleagueHasSavedMeanwhile) {
  for (const char* name : {"deleted", "renamed"}) server->Put(name, "old");
  Mount();
  EXPECT_THAT(Names(drive.path()), testing::SizeIs(2));
  // Without reports from the server, the drive has to find out about the colleague's files by
  // asking.
  server->SetReporting(false);
  const auto gate = server->Hold(Op::kMove, "renamed", 1);
  EXPECT_EQ(Rename("renamed", "new name"), 0);
  ASSERT_TRUE(gate->WaitForArrival());
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  gate->Fail(AERROR::TIMEDOUT);
  EXPECT_EQ(Unlink("deleted"), 0);
  ASSERT_TRUE(Eventually([&] { return AreRepeated("deleted", "renamed"); }));
  Sh("echo mine > deleted; echo mine > 'new name'");
  // The pending rename goes by path, so it carries the colleague's "renamed" over to "new name".
  // Our own save under that name must not overwrite it there and stays readable locally.
  for (const char* name : {"deleted", "renamed"}) server->Put(name, "theirs");
  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"deleted", "theirs"}, {"new name", "theirs"}}));
  for (const char* name : {"deleted", "new name"}) EXPECT_EQ(ReadFile(drive / name), "mine\n");
}

TEST_P(Queued, ADeleteThatOutlastsAnOutageKnowsTheFileWhereTimesAreListedRoughly) {
  server->SetWritesInPlace(true);
  // Listed times are an hour off, so they differ although nothing has changed. The file
  // "unchanged" must be deleted all the same, while "report" is spared.
  server->ListHoursOff(1);
  for (const char* name : {"report", "unchanged"}) server->Put(name, "old");
  Mount();
  EXPECT_THAT(Names(drive.path()), testing::SizeIs(2));
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  Sh("rm report unchanged");
  ASSERT_TRUE(Eventually([&] { return AreRepeated("report", "unchanged"); }));
  server->LetTimePass(std::chrono::minutes(5));
  server->Put("report", "new");
  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"report", "new"}}));
  EXPECT_THAT(ErrorsOf("report"), ElementsAre(AERROR::ALREADY_EXISTS));
}

TEST_P(Queued, ADeleteDuringAnUploadThatHangsSparesWhatAColleagueHasSavedMeanwhile) {
  server->Put("report", "old");
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat report");
  const auto gate = server->Hold(Op::kUpload);
  Sh("echo mine > report");
  ASSERT_TRUE(gate->WaitForArrival());
  EXPECT_EQ(Unlink("report"), 0);
  // The drive's clock and the server's are moved on together, so the colleague's version is five
  // minutes newer for both.
  platform::AdvanceClockForTest(5min);
  server->LetTimePass(5min);
  server->Put("report", "a colleague's");
  gate->Fail(AERROR::TIMEDOUT);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"report", "a colleague's"}}));
  EXPECT_THAT(ErrorsOf("report"), ElementsAre(AERROR::ALREADY_EXISTS));
}

// More at once than are sent to the server side by side, and some of files with unsent changes.
TEST_P(Queued, ManyDeletesThatOutlastAnOutageSpareWhatAColleagueHasSavedMeanwhile) {
  const std::string names[] = {"a", "b", "c", "d", "e", "f", "edited", "saved and deleted"};
  for (const std::string& name : names) server->Put(name, "old");
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat *");
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  Sh("echo mine > edited");
  ASSERT_TRUE(drive.Settle());
  // The question mark matches the six names of one letter. The last file is overwritten and
  // deleted within the outage, so its delete also has an unsent change before it.
  Sh("rm ? edited; echo mine > 'saved and deleted'; rm 'saved and deleted'");
  ASSERT_TRUE(Eventually([&] { return IsRepeated("a"); }));
  server->LetTimePass(std::chrono::minutes(5));  // Our own uploads may have left what is newer.
  Tree theirs;
  for (const std::string& name : names) server->Put(name, theirs[name] = "a colleague's");
  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), theirs);
  // Contains and not ElementsAre, as a file with a failed upload may have been told about that as
  // well.
  for (const std::string& name : names)
    EXPECT_THAT(ErrorsOf(name), testing::Contains(AERROR::ALREADY_EXISTS)) << name;
}

TEST_P(Queued, ADeleteThatOutlastsAnOutageTakesWhatAnUploadWithoutAnAnswerHasLeft) {
  server->Put("edited", "old");
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat edited");
  // Both uploads are stored, but their answers are lost. What the server then has is our own work,
  // and the deletes must not spare it as a colleague's.
  server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, 2);
  Sh("for i in edited new; do echo mine > $i; done");
  ASSERT_TRUE(drive.Settle());
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  Sh("rm edited new");
  ASSERT_TRUE(Eventually([&] { return AreRepeated("edited", "new"); }));
  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), Tree{});
  EXPECT_THAT(ErrorsOf(), IsEmpty());
}

TEST_P(Queued, ADeleteDoesNotGoOnWithoutKnowingWhatTheServerHasByNow) {
  server->Put("report", "old");
  Mount();
  EXPECT_THAT(Names(drive.path()), testing::SizeIs(1));
  server->Put("report", "a colleague's");
  server->Fail(Op::kDelete, AERROR::TIMEDOUT);
  // After the failed delete, two lookups fail as well. As long as the drive does not know what is
  // there, it must not repeat the delete.
  server->Fail(Op::kInfo, AERROR::TIMEDOUT, 2);
  EXPECT_EQ(Unlink("report"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"report", "a colleague's"}}));
}

TEST_P(Queued, ADeleteThatFailsJustBeforeAnOutageEndsSparesWhatAColleagueHasSavedInIt) {
  server->Put("report", "old");
  Mount();
  EXPECT_THAT(Names(drive.path()), testing::SizeIs(1));
  server->Put("report", "a colleague's");
  // The server is back right after this one failure. The repeated delete must look again first,
  // even though there was hardly an outage to notice.
  server->Fail(Op::kDelete, AERROR::TIMEDOUT);
  EXPECT_EQ(Unlink("report"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"report", "a colleague's"}}));
  EXPECT_THAT(ErrorsOf("report"), ElementsAre(AERROR::ALREADY_EXISTS));
}

TEST_P(Queued, DeletesAndRenamesThatAnUnmountCanNotWaitForAreTold) {
  for (const char* name : {"a", "b"}) server->Put(name, "x");
  Mount({.ini = "upload_drain_timeout=200"});
  const auto deletes = server->Hold(Op::kDelete), moves = server->Hold(Op::kMove);
  ASSERT_EQ(Unlink("a"), 0);
  ASSERT_EQ(Rename("b", "c"), 0);
  ASSERT_TRUE(deletes->WaitForArrival() && moves->WaitForArrival());
  drive.Eject();
  ASSERT_TRUE(Eventually([&] { return !drive.events().Of(Event::kUnmounted).empty(); }));
  // The real answers come after the unmount has given up waiting. Each operation has been told as
  // timed out by then, the rename under its new name, and the late refusal must not add a second
  // error.
  deletes->Fail(AERROR::ACCESS_DENIED);
  moves->Fail(AERROR::ACCESS_DENIED);
  drive.Unmount(false);

  EXPECT_THAT(ErrorsOf("a"), ElementsAre(AERROR::TIMEDOUT));
  EXPECT_THAT(ErrorsOf("c"), ElementsAre(AERROR::TIMEDOUT));
}

TEST_P(Queued, TheOldNameOfARefusedRenameIsGuardedUntilItHasBeenShown) {
  server->Put("log", "only copy");
  server->Fail(Op::kMove, AERROR::ACCESS_DENIED);
  Mount();
  EXPECT_EQ(Rename("log", "log.1"), 0);
  ASSERT_TRUE(drive.Settle());
  platform::AdvanceClockForTest(1h);
  // The first write must fail although an hour has passed. After cat has printed "only copy" and
  // ls has printed "log", the user has seen the file, and the second write is let through.
  EXPECT_EQ(Sh("! (: > log) 2> /dev/null && cat log && ls && printf new > log"), "only copylog\n");
}

TEST_P(Queued, AFileIsNotMovedOverAFolderThatTheServerHasJustGot) {
  server->Put("draft", "mine");
  Mount();
  // The listing shows the drive a folder without "report". The server gets it afterwards, so the
  // rename has to find out for itself that its target is now a folder.
  Sh("ls");
  server->Put("report/a", "theirs");
  EXPECT_NE(Rename("draft", "report"), 0);
  ExpectEverywhere({{"draft", "mine"}, {"report/", ""}, {"report/a", "theirs"}});
}

}  // namespace
}  // namespace test
