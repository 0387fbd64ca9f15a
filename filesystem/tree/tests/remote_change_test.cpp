// What a colleague does on the server shows on the drive, and never costs an edit made here.

#include <filesystem>

#include "filesystem/engine/file_system.h"
#include "filesystem/tests/drive_fixture.h"

namespace {

using test::Eventually;
using test::Exists;
using test::Names;
using test::Op;
using test::OpenFile;
using test::ReadFile;
using test::ReadTree;
using test::Tree;
using test::WriteFile;
using testing::ElementsAre;
using testing::IsEmpty;

// Runs each test against several kinds of server. A test changes the server behind the drive's
// back, calls Notice so that kinds without reports look again, and then compares the whole drive
// with the expected tree through Shows. Notice has to follow the change and precede the
// comparison, or a kind that needs a listing may still show what it knew.
class RemoteChange : public test::DriveTest {
 protected:
  // The kinds that report changes have told the drive already; the others need a listing.
  void Notice(const std::string& folder = "") {
    // Looks up a name that these tests don't create, which makes the drive look into its folder.
    // Notice("docs") asks for "/docs/anything", and the default asks for "//anything" in the root.
    if (!Has(kFeatureReportsChanges | kFeatureAsyncListing))
      drive->ExistsPath(("/" + folder + "/anything").c_str());
  }
  // The kernel hears of a change a moment after the drive; until then a walk may stumble.
  [[nodiscard]] bool Shows(const Tree& tree) {
    // Has to outlive the repeated comparison below, which reads it each time.
    const test::TempDir expected;
    // A key with a slash at its end is a folder and its value is ignored; another key is a file
    // with that content.
    for (const auto& [path, content] : tree) {
      if (path.ends_with('/')) {
        std::filesystem::create_directories(expected / path);
      } else {
        WriteFile(expected / path, content);
      }
    }
    // diff -r ends with 0 only when both sides have the same names and the same bytes, so an entry
    // too many on the drive fails as well as a missing one.
    const std::string compare = "diff -r " + expected.path() + " " + drive.path();
    return Eventually([&] { return test::Shell(compare).status == 0; });
  }
};
INSTANTIATE_FOR_ALL_KINDS(RemoteChange);

TEST_P(RemoteChange, EveryKindOfChangeArrives) {
  for (const char* path :
       {"edited", "deleted", "renamed", "moved", "retyped", "same-size", "old/a", "gone/b"}) {
    server->Put(path, std::string("was ") + path);
  }
  server->MakeFolder("docs");
  Mount();
  // Reads everything first, so that the changes below meet names and contents that the drive
  // already knows.
  ASSERT_EQ(ReadTree(drive.path()), server->Content());
  // Asked for before it exists, so that an earlier "not there" must not outlast the file's
  // arrival.
  ASSERT_FALSE(Exists(drive / "added"));

  server->Put("added", "new");
  server->Put("edited", "much longer than it was");
  // "was same-size" and "now same-size" both have 13 bytes, so the size alone doesn't give this
  // change away.
  server->Put("same-size", "now same-size");
  server->Remove("deleted");
  server->Remove("gone");
  // The file has to go before a folder can take its name.
  server->Remove("retyped");
  server->Put("retyped/inside", "a folder now");
  server->MoveItem("renamed", "new-name");
  server->MoveItem("moved", "docs/moved");
  server->MoveItem("old", "young");
  Notice();
  // "moved" arrives in this folder, which needs a listing of its own besides the root's.
  Notice("docs");

  EXPECT_TRUE(Exists(drive / "added"));
  EXPECT_TRUE(Shows(server->Content()));
}

// Both contents are 5 bytes long, so bytes left over from the first "a" would pass for the new
// file if only name and size were compared.
TEST_P(RemoteChange, AFileThatTakesTheNameOfAnotherShowsItsOwnBytes) {
  server->Put("a", "first");
  server->Put("b", "other");
  Mount();
  ASSERT_EQ(ReadFile(drive / "a"), "first");
  server->Remove("a");
  // Lets the drive see "a" disappear before "b" takes its name; without this step it would meet
  // one combined change.
  Notice();
  server->MoveItem("b", "a");
  Notice();
  EXPECT_TRUE(Shows({{"a", "other"}}));
}

TEST_P(RemoteChange, AReaderOfTheOldVersionNeverGetsTheNewOne) {
  server->Put("a", "old content");
  Mount();
  const OpenFile reader(drive / "a", O_RDONLY);
  ASSERT_EQ(reader.Read(), "old content");

  server->Put("a", "new and longer content");
  Notice();
  // The new version is awaited by its path first. Only then does the old handle have to fail.
  EXPECT_TRUE(Eventually([&] { return ReadFile(drive / "a") == "new and longer content"; }));
  char byte;
  // The old handle gets EIO rather than bytes of another version, which could otherwise be mixed
  // with what its program has read already.
  EXPECT_TRUE(Eventually([&] { return test::ErrnoOf(pread(reader.fd(), &byte, 1, 0)) == EIO; }));
}

TEST_P(RemoteChange, AWriterKeepsItsEditAndTheServerTheOther) {
  server->Put("a", "old content");
  Mount();
  OpenFile writer(drive / "a", O_RDWR);
  ASSERT_EQ(writer.Read(), "old content");
  writer.Write("OUR");
  server->Put("a", "the colleague's version");
  Notice();

  // "OUR" covers the first three bytes of "old content", and the rest must still come from the old
  // version, not from the colleague's.
  EXPECT_EQ(writer.Read(), "OUR content");
  writer.Close();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), "the colleague's version");
  EXPECT_EQ(ReadFile(drive / "a"), "OUR content");
  // Exactly one upload ends for "a", and it ends with a conflict. That refusal is what keeps the
  // colleague's version on the server while the edit stays on the drive.
  EXPECT_THAT(drive.events().ResultsOf(test::Event::kEndUpload, "a"),
              ElementsAre(AERROR::ALREADY_EXISTS));
}

// A handle opened for writing may still be written to, so the changes are held back until it is
// closed, even if nothing is written in the end.
TEST_P(RemoteChange, WaitsForAWriterThatWritesNothing) {
  for (const char* name : {"changed", "deleted", "replaced"}) server->Put(name, "old");
  Mount();
  {
    // The block ends the life of these three handles, and what follows it relies on their being
    // closed.
    const OpenFile changed(drive / "changed", O_RDWR), deleted(drive / "deleted", O_RDWR),
        replaced(drive / "replaced", O_RDWR);
    for (const OpenFile* file : {&changed, &deleted, &replaced}) ASSERT_EQ(file->Read(), "old");
    server->Put("changed", "new version");
    server->Remove("deleted");
    server->Remove("replaced");
    server->Put("replaced", "new file");
    Notice();
    // The deleted file is still listed as long as its handle is open.
    EXPECT_THAT(Names(drive.path()), ElementsAre("changed", "deleted", "replaced"));
    EXPECT_EQ(deleted.Read(), "old");
  }
  ASSERT_TRUE(drive.Settle());
  // Kinds without reports need a second look, as the first one fell into the time when the files
  // were open.
  Notice();
  EXPECT_TRUE(Shows({{"changed", "new version"}, {"replaced", "new file"}}));
  // Opening for writing alone must not send anything, or the old content could go over the
  // colleague's.
  EXPECT_EQ(server->Count(Op::kUpload), 0);
}

TEST_P(RemoteChange, ADeleteDoesNotTakeAFileThatIsBeingEdited) {
  server->Put("a", "old content");
  Mount();
  OpenFile writer(drive / "a", O_RDWR);
  ASSERT_EQ(writer.Read(), "old content");
  // The delete is noticed before the first byte is written, so at that moment only the open handle
  // speaks for the file.
  server->Remove("a");
  Notice();
  writer.Write("OUR");
  writer.Close();
  ASSERT_TRUE(drive.Settle());
  Notice();

  EXPECT_EQ(ReadFile(drive / "a"), "OUR content");
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  // Two ends are accepted: the file is on the server again, or it is among what the unmount kept.
  // Losing the edit is not.
  EXPECT_EQ(server->ContentOf("a").value_or(drive.Kept()["a"]), "OUR content");
}

TEST_P(RemoteChange, ADeleteOfTheFolderSparesTheEditsBelowIt) {
  for (const char* path :
       {"docs/clean", "docs/deep/clean", "docs/deep/edited", "docs/other/clean"}) {
    server->Put(path, "old");
  }
  Mount();
  ASSERT_EQ(ReadTree(drive.path()), server->Content());
  // With each upload refused, the edit stays unsent for the whole test, and only the drive has it.
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, server->kAlways);
  WriteFile(drive / "docs/deep/edited", "ours");
  WriteFile(drive / "docs/scratch.tmp", "local");
  ASSERT_TRUE(drive.Settle());

  server->Remove("docs");
  Notice();
  // Only the two files that the server lacks remain, with the folders that lead to them.
  // "docs/other" held nothing but a clean file and goes altogether.
  EXPECT_TRUE(Shows({{"docs/", ""},
                     {"docs/deep/", ""},
                     {"docs/deep/edited", "ours"},
                     {"docs/scratch.tmp", "local"}}));
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_EQ(drive.Kept()["docs/deep/edited"], "ours");
}

TEST_P(RemoteChange, ARenameOfTheFolderSparesTheUploadBelowIt) {
  server->Put("docs/deep/edited", "old");
  Mount();
  // Stops the upload on its way, so that the folder is renamed between its start and its end.
  const auto gate = server->Hold(Op::kUpload);
  WriteFile(drive / "docs/deep/edited", "ours");
  ASSERT_TRUE(gate->WaitForArrival());
  server->MoveItem("docs", "papers");
  Notice();
  EXPECT_EQ(ReadFile(drive / "docs/deep/edited"), "ours");
  gate->Open();
  ASSERT_TRUE(drive.Settle());

  // Where the bytes land depends on what an id means. A path leads to the old place, which is made
  // anew; a stored path can lead nowhere, and the edit is kept; an id that stays with its item
  // leads into the renamed folder.
  if (Has(kFeaturePathIds)) {
    // It stands in the folder that was made again for it, beside the colleague's.
    EXPECT_EQ(server->ContentOf("docs/deep/edited"), "ours");
    EXPECT_EQ(server->ContentOf("papers/deep/edited"), "old");
    EXPECT_TRUE(Shows(server->Content()));
  } else if (Has(kFeatureStoredPathIds)) {
    // The upload had nowhere to go.
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    EXPECT_EQ(drive.Kept()["docs/deep/edited"], "ours");
  } else {
    EXPECT_EQ(server->ContentOf("papers/deep/edited"), "ours");
    EXPECT_TRUE(
        Eventually([&] { return Names(drive.path()) == std::vector<std::string>{"papers"}; }));
  }
}

// What stays under the old name looks like a copy, which its user may well delete.
TEST_P(RemoteChange, ARenamedFolderShowsOnceAndOutlivesWhatItLeavesBehind) {
  server->Put("docs/a", "theirs");
  server->Put("docs/deep/edited", "theirs");
  Mount();
  ASSERT_EQ(ReadTree(drive.path()), server->Content());
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, server->kAlways);
  WriteFile(drive / "docs/deep/edited", "ours");
  WriteFile(drive / "docs/scratch.tmp", "local");
  ASSERT_TRUE(drive.Settle());

  server->MoveItem("docs", "papers");
  // Each folder is looked at by itself, since the old name, its subfolder and the root each have
  // something to learn.
  for (const char* folder : {"", "docs", "docs/deep"}) Notice(folder);
  const Tree renamed = {{"papers/", ""},
                        {"papers/a", "theirs"},
                        {"papers/deep/", ""},
                        {"papers/deep/edited", "theirs"}};
  // The expected view is the server's tree plus the two files that exist only here, still under
  // the old name.
  Tree shown = renamed;
  shown["docs/deep/edited"] = "ours";
  shown["docs/scratch.tmp"] = "local";
  EXPECT_TRUE(Shows(shown));

  test::Shell("rm -rf " + drive / "docs");
  ASSERT_TRUE(drive.Settle());
  // Deleting the leftovers must not reach the renamed folder. An id that survived the rename would
  // lead a delete of "docs" straight to "papers".
  EXPECT_EQ(server->Content(), renamed);
}

// Each change is reported once, and these were while something unsent stood in their way.
using HeldBack = RemoteChange;
// The alias makes a suite with its own name, so that it can run for fewer kinds with the same
// fixture.
INSTANTIATE_FOR_KINDS(HeldBack, test::kReportsChanges,
                      test::kReportsChanges | kFeatureStoredPathIds);

TEST_P(HeldBack, ChangesShowOnceTheUserHasGivenUpHisOwn) {
  server->Put("doc", "old");
  Mount({.ini = "fetch_list_sync=0"});
  Sh("cat doc");
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, server->kAlways);
  Sh("for i in doc new other; do echo -n mine > $i; done");
  ASSERT_TRUE(drive.Settle());
  server->Remove("doc");
  // Three collisions at once: "doc" is a new item under an old name, "new" exists on both sides,
  // and "other" is a file here but a folder there.
  for (const char* path : {"doc", "new", "other/inside"}) server->Put(path, "theirs, ");
  EXPECT_EQ(Sh("cat doc new other"), "mineminemine");

  for (const char* name : {"doc", "new", "other"})
    EXPECT_EQ(drive->UploadCacheCancel(name), AERROR::SUCCESS);
  // No Notice comes before this: the changes were reported while they were held back, so the drive
  // must show them without being told again.
  EXPECT_TRUE(Shows(server->Content()));
}

TEST_P(HeldBack, AFileThatIsRenamedElsewhereWhileItIsSavedShowsOnce) {
  server->Put("old", "theirs");
  Mount({.ini = "fetch_list_sync=0"});
  Sh("cat old");
  // The listing is made after the rename, but its answer waits until "old" has been saved here.
  // The drive then applies a listing without "old" to a folder that has just got one.
  const auto listing = server->HoldAnswer(Op::kList, "", 1);
  server->SetReporting(false);
  server->MoveItem("old", "new");
  drive->RefreshFolder("/");
  ASSERT_TRUE(listing->WaitForArrival());
  WriteFile(drive / "old", "ours");
  listing->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(Shows(server->Content()));
}

using Echo = test::DriveTest;
INSTANTIATE_FOR_KINDS(Echo, test::kReportsChanges, test::kReportsChanges | kFeatureStoredPathIds);

TEST_P(Echo, OfOurOwnChangesChangesNothing) {
  server->Put("doc", "first");
  server->Put("again", "first");
  server->Put("a", "moved");
  Mount();
  Sh("echo -n second > new; mkdir docs; mv a b; mv b docs/c; rm again; echo -n second > again");
  ASSERT_TRUE(drive.Settle());
  Sh("mv new doc");
  ASSERT_TRUE(drive.Settle());
  const Tree expected = {
      {"again", "second"}, {"doc", "second"}, {"docs/", ""}, {"docs/c", "moved"}};
  ASSERT_EQ(ReadTree(drive.path()), expected);
  // Reading the tree above may fetch content, so the counting starts after it.
  server->ForgetCalls();

  server->EchoOwnChanges();
  EXPECT_EQ(ReadTree(drive.path()), expected);
  // A read would mean that an echo had been taken for a colleague's change and had thrown away
  // cached content.
  EXPECT_EQ(server->Count(Op::kRead), 0);
}

TEST_P(Echo, ThatOurNextChangeHasOvertakenIsNotBelieved) {
  Mount();
  WriteFile(drive / "a", "first");
  WriteFile(drive / "deleted", "first");
  ASSERT_TRUE(drive.Settle());
  // The server has stored "sending", but the drive doesn't know that yet when the file is deleted.
  const auto answer = server->HoldAnswer(Op::kUpload, "sending", 1);
  WriteFile(drive / "sending", "first");
  ASSERT_TRUE(answer->WaitForArrival());
  // These descriptions are taken before the next changes, so by the time they are handed over each
  // of them is out of date.
  _FS_FILE_V2 first, deleted, sending;
  ASSERT_EQ(server->GetFileInfo(server->IdOf("a").c_str(), &first, nullptr), AERROR::SUCCESS);
  ASSERT_EQ(server->GetFileInfo(server->IdOf("deleted").c_str(), &deleted, nullptr),
            AERROR::SUCCESS);
  ASSERT_EQ(server->GetFileInfo(server->IdOf("sending").c_str(), &sending, nullptr),
            AERROR::SUCCESS);
  Sh("echo -n ' and second' >> a; rm deleted sending");
  answer->Open();
  ASSERT_TRUE(drive.Settle());

  // Reports are passed in by hand through this interface, which lets the test choose their moment
  // and order.
  IFileChanges& sink = *static_cast<FileSystem*>(drive.operator->());
  sink.Added(sending.parent.c_str(), &sending);
  EXPECT_THAT(Names(drive.path()), ElementsAre("a"));
  for (const _FS_FILE_V2* late : {&first, &deleted}) sink.Added(late->parent.c_str(), late);
  // Had the late report of the 5 bytes "first" been believed, this append could start from there
  // and lose " and second".
  Sh("echo -n ' and third' >> a");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), "first and second and third");
  EXPECT_THAT(Names(drive.path()), ElementsAre("a"));
}

}  // namespace
