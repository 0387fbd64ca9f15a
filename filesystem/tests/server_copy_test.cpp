// Whose is the server's copy? No clock decides it, nor does the order in which things have failed.
#include <filesystem>
#include <thread>

#include "filesystem/base/wait_budget.h"
#include "filesystem/serverops/whose.h"
#include "filesystem/tests/upload_fixture.h"
#include "platform/clock.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::_;
using testing::AnyOf;
using testing::ElementsAre;
using testing::Pair;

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

// Where listings cut times to the minute, a version of just that second isn't a listing's.
TEST_P(ColleaguesSave, IsSparedWithinTheMinuteOnWhichTheFormerVersionWasSaved) {
  constexpr time_t kMinute = 60;
  const time_t saved = (time(nullptr) / kMinute - 2) * kMinute;
  server->SetWritesInPlace(true);
  server->PutDated("a", "old", saved);
  Mount({.ini = "upload_retry_count=0"});
  ReadFile(drive / "a");
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways);
  WriteFile(drive / "a", "mine");
  ASSERT_TRUE(drive.Settle());
  server->SetReporting(false);
  server->PutDated("a", "new", saved + kMinute / 2);
  server->Heal();
  ASSERT_EQ(drive->UploadCacheRetry("a"), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), "new");
  EXPECT_EQ(EndsOf("a").back(), AERROR::ALREADY_EXISTS);
}

// However lately a program, or another one, has made the drive look the file up.
TEST_P(ColleaguesSave, IsSparedAMomentAfterAProgramHasOpenedTheFile) {
  for (const bool compares : {false, true}) {
    if (compares) server->CompareVersions();
    for (const char* trusted : {"fetch_file_info=60000", "fetch_file_info=0"}) {
      SCOPED_TRACE(trusted + std::to_string(compares));
      for (const char* name : {"edited", "ours"}) server->Put(name, "old text");
      Mount({.ini = trusted});
      server->SetReporting(false);
      std::map<std::string, OpenFile> files;
      for (const char* name : {"edited", "ours"})
        files.try_emplace(name, drive / name, O_RDWR).first->second.Write("mine");
      server->Put("edited", "theirs");
      server->PutDated("ours", "old text", server->TimeOf("ours"));  // Only its tag is another.
      Sh("stat edited ours");
      for (auto& [name, file] : files) file.Close();
      ASSERT_TRUE(drive.Settle());
      EXPECT_EQ(server->ContentOf("edited"), "theirs");
      EXPECT_EQ(EndsOf("edited").back(), AERROR::ALREADY_EXISTS);
      EXPECT_EQ(ReadFile(drive / "edited"), "minetext");
      EXPECT_EQ(server->ContentOf("ours"), "minetext");
      ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    }
  }
}

TEST_P(ColleaguesSave, IsNotSeenInATagThatIsAnotherAtEachLook) {
  server->ChangeTagsAtEachLook();
  server->Put("ours", "old text");
  Mount();
  OpenFile(drive / "ours", O_RDWR).Write("mine");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("ours"), "minetext");
  EXPECT_EQ(EndsOf("ours"), std::vector{AERROR::SUCCESS});
}

TEST_P(ColleaguesSave, IsSparedByADeleteDuringAnUploadThatFails) {
  for (const char* name : {"edited", "new"}) {
    const bool is_new = name == std::string("new");
    if (!is_new) server->Put(name, "old");
    Mount({.ini = "upload_retry_count=0"});
    server->SetReporting(false);
    const auto gate = WriteAndHold(name, "mine, and longer");
    EXPECT_EQ(Unlink(name), 0);
    server->Put(name, "theirs");
    gate->Fail(AERROR::TIMEDOUT);
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf(name), "theirs") << name;
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  }
}

TEST_P(ColleaguesSave, IsSparedByADeleteThatWaitsForABusyServer) {
  for (const char* name : {"saved", "untouched", "folder/"}) {
    *name == 'f' ? server->MakeFolder("folder") : server->Put(name, "old");
  }
  Mount();
  EXPECT_EQ(Names(drive.path()).size(), 3u);
  server->SetReporting(false);
  server->Fail(Op::kDelete, AERROR::RETRY, 2, "untouched");
  server->OnCall(Op::kDelete, [&, saved = false, used = false](const Call& call) mutable {
    const bool is_folder = call.path == "folder";
    if (call.path == "untouched" || std::exchange(is_folder ? used : saved, true))
      return AERROR::SUCCESS;
    server->Put(is_folder ? "folder/new" : "saved", "theirs");
    return AERROR::RETRY;
  });
  for (const char* name : {"saved", "untouched"}) Unlink(name);
  EXPECT_NE(rmdir((drive / "folder").c_str()), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"folder/", ""}, {"folder/new", "theirs"}, {"saved", "theirs"}}));
}

// Also where the drive hears of that version before its own look is answered.
TEST_P(ColleaguesSave, IsSparedByADeleteThatWaitsForALook) {
  server->Put("file", "old");
  Mount();
  EXPECT_EQ(Names(drive.path()).size(), 1u);
  ServerReturn::Instance().NoteLook(*server, AERROR::TIMEDOUT);
  server->OnCall(Op::kInfo, [&, saved = false](const Call&) mutable {
    if (std::exchange(saved, true)) return AERROR::SUCCESS;
    server->Put("file", "theirs");
    const auto shows = [&] { return std::filesystem::file_size(drive / "file") == 6; };
    EXPECT_TRUE(!Has(kFeatureReportsChanges) || Eventually(shows));
    return AERROR::SUCCESS;
  });
  Unlink("file");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("file"), "theirs");
}

TEST_P(ColleaguesSave, IsSparedByAForcedUnmountDuringAnUploadOfThatName) {
  Mount();
  WriteAndHold("report", Document(1));
  server->Put("report", "theirs");
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_EQ(server->Content(), (Tree{{"report", "theirs"}}));
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"report", Document(1)}}));
}

// Neither its name nor its size tells whose a file is.
TEST_P(ColleaguesSave, IsSparedByANewFileWhoseFirstUploadHadNoAnswer) {
  Mount({.ini = "upload_retry_count=0"});
  server->SetReporting(false);
  FallSilentAfterUploads(3);
  Sh("for i in ours again theirs; do printf mine > $i; done");
  ASSERT_TRUE(drive.Settle());
  server->Heal();
  server->Remove("theirs");
  server->Put("theirs", "hers");
  Sh("printf 'my second' > again");
  for (const char* name : {"ours", "theirs"})
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"again", "my second"}, {"ours", "mine"}, {"theirs", "hers"}}));
  EXPECT_THAT(EndsOf("ours"), ElementsAre(AERROR::TIMEDOUT, AERROR::SUCCESS));
  EXPECT_THAT(EndsOf("again"), ElementsAre(AERROR::TIMEDOUT, AERROR::SUCCESS));
  EXPECT_THAT(EndsOf("theirs"), ElementsAre(AERROR::TIMEDOUT, AERROR::ALREADY_EXISTS));
  EXPECT_EQ(ReadFile(drive / "theirs"), "mine");
}

// As `mv` does: it copies a file, or all of a folder, and deletes it then.
TEST_P(ColleaguesSave, IsSparedByADeleteOfTheProgramThatHasReadTheFormerVersion) {
  for (const char* name : {"listed", "ours", "unlisted"}) server->Put(name, "old");
  Mount({.ini = "fetch_file_info=100"});
  EXPECT_EQ(ReadTree(drive.path()).size(), 3u);
  server->SetReporting(false);
  server->Put("listed", "theirs");
  platform::AdvanceClockForTest(1min);
  EXPECT_TRUE(Has(kFeatureReportsChanges) ||
              Eventually([&] { return Sh("stat -c %s listed") == "6\n"; }));
  server->Put("unlisted", "theirs");
  for (const char* name : {"listed", "ours", "unlisted"}) Unlink(name);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"listed", "theirs"}, {"unlisted", "theirs"}}));
}

// As many programs save: they write a new file, and rename it over a document that they haven't
// read.
TEST_P(ColleaguesSave, IsSparedByARenameOverItHoweverLatelyItWasLookedUp) {
  const std::pair<std::string, const char*> cases[] = {
      // How the drive has come to know the document "$f".
      {"listed", "ls -l"},
      {"read by another program", "cat \"$f\""},
      {"saved here", "printf our > \"$f\""},
      {"saved by a rename", "printf our > x; mv x \"$f\""},
  };
  for (const auto& [name, before] : cases) {
    for (const char* whose : {", ours", ", theirs"}) server->Put(name + whose, "old");
  }
  Mount({.ini = "fetch_file_info=600000"});
  server->SetReporting(false);
  const auto save = [&](const char* text, const std::string& name) {
    WriteFile(drive / "new", text);
    EXPECT_TRUE(drive.Settle());
    return Rename("new", name);
  };
  for (const auto& [name, before] : cases) {
    SCOPED_TRACE(name);
    const std::string ours = name + ", ours", theirs = name + ", theirs";
    for (const std::string& file : {ours, theirs}) Sh("f='" + file + "'; " + before);
    for (const char* text : {"first", "second"}) {
      EXPECT_EQ(save(text, ours), 0);
      EXPECT_EQ(server->ContentOf(ours), text);
    }
    ASSERT_TRUE(drive.Settle());
    server->Put(theirs, "his");  // Of equal size.
    for (const char* text : {"first", "refused"}) EXPECT_EQ(save(text, theirs), EEXIST);
    EXPECT_EQ(server->ContentOf(theirs), "his");
    EXPECT_EQ(server->ContentOf("new"), "refused");
    EXPECT_THAT(drive.events().ResultsOf(Event::kError, theirs),
                testing::Each(AERROR::ALREADY_EXISTS));
  }
}

// As programs save that keep the old version until the new one is there. Many services give a file
// another time with its name, by which nobody would see any more that it is his.
TEST_P(ColleaguesSave, IsNoBackupOfTheOldVersion) {
  server->Put("doc", "old");
  Mount();
  ReadFile(drive / "doc");
  server->SetReporting(false);
  bool is_busy = true;
  server->OnCall(Op::kMove, [&](const Call&) {
    if (!std::exchange(is_busy, false)) return AERROR::SUCCESS;
    server->Put("doc", "his");
    return AERROR::RETRY;
  });
  Rename("doc", "doc~");
  Unlink("doc~");
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(server->Content(), ElementsAre(Pair(_, "his")));
}

// The look at the document is over by then.
TEST_P(ColleaguesSave, IsSparedByARenameThatIsUnderWay) {
  // Where a rename keeps the times, they tell also versions of one size apart.
  const bool by_time = GetParam() == kStoredPaths;
  const std::string theirs = by_time ? "new" : "theirs";
  server->SetWritesInPlace(by_time);
  const time_t saved = time(nullptr) / 60 * 60 - 30;  // At a full minute it would seem rounded.
  for (const char* name : {"doc", "draft"}) server->PutDated(name, name, saved);
  Mount();
  EXPECT_EQ(Names(drive.path()).size(), 2u);
  server->SetReporting(false);
  // Either an earlier rename holds this one up, or the document has to step aside first.
  const std::string moved = GetParam() == kPathIds ? "draft" : "doc";
  server->OnCall(Op::kMove, [&, saved = false](const Call& call) mutable {
    if (call.path != moved || std::exchange(saved, true)) return AERROR::SUCCESS;
    std::this_thread::sleep_for(300ms);
    server->Put("doc", theirs);
    return AERROR::SUCCESS;
  });
  EXPECT_EQ(Rename("draft", "new"), 0);
  EXPECT_EQ(Rename("new", "doc"), GetParam() == kPathIds ? EEXIST : 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(server->Content(), testing::UnorderedElementsAre(Pair(_, "draft"), Pair(_, theirs)));
  EXPECT_EQ(Names(drive.path()).size(), 2u);
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), ElementsAre(AERROR::ALREADY_EXISTS));
}

// As `mv` and `rm` do, which look first. By the time that the folder is free for them, the kernel
// finds what the drive has learnt since.
TEST_P(ColleaguesSave, IsSparedByAProgramThatWasShownAnotherVersionOrNone) {
  for (const char* name : {"free", "doc", "deleted"}) {
    SCOPED_TRACE(name);
    const auto is_there = [&] { return access((drive / name).c_str(), F_OK) == 0; };
    const auto change = [&] {
      return name == std::string("deleted") ? Unlink(name) : Rename("new", name);
    };
    server->Put("new", "new");
    if (name != std::string("free")) server->Put(name, "old");
    Mount();
    is_there();
    std::this_thread::sleep_for(1100ms);  // As long as the kernel keeps the answer.
    server->Put(name, "theirs");
    platform::AdvanceClockForTest(1h);
    EXPECT_EQ(change(), EEXIST);
    EXPECT_EQ(drive.events().ResultsOf(Event::kError, name).size(), 1u);
    EXPECT_THAT(drive.log(),
                testing::HasSubstr("-- Somebody else has saved this file in the meantime."));
    EXPECT_EQ(server->Content(), (Tree{{name, "theirs"}, {"new", "new"}}));
    EXPECT_TRUE(is_there());
    EXPECT_EQ(change(), 0) << "now it has been seen";
    ASSERT_TRUE(drive.Settle());
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Clear();
  }
}

// As programs save that delete the document, or move it aside, before they write a new one. The
// kernel finds what came between.
TEST_P(ColleaguesSave, IsSparedByAProgramThatHasMadeItsNameFree) {
  const auto rename_over = [&](const std::string& name) { return Rename("new", name); };
  const auto write = [&](int access) {
    return [&, access](const std::string& name) {
      return ErrnoOf(open((drive / name).c_str(), access | O_CREAT | O_TRUNC, 0644));
    };
  };
  const std::pair<std::string, std::function<int(const std::string&)>> cases[] = {
      {"deleted", rename_over},
      {"moved", rename_over},
      {"deleted", write(O_WRONLY)},
      {"moved", write(O_RDWR)}};
  for (const auto& [name, save] : cases) {
    SCOPED_TRACE(name);
    for (const std::string& each : {name, std::string("new")}) server->Put(each, each);
    Mount();
    ReadFile(drive / name);
    EXPECT_EQ(name == "deleted" ? Unlink(name) : Rename(name, "backup"), 0);
    ASSERT_TRUE(drive.Settle());
    server->Put(name, "theirs");
    platform::AdvanceClockForTest(1h);
    EXPECT_TRUE(Eventually([&] { return Sh("ls").find(name) != std::string::npos; }));
    std::this_thread::sleep_for(1100ms);  // As long as the kernel keeps what "ls" was told.
    const auto notices = [&] { return drive.events().ResultsOf(Event::kError, name).size(); };
    const size_t told = notices();
    EXPECT_EQ(save(name), EEXIST);
    EXPECT_EQ(server->ContentOf(name), "theirs");
    EXPECT_EQ(notices(), told + 1);
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Clear();
  }
}

TEST_P(ColleaguesSave, IsReplacedByAProgramOfWhichAnotherThreadHasSeenIt) {
  for (const char* name : {"new", "doc"}) server->Put(name, name);
  Mount();
  const auto look = [&] { return access((drive / "doc").c_str(), F_OK); };
  look();
  std::this_thread::sleep_for(1100ms);
  server->Put("doc", "theirs");
  platform::AdvanceClockForTest(1h);
  const auto other = std::async(std::launch::async, [&] {
    EXPECT_EQ(look(), 0);
    std::this_thread::sleep_for(3s);
  });
  std::this_thread::sleep_for(1500ms);
  EXPECT_EQ(Rename("new", "doc"), 0);
}

// But it gives the folder another time.
TEST_P(ColleaguesSave, InAFolderIsNoOtherFolder) {
  server->Put("docs/a", "a");
  server->Put("docs/sub/b", "b");
  Mount();
  EXPECT_EQ(access((drive / "docs/sub").c_str(), F_OK), 0);
  server->LetTimePass(1min);
  server->Remove("docs/sub/b");
  server->MakeFolder("docs/sub");
  platform::AdvanceClockForTest(1h);
  Sh("ls docs");
  std::this_thread::sleep_for(1100ms);
  EXPECT_EQ(ErrnoOf(rmdir((drive / "docs/sub").c_str())), 0);
}

// The backup's name is the same each time, and the program minds no failure.
TEST_P(ColleaguesSave, IsSparedByEachSaveOfAProgramThatKeepsABackup) {
  server->Put("doc", "old");
  Mount({.ini = "fetch_file_info=100\nfetch_list_sync=0"});
  EXPECT_EQ(ReadFile(drive / "doc"), "old");
  server->SetReporting(false);
  server->Put("doc", "theirs");
  for (const char* text : {"first", "second"}) {
    Unlink("doc~");
    Rename("doc", "doc~");
    WriteFile(drive / "doc", text);
    Unlink("doc~");
    ASSERT_TRUE(drive.Settle());
    Names(drive.path());
    EXPECT_EQ(server->ContentOf("doc~"), "theirs") << text;
    EXPECT_EQ(server->ContentOf("doc"), text);
  }
}

// A program that goes on with what it has in memory reads nothing between its saves.
TEST_P(ColleaguesSave, IsNoBackupOfWhatTheProgramHasSavedBefore) {
  const auto save = [&](const char* text) {
    WriteFile(drive / "new", text);
    Rename("doc", "doc~");
    Rename("new", "doc");
    Unlink("doc~");
    return drive.Settle();
  };
  Mount();
  ASSERT_TRUE(save("first"));
  server->SetReporting(false);
  server->Put("doc", "theirs");
  ASSERT_TRUE(save("second"));
  EXPECT_EQ(server->Content(), (Tree{{"doc", "second"}, {"doc~", "theirs"}}));
}

using GivenUpName = UploadTest;
INSTANTIATE_FOR_KINDS(GivenUpName, kPathIds);

TEST_P(GivenUpName, IsAColleaguesWhoHasTakenItSince) {
  for (const char* name : {"deleted", "renamed", "saved", "spared"}) server->Put(name, "old");
  Mount();
  ReadFile(drive / "spared");
  EXPECT_EQ(Unlink("deleted"), 0);
  EXPECT_EQ(Rename("renamed", "elsewhere"), 0);
  EXPECT_EQ(Rename("saved", "saved~"), 0);
  ASSERT_TRUE(drive.Settle());
  for (const char* name : {"deleted", "renamed", "saved", "spared"}) server->Put(name, "theirs");
  const auto gate = server->Hold(Op::kInfo, "spared", 1);
  EXPECT_EQ(Unlink("spared"), 0);  // Which finds out too late that this is another version.
  for (const char* name : {"deleted", "renamed", "spared"}) WriteFile(drive / name, "mine");
  OpenFile new_document(drive / "new", O_CREAT | O_WRONLY);
  new_document.Write("mine");
  EXPECT_EQ(Rename("new", "saved"), 0);  // Before anything of it has been sent.
  new_document.Close();
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  for (const char* name : {"deleted", "renamed", "saved", "spared"}) {
    EXPECT_EQ(server->ContentOf(name), "theirs") << name;
    EXPECT_EQ(EndsOf(name).back(), AERROR::ALREADY_EXISTS) << name;
    EXPECT_EQ(ReadFile(drive / name), "mine") << name;
  }
}

// A delete names the version that the drive has looked at last, and goes before the rename.
TEST_P(GivenUpName, IsAColleaguesAlsoWhenARenameFollowsTheDelete) {
  for (const char* name : {"doc", "new"}) server->Put(name, name);
  Mount();
  EXPECT_EQ(Names(drive.path()).size(), 2u);
  server->Put("doc", "theirs");
  server->ForgetCalls();
  server->OnCall(Op::kDelete, [&](const Call& call) {
    std::this_thread::sleep_for(300ms);
    return server->Count(Op::kInfo, call.path) > 0 ? AERROR::SUCCESS : AERROR::RETRY;
  });
  EXPECT_EQ(Unlink("doc"), 0);
  EXPECT_EQ(Rename("new", "doc"), EEXIST);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"doc", "theirs"}, {"new", "new"}}));
}

TEST_P(GivenUpName, IsAColleaguesAlsoWhereNoListingShowsIt) {
  server->ServeDotNamesLikeNginx();
  server->Put("new", "new");
  Mount();
  Sh("echo mine > .doc");
  ASSERT_TRUE(drive.Settle());
  server->OnCall(Op::kDelete, [&, saved = false](const Call& call) mutable {
    if (!std::exchange(saved, true)) {
      server->Put(".doc", "theirs");
      server->ForgetCalls();
    }
    std::this_thread::sleep_for(300ms);
    return server->Count(Op::kInfo, call.path) > 0 ? AERROR::SUCCESS : AERROR::RETRY;
  });
  EXPECT_EQ(Unlink(".doc"), 0);
  EXPECT_EQ(Rename("new", ".doc"), EEXIST);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{".doc", "theirs"}, {"new", "new"}}));
}

// The rename can't wait for the upload of what is to replace them.
TEST_P(GivenUpName, IsAColleaguesWhoHasSavedTheReplacedFileBeforeTheLateMove) {
  for (const char* name : {"ours", "theirs"}) server->Put(name, "old");
  Mount({.ini = "upload_drain_timeout=150\nupload_retry_count=0"});
  for (const char* name : {"ours", "theirs"}) {
    const auto gate = WriteAndHold("new", Document(1));
    EXPECT_EQ(Rename("new", name), 0);
    if (name == std::string("theirs")) server->Put(name, "theirs");
    gate->Open();
    ASSERT_TRUE(drive.Settle());
    EXPECT_TRUE(ReadFile(drive / name) == Document(1)) << name;
  }
  EXPECT_TRUE(server->ContentOf("ours") == Document(1));
  EXPECT_EQ(server->ContentOf("theirs"), "theirs");
  EXPECT_EQ(EndsOf("theirs").back(), AERROR::ALREADY_EXISTS);
}

TEST_P(ColleaguesSave, IsSparedAlsoByTheRetryOfANewFileThatWasRefused) {
  Mount({.ini = "upload_retry_count=0\nsimultaneous_background_upload=1"});
  server->SetReporting(false);
  const auto gate = WriteAndHold("first", "x");
  WriteFile(drive / "new", "mine");
  server->Put("new", "theirs");
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(EndsOf("new"), ElementsAre(AERROR::ALREADY_EXISTS));
  ASSERT_EQ(drive->UploadCacheRetry("new"), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("new"), "theirs");
}

using SparedFile = UploadTest;
INSTANTIATE_FOR_KINDS(SparedFile, kStoredPaths, kPathIds);

// Also where the server replaces whatever has the name.
TEST_P(SparedFile, IsSparedByWhatIsSavedBehindTheDelete) {
  server->SetWritesInPlace(true);
  Mount({.ini = "upload_retry_count=0"});
  FallSilentAfterUploads(1, "a");
  WriteFile(drive / "a", "mine");
  ASSERT_TRUE(drive.Settle());
  server->Heal();
  server->Put("a", "theirs");
  const auto gate = server->Hold(Op::kInfo, "a", 1);
  EXPECT_EQ(Unlink("a"), 0);
  WriteFile(drive / "a", "mine again");
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), "theirs");
  EXPECT_EQ(EndsOf("a").back(), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(ReadFile(drive / "a"), "mine again");
}

// What is there is no longer what the upload of the deleted file has left.
TEST_P(SparedFile, KeepsItsNameAlsoWhereAProgramDoesNotWaitUntilItIsReadBack) {
  UploadWaitBudget::SetGraceForTest(100);
  server->SetWritesInPlace(true);
  const std::pair<std::string, Tree> cases[] = {
      {"! mv x dir/doc", {{"dir/", ""}, {"dir/doc", "theirs"}}},
      {"mv dir moved", {{"moved/", ""}, {"moved/doc", "theirs"}}},
  };
  for (auto [command, expected] : cases) {
    SCOPED_TRACE(command);
    for (const char* name : {"dir/doc", "x"}) server->Put(name, "old");
    Mount();
    const auto upload = WriteAndHold("dir/doc", Document(1));
    EXPECT_EQ(Unlink("dir/doc"), 0);
    std::atomic<bool> saved = false;
    server->OnCall(Op::kDelete, [&](const Call&) {
      if (saved.exchange(true)) return AERROR::SUCCESS;
      server->Put("dir/doc", "theirs");
      return AERROR::RETRY;
    });
    const auto reading = server->Hold(Op::kRead, "dir/doc", 1);
    upload->Open();
    ASSERT_TRUE(reading->WaitForArrival());
    Sh(command);
    ASSERT_TRUE(drive.Settle());
    expected["x"] = "old";
    EXPECT_EQ(server->Content(), expected);
    EXPECT_THAT(drive.events().ResultsOf(Event::kError), testing::Contains(AERROR::ALREADY_EXISTS));
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Heal();
    server->Clear();
  }
}

// The folder was lost while the upload into it was on its way, and others bring it back as well.
TEST_P(SparedFile, IsSparedInAFolderThatIsMadeAgain) {
  server->SetWritesInPlace(GetParam() == kStoredPaths);  // Else its folders are mere prefixes.
  for (const std::string path : {"docs/new", "docs/edited"}) {
    SCOPED_TRACE(path);
    server->Put("papers/old", "x");
    server->Put("docs/edited", "old");
    Mount({.ini = "upload_retry_count=0\nfetch_file_info=600000"});
    Sh("cat docs/edited");
    server->SetReporting(false);
    server->Remove("docs");
    const auto folder = server->HoldAnswer(Op::kMakeDir, "docs", 1);
    WriteFile(drive / path, "mine");
    ASSERT_TRUE(folder->WaitForArrival());
    server->Put(path, "theirs");
    folder->Open();
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf(path), "theirs");
    EXPECT_EQ(EndsOf(path).back(), AERROR::ALREADY_EXISTS);
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    server->Clear();
  }
}

using TimeSetHere = UploadTest;
INSTANTIATE_FOR_KINDS(TimeSetHere, kRealIds, kStoredPaths);

// Else the next change here would be made of the old version, and go over it.
TEST_P(TimeSetHere, HidesNoVersionOfEqualSize) {
  for (const char* saved : {"before", "meanwhile", "meanwhile and read"}) {
    SCOPED_TRACE(saved);
    const bool before = saved == std::string("before");
    server->Put("a", "old");
    Mount({.ini = "fetch_file_info=0"});
    server->SetReporting(false);
    Sh("cat a");
    server->LetTimePass(5s);
    if (before) server->Put("a", "new");
    const auto gate = server->Hold(Op::kSetTime, "a", 1);
    Sh("touch -d 2001-02-03 a");
    if (!before) {
      ASSERT_TRUE(gate->WaitForArrival());
      server->Put("a", "new");
      if (saved != std::string("meanwhile")) {
        EXPECT_EQ(Sh("cat a"), "new");
      }
    }
    gate->Open();
    ASSERT_TRUE(drive.Settle());
    Sh("printf + >> a");
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf("a"), "new+");
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  }
}

// Only that very time is then known to be ours.
TEST_P(TimeSetHere, HidesNoVersionOfEqualSizeAlsoWhenTheAnswerIsLost) {
  server->Put("a", "old");
  Mount({.ini = "fetch_file_info=0"});
  server->SetReporting(false);
  Sh("cat a");
  server->FailAfterDoing(Op::kSetTime, AERROR::TIMEDOUT, 1, "a");
  Sh("touch -d 2001-02-03 a");
  ASSERT_TRUE(drive.Settle());
  server->Put("a", "new");
  Sh("printf + >> a");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), "new+");
}

using SwallowedUpload = UploadTest;
INSTANTIATE_FOR_ALL_KINDS(SwallowedUpload);

TEST_P(SwallowedUpload, IsToldAlsoWhenNeitherSizeNorNameShowIt) {
  for (const char* name : {"equal size", "saved by rename"}) server->Put(name, "old");
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat *; echo -n mine, and longer > new");
  ASSERT_TRUE(drive.Settle());
  server->SwallowUploads(true);
  Sh("echo -n new > 'equal size'");
  server->Fail(Op::kUpload, AERROR::TIMEDOUT, 1, "x");
  Sh("echo -n new > x");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Rename("x", "saved by rename"), 0);
  ASSERT_TRUE(drive.Settle());
  for (const char* name : {"equal size", "saved by rename"}) {
    EXPECT_EQ(server->ContentOf(name), "old") << name;
    EXPECT_EQ(EndsOf(name).back(), AERROR::TIMEDOUT) << name;
    EXPECT_EQ(ReadFile(drive / name), "new") << name;
  }
}

using CutUpload = UploadTest;
INSTANTIATE_FOR_KINDS(CutUpload, kStoredPaths, kPathIds);

TEST_P(CutUpload, OfANewFileLeavesNothingThatLooksWhole) {
  enum Server { kInPlace, kFullLengthFirst, kAnswerLost };
  for (const Server kind : {kInPlace, kFullLengthFirst, kAnswerLost}) {
    server->SetWritesInPlace(kind == kInPlace);
    if (kind == kFullLengthFirst) server->SetReservesLength(true);
    Mount({.ini = "upload_retry_count=0"});
    server->ForgetCalls();
    if (kind == kAnswerLost) FallSilentAfterUploads(5);
    for (const char* name : {"cancelled", "deleted", "renamed", "x.temp", "unmounted"}) {
      if (kind != kAnswerLost) server->Fail(Op::kUpload, AERROR::TIMEDOUT, 1, name);
      WriteFile(drive / name, Document(1));
    }
    ASSERT_TRUE(drive.Settle());
    server->Heal();
    EXPECT_EQ(drive->UploadCacheCancel("cancelled"), AERROR::SUCCESS);
    EXPECT_EQ(Unlink("deleted"), 0);
    EXPECT_EQ(Rename("renamed", "new name"), 0);
    EXPECT_EQ(Rename("x.temp", "document"), 0);
    // A new name sends it again by itself, and that may have ended.
    for (const char* name : {"new name", "document"})
      EXPECT_THAT(drive->UploadCacheRetry(name), AnyOf(AERROR::SUCCESS, AERROR::CACHE_NOT_OPENED));
    ASSERT_TRUE(drive.Settle());
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    Tree expected = {{"document", Document(1)}, {"new name", Document(1)}};
    if (kind == kAnswerLost) expected["unmounted"] = Document(1);
    EXPECT_EQ(Summary(server->Content()), Summary(expected)) << kind;
    EXPECT_EQ(Summary(drive.Kept()), Summary({{"unmounted", Document(1)}})) << kind;
    server->Clear();
    server->SetReservesLength(false);
  }
}

TEST_P(CutUpload, IsReplacedByASaveThatRenamesAFileButNotAColleagues) {
  for (const bool in_place : {false, true}) {
    server->SetWritesInPlace(in_place);
    Mount({.ini = "upload_retry_count=0"});
    server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, 2);
    Sh("echo first > ours; echo first > theirs");
    ASSERT_TRUE(drive.Settle());
    server->Put("theirs", "theirs");
    Sh("echo second > x; echo second > y");
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(Rename("x", "ours"), 0);
    EXPECT_EQ(Rename("y", "theirs"), EEXIST);
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->Content(),
              (Tree{{"ours", "second\n"}, {"theirs", "theirs"}, {"y", "second\n"}}));
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    server->Clear();
  }
}

// On a slow line that takes minutes.
TEST_P(CutUpload, IsNotWhatAColleagueHasSavedWhileItWasReadBack) {
  UploadWaitBudget::SetGraceForTest(100);
  server->SetWritesInPlace(true);
  for (const std::string command :
       {"rm doc", "printf second > doc", "printf second > x; mv x doc"}) {
    SCOPED_TRACE(command);
    Mount({.ini = "upload_retry_count=0"});
    const auto upload = WriteAndHold("doc", Document(1));  // Which the command ends.
    const auto gate = server->HoldAnswer(Op::kRead, "doc", 1);
    const auto change = std::async(std::launch::async, [&] { Sh(command + " || true"); });
    EXPECT_TRUE(gate->WaitForArrival());
    server->Put("doc", "theirs");
    gate->Open();
    change.wait();
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf("doc"), "theirs");
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    server->Clear();
    server->Heal();
  }
}

// There the end must do, and nothing is deleted that a colleague may have changed before it.
TEST_P(CutUpload, IsReadBackAsAWholeOnlyWhereNoProgramWaits) {
  server->SetWritesInPlace(true);
  for (const std::string command : {"mv x doc", "rm doc"}) {
    for (const bool is_ours : {true, false}) {
      SCOPED_TRACE(command + std::to_string(is_ours));
      for (const char* name : {"doc", "x"}) server->Put(name, "old");
      Mount({.ini = "upload_retry_count=0"});
      server->Fail(Op::kUpload, AERROR::TIMEDOUT, 1, "doc");
      WriteFile(drive / "doc", Document(1));
      ASSERT_TRUE(drive.Settle());
      std::string part = server->ContentOf("doc").value_or("");
      ASSERT_GT(std::ssize(part), kReadBackEnd);
      if (!is_ours) part[0] = ~part[0];
      server->Put("doc", part);

      std::atomic<int> reads = 0;
      std::promise<void> done;
      const std::shared_future<void> is_done = done.get_future().share();
      server->OnCall(Op::kRead, [&reads, is_done](const Call&) {
        if (++reads > 1) is_done.wait();
        return AERROR::SUCCESS;
      });
      const long long before = server->BytesRead();
      const size_t told = drive.events().ResultsOf(Event::kError).size();
      Sh(command);
      EXPECT_LE(server->BytesRead() - before, kReadBackEnd);
      done.set_value();
      ASSERT_TRUE(drive.Settle());
      std::vector<std::string> contents;
      for (const auto& [name, content] : server->Content()) contents.push_back(content);
      std::vector<std::string> expected = {"old"};
      if (!is_ours) expected.push_back(part);
      EXPECT_TRUE(std::ranges::is_permutation(contents, expected)) << contents.size();
      EXPECT_EQ(drive.events().ResultsOf(Event::kError).size(), told + !is_ours);
      EXPECT_TRUE(Eventually([&] { return Names(drive.path()).size() == expected.size(); }));
      ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
      server->Clear();
      server->Heal();
    }
  }
}

// The upload notices it, or has landed just before.
TEST_P(CutUpload, OfARenamedFileTakesNoColleaguesAlong) {
  for (const bool has_landed : {false, true}) {
    SCOPED_TRACE(has_landed);
    server->Put("old", "old");
    Mount({.ini = "upload_drain_timeout=150\nupload_retry_count=0"});
    const auto gate = has_landed ? server->HoldAnswer(Op::kUpload, "old", 1)
                                 : server->Hold(Op::kUpload, "old", 1);
    WriteFile(drive / "old", Document(1));
    ASSERT_TRUE(gate->WaitForArrival());
    EXPECT_EQ(Rename("old", "new"), 0);
    server->Put("old", "theirs");
    gate->Fail(has_landed ? AERROR::SUCCESS : AERROR::TIMEDOUT);
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(Summary(server->Content()), Summary({{"new", Document(1)}, {"old", "theirs"}}));
    EXPECT_EQ(drive.events().Failures(), "");
    EXPECT_TRUE(ReadFile(drive / "new") == Document(1));
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    server->Clear();
    server->Heal();
  }
}

TEST_P(CutUpload, IsKnownAsOursAlsoWhenItsFolderHasMoved) {
  server->Put("old/edited", "old");
  Mount({.ini = "upload_retry_count=0"});
  server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, 2);
  Sh("cat old/edited; for i in edited new; do echo first > old/$i; done");
  ASSERT_TRUE(drive.Settle());
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, 2);
  Sh("for i in edited new; do echo second one > old/$i; done");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Rename("old", "moved"), 0);
  for (const char* name : {"moved/edited", "moved/new"}) drive->UploadCacheRetry(name);
  ExpectEverywhere(
      {{"moved/", ""}, {"moved/edited", "second one\n"}, {"moved/new", "second one\n"}});
}

TEST_P(CutUpload, IsKnownAsOursWhereTheFileGetsItsFullLengthFirst) {
  server->Put("edited", "old");
  server->SetReservesLength(true);
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat edited");
  server->LetTimePass(1h);
  server->Fail(Op::kUpload, AERROR::TIMEDOUT, 3);
  for (const char* name : {"edited", "new", "saved again"}) WriteFile(drive / name, Document(1));
  ASSERT_TRUE(drive.Settle());
  WriteFile(drive / "saved again", Document(2));
  for (const char* name : {"edited", "new"})
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
  ExpectEverywhere({{"edited", Document(1)}, {"new", Document(1)}, {"saved again", Document(2)}});
}

class AssumedTime : public UploadTest {
 protected:
  // What a colleague saves within the second. Where the server has told the time by now, an equal
  // size as well can't be told apart.
  const std::string his_ = GetParam() == kPathIds ? "his" : "theirs";
};
INSTANTIATE_FOR_KINDS(AssumedTime, kStoredPaths, kPathIds);

// As SFTP tells it, when a clock has been set or the second has just ended; or any server, when the
// line breaks before it has told the new time.
TEST_P(AssumedTime, NeitherHidesAColleaguesSaveNorMakesOnesOwnLookLikeOne) {
  server->SetWritesInPlace(GetParam() == kPathIds);
  Mount({.ini = "fetch_file_info=600000"});
  server->LetTimePass(1h);  // Else a save may have by chance the time that is told, and sends none.
  for (const int seconds_off : {1, 5}) {
    SCOPED_TRACE(seconds_off);
    server->SetAssumesTimes(seconds_off);
    const std::string name = std::to_string(seconds_off), renamed = name + "~";
    for (const char* text : {"one", "two", "six"}) {
      for (const std::string& each : {name, renamed}) WriteFile(drive / each, text);
      ASSERT_TRUE(drive.Settle());
      for (const std::string& each : {name, renamed}) EXPECT_EQ(server->ContentOf(each), text);
    }
    EXPECT_EQ(Rename(renamed, "renamed"), 0);
    server->PutWithinTheSecond(name, his_);
    WriteFile(drive / name, "our");
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf(name), his_);
  }
}

TEST_P(AssumedTime, HidesNoColleaguesSaveFromOneThatRenamesAFile) {
  server->SetWritesInPlace(GetParam() == kPathIds);
  server->SetAssumesTimes(1);
  Mount({.ini = "fetch_file_info=600000\nsimultaneous_background_upload=1"});
  WriteFile(drive / "a", "one");
  ASSERT_TRUE(drive.Settle());
  server->PutWithinTheSecond("a", his_);
  const auto gate = WriteAndHold("first", "x");
  WriteFile(drive / "new", "our");
  EXPECT_EQ(Rename("new", "a"), 0);  // Before anything of it has been sent.
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), his_);
  EXPECT_EQ(ReadFile(drive / "a"), "our");
}

using RefusedRename = UploadTest;
INSTANTIATE_FOR_KINDS(RefusedRename, kStoredPaths);

// The answer to its first upload was lost, and the next one hangs when it is to end.
TEST_P(RefusedRename, LeavesTheServersCopyOfTheFileThatItWasToReplace) {
  server->Put("other", "other");
  server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, 1, "new");
  Mount({.ini = "upload_drain_timeout=150\nupload_cancel_timeout=150\nupload_retry_count=0"});
  WriteFile(drive / "new", Document(1));
  ASSERT_TRUE(drive.Settle());
  const auto gate = server->HoldAnswer(Op::kUpload, "new", 1);
  WriteFile(drive / "new", Document(2));
  ASSERT_TRUE(gate->WaitForArrival());
  EXPECT_NE(Rename("other", "new"), 0);
  gate->Open();
  ExpectEverywhere({{"new", Document(2)}, {"other", "other"}});
}

// As on Nextcloud, where a document's shares end with the file that has its name.
using ReplacedDocument = UploadTest;
INSTANTIATE_FOR_KINDS(ReplacedDocument, kPathIds);

TEST_P(ReplacedDocument, IsWrittenToWhereAMoveWouldDeleteIt) {
  server->ShowFeature(kFeatureMoveDropsReplaced);
  server->Put("doc", "old");
  Mount({.ini = "upload_retry_count=0"});
  for (const char* version : {"first", "second"}) {
    WriteFile(drive / "doc.new", version);
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(Rename("doc.new", "doc"), 0);
    EXPECT_EQ(ReadFile(drive / "doc"), version);
    ExpectEverywhere({{"doc", version}});
  }

  server->SetReporting(false);
  WriteFile(drive / "doc.new", "mine");
  ASSERT_TRUE(drive.Settle());
  server->Put("doc", "theirs");
  EXPECT_EQ(Rename("doc.new", "doc"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"doc", "theirs"}, {"doc.new", "mine"}}));
  EXPECT_EQ(EndsOf("doc").back(), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(ReadFile(drive / "doc"), "mine");
  EXPECT_EQ(server->Count(Op::kMove), 0);
}

TEST_P(ReplacedDocument, IsWrittenToAlsoAfterAnUploadThatTheRenameHasNotAwaited) {
  server->ShowFeature(kFeatureMoveDropsReplaced);
  server->Put("doc", "old");
  Mount(Impatient());
  const std::string document = Document(1);
  const auto gate = WriteAndHold("doc.new", document);
  EXPECT_EQ(Rename("doc.new", "doc"), 0);
  gate->Open();
  ExpectEverywhere({{"doc", document}});
  EXPECT_EQ(server->Count(Op::kMove), 0);
}

TEST_P(ReplacedDocument, DoesNotCostWhatSomebodySavesUnderTheFormerName) {
  server->ShowFeature(kFeatureMoveDropsReplaced);
  for (const char* name : {"doc", "draft"}) server->Put(name, name);
  Mount();
  Sh("cat *");
  const auto gate = server->Hold(Op::kUpload, "doc", 1);
  EXPECT_EQ(Rename("draft", "doc"), 0);
  ASSERT_TRUE(gate->WaitForArrival());
  server->Put("draft", "theirs");
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"doc", "draft"}, {"draft", "theirs"}}));
}

// Nor is what was to replace it, whatever is done to it before the server is back.
TEST_P(ReplacedDocument, IsNotLostWhenTheUserGivesTheUploadUp) {
  server->ShowFeature(kFeatureMoveDropsReplaced);
  const std::vector<std::string> names = {"doc", "saved", "deleted"};
  Tree expected = {{"doc", "old"}, {"saved", "later"}};
  for (const std::string& name : names) {
    server->Put(name, "old");
    server->Put(name + ".new", name);
    expected[name + ".new"] = name;
  }
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat *");
  server->Fail(Op::kAny, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  for (const std::string& name : names) {
    EXPECT_EQ(Rename(name + ".new", name), 0);
    ASSERT_TRUE(Eventually([&] { return EndsOf(name).size() == 1; }));
    EXPECT_EQ(drive->UploadCacheCancel(name.c_str()), AERROR::SUCCESS);
  }
  Sh("! cat doc; echo -n later > saved; rm deleted");
  ASSERT_TRUE(Eventually([&] { return EndsOf("saved").size() == 2; }));
  server->Heal();
  EXPECT_EQ(ReadFile(drive / "doc"), "old");
  EXPECT_TRUE(Eventually([&] {
    platform::AdvanceClockForTest(10s);  // What waits for the server asks in pauses.
    return server->Content() == expected;
  }));
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), expected);
  EXPECT_TRUE(Eventually([&] { return ReadTree(drive.path()) == expected; }));
}

using TwoSavesInARow = UploadTest;
INSTANTIATE_FOR_KINDS(TwoSavesInARow, kRealIds);

TEST_P(TwoSavesInARow, UseOneNameOnTheWay) {
  server->ShowFeature(kFeatureMoveDropsReplaced);
  server->Put("doc", "old");
  Mount({.ini = "upload_retry_count=0"});
  WriteFile(drive / "doc.new", "first");
  ASSERT_TRUE(drive.Settle());
  const auto gate = server->Hold(Op::kDelete, "doc.new", 1);
  EXPECT_EQ(Rename("doc.new", "doc"), 0);
  ASSERT_TRUE(gate->WaitForArrival());
  WriteFile(drive / "doc.new", "second");
  EXPECT_FALSE(Eventually([&] { return EndsOf("doc.new").size() > 1; }, 300ms));
  gate->Open();
  EXPECT_EQ(Rename("doc.new", "doc"), 0);
  ExpectEverywhere({{"doc", "second"}});
}

}  // namespace
}  // namespace test
