// However a mount ends, every file is on the server or in the keep folder.
#include <sys/wait.h>

#include <csignal>
#include <future>

#include "filesystem/tests/drive_fixture.h"
#include "platform/mounts.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::IsEmpty;

using Unmounting = DriveTest;
INSTANTIATE_FOR_ALL_KINDS(Unmounting);

Tree WriteFiles(const Drive& drive, int count) {
  Tree files;
  for (int i = 0; i < count; ++i) {
    const std::string name = "sub/f" + std::to_string(i);
    WriteFile(drive / name, files[name] = RandomBytes(1000 * i, i));
  }
  return files;
}

TEST_P(Unmounting, AnEjectLetsQueuedUploadsFinish) {
  for (const MOUNTTYPE flags : {MOUNTTYPE{0}, MOUNTTYPE{MT_SYNC_UPLOAD}}) {
    server->Delay(Op::kUpload, 20ms);
    Mount({.flags = flags});
    Tree files = WriteFiles(drive, 40);
    drive.Eject();
    EXPECT_EQ(drive.Unmount(false), AERROR::FS_INVALID_LETTER);

    files["sub/"];
    EXPECT_TRUE(server->Content() == files);
    EXPECT_THAT(drive.Journal(), IsEmpty());
    EXPECT_FALSE(Exists(drive.path()));
    server->Remove("sub");
  }
  EXPECT_EQ(drive.events().Of(Event::kUnmounted).size(), 2u);
}

TEST_P(Unmounting, AnEjectKeepsWhatASlowServerDidNotTakeInTime) {
  server->Delay(Op::kUpload, 100ms);
  Mount({.ini = "upload_drain_timeout=200"});
  const Tree files = WriteFiles(drive, 40);
  drive.Eject();
  drive.Unmount(false);

  const Tree kept = drive.Kept();
  for (const auto& [name, content] : files) {
    const bool is_kept = kept.contains(name) && kept.at(name) == content;
    EXPECT_TRUE(is_kept || server->ContentOf(name) == content) << name;
  }
}

TEST_P(Unmounting, AnUploadThatMovesOutlastsTheSessionAndOneThatDoesNotIsKept) {
  server->SetWritesInPlace(true);
  server->Put("doc", "the old version");
  // The upload runs for longer than an unmount waits otherwise.
  Mount({.ini = "upload_drain_timeout=300\nupload_cancel_timeout=2000"});
  auto upload = server->Hold(Op::kUpload, "doc");
  const std::string content = RandomBytes(300'000, 1);
  WriteFile(drive / "doc", content);
  ASSERT_TRUE(upload->WaitForArrival());
  auto ended = std::async(std::launch::async, [&] { return drive.EndSession(); });
  EXPECT_TRUE(Eventually([&] { return !platform::IsMounted(drive.path()); }));
  EXPECT_EQ(ended.wait_for(1s), std::future_status::timeout);
  upload->Open();
  EXPECT_EQ(ended.get(), AERROR::SUCCESS);
  EXPECT_TRUE(server->Content() == (Tree{{"doc", content}}));
  EXPECT_THAT(drive.Journal(), IsEmpty());

  Mount({.ini = "upload_cancel_timeout=300"});
  upload = server->Hold(Op::kUpload);
  WriteFile(drive / "late", "stuck");
  ASSERT_TRUE(upload->WaitForArrival());
  EXPECT_EQ(drive.EndSession(), AERROR::SUCCESS);
  EXPECT_EQ(drive.Kept()["late"], "stuck");
}

TEST_P(Unmounting, AFileCutOffInTheMiddleOfItsWritingIsKeptAndNotSent) {
  server->Put("doc", "the old version");
  for (const bool force : {true, false}) {
    Mount();
    const OpenFile file(drive / "doc", O_WRONLY | O_TRUNC);
    const std::string part = RandomBytes(300'000, force);
    file.Write(part);
    ASSERT_EQ(drive.Unmount(force), AERROR::SUCCESS);

    EXPECT_LT(write(file.fd(), "more", 4), 0);
    EXPECT_EQ(server->ContentOf("doc"), "the old version");
    EXPECT_TRUE(drive.Kept() == (Tree{{"doc", part}}));
  }
}

using UnmountingOnce = DriveTest;
INSTANTIATE_FOR_KINDS(UnmountingOnce, kRealIds);

// A program on the drive that the test doesn't wait for.
class Program {
 public:
  Program(const Drive& drive, const std::string& command)
      : pid_(platform::Spawn("bash",
                             {"-c", "cd '" + drive.path() + "'; exec 2>&-; exec " + command})) {}
  ~Program() {
    if (pid_ > 0) kill(pid_, SIGKILL);
  }

  void Signal(int signal) const { kill(pid_, signal); }
  // Its wait status; -1 when it doesn't end.
  int Wait() {
    int status = -1;
    if (Eventually([&] { return waitpid(pid_, &status, WNOHANG) == pid_; })) pid_ = 0;
    return status;
  }

 private:
  pid_t pid_;
};

TEST_P(UnmountingOnce, AFileLeftOpenLongAfterItsLastWriteIsSentAsIfClosed) {
  Mount();
  const OpenFile file(drive / "notes", O_WRONLY | O_CREAT);
  file.Write("written a while ago");
  std::this_thread::sleep_for(2100ms);
  ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  EXPECT_EQ(server->Content(), (Tree{{"notes", "written a while ago"}}));
  EXPECT_THAT(drive.Journal(), IsEmpty());
}

TEST_P(UnmountingOnce, WhatWasWrittenThroughAMemoryMapIsNotLost) {
  constexpr size_t kSize = 8'000'000;
  server->Put("db", std::string(kSize, 'o'));
  Mount();
  const TempDir signals;
  Program program(drive, R"(python3 -Ic "
import mmap, os, sys, time
pages = mmap.mmap(os.open('db', os.O_RDWR), 0)
pages[:] = b'n' * len(pages)
open(sys.argv[1], 'w').close()
time.sleep(100)
" )" + signals / "written");
  ASSERT_TRUE(Eventually([&] { return Exists(signals / "written"); }));
  ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  EXPECT_TRUE(drive.Kept() == (Tree{{"db", std::string(kSize, 'n')}}));
}

TEST_P(UnmountingOnce, ForceFreesEveryProgramThatWaitsForAHungServer) {
  server->Put("unread", "x");
  server->Put("unlisted/f", "x");
  Mount();
  EXPECT_THAT(Names(drive.path()), testing::SizeIs(2));
  const auto read = server->Hold(Op::kRead), make = server->Hold(Op::kMakeDir);
  const auto list = server->Hold(Op::kList), upload = server->Hold(Op::kUpload);
  WriteFile(drive / "unsent", "only here");
  WriteFile(drive / "local.tmp", "never sent");
  ASSERT_TRUE(upload->WaitForArrival());
  Program programs[] = {{drive, "cat unread"}, {drive, "ls unlisted/none"}};
  ASSERT_TRUE(read->WaitForArrival());
  Program maker(drive, "mkdir new");
  ASSERT_TRUE(make->WaitForArrival());

  auto unmounted = std::async(std::launch::async, [&] { return drive.Unmount(true); });
  for (Program& program : programs) EXPECT_GT(program.Wait(), 0);
  EXPECT_GT(maker.Wait(), 0);
  EXPECT_TRUE(Eventually([&] { return !platform::IsMounted(drive.path()); }));
  // The files are safe before the stuck call returns, which it may never do.
  const Tree unsent = {{"local.tmp", "never sent"}, {"unsent", "only here"}};
  EXPECT_TRUE(Eventually([&] { return drive.Kept() == unsent; }));
  server->Heal();
  EXPECT_EQ(unmounted.get(), AERROR::SUCCESS);
}

// A connector that is told so gives its questions a few seconds more.
TEST_P(UnmountingOnce, ForceDoesNotLetASilentServersQuestionsTakeTheirTime) {
  Mount();
  const auto answer = server->HoldAnswer(Op::kUpload, "f", 1);
  WriteFile(drive / "f", "content");
  ASSERT_TRUE(answer->WaitForArrival());
  const auto begun = std::chrono::steady_clock::now();
  auto unmounted = std::async(std::launch::async, [&] { return drive.Unmount(true); });
  EXPECT_TRUE(Eventually([&] { return server->Option("unmounting") == "on"; }));
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 10s);
  answer->Fail(AERROR::TIMEDOUT);
  EXPECT_EQ(unmounted.get(), AERROR::SUCCESS);
  EXPECT_EQ(drive.Kept(), (Tree{{"f", "content"}}));
}

TEST_P(UnmountingOnce, AProgramThatWaitsForTheServerCanBeEnded) {
  Mount();
  for (const int signal : {SIGKILL, SIGTERM}) {
    const std::string folder = std::to_string(signal);
    server->Put(folder + "/f", "x");
    const auto list = server->Hold(Op::kList, folder);
    ASSERT_EQ(drive->ExistsPath(folder.c_str()), AERROR::SUCCESS);
    Program program(drive, "stat " + folder + "/f");
    ASSERT_TRUE(list->WaitForArrival());
    program.Signal(signal);
    EXPECT_EQ(program.Wait(), signal);
  }
}

TEST_P(UnmountingOnce, AChangeGoesOnWithoutItsProgramAndSparesWhatIsWrittenMeanwhile) {
  server->Put("doc", "old");
  server->Put("a", "moved");
  Mount();
  const std::tuple<Op, const char*, const char*> changes[] = {
      {Op::kDelete, "rm doc", "doc"}, {Op::kMove, "mv a b", "a"}, {Op::kMakeDir, "mkdir d", "d/f"}};
  for (const auto& [op, command, written] : changes) {
    const auto call = server->Hold(op);
    Program program(drive, command);
    ASSERT_TRUE(call->WaitForArrival());
    program.Signal(SIGINT);
    EXPECT_EQ(program.Wait(), SIGINT) << command;

    std::jthread server_returns([&] {
      std::this_thread::sleep_for(100ms);  // For the write to get ahead, if it can.
      call->Open();
    });
    Sh(std::string("mkdir -p $(dirname ") + written + "); echo -n new > " + written);
    ASSERT_TRUE(drive.Settle());
  }
  EXPECT_EQ(server->Content(),
            (Tree{{"a", "new"}, {"b", "moved"}, {"d/", ""}, {"d/f", "new"}, {"doc", "new"}}));
}

TEST_P(UnmountingOnce, AChangeWithoutItsProgramHoldsUpOnlyItsOwnFolder) {
  server->Put("p/stuck", "x");
  server->Put("q/f", "x");
  Mount();
  const auto call = server->Hold(Op::kDelete);
  Program program(drive, "rm p/stuck");
  ASSERT_TRUE(call->WaitForArrival());
  program.Signal(SIGINT);
  EXPECT_EQ(program.Wait(), SIGINT);
  auto saving = std::async(std::launch::async, [&] { Sh("echo -n new > q/f; mkdir q/d r"); });
  EXPECT_EQ(saving.wait_for(10s), std::future_status::ready);
  call->Open();
}

// Another signal makes the kernel ask whether the program still waits.
TEST_P(UnmountingOnce, ASignalThatAProgramBlocksEndsNoCall) {
  server->Put("doc", "x");
  Mount();
  const auto call = server->Hold(Op::kDelete);
  Program program(drive,
                  "perl -MPOSIX -e '"
                  "sigprocmask(SIG_BLOCK, POSIX::SigSet->new(SIGINT));"
                  "$SIG{USR1} = sub {}; exit(unlink(\"doc\") ? 0 : 1)'");
  ASSERT_TRUE(call->WaitForArrival());
  program.Signal(SIGINT);
  program.Signal(SIGUSR1);
  std::this_thread::sleep_for(500ms);
  call->Open();
  EXPECT_EQ(program.Wait(), 0);
}

TEST_P(UnmountingOnce, WhatARenameMovedWithoutItsProgramIsNotReachedByTheOldName) {
  server->Put("a", "moved");
  server->Put("p/f", "moved");
  Mount();
  for (const auto& [command, file] : {std::pair{"mv a b", "a"}, {"mv p q", "p/f"}}) {
    const auto call = server->Hold(Op::kMove);
    Program program(drive, command);
    ASSERT_TRUE(call->WaitForArrival());
    program.Signal(SIGINT);
    EXPECT_EQ(program.Wait(), SIGINT) << command;
    Sh(std::string("stat ") + file);  // So that the kernel knows the old name for a second.
    call->Open();
    Sh("touch after");  // This waits for the rename's end.
    const platform::UniqueFd late(open((drive / file).c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644));
    EXPECT_EQ(late ? 0 : errno, file == std::string("a") ? 0 : ENOENT);
    if (late) {
      EXPECT_EQ(write(late.get(), "new", 3), 3);
    }
  }
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"a", "new"}, {"after", ""}, {"b", "moved"}, {"q/", ""}, {"q/f", "moved"}}));
}

TEST_P(UnmountingOnce, ANameThatARenameTakesWithoutItsProgramIsBusy) {
  server->Put("a", "moved");
  server->Put("c", "c");
  Mount();
  const auto call = server->Hold(Op::kMove, "a");
  Program program(drive, "mv a b");
  ASSERT_TRUE(call->WaitForArrival());
  program.Signal(SIGINT);
  EXPECT_EQ(program.Wait(), SIGINT);
  // `ls` still shows a, and no b. Carried out later, these would destroy what was a.
  Sh("test -e a; ! test -e b; ! echo new > b; ! mv c b");
  call->Open();
  Sh("mkdir after; rmdir after");  // This waits for the rename's end.
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"b", "moved"}, {"c", "c"}}));
}

TEST_P(UnmountingOnce, ATimersSignalDoesNotFailAWaitingProgram) {
  server->Put("a/f", "x");
  const auto list = server->Hold(Op::kList, "a");
  Mount();
  Program program(drive, R"(python3 -Ic "
import ctypes, signal
signal.signal(signal.SIGALRM, lambda *_: None)
signal.setitimer(signal.ITIMER_REAL, 0.01, 0.01)
result = ctypes.CDLL(None).access(b'a/f', 0)
signal.setitimer(signal.ITIMER_REAL, 0)
exit(result)
")");
  ASSERT_TRUE(list->WaitForArrival());
  std::this_thread::sleep_for(200ms);  // For some of the signals to arrive.
  list->Open();
  EXPECT_EQ(program.Wait(), 0);
}

TEST_P(UnmountingOnce, AnAbortedConnectionEndsTheMountLikeAnEject) {
  Mount();
  const OpenFile file(drive / "f", O_WRONLY | O_CREAT);
  file.Write("content");
  ASSERT_EQ(platform::AbortFuseConnection(platform::FindMount(drive.path()).value()), 0);
  ASSERT_TRUE(Eventually([&] { return !drive.events().Of(Event::kUnmounted).empty(); }));
  EXPECT_FALSE(platform::IsMounted(drive.path()));
  EXPECT_EQ(server->Content(), (Tree{{"f", "content"}}));
}

TEST_P(UnmountingOnce, ALazilyDetachedVolumeCanStillBeForcedOff) {
  Mount();
  const OpenFile file(drive / "f", O_WRONLY | O_CREAT);
  file.Write("content");
  ASSERT_EQ(Shell("umount --lazy '" + drive.path() + "'").status, 0);
  EXPECT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_EQ(drive.Kept(), (Tree{{"f", "content"}}));
}

}  // namespace
}  // namespace test
