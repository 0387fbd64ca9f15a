// Files that colleagues use too: the team's locks, and the owner files of office programs.
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <future>
#include <set>
#include <thread>

#include "common/aerror.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/tests/upload_fixture.h"
#include "filesystem/tree/file.h"
#include "platform/clock.h"

namespace test {
namespace {

using namespace std::chrono_literals;

using Sharing = DriveTest;
INSTANTIATE_FOR_KINDS(Sharing, kRealIds, kPathIds);

TEST_P(Sharing, AColleaguesLockLeavesOnlyReading) {
  server->Put("Docs/Plan.txt", "theirs");
  server->Put("mine", "mine");
  Mount();
  const std::string path = drive / "Docs/Plan.txt";
  ASSERT_EQ(drive->FileLock("/docs/PLAN.txt", "Kim", false), AERROR::SUCCESS);

  EXPECT_EQ(ReadFile(path), "theirs");
  EXPECT_EQ(ErrnoOf(open(path.c_str(), O_WRONLY)), EIO);
  EXPECT_EQ(ErrnoOf(open(path.c_str(), O_RDONLY | O_TRUNC)), EIO);
  EXPECT_EQ(ErrnoOf(truncate(path.c_str(), 0)), EIO);
  EXPECT_EQ(ErrnoOf(unlink(path.c_str())), EIO);
  EXPECT_EQ(ErrnoOf(rename(path.c_str(), (drive / "elsewhere").c_str())), EIO);
  EXPECT_EQ(ErrnoOf(rename((drive / "mine").c_str(), path.c_str())), EIO);
  EXPECT_EQ(ErrnoOf(rename((drive / "Docs").c_str(), (drive / "Other").c_str())), EIO);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"Docs/", ""}, {"Docs/Plan.txt", "theirs"}, {"mine", "mine"}}));

  ASSERT_EQ(drive->FileUnlock("/Docs/Plan.txt", "Kim", false, false), AERROR::SUCCESS);
  EXPECT_EQ(ErrnoOf(unlink(path.c_str())), 0);
}

TEST_P(Sharing, OnesOwnLockAllowsWritingAndGoesWithTheFile) {
  server->Put("plan", "old");
  Mount();
  ASSERT_EQ(drive->FileLock("/plan", "", true), AERROR::SUCCESS);
  WriteFile(drive / "plan", "new");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("plan"), "new");

  EXPECT_EQ(ErrnoOf(unlink((drive / "plan").c_str())), 0);
  EXPECT_EQ(drive.events().Of(Event::kUnlock, "plan").size(), 1u);
}

// As editors do that keep a backup, and programs that delete the old version first.
TEST_P(Sharing, OnesOwnLockLetsTheFileBeReplaced) {
  server->Put("plan", "old");
  Mount();
  for (const char* save : {"python3 -c 'import os; os.rename(\"plan\", \"plan~\")'", "rm plan"}) {
    ASSERT_EQ(drive->FileLock("/plan", "", true), AERROR::SUCCESS);
    Sh(std::string(save) + "; echo -n new > plan");
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf("plan"), "new");
  }
  EXPECT_EQ(server->ContentOf("plan~"), "old");
}

// Runs the command line in a shell that goes by the name of the word processor.
platform::ToolResult AsWord(const Drive& drive, const std::string& command) {
  const TempDir programs;
  std::filesystem::copy_file("/bin/bash", programs / "Microsoft Word");
  return platform::RunTool(programs / "Microsoft Word",
                           {"-ec", "cd \"$0\"; " + command, drive.path()},
                           std::chrono::seconds(60));
}

TEST_P(Sharing, WordStaysOutOfADocumentThatIsOpenElsewhere) {
  server->Put("report.docx", "text");
  server->Put("~$port.docx", "somebody");
  Mount();
  EXPECT_THAT(AsWord(drive, "exec 3>> report.docx").output, testing::HasSubstr("denied"));
  EXPECT_THAT(AsWord(drive, "exec 3>> '~$port.docx'").output, testing::HasSubstr("denied"));
  EXPECT_EQ(AsWord(drive, "exec 3< report.docx").status, 0);
  Sh("exec 3>> report.docx");
}

TEST_P(Sharing, WordsOwnerFileIsOnTheServerWhileItIsOpen) {
  server->Put("report.docx", "text");
  Mount();
  const platform::ToolResult word = AsWord(
      drive, "exec 3> '~$port.docx'; printf %162s >&3; exec 4>> report.docx; echo x > scratch");
  EXPECT_EQ(word.status, 0) << word.output;
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"report.docx", "text"}, {"~$port.docx", std::string(162, ' ')}}));
  const std::vector<Event> uploads = drive.events().Of(Event::kBeginUpload, "~$port.docx");
  ASSERT_FALSE(uploads.empty());
  EXPECT_EQ(uploads[0].value, static_cast<int>(UPLOAD_TYPE::kSync));
}

using NewFile = UploadTest;
INSTANTIATE_FOR_KINDS(NewFile, kStoredPaths, kPathIds);

// The folder's listing is older than the colleague's files.
TEST_P(NewFile, SparesWhatAColleagueHasMadeUnderItsName) {
  const Tree theirs = {{"deleted", "theirs"}, {"kept", "theirs"}, {"renamed", "theirs"}};
  Mount();
  Sh("ls; echo old > replaced");
  ASSERT_TRUE(drive.Settle());
  for (const auto& [name, content] : theirs) server->Put(name, content);
  server->Put("same", "mine\n");  // As if the answer to our own upload had been lost.
  Sh("for i in kept deleted renamed same; do echo mine > $i; done; rm replaced; echo > replaced");
  ASSERT_TRUE(drive.Settle());
  for (const auto& [name, content] : theirs) {
    EXPECT_THAT(EndsOf(name), testing::ElementsAre(AERROR::ALREADY_EXISTS)) << name;
    EXPECT_EQ(ReadFile(drive / name), "mine\n") << name;
  }

  EXPECT_EQ(drive->UploadCacheRetry("kept"), AERROR::SUCCESS);
  EXPECT_EQ(Unlink("deleted"), 0);
  EXPECT_EQ(Rename("renamed", "other"), 0);
  // A new name sends it again by itself, and that may have ended.
  EXPECT_THAT(drive->UploadCacheRetry("other"),
              testing::AnyOf(AERROR::SUCCESS, AERROR::CACHE_NOT_OPENED));
  ASSERT_TRUE(drive.Settle());
  Tree expected = theirs;
  expected.insert({{"other", "mine\n"}, {"replaced", "\n"}, {"same", "mine\n"}});
  EXPECT_EQ(server->Content(), expected);
  EXPECT_EQ(ReadFile(drive / "kept"), "mine\n");
}

// Also where the server replaces whatever has the name.
TEST_P(NewFile, SparesWhatAColleagueHasMadeUnderItsNameUnseen) {
  server->SetWritesInPlace(true);
  Mount({.ini = "fetch_file_info=60000\nfetch_list_sync=60000"});
  Names(drive.path());
  server->Put("report", "theirs");
  WriteFile(drive / "report", "mine");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("report"), "theirs");
  EXPECT_EQ(EndsOf("report").back(), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(ReadFile(drive / "report"), "mine");
}

TEST_P(NewFile, LeavesItsNameToAColleagueWhileItIsSent) {
  Mount(Impatient());
  const auto gate = WriteAndHold("taken", "mine");
  EXPECT_EQ(Rename("taken", "free"), 0);
  server->Put("taken", "theirs");
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"free", "mine"}, {"taken", "theirs"}}));
}

// On a server that replaces whatever has the name, and whose clock is behind.
TEST_P(NewFile, SparesWhatAColleagueHasMadeUnderItsNameWhileItWaitedBehindOthers) {
  server->SetWritesInPlace(true);
  server->LetTimePass(-1h);
  Mount({.ini = "simultaneous_background_upload=1"});
  Sh("ls");
  const auto gate = WriteAndHold("photos", "take a minute");
  Sh("for i in notes ours sent; do echo mine > $i; done");
  platform::AdvanceClockForTest(30s);
  server->Put("notes", "theirs");
  server->Put("sent", "mine\n");
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"notes", "theirs"},
                                     {"ours", "mine\n"},
                                     {"photos", "take a minute"},
                                     {"sent", "mine\n"}}));
  EXPECT_THAT(EndsOf("notes"), testing::ElementsAre(AERROR::ALREADY_EXISTS));
  EXPECT_EQ(ReadFile(drive / "notes"), "mine\n");
}

// Where the server replaces whatever has the name. A listing or two answer for the whole queue.
TEST_P(NewFile, SparesWhatAColleagueHasMadeUnderItsNameAmongManySmallOnes) {
  server->SetWritesInPlace(true);
  Mount({.ini = "simultaneous_background_upload=1"});
  Sh("ls");
  const auto first = WriteAndHold("first", "1");
  Sh("for i in $(seq 40); do echo mine > $i; done");
  server->Put("7", "theirs");
  server->Put("33", "theirs");
  server->OnCall(Op::kList, [](const Call&) {
    std::this_thread::sleep_for(20ms);
    return AERROR::SUCCESS;
  });
  server->ForgetCalls();
  first->Open();
  ASSERT_TRUE(drive.Settle());
  for (const char* name : {"7", "33"}) {
    EXPECT_EQ(server->ContentOf(name), "theirs") << name;
    EXPECT_EQ(EndsOf(name).back(), AERROR::ALREADY_EXISTS) << name;
    EXPECT_EQ(ReadFile(drive / name), "mine\n") << name;
  }
  EXPECT_EQ(server->ContentOf("40"), "mine\n");
  EXPECT_LE(server->Count(Op::kList) + server->Count(Op::kInfo), 8) << server->DescribeCalls();
}

// A listing that has taken long is soon out of date all the same.
TEST_P(NewFile, SparesWhatAColleagueHasMadeUnderItsNameAmongManyOnASlowLine) {
  server->SetWritesInPlace(true);
  Mount({.ini = "simultaneous_background_upload=1"});
  Sh("ls");
  const auto first = WriteAndHold("first", "1");
  Sh("for i in $(seq 9); do echo mine > $i; done");
  server->OnCall(Op::kList, [](const Call&) {
    platform::AdvanceClockForTest(2s);
    return AERROR::SUCCESS;
  });
  // They are sent in the order in which the kernel has let go of them.
  std::set<std::string> waiting = {"1", "2", "3", "4", "5", "6", "7", "8", "9"};
  std::string taken;
  server->OnCall(Op::kUpload, [&](const Call& call) {
    waiting.erase(call.path);
    if (waiting.size() == 4 && taken.empty()) {
      taken = *waiting.begin();
      server->Put(taken, "theirs");
      platform::AdvanceClockForTest(4s);
    }
    return AERROR::SUCCESS;
  });
  first->Open();
  ASSERT_TRUE(drive.Settle());
  for (const char* name : {"1", "2", "3", "4", "5", "6", "7", "8", "9"}) {
    EXPECT_EQ(server->ContentOf(name), name == taken ? "theirs" : "mine\n") << name;
    EXPECT_EQ(ReadFile(drive / name), "mine\n") << name;
  }
}

TEST_P(NewFile, SparesWhatAColleagueHasMadeUnderItsNameInAnOutage) {
  const Tree theirs = {{"deleted", "theirs"}, {"retried", "theirs"}};
  Mount();
  Sh("ls");
  for (const auto& [name, content] : theirs) server->Put(name, content);
  server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("for i in deleted retried ours; do echo mine > $i; done");
  ASSERT_TRUE(drive.Settle());
  server->Heal();
  platform::AdvanceClockForTest(3min);
  Sh("ls");
  ASSERT_TRUE(drive.Settle());

  EXPECT_EQ(Unlink("deleted"), 0);
  for (const char* name : {"ours", "retried"})
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  Tree expected = theirs;
  expected.insert({"ours", "mine\n"});
  EXPECT_EQ(server->Content(), expected);
  EXPECT_EQ(ReadFile(drive / "retried"), "mine\n");
  EXPECT_EQ(EndsOf("retried").back(), AERROR::ALREADY_EXISTS);
}

TEST_P(NewFile, SparesWhatAColleagueHasMadeUnderItsNameHoweverItIsSavedAgain) {
  const std::string names[] = {"deleted", "moved aside"};
  Mount();
  Sh("ls");
  for (const std::string& name : names) server->Put(name, "theirs");
  for (const char* again : {"", "rm deleted; mv 'moved aside' backup; "}) {
    Sh(std::string(again) + "echo mine > deleted; echo mine > 'moved aside'");
    ASSERT_TRUE(drive.Settle());
    for (const std::string& name : names) EXPECT_EQ(server->ContentOf(name), "theirs") << again;
  }
}

TEST_P(NewFile, SparesWhatAColleagueHasMadeWhenItIsSavedAgainDuringItsUpload) {
  Mount();
  const auto gate = WriteAndHold("doc", "mine");
  auto moved_aside = std::async(std::launch::async, [&] { return Rename("doc", "doc~"); });
  moved_aside.wait_for(200ms);
  server->Put("doc", "theirs");
  gate->Open();
  EXPECT_EQ(moved_aside.get(), 0);
  Sh("echo mine > doc");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("doc"), "theirs");
}

using RenamedFile = UploadTest;
INSTANTIATE_FOR_KINDS(RenamedFile, kPathIds);

// The listings are older than the colleague's files.
TEST_P(RenamedFile, SparesWhatAColleagueHasMadeUnderItsNewName) {
  for (const char* name : {"sent/a", "unsent/a", "queued/a"}) server->Put(name, "mine");
  Mount();
  Sh("ls *");
  for (const char* name : {"sent/taken", "unsent/taken"}) server->Put(name, "theirs");
  EXPECT_EQ(Rename("sent/a", "sent/taken"), EEXIST);
  Sh("cd unsent; printf new > x.tmp; mv x.tmp taken");
  const auto move = server->Hold(Op::kMove, "queued/a", 1);
  EXPECT_EQ(Rename("queued/a", "queued/taken"), 0);
  ASSERT_TRUE(move->WaitForArrival());
  server->Put("queued/taken", "theirs");
  move->Open();
  ASSERT_TRUE(drive.Settle());
  for (const std::string folder : {"sent", "unsent", "queued"}) {
    EXPECT_EQ(server->ContentOf(folder + "/a"), "mine") << folder;
    EXPECT_EQ(server->ContentOf(folder + "/taken"), "theirs") << folder;
  }
  for (const char* refusal : {"sent/a to /sent/taken", "queued/taken [^\n]*"}) {
    EXPECT_THAT(drive.log(), testing::ContainsRegex(
                                 std::string(refusal) +
                                 " -- An item with the same name already exists on the server."));
  }
  EXPECT_THAT(EndsOf("unsent/taken"), testing::ElementsAre(AERROR::ALREADY_EXISTS));
  EXPECT_EQ(ReadFile(drive / "unsent/taken"), "new");

  ASSERT_TRUE(Eventually([&] { return Exists(drive / "sent/taken"); }));
  EXPECT_EQ(Rename("sent/a", "sent/taken"), 0) << "by now the user knows what is there";
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("sent/taken"), "mine");
}

TEST_P(RenamedFile, SparesWhatAColleagueHasMadeUnderItsNewNameWhileItIsSent) {
  server->Put("log", "old");
  Mount(Impatient());
  const auto gate = WriteAndHold("log", "mine");
  EXPECT_EQ(Rename("log", "log.1"), 0);
  server->Put("log.1", "theirs");
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("log.1"), "theirs");
  EXPECT_EQ(ReadFile(drive / "log.1"), "mine");
}

TEST_P(RenamedFile, GoesAloneWhenItIsDeletedUnsent) {
  Mount();
  Sh("ls");
  server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("echo mine > x.tmp; mv x.tmp a");
  ASSERT_TRUE(drive.Settle());
  server->Put("a", "theirs");
  EXPECT_EQ(Unlink("a"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"a", "theirs"}}));
}

// libcurl does so when a connection breaks before the answer.
TEST_P(RenamedFile, IsFoundWhenItsMoveWasSentTwice) {
  for (const AERROR second_answer : {AERROR::FILE_NOT_FOUND, AERROR::ALREADY_EXISTS}) {
    const std::string name = std::to_string(second_answer);
    server->Put(name, "mine");
    Mount();
    server->FailAfterDoing(Op::kMove, second_answer);
    EXPECT_EQ(Rename(name, "new " + name), 0);
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(ReadFile(drive / ("new " + name)), "mine");
    EXPECT_EQ(drive.events().Failures(), "");
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  }
}

// As on nginx, where no listing can tell of it.
TEST_P(RenamedFile, ReplacesAnUnlistedDotFile) {
  server->ServeDotNamesLikeNginx();
  for (const char* name : {".sent", ".running"}) server->Put(name, "old");
  server->Put("a", "new");
  Mount();
  EXPECT_EQ(Rename("a", ".sent"), 0);
  const auto gate = WriteAndHold("b", "new");
  auto renamed = std::async(std::launch::async, [&] { return Rename("b", ".running"); });
  gate->Open();
  EXPECT_EQ(renamed.get(), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{".running", "new"}, {".sent", "new"}}));
}

TEST_P(RenamedFile, SparesADotFileMadeSinceTheLookThatFoundNone) {
  server->ServeDotNamesLikeNginx();
  server->Put("a", "mine");
  Mount();
  server->OnCall(Op::kMove, [&](const Call&) {
    server->Put(".b", "theirs");
    return AERROR::SUCCESS;
  });
  EXPECT_EQ(Rename("a", ".b"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{".b", "theirs"}, {"a", "mine"}}));
  EXPECT_NE(drive.events().Failures(), "");
}

using NewDotFile = UploadTest;
INSTANTIATE_FOR_KINDS(NewDotFile, kPathIds);

TEST_P(NewDotFile, IsSavedInAnOutageAndSparesAnUnlistedOne) {
  server->ServeDotNamesLikeNginx();
  server->LetTimePass(-1h);  // An old file.
  server->Put(".profile", "theirs");
  Mount();
  Sh("ls");
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  Sh("echo mine >> .profile; echo mine > .new; echo again > .new; echo mine > .tmp; mv .tmp doc");
  ASSERT_TRUE(drive.Settle());
  server->Heal();
  for (const char* name : {".profile", ".new", "doc"})
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{".new", "again\n"}, {".profile", "theirs"}, {"doc", "mine\n"}}));
  EXPECT_EQ(ReadFile(drive / ".profile"), "mine\n");
  EXPECT_EQ(EndsOf(".profile").back(), AERROR::ALREADY_EXISTS);
}

// As a repository's ".git", which no listing of nginx tells of.
TEST_P(NewDotFile, StaysWhenAListingLeavesItOut) {
  server->ServeDotNamesLikeNginx();
  server->Put(".lock", "theirs");
  Mount();
  Sh("mkdir .git; echo mine > .git/HEAD; echo mine > .env; if (set -C; : > .lock); then exit 1; "
     "fi");
  ASSERT_TRUE(drive.Settle());
  server->Remove(".lock");
  for (int look = 0; look < 2; ++look) {
    platform::AdvanceClockForTest(1h);
    Sh("ls");
    std::this_thread::sleep_for(1100ms);  // As long as the kernel keeps what it was told.
  }
  EXPECT_EQ(Sh("cat .git/HEAD .env"), "mine\nmine\n");
  EXPECT_EQ(Sh("ls -A"), ".env\n.git\n");
}

// It was there before the drive, which hears of it as somebody makes it anew.
TEST_P(NewDotFile, IsReachedInAFolderThatNoListingShows) {
  server->ServeDotNamesLikeNginx();
  server->Put(".git/HEAD", "old");
  Mount();
  Sh("mkdir -p .git; echo mine > .git/config");
  ASSERT_TRUE(drive.Settle());
  platform::AdvanceClockForTest(1h);
  Sh("ls");
  std::this_thread::sleep_for(1100ms);  // As long as the kernel keeps what it was told.
  EXPECT_EQ(Sh("cat .git/config"), "mine\n");
}

using UntoldSave = UploadTest;
INSTANTIATE_FOR_KINDS(UntoldSave, kRealIds, kStoredPaths, kPathIds);

// An outage has kept the server's word from the editor, and is over when the first upload begins.
TEST_P(UntoldSave, OutlastsTheUploadOfAnEditorThatHasReadTheCachedVersion) {
  for (const char* name : {"edited", "ours"}) server->Put(name, "old ");
  Mount({.ini = "simultaneous_background_upload=1"});
  Sh("cat *");
  platform::AdvanceClockForTest(1min);
  server->LetTimePass(1min);
  server->Put("edited", "theirs");
  const auto gate = WriteAndHold("busy", "x");
  server->Fail(Op::kInfo, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("for i in edited ours; do cat $i > new; echo mine >> new; mv new $i; done");
  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"busy", "x"}, {"edited", "theirs"}, {"ours", "old mine\n"}}));
  EXPECT_EQ(ReadFile(drive / "edited"), "old mine\n");
}

TEST_P(UntoldSave, HasNoSayOnceTheServerHasToldOfTheFileAgain) {
  for (const char* name : {"deleted", "renamed"}) server->Put(name, "old");
  Mount();
  Sh("cat *");
  platform::AdvanceClockForTest(1min);
  server->Fail(Op::kInfo, AERROR::TIMEDOUT, CallScript::kAlways);
  Sh("cat *");
  server->Heal();
  server->LetTimePass(1min);
  Sh("cat *");

  server->ForgetCalls();
  EXPECT_EQ(Unlink("deleted"), 0);
  EXPECT_EQ(server->Count(Op::kInfo), 0);
  server->Put("renamed", "theirs");
  EXPECT_EQ(Rename("renamed", "other"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"other", "theirs"}}));
}

// As `mv` does to another disk. The server's answer to the open has failed, or is still to come.
TEST_P(UntoldSave, IsNotDeletedInPlaceOfTheVersionThatAProgramHasRead) {
  const TempDir disk;
  // At a full minute, which on other servers would be a time that the listing has cut.
  server->LetTimePass(std::chrono::seconds(60 - time(nullptr) % 60));
  for (const char* name : {"a", "b", "ours", "ours, replaced", "theirs", "theirs, replaced"})
    server->Put(name, "old");
  Mount();
  Sh("cat *");
  platform::AdvanceClockForTest(1min);
  for (const char* name : {"theirs", "theirs, replaced"}) server->Put(name, "new");
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  Sh("cat *replaced; mv theirs ours " + disk.path());
  EXPECT_EQ(server->Count(Op::kDelete), 0);
  server->Heal();
  EXPECT_EQ(Rename("a", "ours, replaced"), 0);
  EXPECT_EQ(Rename("b", "theirs, replaced"), EEXIST);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"b", "old"},
                                     {"ours, replaced", "old"},
                                     {"theirs", "new"},
                                     {"theirs, replaced", "new"}}));
  EXPECT_EQ(ReadTree(disk.path()), (Tree{{"theirs", "old"}, {"ours", "old"}}));
  EXPECT_THAT(drive.events().ResultsOf(Event::kError, "theirs"),
              testing::ElementsAre(AERROR::ALREADY_EXISTS));
  EXPECT_TRUE(Eventually([&] { return ReadTree(drive.path()) == server->Content(); }));
  EXPECT_EQ(Unlink("theirs"), 0);
}

TEST_P(UntoldSave, IsNotDeletedOrReplacedWhenTheAnswerComesAfterTheOldVersionWasRead) {
  for (const char* name : {"deleted", "replaced", "replaced by a new file"})
    server->Put(name, "old");
  server->Put("a", "a");
  Mount();
  Sh("cat *");
  platform::AdvanceClockForTest(1min);
  for (const char* name : {"deleted", "replaced", "replaced by a new file"})
    server->Put(name, "theirs");
  const Tree before = server->Content();
  const auto gate = server->Hold(Op::kInfo);
  EXPECT_EQ(Sh("for i in deleted replaced*; do cat \"$i\" & done; wait"), "oldoldold");
  gate->Open();
  EXPECT_TRUE(Eventually([&] { return Sh("stat -c %s deleted replaced*") == "6\n6\n6\n"; }));

  EXPECT_EQ(Unlink("deleted"), EEXIST);
  EXPECT_EQ(Rename("a", "replaced"), EEXIST);
  for (const char* which : {"/deleted", "/a to /replaced"}) {
    EXPECT_THAT(drive.log(),
                testing::HasSubstr(std::string(which) +
                                   " -- Somebody else has saved this file since it was read."));
  }
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED);
  Sh("echo b > b");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Rename("b", "replaced by a new file"), EEXIST);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), before);
}

// As a file manager that has made a preview.
TEST_P(UntoldSave, IsDeletedByAProgramThatWasToldOfIt) {
  for (const char* name : {"a", "doc", "just read"}) server->Put(name, "old");
  Mount();
  for (const char* name : {"doc", "just read"}) ReadFile(drive / name);
  server->Put("just read", "theirs");
  EXPECT_EQ(Unlink("just read"), GetParam() == kPathIds ? 0 : EEXIST);
  if (GetParam() == kPathIds) {  // There it shows again, and is refused then.
    EXPECT_TRUE(Eventually([&] { return Unlink("just read") == EEXIST; }));
  }
  EXPECT_EQ(Unlink("just read"), 0) << "the refusal has told of it";
  for (const std::string text : {"theirs", "their next"}) {
    server->Put("doc", text);
    platform::AdvanceClockForTest(1min);
    EXPECT_TRUE(
        Eventually([&] { return Sh("stat -c %s doc") == std::to_string(text.size()) + "\n"; }));
    for (int save = 0; save < 2; ++save) {  // Many programs make room for it first.
      EXPECT_EQ(Unlink("doc"), EEXIST);
      EXPECT_EQ(Rename("a", "doc"), EEXIST);
    }
    EXPECT_EQ(Unlink("doc"), EEXIST);
    EXPECT_EQ(server->ContentOf("doc"), text);
  }
  EXPECT_EQ(Unlink("doc"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"a", "old"}}));
}

// A preview, say, or a script that adds a line.
TEST_P(UntoldSave, IsSparedByAProgramThatHasNotReadItAlsoWhenAnotherHas) {
  const std::string names[] = {"read", "added to"};
  for (const std::string& name : names) server->Put(name, "old");
  server->Put("new", "mine");
  Mount({.ini = "fetch_list_async=300"});
  for (const std::string& name : names) ReadFile(drive / name);
  for (const std::string& name : names) server->Put(name, "theirs");
  EXPECT_TRUE(Eventually([&] { return Sh("ls; stat -c %s read a*").ends_with("6\n6\n"); }));
  EXPECT_EQ(Sh("cat read; printf ' and ours' >> 'added to'"), "theirs");
  ASSERT_TRUE(drive.Settle());
  for (const std::string& name : names) {
    EXPECT_EQ(Rename("new", name), EEXIST) << name;
    EXPECT_EQ(Unlink(name), EEXIST) << name;
    ReadFile(drive / name);
    EXPECT_EQ(Unlink(name), 0) << name;
  }
}

// As programs do that save by a rename and go on with what they have in memory.
TEST_P(UntoldSave, IsSparedByAProgramThatHasOnlyWrittenTheFormerVersion) {
  const auto save = [&](const std::string& name) {
    WriteFile(drive / "new", "mine");
    return Rename("new", name);
  };
  Mount({.ini = "fetch_list_async=300"});
  const std::string names[] = {"renamed", "written"};
  EXPECT_EQ(save("renamed"), 0);
  WriteFile(drive / "written", "mine");
  ASSERT_TRUE(drive.Settle());
  for (const std::string& name : names) server->Put(name, "theirs");
  EXPECT_TRUE(Eventually([&] { return Sh("ls; stat -c %s renamed written").ends_with("6\n6\n"); }));
  for (const std::string& name : names) {
    EXPECT_EQ(save(name), EEXIST) << name;
    EXPECT_EQ(Unlink(name), EEXIST) << name;
  }
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"new", "mine"}, {"renamed", "theirs"}, {"written", "theirs"}}));
  ReadFile(drive / "renamed");
  EXPECT_EQ(save("renamed"), 0);
  Sh("printf more > newer; mv newer written");  // These have never known it.
  ExpectEverywhere({{"renamed", "mine"}, {"written", "more"}});
}

// Each run of a script is a process of its own, and all have their interpreter's name; so have the
// processes of a file manager, one of which copies what another deletes.
TEST_P(UntoldSave, IsSparedOnlyWhileAProcessOfTheProgramRunsThatHasReadTheFormerVersion) {
  const std::vector<std::string> names = {"deleted", "read here", "replaced"};
  for (const std::string& name : names) server->Put(name, "old");
  server->Put("new", "mine");
  Mount({.ini = "fetch_list_async=300"});
  const auto in_another_process = [](const std::function<int()>& act) {
    const pid_t process = fork();
    if (process == 0) _exit(act());
    int status = -1;
    waitpid(process, &status, 0);
    return WEXITSTATUS(status);
  };
  const auto read = [&](const std::string& name) { return ReadFile(drive / name) != "old"; };
  for (const std::string& name : names)
    EXPECT_EQ(in_another_process([&] { return read(name); }), 0);
  ReadFile(drive / "read here");
  for (const std::string& name : names) server->Put(name, "theirs");
  EXPECT_TRUE(Eventually([&] { return Sh("ls; stat -c %s deleted re*").ends_with("6\n6\n6\n"); }));

  EXPECT_EQ(in_another_process([&] { return Unlink("read here"); }), EEXIST);
  EXPECT_EQ(in_another_process([&] { return Unlink("read here"); }), 0) << "it has been told";
  EXPECT_EQ(in_another_process([&] { return Unlink("deleted"); }), 0);
  EXPECT_EQ(in_another_process([&] { return Rename("new", "replaced"); }), 0);
  ExpectEverywhere({{"replaced", "mine"}});
}

// As a file manager does for a preview. Of their times the drive knows only the day.
TEST_P(UntoldSave, IsNotSuspectedInFilesThatCouldNotBeRead) {
  server->SetWritesInPlace(true);
  server->ListWholeDays();
  constexpr time_t kYear = 365 * 24 * 60 * 60;
  for (const char* name : {"deleted", "renamed", "replaced", "replaced later", "new"})
    server->PutDated(name, name, time(nullptr) - kYear);
  Mount();
  Sh("ls");
  server->Fail(Op::kAny, AERROR::TIMEDOUT, CallScript::kAlways);
  ShortenPatience();
  for (const char* name : {"deleted", "renamed", "replaced"})
    EXPECT_NE(ErrnoOf(open((drive / name).c_str(), O_RDONLY)), 0);
  server->Heal();
  EXPECT_EQ(Unlink("deleted"), 0);
  EXPECT_EQ(Rename("renamed", "other"), 0);
  EXPECT_EQ(Rename("new", "replaced"), 0);
  Sh("printf local > x.tmp; mv x.tmp 'replaced later'");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"other", "renamed"}, {"replaced", "new"}, {"replaced later", "local"}}));
  EXPECT_EQ(drive.events().ResultsOf(Event::kError), std::vector(3, AERROR::TIMEDOUT));  // Those.
}

using GrowingFile = UploadTest;
INSTANTIATE_FOR_KINDS(GrowingFile, kStoredPaths, kPathIds);

// A colleague's upload, say, of which `mv` to another disk has copied the beginning.
TEST_P(GrowingFile, IsNotDeletedByWhoHasReadItsBeginning) {
  server->SetWritesInPlace(true);
  server->Put("video", "half");
  server->Put("photo", "whole");
  Mount();
  for (const char* name : {"video", "photo"}) ReadFile(drive / name);
  server->Put("video", "half and half");
  EXPECT_EQ(Unlink("photo"), 0);
  Unlink("video");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"video", "half and half"}}));
  EXPECT_THAT(drive.events().ResultsOf(Event::kError, "video"),
              testing::ElementsAre(AERROR::ALREADY_EXISTS));
}

// A log, for example.
TEST_P(GrowingFile, IsReadByWhoOpensItRightAfterAListing) {
  server->Put("log", "1\n");
  Mount();
  EXPECT_EQ(Names(drive.path()).size(), 1u);
  server->Put("log", "1\n2\n");
  EXPECT_EQ(ReadFile(drive / "log"), "1\n2\n");
}

using LateUpload = UploadTest;
INSTANTIATE_FOR_ALL_KINDS(LateUpload);

TEST_P(LateUpload, SparesWhatAColleagueHasSavedSinceTheOutageBegan) {
  for (const char* name : {"edited", "digit", "replaced", "ours", "ours, replaced"})
    server->Put(name, "old");
  Mount();
  Sh("cat *");
  server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("for i in edited digit new ours x y; do echo mine > $i; done; mv x replaced; mv y 'ours, "
     "replaced'");
  ASSERT_TRUE(drive.Settle());
  server->SetReporting(false);
  server->LetTimePass(1h);
  const Tree theirs = {
      {"edited", "theirs"}, {"digit", "0ld"}, {"new", "theirs"}, {"replaced", "theirs"}};
  for (const auto& [name, content] : theirs) server->Put(name, content);
  server->Heal();

  for (const char* ours : {"ours", "ours, replaced"})
    EXPECT_EQ(drive->UploadCacheRetry(ours), AERROR::SUCCESS);
  for (const auto& [name, content] : theirs) {
    EXPECT_EQ(drive->UploadCacheRetry(name.c_str()), AERROR::SUCCESS) << name;
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf(name), content) << name;
    EXPECT_EQ(ReadFile(drive / name), "mine\n");
    EXPECT_EQ(EndsOf(name).back(), AERROR::ALREADY_EXISTS) << name;
  }
  for (const char* ours : {"ours", "ours, replaced"})
    EXPECT_EQ(server->ContentOf(ours), "mine\n") << ours;
  // A later save has seen no more of it.
  Sh("echo again > edited");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("edited"), "theirs");
  ASSERT_EQ(drive->UploadCacheCancel("edited"), AERROR::SUCCESS);
  EXPECT_EQ(Sh("cat edited; echo -n both > edited"), "theirs");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("edited"), "both");
}

// As editors save: the new version is a file of its own first.
TEST_P(LateUpload, SparesItAlsoWhenTheNextSaveRenamesFiles) {
  for (const char* name : {"aside", "replaced", "late", "ours"}) server->Put(name, "old");
  Mount();
  Sh("cat *");
  server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("for i in aside replaced late ours x; do echo mine > $i; done");
  ASSERT_TRUE(drive.Settle());
  server->SetReporting(false);
  server->LetTimePass(1h);
  for (const char* name : {"aside", "replaced", "late"}) server->Put(name, "theirs");
  EXPECT_EQ(Rename("x", "late"), 0);
  server->Heal();

  Sh("echo again > new; echo again > y");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Rename("new", "replaced"), EEXIST);
  EXPECT_EQ(Rename("aside", "aside~"), EEXIST);
  EXPECT_EQ(Unlink("aside"), EEXIST);
  EXPECT_EQ(Rename("y", "ours"), 0);
  EXPECT_EQ(drive->UploadCacheRetry("late"), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"aside", "theirs"},
                                     {"late", "theirs"},
                                     {"new", "again\n"},
                                     {"ours", "again\n"},
                                     {"replaced", "theirs"}}));
  EXPECT_EQ(ReadFile(drive / "late"), "mine\n");
}

TEST_P(LateUpload, SparesWhatAColleagueHasSavedInTheOutageBeforeIt) {
  for (const char* name : {"edited", "replaced", "ours", "ours, replaced"})
    server->Put(name, "old");
  Mount();
  Sh("cat *");
  server->SetReporting(false);
  platform::AdvanceClockForTest(1min);
  server->LetTimePass(1min);  // A listing may know no more than the minute.
  for (const char* name : {"edited", "replaced"}) server->Put(name, "theirs");
  server->Fail(Op::kAny, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("for i in edited ours x y; do echo mine > $i; done; mv x replaced; mv y 'ours, replaced'");
  ASSERT_TRUE(drive.Settle());
  server->Heal();

  for (const char* name : {"edited", "replaced", "ours", "ours, replaced"})
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"edited", "theirs"},
                                     {"ours", "mine\n"},
                                     {"ours, replaced", "mine\n"},
                                     {"replaced", "theirs"}}));
  for (const char* name : {"edited", "replaced"}) {
    EXPECT_EQ(ReadFile(drive / name), "mine\n");
    EXPECT_EQ(EndsOf(name).back(), AERROR::ALREADY_EXISTS);
  }
}

// The server's clock is ahead, so the time of the first save says nothing.
TEST_P(LateUpload, FollowsAnEarlierSaveThatRenamedAFileToo) {
  server->Put("document", "old");
  Mount();
  Sh("cat *");
  server->LetTimePass(1h);
  Sh("echo first > x; mv x document");
  ASSERT_TRUE(drive.Settle());
  server->Fail(Op::kAny, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("echo second > x; mv x document");
  ASSERT_TRUE(drive.Settle());
  server->Heal();
  EXPECT_EQ(drive->UploadCacheRetry("document"), AERROR::SUCCESS);
  ExpectEverywhere({{"document", "second\n"}});
}

// Some services give a file that they rename a new time.
TEST_P(LateUpload, FollowsItsFileUnderANewName) {
  server->Put("draft", "old");
  Mount();
  Sh("cat draft");
  server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("echo mine > x; mv x draft");
  ASSERT_TRUE(drive.Settle());
  server->Heal();
  server->LetTimePass(1h);
  server->SetMovesGiveNewTimes(!Has(kFeaturePathIds));
  EXPECT_EQ(Rename("draft", "final"), 0);
  EXPECT_EQ(drive->UploadCacheRetry("final"), AERROR::SUCCESS);
  ExpectEverywhere({{"final", "mine\n"}});
  server->Put("final", "hers\n");
  platform::AdvanceClockForTest(1min);
  EXPECT_TRUE(Eventually([&] { return Sh("cat final") == "hers\n"; })) << "of equal size";
}

TEST_P(LateUpload, SparesWhatAColleagueHasSavedSinceItWasRenamed) {
  for (const char* name : {"draft", "docs/a"}) server->Put(name, "old");
  Mount();
  Sh("cat draft docs/a");
  server->SetReporting(false);
  server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("for i in draft docs/a; do echo mine > $i; done");
  ASSERT_TRUE(drive.Settle());
  server->Heal();
  server->SetMovesGiveNewTimes(!Has(kFeaturePathIds));
  server->LetTimePass(1h);
  EXPECT_EQ(Rename("draft", "final"), 0);
  EXPECT_EQ(Rename("docs", "papers"), 0);
  for (const std::string name : {"final", "papers/a"}) {
    const auto node =
        static_cast<FileSystem*>(drive.operator->())->Exists(("/" + name).c_str(), "", false);
    ASSERT_TRUE(node && Eventually([&] { return !node->IsNewTimeExpected(); })) << name;
  }
  server->LetTimePass(1h);
  for (const char* name : {"final", "papers/a"}) {
    server->Put(name, "her");  // Of the size that the server's copy had.
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf(name), "her") << name;
    EXPECT_EQ(ReadFile(drive / name), "mine\n");
  }
}

TEST_P(LateUpload, FollowsASaveOfARenamedFileInAnOutage) {
  for (const char* name : {"a", "b"}) server->Put(name, "old");
  Mount();
  Sh("cat a b; mv a ours; mv b shared");
  ASSERT_TRUE(drive.Settle());
  platform::AdvanceClockForTest(1min);
  server->Fail(Op::kAny, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  Sh("echo mine > ours; echo more >> ours; echo mine > shared");
  ASSERT_TRUE(drive.Settle());
  server->SetReporting(false);
  server->LetTimePass(1h);
  server->Put("shared", "theirs");
  server->Heal();
  for (const char* name : {"ours", "shared"})
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"ours", "mine\nmore\n"}, {"shared", "theirs"}}));
  EXPECT_EQ(ReadFile(drive / "shared"), "mine\n");
}

// The server's clock is ahead, so the times don't tell whose work it is.
TEST_P(LateUpload, FollowsWhatAnEarlierAttemptHasLeft) {
  const Tree ours = {{"complete", Document(1)}, {"cut", Document(2)}, {"emptied", Document(3)}};
  for (const auto& [name, content] : ours) server->Put(name, "old");
  server->SetWritesInPlace(true);
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat *");
  server->SetReporting(false);
  server->LetTimePass(1h);
  server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, 1, "complete");
  server->Fail(Op::kUpload, AERROR::TIMEDOUT, 1, "cut");
  server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED, 1, "emptied");
  for (const auto& [name, content] : ours) WriteFile(drive / name, content);
  ASSERT_TRUE(drive.Settle());
  ASSERT_EQ(server->ContentOf("emptied"), "");
  for (const char* name : {"cut", "emptied"})
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
  ExpectEverywhere(ours);
}

// As where a slow disk stands behind a fast line.
TEST_P(LateUpload, FollowsACutAttemptOfWhichMostWasStillUnderWay) {
  constexpr size_t kSent = 12 << 20, kArrived = 3'500'000;
  std::string ours;
  for (int line = 0; ours.size() < kSent; ++line) ours += std::to_string(line) + '\n';
  for (const char* name : {"cut", "edited"}) server->Put(name, "old");
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat *");
  server->SetReporting(false);
  server->LetTimePass(1h);
  server->RewriteUploads([](const std::string& sent) { return sent.substr(0, kArrived); });
  server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, 2);
  for (const char* name : {"cut", "edited"}) WriteFile(drive / name, ours);
  ASSERT_TRUE(drive.Settle());
  server->RewriteUploads(nullptr);
  const std::string theirs = ours.substr(0, kArrived) + "theirs";
  server->Put("edited", theirs);
  for (const char* name : {"cut", "edited"})
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(server->ContentOf("cut") == ours);
  EXPECT_TRUE(server->ContentOf("edited") == theirs);
}

TEST_P(LateUpload, SparesWhatAColleagueHasSavedRightAfterACutAttempt) {
  for (const char* name : {"edited", "longer", "saved again"}) server->Put(name, "old");
  server->SetWritesInPlace(true);
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat *");
  server->SetReporting(false);
  server->Fail(Op::kUpload, AERROR::TIMEDOUT, 3);
  for (const char* name : {"edited", "longer", "saved again"}) WriteFile(drive / name, Document(1));
  ASSERT_TRUE(drive.Settle());
  server->LetTimePass(15s);
  server->Put("edited", "theirs");
  server->Put("longer", Document(9));
  for (const char* name : {"edited", "longer"}) {
    EXPECT_EQ(drive->UploadCacheRetry(name), AERROR::SUCCESS);
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(EndsOf(name).back(), AERROR::ALREADY_EXISTS) << name;
  }
  server->Fail(Op::kRead, AERROR::TIMEDOUT, 1, "longer");
  EXPECT_NE(Unlink("longer"), 0) << "whose version it is can't be told";
  WriteFile(drive / "saved again", "mine");  // Over what is left of the save before.
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Summary(server->Content()),
            Summary({{"edited", "theirs"}, {"longer", Document(9)}, {"saved again", "mine"}}));
}

TEST_P(LateUpload, SparesWhatAColleagueHasSavedInAnOutageThatAnotherFileHasMet) {
  for (const char* name : {"first", "second"}) server->Put(name, "old");
  Mount(
      {.ini = "simultaneous_background_upload=1\nupload_retry_count=1\nupload_retry_backoff=300"});
  Sh("cat *");
  server->SetReporting(false);
  server->Fail(Op::kUpload, AERROR::TIMEDOUT, 1);
  Sh("echo mine > first; echo mine > second");
  server->Put("second", "theirs");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"first", "mine\n"}, {"second", "theirs"}}));
  EXPECT_EQ(ReadFile(drive / "second"), "mine\n");
}

TEST_P(LateUpload, SparesWhatAColleagueHasSavedInAnOutageThatADeleteHasMet) {
  for (const char* name : {"deleted", "read", "plan", "report"}) server->Put(name, "old");
  Mount({.ini = "simultaneous_background_upload=1"});
  Sh("cat plan report");
  // What a program has read is looked up before its delete.
  for (const auto& [name, request, command] :
       {std::tuple{"plan", Op::kInfo, "mv read $(mktemp -d)"},
        {"report", Op::kDelete, "rm deleted || true"}}) {
    const auto gate = WriteAndHold("large", "x");
    Sh("echo mine > " + std::string(name));
    server->SetReporting(false);
    server->ForgetCalls();
    server->Fail(request, AERROR::TIMEDOUT, 1);
    Sh(command);
    ASSERT_TRUE(Eventually([&] { return server->Count(request) > 0; }));
    server->Put(name, "theirs");
    gate->Open();
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf(name), "theirs");
    EXPECT_EQ(ReadFile(drive / name), "mine\n");
  }
}

TEST_P(LateUpload, SparesWhatAColleagueHasSavedWhileItWaitedBehindOthers) {
  for (const char* name : {"edited", "ours"}) server->Put(name, "old");
  Mount({.ini = "simultaneous_background_upload=1"});
  Sh("cat *");
  const auto gate = WriteAndHold("large", "takes an hour");
  Sh("for i in edited ours new; do echo mine > $i; done");
  server->SetReporting(false);
  server->LetTimePass(1h);
  platform::AdvanceClockForTest(1h);
  server->Put("edited", "theirs");
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"edited", "theirs"},
                                     {"large", "takes an hour"},
                                     {"new", "mine\n"},
                                     {"ours", "mine\n"}}));
  EXPECT_EQ(EndsOf("edited").back(), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(ReadFile(drive / "edited"), "mine\n");
}

// As by an editor that keeps the document open while the user types.
TEST_P(LateUpload, SparesWhatAColleagueHasSavedWhileAProgramHadTheFileOpen) {
  for (const char* name : {"edited", "ours"}) server->Put(name, "old text");
  Mount();
  std::map<std::string, OpenFile> files;
  for (const char* name : {"edited", "ours"})
    files.try_emplace(name, drive / name, O_RDWR).first->second.Write("mine");
  server->SetReporting(false);
  server->LetTimePass(1min);
  platform::AdvanceClockForTest(1min);
  server->Put("edited", "theirs");
  for (auto& [name, file] : files) {
    file.Write("!");
    file.Close();
  }
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"edited", "theirs"}, {"ours", "!inetext"}}));
  EXPECT_EQ(ReadFile(drive / "edited"), "!inetext");
}

// Half a minute behind copied photos. The server's clock is ahead.
TEST_P(LateUpload, SparesItAlsoAfterAShortWaitAndALaterSave) {
  for (const char* name : {"edited", "saved twice", "ours"}) server->Put(name, "old");
  Mount({.ini = "simultaneous_background_upload=1"});
  server->LetTimePass(1min);
  Sh("cat *; echo first > ours");
  ASSERT_TRUE(drive.Settle());
  const auto gate = WriteAndHold("photos", "take a minute");
  Sh("for i in edited 'saved twice' ours; do echo mine > \"$i\"; done");
  server->SetReporting(false);
  server->LetTimePass(30s);
  for (const char* name : {"edited", "saved twice"}) server->Put(name, "theirs");
  platform::AdvanceClockForTest(30s);
  Sh("for i in 'saved twice' ours; do echo again >> \"$i\"; done");
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"edited", "theirs"},
                                     {"ours", "mine\nagain\n"},
                                     {"photos", "take a minute"},
                                     {"saved twice", "theirs"}}));
}

TEST_P(LateUpload, SparesWhatAColleagueHasSavedWhileTheMachineSlept) {
  server->Put("plan", "old");
  Mount();
  Sh("cat plan");
  const auto gate = WriteAndHold("plan", "mine");
  server->SetReporting(false);
  platform::SleepForTest(1h);
  server->Put("plan", "theirs");
  gate->Fail(AERROR::TIMEDOUT);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("plan"), "theirs");
  EXPECT_EQ(ReadFile(drive / "plan"), "mine");
  EXPECT_EQ(EndsOf("plan").back(), AERROR::ALREADY_EXISTS);
}

TEST_P(LateUpload, IsRefusedOnceAColleagueHasLockedTheFileAndTheUserReadsWhy) {
  server->Put("plan", "old");
  Mount({.ini = "upload_retry_count=0"});
  OpenFile file(drive / "plan", O_RDWR);
  file.Write("mine");
  ASSERT_EQ(drive->FileLock("/plan", "Kim", false), AERROR::SUCCESS);
  file.Close();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("plan"), "old");

  server->SetReporting(false);
  server->LetTimePass(1min);
  server->Put("plan", "Kim\n");
  ASSERT_EQ(drive->FileUnlock("/plan", "Kim", false, false), AERROR::SUCCESS);
  server->Fail(Op::kRead, AERROR::FILE_READ_FAILED, 2);  // Whose it is can't be told.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(drive->UploadCacheRetry("plan"), AERROR::SUCCESS);
    ASSERT_TRUE(drive.Settle());
  }
  EXPECT_EQ(server->ContentOf("plan"), "Kim\n");
  EXPECT_EQ(ReadFile(drive / "plan"), "mine");
  std::vector<std::pair<AERROR, UPLOAD_CAUSE>> ends;
  for (const Event& end : drive.events().Of(Event::kEndUpload, "plan"))
    ends.emplace_back(end.result, end.cause);
  EXPECT_THAT(
      ends, testing::ElementsAre(std::pair(AERROR::ACCESS_DENIED, UPLOAD_CAUSE::kLockedByOthers),
                                 std::pair(AERROR::FILE_READ_FAILED, UPLOAD_CAUSE::kDownload),
                                 std::pair(AERROR::ALREADY_EXISTS, UPLOAD_CAUSE::kSavedByOthers)));
}

TEST_P(LateUpload, SparesWhatAColleagueHasSavedUnderALockThatCameAndWent) {
  for (const char* name : {"released", "forgotten", "untouched"}) server->Put(name, "old");
  Mount();
  server->SetReporting(false);
  std::map<std::string, OpenFile> files;
  for (const char* name : {"released", "forgotten", "untouched"}) {
    files.try_emplace(name, drive / name, O_RDWR).first->second.Write("mine");
    ASSERT_EQ(drive->FileLock(name, "Kim", false), AERROR::SUCCESS);
  }
  server->LetTimePass(1min);
  for (const char* name : {"released", "forgotten"}) server->Put(name, "theirs");
  for (const char* name : {"released", "untouched"})
    ASSERT_EQ(drive->FileUnlock(name, "Kim", false, false), AERROR::SUCCESS);
  drive->ClearLockedFileList();
  files.clear();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"forgotten", "theirs"}, {"released", "theirs"}, {"untouched", "mine"}}));
  EXPECT_EQ(ReadFile(drive / "released"), "mine");
  EXPECT_EQ(EndsOf("released").back(), AERROR::ALREADY_EXISTS);
}

}  // namespace
}  // namespace test
