// Processes die and hang at the worst moments; no file is lost and the service goes on.
#include <fcntl.h>

#include <fstream>
#include <future>

#include "common/places.h"
#include "platform/mounts.h"
#include "platform/unique_fd.h"
#include "tests/system/service_test.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using Crash = ServiceTest;

TEST_F(Crash, AKilledChildsVolumeGoesAndItsUnsentFileIsSavedByTheNextMount) {
  ApacheStorage apache;
  const Drive drive = service_.Mount(Drive("Work", apache.Drive()));
  const std::string content = RandomBytes(300'000);
  service_.WriteUnsent(apache, drive / "unsent.doc", content);

  kill(drive.Child(), SIGKILL);
  EXPECT_EQ(AwaitStep("disconnected", drive).TextAt("state"), "unexpected");
  EXPECT_FALSE(drive.IsMounted());
  EXPECT_EQ(CountDrives(), 0);

  apache.Thaw();
  ExpectServes(service_.Mount(drive), apache.folder());
  EXPECT_TRUE(KeptCopies("unsent.doc") == std::vector{content});
  service_.Unmount(drive);
  ExpectNothingLeft();
}

TEST_F(Crash, WhatAProgramSavesWhileTheDriveIsOffIsKeptAndTheDriveComesBack) {
  const Drive drive = service_.Mount(LocalDrive("Files"));
  kill(drive.Child(), SIGKILL);
  AwaitStep("disconnected", drive);
  WriteFile(drive / "docs/a.txt", "saved meanwhile");
  ASSERT_EQ(symlink("docs/a.txt", (drive / "link").c_str()), 0);
  ExpectServes(service_.Mount(drive));
  for (const char* name : {"a.txt", "link"}) {
    EXPECT_TRUE(Eventually([&] {
      return KeptCopies(name) == std::vector<std::string>{"saved meanwhile"};
    })) << name;
  }
  service_.Unmount(drive);
  ExpectNothingLeft();
}

TEST_F(Crash, WhatAProgramSavesWhileTheDriveIsBeingMountedIsNotHiddenBelowIt) {
  const Drive drive = LocalDrive("Files");
  auto program = std::async(std::launch::async, [&] {
    int file = -1;
    while (file < 0) file = open((drive / "a").c_str(), O_CREAT | O_WRONLY, 0644);
    return file;
  });
  service_.Mount(drive);
  {
    const platform::UniqueFd file(program.get());  // It takes its time.
    ASSERT_EQ(write(file.get(), "saved", 5), 5);
  }
  const std::string uploaded = source_ / "Files/a";  // The drive may have been the quicker one.
  EXPECT_TRUE(Eventually([&] {
    return KeptCopies("a") == std::vector<std::string>{"saved"} ||
           (Exists(uploaded) && ReadFile(uploaded) == "saved");
  }));
  service_.Unmount(drive);
  ExpectNothingLeft();
}

TEST_F(Crash, AFileThatIsStillBeingWrittenIsKeptWholeByALaterMount) {
  const Drive drive = service_.Mount(LocalDrive("Files"));
  kill(drive.Child(), SIGKILL);
  AwaitStep("disconnected", drive);
  {
    std::ofstream log(drive / "log.txt");
    log << "begun, " << std::flush;
    service_.Mount(drive);
    log << "ended";
  }
  service_.Unmount(drive);
  service_.Mount(drive);
  EXPECT_TRUE(
      Eventually([] { return KeptCopies("log.txt") == std::vector<std::string>{"begun, ended"}; }));
  service_.Unmount(drive);
  ExpectNothingLeft();
}

TEST_F(Crash, AnyLaterMountSavesTheUnsentFileUnderItsOwnDrivesName) {
  ApacheStorage apache;
  const TempDir other_root;
  const Drive drive =
      service_.Mount(Drive("Work", apache.Drive()).With("cache_info", "path", other_root.path()));
  service_.WriteUnsent(apache, drive / "unsent.doc", "content");
  kill(drive.Child(), SIGKILL);
  AwaitStep("disconnected", drive);
  service_.Mount(LocalDrive("Files"));
  const std::string kept = "cat '" + GetSettingsPath("Recovered") + "'/Work/*/unsent.doc";
  EXPECT_TRUE(Eventually([&] { return Shell(kept).output == "content"; }));
}

TEST_F(Crash, TheServiceClearsADeadVolumeThatNobodyElseRemoves) {
  const Drive drive = service_.Mount(LocalDrive("Files"));
  const auto kill_child = [&] {
    Shell("pkill -KILL -P " + std::to_string(drive.Child()) + "; pkill -KILL fusermount");
    kill(drive.Child(), SIGKILL);
  };
  kill_child();
  AwaitStep("disconnected", drive);
  EXPECT_FALSE(drive.IsMounted());

  service_.Mount(drive);
  kill(service_.pid(), SIGSTOP);
  kill_child();
  service_.Stop(SIGKILL);
  EXPECT_TRUE(drive.IsMounted());
  service_.Start();
  EXPECT_FALSE(drive.IsMounted());
}

TEST_F(Crash, ADeadChildsCleanUpSparesTheDriveThatIsMountedThereByNow) {
  ApacheStorage apache;
  const Drive old = service_.Mount(Drive("Old", apache.Drive()));
  service_.WriteUnsent(apache, old / "unsent", "content");
  ASSERT_EQ(Shell("umount '" + old.path() + "'").status, 0);
  ASSERT_TRUE(Eventually([&] { return !Exists(old.path()); }));
  const Drive next =
      service_.Mount(LocalDrive("Next").With("mount_info", "osx_mount_path", old.path()));
  kill(old.Child(), SIGKILL);
  EXPECT_EQ(AwaitStep("disconnected", old).TextAt("state"), "unexpected");
  ExpectServes(next);
}

// The new volume gets the old one's device number, while the old child still waits for its server.
TEST_F(Crash, ALateUnmountSparesTheDriveThatIsMountedThereByNow) {
  ApacheStorage apache;
  const Drive old = service_.Mount(Drive("Old", apache.Drive()));
  WriteFile(old / "a", "a");
  service_.AwaitUpload(old / "a");
  apache.Freeze();
  auto stuck = std::async(std::launch::async, [&] { return mkdir((old / "new").c_str(), 0755); });
  ASSERT_EQ(stuck.wait_for(500ms), std::future_status::timeout);
  ASSERT_EQ(platform::Unmount(old.path(), /*force=*/true), 0);
  stuck.wait();
  const Drive next =
      service_.Mount(LocalDrive("Next").With("mount_info", "osx_mount_path", old.path()));

  const Drive moved = old.With("mount_info", "osx_mount_path", "/Volumes/Elsewhere");
  auto remount = std::async(std::launch::async, [&] { return service_.Connect(moved); });
  AwaitStep("try_to_disconnect", old);
  EXPECT_EQ(remount.wait_for(1500ms), std::future_status::timeout);
  apache.Thaw();
  EXPECT_EQ(remount.get(), ret_code::kSuccess);
  ASSERT_TRUE(next.IsMounted());
  ExpectServes(next);
}

TEST_F(Crash, AChildKilledWhileItIsBeingUnmountedBlocksNothing) {
  const Drive drive = service_.Mount(LocalDrive("Files"));
  const pid_t child = drive.Child();
  kill(child, SIGSTOP);
  auto disconnect = std::async([&] { return service_.Disconnect(drive); });
  AwaitStep("try_to_disconnect", drive);
  EXPECT_EQ(disconnect.wait_for(1s), std::future_status::timeout);
  for (int i = 0; i < 10; ++i) EXPECT_EQ(CountDrives(), 1);

  kill(child, SIGKILL);
  EXPECT_EQ(disconnect.get(), ret_code::kNoSession);
  AwaitStep("disconnected", drive);
  EXPECT_FALSE(drive.IsMounted());
  ExpectServes(service_.Mount(drive));
  EXPECT_EQ(service_.Events(JsonOf({{"data", JsonOf({{"method", "disconnected"}})}})).size(), 1u);
}

// Not every round meets the moments that matter: those in which it unmounts because its parent
// died.
TEST_F(Crash, ADriveKilledJustAfterItsParentHoldsUpNoProgramAndMountsAgain) {
  const Drive drive = LocalDrive("Files");
  for (int round = 0; round < 5; ++round) {
    service_.Mount(drive);
    const pid_t child = drive.Child();
    std::vector<std::ofstream> open_files;
    for (int i = 0; i < 200; ++i) {
      open_files.emplace_back(drive / std::to_string(i)) << "being written" << std::flush;
    }
    service_.Stop(SIGKILL);
    kill(child, SIGKILL);
    ASSERT_FALSE(platform::RunTool("stat", {"-f", drive.path()}, 20s).timed_out);
    service_.Start();
  }
}

TEST_F(Crash, AChildKilledWhileItMountsFailsTheRequest) {
  ApacheStorage apache;
  const Drive drive("Work", apache.Drive());
  apache.Freeze();
  auto connect = std::async([&] { return service_.Connect(drive); });
  kill(drive.Child(), SIGKILL);
  EXPECT_EQ(connect.get(), ret_code::kNoSession);
  ExpectNothingLeft();
}

TEST_F(Crash, WithoutTheirParentDrivesSaveUnsentFilesAndGoOff) {
  ApacheStorage apache;
  const Drive work = service_.Mount(Drive("Work", apache.Drive()));
  service_.Mount(LocalDrive("Files"));
  const std::string content = RandomBytes(300'000);
  service_.WriteUnsent(apache, work / "unsent.doc", content);

  service_.Stop(SIGKILL);
  ThawOnceKept(apache, "unsent.doc");
  EXPECT_TRUE(Eventually([] { return Service::Leftovers().empty(); })) << Service::Leftovers();
  EXPECT_TRUE(KeptCopies("unsent.doc") == std::vector{content});
}

TEST_F(Crash, ANewParentsMountWaitsForTheOldChildThatIsStillSaving) {
  ApacheStorage apache;
  const Drive work = service_.Mount(Drive("Work", apache.Drive()));
  const Drive files = service_.Mount(LocalDrive("Files"));
  const std::string content = RandomBytes(300'000);
  service_.WriteUnsent(apache, work / "unsent.doc", content);
  const pid_t slow_child = work.Child();
  kill(slow_child, SIGSTOP);

  service_.Stop(SIGKILL);
  service_.Start();
  ExpectServes(service_.Mount(files));
  auto remount = std::async([&] { return service_.Connect(work); });
  ASSERT_TRUE(Eventually([&] { return work.Children().size() == 2; }));
  EXPECT_EQ(remount.wait_for(1s), std::future_status::timeout);

  kill(slow_child, SIGCONT);
  ThawOnceKept(apache, "unsent.doc");
  EXPECT_EQ(remount.get(), ret_code::kSuccess);
  EXPECT_TRUE(KeptCopies("unsent.doc") == std::vector{content});
  ExpectServes(work, apache.folder());
  service_.Unmount(work);
  service_.Unmount(files);
  ExpectNothingLeft();
}

TEST_F(Crash, AShutdownThatEndsAllProcessesAtOnceSavesWhatIsStillBeingWritten) {
  const Drive drive = service_.Mount(LocalDrive("Files"));
  std::ofstream log(drive / "log.txt");
  log << "hours of work" << std::flush;
  kill(drive.Child(), SIGTERM);
  service_.Stop(SIGTERM);
  EXPECT_EQ(KeptCopies("log.txt"), std::vector<std::string>{"hours of work"});
}

TEST_F(Crash, SigtermLetsAnUploadFinishThatTheServerTakes) {
  ApacheStorage apache;
  const Drive work = service_.Mount(Drive("Work", apache.Drive()));
  const std::string content = RandomBytes(300'000);
  service_.WriteUnsent(apache, work / "unsent.doc", content);
  service_.Stop(SIGTERM);
  apache.Thaw();
  EXPECT_TRUE(Eventually([] { return Service::Leftovers().empty(); })) << Service::Leftovers();
  EXPECT_TRUE(ReadFile(apache.folder() / "unsent.doc") == content);
  EXPECT_TRUE(KeptCopies("unsent.doc").empty());
}

TEST_F(Crash, SigtermUnmountsAndWaitsOnlyFiveSecondsForAStuckDriveOrRequest) {
  ApacheStorage apache;
  const Drive stuck = service_.Mount(LocalDrive("Stuck"));
  const Drive first = service_.Mount(LocalDrive("A")), second = service_.Mount(LocalDrive("B"));
  const pid_t stuck_child = stuck.Child();
  kill(stuck_child, SIGSTOP);
  const Drive mounting("Work", apache.Drive());
  apache.Freeze();
  auto connect = std::async([&] { return service_.Connect(mounting); });
  mounting.Child();

  const auto start = Clock::now();
  service_.Stop(SIGTERM);
  // One wait for both; two in a row would take ten seconds.
  EXPECT_THAT(Clock::now() - start, testing::AllOf(testing::Ge(5s), testing::Lt(10s)));
  EXPECT_FALSE(first.IsMounted() || second.IsMounted());
  AwaitStep("disconnected", second);
  EXPECT_NE(connect.get(), ret_code::kSuccess);

  kill(stuck_child, SIGCONT);
  apache.Thaw();
  EXPECT_TRUE(Eventually([] { return Service::Leftovers().empty(); })) << Service::Leftovers();
}

}  // namespace
}  // namespace test
