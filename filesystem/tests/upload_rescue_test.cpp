// However a mount ends, what a program has closed is on the server or in the keep folder.
#include <dlfcn.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <mutex>
#include <utility>

#include "filesystem/tests/upload_fixture.h"
#include "platform/disk.h"
#include "platform/mounts.h"

namespace {
// Both a test's argument and a trigger: the `ftruncate` below applies to the whole test binary, so
// a cut to exactly 1234 bytes kills whichever process makes it, the test runner included.
constexpr off_t kLastLength = 1234;

// Guards `g_flushed`, as a mount may flush from several threads.
std::mutex g_flushed_mutex;
std::vector<std::string> g_flushed;

// Hands over the list and leaves an empty one, so each call covers only the flushes since the call
// before.
std::vector<std::string> TakeFlushedPaths() {
  std::lock_guard lock(g_flushed_mutex);
  return std::exchange(g_flushed, {});
}
}  // namespace

// A mount's process dies as soon as it has cut a file to that length.
extern "C" int ftruncate(int fd, off_t length) noexcept {
  // RTLD_NEXT finds the definition after this one, so the call reaches the C library and does not
  // recurse.
  static const auto cut = reinterpret_cast<decltype(&ftruncate)>(dlsym(RTLD_NEXT, "ftruncate64"));
  const int result = cut(fd, length);
  // SIGKILL cannot be caught, so no cleanup runs: the file is already cut, but the caller never
  // gets to record that or to answer the kernel.
  if (length == kLastLength) kill(getpid(), SIGKILL);
  return result;
}

// Notes which file is flushed, by the name it has at that moment, and then flushes it. A file that
// is renamed later is therefore listed under its temporary name.
extern "C" int fsync(int fd) {
  static const auto flush = reinterpret_cast<decltype(&fsync)>(dlsym(RTLD_NEXT, "fsync"));
  const std::string link = "/proc/self/fd/" + std::to_string(fd);
  // Held until the real flush returns, so flushes in this process run one at a time.
  std::lock_guard lock(g_flushed_mutex);
  g_flushed.push_back(std::filesystem::read_symlink(link));
  return flush(fd);
}

namespace test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

// Adds to the upload fixture a reader for the keep journal, a standard set of files, and a mount
// in a process of its own that can be killed without taking the test along.
class Rescue : public UploadTest {
 protected:
  // One text for each journal line of that event: its path and the value of `key`.
  std::vector<std::string> Journal(const std::string& event, const char* key) {
    std::vector<std::string> lines;
    for (const JsonObject& line : drive.Journal()) {
      if (line.TextAt("event") == event)
        lines.push_back(line.TextAt("path") + " " + line.TextAt(key));
    }
    return lines;
  }

  // Returns what it wrote, as the expected content. Seeds run from 0 to 5, because the size is
  // read before the new entry goes in. The folder `sub` gets no entry of its own.
  Tree WriteSixFiles() {
    Tree files;
    std::filesystem::create_directory(drive / "sub");
    for (const char* name : {"a", "b", "report..v2.doc", "sub/c", "sub/d", "sub/e"}) {
      const unsigned seed = files.size();
      WriteFile(drive / name, files[name] = Document(seed));
    }
    return files;
  }

  // Mounts the drive in another process, lets `use` work on it, and kills that process.
  void KillMountAfter(const std::function<void()>& use, const DriveOptions& options = {}) {
    const std::string ready = signals_ / "ready";
    // The child mounts through its own copy of the fixture, so the parent works on the drive only
    // through the file system, like any other program.
    const pid_t mounter = fork();
    if (mounter == 0) {
      Mount(options);
      // Written only once `Mount` has returned, so the parent cannot touch the path before the
      // drive is there.
      WriteFile(ready, "");
      // The child must not return, or it would run the rest of the test a second time.
      for (;;) pause();
    }
    ASSERT_TRUE(Eventually([&] { return Exists(ready); }));
    use();
    kill(mounter, SIGKILL);
    // Waits until the process is really gone, so the check below does not look at a mount that is
    // still being served.
    waitpid(mounter, nullptr, 0);
    // As the mount service does: now and then the system leaves a dead process's volume in place.
    ASSERT_TRUE(Eventually([&] {
      return !platform::FindMount(drive.path()) || platform::Unmount(drive.path(), true) == 0;
    }));
  }

 private:
  const TempDir signals_;
};
INSTANTIATE_FOR_KINDS(Rescue, kRealIds, kStoredPaths, kPathIds);

// With one upload slot and a held server, one file is on its way and five are queued. The count of
// 1 shows that the forced unmount kept those five without trying to send them.
TEST_P(Rescue, AForcedUnmountKeepsTheRunningUploadAndTheQueuedOnes) {
  const auto gate = server->Hold(Op::kUpload);
  Mount({.ini = "simultaneous_background_upload=1"});
  const Tree files = WriteSixFiles();
  // Without this wait the unmount could come before the first upload, and the count below would be
  // 0.
  ASSERT_TRUE(gate->WaitForArrival());
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_EQ(Summary(drive.Kept()), Summary(files));
  EXPECT_EQ(server->Count(Op::kUpload), 1);

  Mount();  // Finds nothing left to keep.
  EXPECT_EQ(Journal("kept", "file").size(), files.size());
  EXPECT_THAT(Journal("not_kept", "reason"), IsEmpty());
}

// While the upload is held, an unforced unmount is refused and the drive goes on working. Once the
// upload is through, the unmount succeeds and nothing needs keeping, so the journal stays empty.
TEST_P(Rescue, AnUnmountWithoutForceWaitsItsTurn) {
  Mount();
  const auto gate = WriteAndHold("a", Document(1));
  EXPECT_EQ(drive.Unmount(false), AERROR::FS_UNMOUNT_EXIST_UPLOADING);
  gate->Open();
  ExpectEverywhere({{"a", Document(1)}});
  EXPECT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  Mount();
  EXPECT_THAT(drive.Journal(), IsEmpty());
}

TEST_P(Rescue, AnEjectLetsQueuedUploadsFinish) {
  const auto gate = server->Hold(Op::kUpload);
  Mount({.ini = "simultaneous_background_upload=1"});
  Tree files = WriteSixFiles();
  drive.Eject();
  gate->Open();
  drive.Unmount(false);
  // Adds the folder with empty text, since the server's content lists folders too.
  files["sub/"];
  EXPECT_EQ(Summary(server->Content()), Summary(files));
  EXPECT_THAT(drive.Journal(), IsEmpty());
}

// Nobody opens the gate, so no upload can end well and all six files must turn up in the keep
// folder.
TEST_P(Rescue, AnEjectKeepsWhatASilentServerDoesNotTake) {
  server->Hold(Op::kUpload);
  Mount(Impatient());
  const Tree files = WriteSixFiles();
  drive.Eject();
  drive.Unmount(false);
  EXPECT_EQ(Summary(drive.Kept()), Summary(files));
}

TEST_P(Rescue, TheSessionsEndHurriesAnEjectThatWaitsForASilentServer) {
  server->Hold(Op::kUpload);
  Mount({.ini = "upload_cancel_timeout=300"});
  const Tree files = WriteSixFiles();
  drive.Eject();
  // The server never answers, so a quick return means that the session's end gave up on the
  // uploads and kept the files instead.
  const auto start = std::chrono::steady_clock::now();
  drive.EndSession();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
  EXPECT_EQ(Summary(drive.Kept()), Summary(files));
}

TEST_P(Rescue, AnEditOfAFileThatWasNeverReadIsKeptWhole) {
  std::string content = RandomBytes(6 << 20);
  server->Put("queued", content);
  server->Put("open", content);
  Mount({.ini = "simultaneous_background_upload=1"});
  // Takes the only upload slot, so `queued` cannot be sent before the unmount.
  WriteAndHold("busy", "x");
  // The temporary closes the file at the end of this statement, which queues its upload.
  // `still_open` below stays open past the unmount, so both states are covered.
  OpenFile(drive / "queued", O_WRONLY).Write("0123456789", 3 << 20);
  AwaitUploadings(2);
  const OpenFile still_open(drive / "open", O_WRONLY);
  still_open.Write("0123456789", 3 << 20);
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  // Only ten bytes from offset 3145728 on were written. The rest of the 6 MiB must come from the
  // server, as the program never read it.
  content.replace(3 << 20, 10, "0123456789");
  EXPECT_EQ(Summary(drive.Kept()),
            Summary({{"busy", "x"}, {"open", content}, {"queued", content}}));
}

// The server's versions stay, as only the program knows whether its text is whole.
TEST_P(Rescue, AnUnmountInTheMidstOfASaveAlsoKeepsTheOneBefore) {
  const std::function<AERROR()> ways[] = {[this] { return drive.Unmount(true); },
                                          [this] { return drive.Unmount(false); },
                                          [this] { return drive.EndSession(); }};
  // `begun` and `sent` got their first save through, while `unsent` still has the text from
  // before, as its one upload is refused.
  const Tree on_server = {{"begun", "saved"}, {"sent", "saved"}, {"unsent", "first"}};
  for (const auto& unmount : ways) {
    server->Put("unsent", "first");
    Mount();
    // The journal carries over from one round to the next, so lines are counted from here.
    const size_t kept_before = Journal("kept", "file").size();
    server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, 1, "unsent");
    for (const char* name : {"begun", "sent", "unsent"}) WriteFile(drive / name, "saved");
    ASSERT_TRUE(drive.Settle());
    const pid_t writer = fork();
    if (writer == 0) {
      // Left open with nothing written: this file is emptied but never closed, so the unmount has
      // no finished text of it to keep.
      open((drive / "begun").c_str(), O_WRONLY | O_TRUNC);
      for (const char* name : {"sent", "unsent"}) {
        // `fd` itself stays open, so the mount sees a flush for the duplicate's close but no
        // release.
        const int fd = open((drive / name).c_str(), O_WRONLY | O_TRUNC);
        if (write(fd, "half", 4) != 4) _exit(1);
        close(dup(fd));  // As each process does at its end that the program has started.
      }
      for (;;) pause();
    }
    // `unsent` is written last, so by now the writer is done with `begun` and `sent`.
    EXPECT_TRUE(Eventually([&] { return ReadFile(drive / "unsent") == "half"; }));
    EXPECT_EQ(unmount(), AERROR::SUCCESS);
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    EXPECT_EQ(server->Content(), on_server);
    EXPECT_EQ(drive.Kept(), Tree({{"sent", "half"}, {"unsent", "half"}}));
    Mount();
    const Tree kept = {{"sent", "half"}, {"unsent", "saved"}};
    EXPECT_TRUE(Eventually([&] { return drive.Kept() == kept; }));
    // Two lines come from the unmount, for the "half" texts, and one from the next start, for the
    // "saved" text of `unsent` that the server had refused.
    EXPECT_EQ(Journal("kept", "file").size(), kept_before + 3);
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    server->Clear();
  }
}

TEST_P(Rescue, WhatAFullDiskRefusesIsKeptAtTheNextStart) {
  const TempDir other_disk;
  // A file system of 1 MiB is too small for the document. Mounting it needs administrator rights.
  ASSERT_EQ(mount("tmpfs", other_disk.path().c_str(), "tmpfs", 0, "size=1m"), 0);
  const DriveOptions options = {.keep_root = other_disk.path()};
  Mount(options);
  WriteAndHold("a", Document(1));
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_THAT(Journal("not_kept", "reason"), Contains("/a no_space"));
  // Only folders and the journal may be there, so no partial copy is left that could pass for a
  // whole one.
  for (const auto& [path, content] : ReadTree(other_disk.path())) {
    EXPECT_TRUE(path.ends_with('/') || path.ends_with("kept.jsonl")) << path;
  }

  // A remount changes the limit in place and leaves the files on it alone.
  ASSERT_EQ(mount("tmpfs", other_disk.path().c_str(), "tmpfs", MS_REMOUNT, "size=1g"), 0);
  Mount(options);
  // Keeping may go on after `Mount` has returned, hence the wait.
  EXPECT_TRUE(Eventually([&] { return !Journal("kept", "how").empty(); }));
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"a", Document(1)}}));
  EXPECT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  umount2(other_disk.path().c_str(), MNT_DETACH);
}

// The disk takes the copy, as a clone needs no space, but not the journal's line.
TEST_P(Rescue, ACopyThatTheUserCouldNotBeToldOfIsToldOfAtTheNextStart) {
  const TempDir other_disk;
  // On tmpfs the root, each folder and each file take an inode, so space is plentiful but names
  // run out after the copy.
  const char* const room_for_one_file = "size=1g,nr_inodes=4";
  ASSERT_EQ(mount("tmpfs", other_disk.path().c_str(), "tmpfs", 0, room_for_one_file), 0);
  const DriveOptions options = {.keep_root = other_disk.path()};
  Mount(options);
  WriteAndHold("a", Document(1));
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_THAT(ReadTree(other_disk.path()),
              Contains(testing::Pair(testing::EndsWith("/a"), Document(1))));
  EXPECT_THAT(drive.Journal(), IsEmpty());

  ASSERT_EQ(mount("tmpfs", other_disk.path().c_str(), "tmpfs", MS_REMOUNT, "nr_inodes=99"), 0);
  Mount(options);
  EXPECT_TRUE(Eventually([&] { return !Journal("kept", "how").empty(); }));
  EXPECT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  umount2(other_disk.path().c_str(), MNT_DETACH);
}

TEST_P(Rescue, AKillRightAfterTheCloseLosesNothing) {
  server->Put("doc", "old");
  server->Put("dir/sent", "old");
  // Refused under both names, as the upload may come before or after the folder's rename.
  for (const char* path : {"dir/refused", "renamed/refused"}) {
    server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways, path);
  }
  server->Hold(Op::kUpload, "doc");
  server->Hold(Op::kUpload, "busy");
  KillMountAfter(
      [&] {
        // `busy` is held and blocks the single slot, so what is closed after it is still waiting
        // at the kill. `deleted` must not be kept, and `draft` must be kept under its new name.
        Sh("printf new > dir/sent; printf refused > dir/refused; mv dir renamed; printf x > busy");
        Sh("printf x > deleted; rm deleted; printf saved > draft; mv draft saved");
        WriteFile(drive / "doc", Document(1));
      },
      {.ini = "simultaneous_background_upload=1\nupload_retry_count=0"});

  server->Heal();
  Mount();
  Tree kept = drive.Kept();
  kept.erase("renamed/sent");  // Where its close had not been delivered by the time of the rename.
  EXPECT_EQ(Summary(kept), Summary({{"busy", "x"},
                                    {"doc", Document(1)},
                                    {"renamed/refused", "refused"},
                                    {"saved", "saved"}}));
  EXPECT_THAT(Journal("not_kept", "reason"), IsEmpty());
  // Nothing is left over that a later start would keep a second time.
  EXPECT_THAT(Names(drive.cache_folder() + "/unsent"), IsEmpty());
}

TEST_P(Rescue, AKillBeforeTheReleaseKeepsThatSaveAndTheUnsentOneBefore) {
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways);
  int fd = -1;
  KillMountAfter([&] {
    WriteFile(drive / "a", "saved");
    // This descriptor belongs to the test process and outlives the mount, so the mount dies having
    // seen the duplicate's close but no release.
    fd = open((drive / "a").c_str(), O_WRONLY | O_TRUNC);
    EXPECT_EQ(write(fd, "saved again", 11), 11);
    EXPECT_EQ(close(dup(fd)), 0);
  });
  close(fd);
  Mount();
  // Both texts are kept: "saved", which the server refused, as `a`, and "saved again" as `a (2)`.
  EXPECT_THAT(Journal("kept", "file"), ElementsAre("/a a", "/a a (2)"));
  EXPECT_EQ(drive.Kept(), Tree({{"a", "saved again"}}));
}

TEST_P(Rescue, AKillKeepsAnEditOfAFileThatWasNeverRead) {
  std::string content = RandomBytes(6 << 20);
  server->Put("a", content);
  server->Hold(Op::kUpload);
  KillMountAfter([&] { OpenFile(drive / "a", O_WRONLY).Write("0123456789", 1000); });
  server->Heal();
  Mount();
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"a", content.replace(1000, 10, "0123456789")}}));
}

TEST_P(Rescue, AKillInTheMiddleOfATruncationLosesNothing) {
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways);
  KillMountAfter([&] {
    WriteFile(drive / "a", Document(1));
    // The mount's process cuts its file through the `ftruncate` above and dies, so this call
    // fails. The test itself calls `truncate`, which is not replaced, and lives on.
    EXPECT_NE(truncate((drive / "a").c_str(), kLastLength), 0);
  });
  Mount();
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"a", Document(1).substr(0, kLastLength)}}));
}

TEST_P(Rescue, ACloseNeedsNoRoomForTheRecord) {
  server->Hold(Op::kUpload);
  Mount();
  const OpenFile file(drive / "a", O_WRONLY | O_CREAT);
  file.Write("content");
  platform::SetFreeSpaceForTest(0);
  EXPECT_EQ(close(dup(file.fd())), 0);
  // Put back before `file` closes for good and before later tests run.
  platform::SetFreeSpaceForTest(std::nullopt);
}

using InPlace = Rescue;
// The alias gives the same fixture another suite name, so these tests can run for fewer kinds.
INSTANTIATE_FOR_KINDS(InPlace, kStoredPaths);

TEST_P(InPlace, WhatIsToReplaceTheServersCopyIsFlushedFirst) {
  server->Put("doc", "old");
  server->SetWritesInPlace(true);
  Mount();
  const auto flushed_for = [&](const std::string& path) {
    // Drops what earlier steps flushed. The next call then returns what was flushed up to the
    // point where the upload is held.
    TakeFlushedPaths();
    WriteAndHold(path, Document(1));
    return TakeFlushedPaths();
  };
  // A new file has no copy on the server that a broken upload could ruin.
  EXPECT_THAT(flushed_for("new"), IsEmpty());
  // Flushing a file does not make its name durable, so the folder is flushed as well.
  EXPECT_THAT(flushed_for("doc"),
              testing::IsSupersetOf({testing::ContainsRegex("\\.data$"),
                                     testing::ContainsRegex("\\.json"),  // And what mkstemp adds.
                                     testing::ContainsRegex("/unsent$")}));
}

TEST_P(InPlace, AnUploadOutlivesItsCacheFolderAndNoneBeginsWithoutContent) {
  for (const char* name : {"sent", "waiting"}) server->Put(name, "old");
  for (int i = 0; i < 150; ++i) server->Put("many/" + std::to_string(i), "x");
  server->SetWritesInPlace(true);
  Mount({.ini = "simultaneous_background_upload=1"});
  const auto gate = WriteAndHold("sent", Document(1));
  WriteFile(drive / "waiting", Document(2));
  AwaitUploadings(2);
  Sh("cat many/* > /dev/null");  // More than the cache keeps open.
  // An open descriptor outlives its file's name, so the running upload can read on. `waiting` has
  // lost its content and must fail before it touches the server's "old".
  std::filesystem::remove_all(drive.cache_folder());
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(server->ContentOf("sent") == Document(1));
  EXPECT_EQ(server->ContentOf("waiting"), "old");
  EXPECT_THAT(EndsOf("waiting"), ElementsAre(AERROR::CACHE_READ_FAILED));
}

using QueuedAtUnmount = Rescue;
INSTANTIATE_FOR_KINDS(QueuedAtUnmount, kPathIds);

TEST_P(QueuedAtUnmount, DeletedFilesDoNotComeBack) {
  for (int i = 0; i < 200; ++i) server->Put(std::to_string(i), "x");
  const auto gate = server->Hold(Op::kDelete);
  // Spreads the 200 deletes out, so that many are still queued when the forced unmount begins.
  server->Delay(Op::kDelete, std::chrono::milliseconds(5));
  Mount();
  Sh("rm *");
  gate->Open();
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_THAT(server->Content(), IsEmpty());
}

TEST_P(QueuedAtUnmount, AnUploadThatWaitsForADeleteIsKeptAndHoldsNothingUp) {
  server->Put("a", "old");
  const auto gate = server->Hold(Op::kDelete);
  Mount(Impatient());
  EXPECT_EQ(Unlink("a"), 0);
  WriteFile(drive / "a", "new");
  AwaitUploadings(1);
  // The gate opens only after the unmounted event. An unmount that waited for the delete would
  // leave this check to time out and fail.
  std::jthread answer([&] {
    EXPECT_TRUE(Eventually([&] { return !drive.events().Of(Event::kUnmounted).empty(); }));
    gate->Open();
  });
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  EXPECT_EQ(drive.Kept(), (Tree{{"a", "new"}}));
  // An upload that no worker had taken yet is dropped without an event.
  EXPECT_THAT(EndsOf("a"), testing::Each(AERROR::UPLOAD_CANCELED));
}

TEST_P(QueuedAtUnmount, OnlyACutNewFileThatWasKeptIsTakenOffTheServer) {
  server->Put("overwritten", "old");
  server->SetWritesInPlace(true);
  Mount();
  WriteAndHold("cut", Document(1));
  WriteAndHold("overwritten", Document(2));
  WriteAndHold("unanswered", "all of it arrived");
  ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
  // The server writes in place, so a broken upload leaves a partial file. A new one is deleted,
  // one that replaced older text is only reported, and one that arrived whole stays. All three are
  // kept locally as well.
  EXPECT_THAT(
      Journal("server", "server"),
      testing::UnorderedElementsAre("/cut deleted", "/overwritten may_be_cut", "/unanswered left"));
  EXPECT_FALSE(server->ContentOf("cut"));
  EXPECT_EQ(server->ContentOf("unanswered"), "all of it arrived");
  EXPECT_EQ(drive.Kept().size(), 3u);
}

}  // namespace
}  // namespace test
