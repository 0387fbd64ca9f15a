// Drives come and go by request.
#include <fcntl.h>

#include <cstdlib>
#include <filesystem>

#include "common/path.h"
#include "common/places.h"
#include "platform/mounts.h"
#include "platform/unique_fd.h"
#include "tests/system/service_test.h"

namespace test {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using Mounting = ServiceTest;

TEST_F(Mounting, ALocalFolderIsMountedUsedAndUnmounted) {
  WriteFile(source_ / "Files/old.txt", "was here");
  const Drive drive = service_.Mount(LocalDrive("Files"));
  EXPECT_EQ(ReadFile(drive / "old.txt"), "was here");
  ExpectServes(drive);
  service_.Unmount(drive);
  EXPECT_EQ(Service::Leftovers(), "") << "the reply must come last";

  AwaitStep("disconnected", drive);
  std::vector<std::string> steps;
  for (const JsonObject& event : service_.Events()) {
    if (event.TextAt("data/method").find("connect") != std::string::npos) {
      steps.push_back(event["data"].ToText());
    }
  }
  ASSERT_GE(steps.size(), 4u);
  steps.erase(steps.begin() + 2, steps.end() - 2);  // Tries that the upload has turned down.
  EXPECT_THAT(
      steps,
      ElementsAre(
          R"({"method":"connect","name":"Files"})",
          R"({"drive":"/Volumes/Files_root","method":"connected","name":"Files","ret_code":0})",
          R"({"drive":"/Volumes/Files_root","method":"try_to_disconnect"})",
          R"({"drive":"/Volumes/Files_root","method":"disconnected"})"));
  service_.AwaitEvent(
      JsonOf({{"invoked_by", "unmount"}, {"data", drive.request()["protocol_info"]}}));
}

TEST_F(Mounting, AWebDavServerIsMountedWholeOrFromAFolderAndReadOnly) {
  ApacheStorage apache;
  WriteFile(apache.folder() / "docs/a.txt", "inside");
  const Drive whole = service_.Mount(Drive("Work", apache.Drive()));
  const Drive docs = service_.Mount(Drive("Docs", apache.Drive())
                                        .With("mount_info", "remote_root", "/docs")
                                        .With("mount_info", "read_only", true));
  ExpectServes(whole, apache.folder());
  EXPECT_EQ(ReadFile(docs / "a.txt"), "inside");
  EXPECT_THAT(Shell("touch " + docs / "new").output, HasSubstr("Read-only"));
  service_.Unmount(whole);
  service_.Unmount(docs);
  ExpectNothingLeft();
}

TEST_F(Mounting, AFailedMountTellsWhyAndLeavesNothing) {
  const Server server(ServerKind::kApache);
  const Drive good = LocalDrive("Good");
  WriteFile(source_ / "file", "");
  const std::pair<Drive, int> cases[] = {
      {Drive("Denied", WebDavDrive(server.Url("http"), "wrong")), ret_code::kFailed},
      {Drive("Nobody", WebDavDrive("http://127.0.0.1:1/")), ret_code::kConnectFailed},
      {Drive("NoFolder", WebDavDrive(server.Url("http") + "/missing/")), ret_code::kPathNotFound},
      {Drive("Unknown", DriveSpec{.type = "floppy"}), ret_code::kUnknownType},
      {Drive("NotShipped", DriveSpec{.type = "hubic"}), ret_code::kConnectorMissing},
      {good.With("mount_info", "name", ".."), ret_code::kCacheUnusable},
      {good.With("mount_info", "name", "a/../.."), ret_code::kCacheUnusable},
      {good.With("mount_info", "name", ""), ret_code::kCacheUnusable},
      {good.With("cache_info", "path", source_ / "file"), ret_code::kCacheUnusable},
      {good.With("cache_info", "path", good / "cache"), ret_code::kCacheUnusable},
      {good.With("mount_info", "use_dbfs", true), ret_code::kBadArgument},
      {good.With("mount_info", "osx_mount_path", ""), ret_code::kBadArgument},
      {good.With("mount_info", "osx_mount_path", "/no/such/place"), ret_code::kMountFailed},
      {good.With("mount_info", "use_fileprovider", true), ret_code::kMountFailed},
      {good.With("mount_info", "read_only", "yes"), ret_code::kException},
      {good.With("mount_info", "remote_path", JsonObject("[1]")), ret_code::kConnectFailed},
      {good.With("mount_info", "remote_root", JsonObject("[1]")), ret_code::kException},
  };
  for (const auto& [drive, code] : cases) {
    SCOPED_TRACE(drive.request().ToText());
    ASSERT_EQ(service_.Connect(drive), code);
    service_.AwaitFsEvent(JsonOf({{"method", "connected"}, {"drive", ""}, {"ret_code", code}}));
    EXPECT_EQ(Service::Leftovers(), "");
  }
  EXPECT_EQ(service_.Ask(JsonOf({{"cmd", "connect"}, {"mount_info", 7}})), ret_code::kException);
  ExpectNothingLeft();
}

TEST_F(Mounting, AProgramWithAnOpenFileCanStartAnother) {
  const Drive drive = service_.Mount(LocalDrive("Files"));
  const platform::UniqueFd file(
      open((drive / "a.txt").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  ASSERT_TRUE(file);
  // The kernel closes the new process's copy in the midst of its exec, and waits for our answer.
  EXPECT_EQ(std::system("true"), 0);
}

TEST(ConnectorLibrary, OneThatIsAlteredOrMissingIsNotLoaded) {
  const TempDir folder;
  const fs::path copy = folder / "Tessara3.app/Contents";
  fs::create_directories(copy);
  const std::string library = copy / "Frameworks/libstore_localdisk.4.dylib";
  ASSERT_EQ(Shell("cd '" + BundlePath("") + "'; cp -r --parents Helpers/ts3svc Resources " +
                  "Frameworks/lib{filesystem,cache,taskq,store_localdisk}.* " + copy.native())
                .status,
            0);
  Service service(copy / "Helpers/ts3svc");
  const Drive drive("Files", folder.path());
  service.Unmount(service.Mount(drive));

  WriteFile(library, ReadFile(library) + "x");
  EXPECT_EQ(service.Connect(drive), ret_code::kConnectorMissing);
  fs::remove(library);
  EXPECT_EQ(service.Connect(drive), ret_code::kConnectorMissing);
}

TEST_F(Mounting, TheSameDriveAgainReplacesTheFirst) {
  const Drive drive = service_.Mount(LocalDrive("Files").With("protocol_info", "drive_id", "7"));
  const pid_t first = drive.Child();
  service_.Mount(drive.With("protocol_info", "drive_id", "007"));
  EXPECT_NE(drive.Child(), first);
  EXPECT_EQ(CountDrives(), 1);
  ExpectServes(drive);
  service_.Unmount(drive);
  ExpectNothingLeft();
}

TEST_F(Mounting, TheSameDriveAgainEndsAMountThatIsUnderWay) {
  ApacheStorage apache;
  const Drive stuck = Drive("Files", apache.Drive()).With("protocol_info", "drive_id", "7");
  apache.Freeze();
  auto first = std::async([&] { return service_.Connect(stuck); });
  stuck.Child();
  EXPECT_EQ(
      service_.Request(JsonOf({{"cmd", "get_connected_drive_list"}}))["mounts"][0].TextAt("state"),
      "mounting");

  const Drive drive = service_.Mount(LocalDrive("Files").With("protocol_info", "drive_id", "7"));
  EXPECT_EQ(first.get(), ret_code::kNoSession);
  apache.Thaw();
  ExpectServes(drive);
  service_.Unmount(drive);
  ExpectNothingLeft();
}

TEST_F(Mounting, TheServicesEndDoesNotWaitForAMountThatIsUnderWay) {
  ApacheStorage apache;
  const Drive stuck("Files", apache.Drive());
  apache.Freeze();
  auto connect = std::async([&] { return service_.Connect(stuck); });
  stuck.Child();
  service_.Stop(SIGTERM);
  EXPECT_TRUE(Eventually([&] { return stuck.Children().empty(); }, 10s));
  EXPECT_NE(connect.get(), ret_code::kSuccess);
}

TEST_F(Mounting, OfFourRequestsAtOnceForOneDriveOneMountRemains) {
  const Drive drive = service_.Mount(LocalDrive("Files"));
  for (int round = 0; round < 3; ++round) {
    std::vector<std::future<int>> requests;
    for (int i = 0; i < 4; ++i)
      requests.push_back(std::async([&] { return service_.Connect(drive); }));
    for (auto& request : requests) {
      EXPECT_THAT(request.get(), testing::AnyOf(ret_code::kSuccess, ret_code::kNoSession));
    }
    EXPECT_EQ(CountDrives(), 1);
    ExpectServes(drive);
  }
  service_.Unmount(drive);
  ExpectNothingLeft();
}

TEST_F(Mounting, DrivesWhoseIdsAreNoNumbersAreNotTheSame) {
  int number = 0;
  for (const char* id : {"a_local", "b_local", "", "", "0"}) {
    service_.Mount(LocalDrive(std::to_string(++number)).With("protocol_info", "drive_id", id));
  }
  EXPECT_EQ(CountDrives(), 5);
}

TEST_F(Mounting, ASecondDriveOnOneMountPathIsRefusedAndTheFirstGoesOn) {
  const Drive first = service_.Mount(LocalDrive("First"));
  EXPECT_EQ(
      service_.Connect(LocalDrive("Second").With("mount_info", "osx_mount_path", first.path())),
      ret_code::kAlreadyMounted);
  ExpectServes(first);
  service_.Unmount(first);
  ExpectNothingLeft();
}

TEST_F(Mounting, AMountPathIsTakenAsSoonAsADriveIsOnItsWayThere) {
  ApacheStorage apache;
  const Drive first("First", apache.Drive());
  apache.Freeze();
  auto connect = std::async(std::launch::async, [&] { return service_.Connect(first); });
  first.Child();
  EXPECT_EQ(
      service_.Connect(LocalDrive("Second").With("mount_info", "osx_mount_path", first.path())),
      ret_code::kAlreadyMounted);
  apache.Thaw();
  ASSERT_EQ(connect.get(), ret_code::kSuccess);
  ExpectServes(first, apache.folder());
}

TEST_F(Mounting, TwoDrivesOfOneNameKeepTheirCachesApart) {
  ApacheStorage apache;
  const Drive first = service_.Mount(Drive("Twin", apache.Drive()));
  const std::string content = RandomBytes(200'000);
  service_.WriteUnsent(apache, first / "unsent", content);
  ExpectServes(
      service_.Mount(LocalDrive("Twin").With("mount_info", "osx_mount_path", "/Volumes/2")));
  EXPECT_THAT(KeptCopies("unsent"), testing::IsEmpty());
  apache.Thaw();
  service_.Unmount(first);
  EXPECT_TRUE(ReadFile(apache.folder() / "unsent") == content);
}

TEST_F(Mounting, AChosenCacheFolderKeepsTheUsersFolderOfTheDrivesName) {
  WriteFile(source_ / "Documents/Work/thesis.txt", "years of work");
  const Drive drive = LocalDrive("Work").With("cache_info", "path", source_ / "Documents");
  for (int round = 0; round < 2; ++round) {
    ExpectServes(service_.Mount(drive));
    service_.Unmount(drive);
  }
  EXPECT_EQ(Shell("ls -A " + source_ / "Documents/Work").output, "thesis.txt\n");
  EXPECT_TRUE(Exists(source_ / "Documents/Work.tscache"));
}

using Unmounting = ServiceTest;

TEST_F(Unmounting, APathNamesOnlyTheDriveThatHoldsIt) {
  const Drive drive = service_.Mount(LocalDrive("Drive"));
  const auto at = [&](const std::string& path) {
    return drive.With("mount_info", "osx_mount_path", path);
  };
  EXPECT_EQ(service_.Disconnect(at(drive.path() + "2")), ret_code::kNoSession);
  EXPECT_EQ(service_.Disconnect(at("")), ret_code::kNoSession);
  EXPECT_TRUE(drive.IsMounted());
  EXPECT_EQ(service_.Disconnect(at(drive / "folder/file")), ret_code::kSuccess);
  ExpectNothingLeft();
}

TEST_F(Unmounting, ARunningUploadRefusesItAndForceKeepsTheFile) {
  ApacheStorage apache;
  const Drive drive = service_.Mount(Drive("Work", apache.Drive()));
  const std::string content = RandomBytes(300'000);
  service_.WriteUnsent(apache, drive / "report.doc", content);

  EXPECT_EQ(service_.Disconnect(drive), ret_code::kUploadsRunning);
  AwaitStep("failed_to_disconnect", drive);
  EXPECT_TRUE(ReadFile(drive / "report.doc") == content);

  auto forced = std::async([&] { return service_.Disconnect(drive, /*force=*/true); });
  ThawOnceKept(apache, "report.doc");
  EXPECT_EQ(forced.get(), ret_code::kSuccess);
  EXPECT_TRUE(KeptCopies("report.doc") == std::vector{content});
  EXPECT_THAT(KeptCopies("kept.jsonl"), ElementsAre(HasSubstr("report.doc")));
  ExpectNothingLeft();
}

TEST_F(Unmounting, ForceTakesAFileFromItsWriterAndKeepsWhatWasWritten) {
  const Drive drive = service_.Mount(LocalDrive("Files"));
  const platform::UniqueFd file(open((drive / "open.txt").c_str(), O_WRONLY | O_CREAT, 0644));
  ASSERT_EQ(write(file.get(), "so far", 6), 6);
  EXPECT_EQ(service_.Disconnect(drive, /*force=*/true), ret_code::kSuccess);
  EXPECT_EQ(write(file.get(), "more", 4), -1);
  EXPECT_THAT(KeptCopies("open.txt"), ElementsAre("so far"));
  ExpectNothingLeft();
}

TEST_F(Unmounting, TwoDrivesOfOneNameThatGoTogetherKeepAllTheirFiles) {
  constexpr int kFiles = 20;
  std::vector<platform::UniqueFd> being_written;
  std::vector<std::string> contents, kept;
  for (const char* path : {"/Volumes/First", "/Volumes/Second"}) {
    const Drive drive =
        service_.Mount(Drive("Twin", source_.path()).With("mount_info", "osx_mount_path", path));
    for (int i = 0; i < kFiles; ++i) {
      const std::string content = contents.emplace_back(RandomBytes(300'000));
      const int file = open((drive / std::to_string(i)).c_str(), O_WRONLY | O_CREAT, 0644);
      being_written.emplace_back(file);
      ASSERT_EQ(write(file, content.data(), content.size()), std::ssize(content));
    }
  }
  service_.Ask(JsonOf({{"cmd", "disconnect_all"}, {"force", true}}));
  for (int i = 0; i < kFiles; ++i) {
    std::ranges::move(KeptCopies(std::to_string(i)), std::back_inserter(kept));
  }
  EXPECT_EQ(kept.size(), contents.size());
  EXPECT_TRUE(std::ranges::is_permutation(kept, contents));
}

TEST_F(Unmounting, AllDrivesGoSideBySideAndOneThatRefusesOrHangsHoldsUpNoOther) {
  ApacheStorage apache;
  const Drive busy = service_.Mount(Drive("Busy", apache.Drive()));
  const Drive stuck = service_.Mount(LocalDrive("Stuck"));
  std::vector<Drive> others;
  for (const char* name : {"A", "B", "C"}) others.push_back(service_.Mount(LocalDrive(name)));
  service_.WriteUnsent(apache, busy / "file", "content");
  const pid_t stuck_child = stuck.Child();
  kill(stuck_child, SIGSTOP);

  auto all = std::async([&] { return service_.Ask(JsonOf({{"cmd", "disconnect_all"}})); });
  for (const Drive& drive : others) {
    EXPECT_EQ(AwaitStep("disconnected", drive).TextAt("state"), "disconnect_all");
    EXPECT_FALSE(drive.IsMounted());
  }
  AwaitStep("failed_to_disconnect", busy);
  kill(stuck_child, SIGCONT);
  EXPECT_EQ(all.get(), ret_code::kSuccess);
  EXPECT_EQ(CountDrives(), 1);
  EXPECT_TRUE(busy.IsMounted());
}

TEST_F(Unmounting, AnEjectedDriveEndsOnceItsUploadsHaveAndSparesTheNextVolumeThere) {
  ApacheStorage apache;
  const Drive ejected = service_.Mount(Drive("Files", apache.Drive()));
  service_.WriteUnsent(apache, ejected / "a", "content");
  ASSERT_EQ(Shell("umount '" + ejected.path() + "'").status, 0);
  ASSERT_TRUE(Eventually([&] { return !Exists(ejected.path()); }));
  const Drive next =
      service_.Mount(LocalDrive("Next").With("mount_info", "osx_mount_path", ejected.path()));
  EXPECT_EQ(CountDrives(), 2);

  apache.Thaw();
  EXPECT_EQ(AwaitStep("disconnected", ejected).TextAt("state"), "by_finder");
  EXPECT_EQ(ReadFile(apache.folder() / "a"), "content");
  EXPECT_EQ(CountDrives(), 1);
  EXPECT_THAT(ejected.Children(), testing::IsEmpty());
  ExpectServes(next);
  service_.Unmount(next);
  ExpectNothingLeft();
  AwaitStep("disconnected", next);
  const JsonObject end = JsonOf({{"data", JsonOf({{"method", "disconnected"}})}});
  EXPECT_EQ(service_.Events(end).size(), 2u);
}

}  // namespace
}  // namespace test
