// The drives page with the real agent, service, account server and a WebDAV server.
#include <fcntl.h>
#include <gmock/gmock.h>

#include <QDir>
#include <QElapsedTimer>

#include "common/places.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "platform/mounts.h"
#include "platform/unique_fd.h"
#include "ui/drives/drives.h"
#include "ui/log/tests/log_capture.h"
#include "ui/tests/app_test.h"

namespace ui {
namespace {

using test::MountPathOf;

class DrivesSystem : public test::AppTest {
 protected:
  ~DrivesSystem() override {
    if (HasFailure()) std::cerr << log_.Text();
  }

  // Each gives the key of its row.
  QString Add(const std::string& name, const test::DriveSpec& storage) {
    return RowOf(system_.agent.AddDrive(Token(), test::StorageRecord(name, storage)));
  }
  QString Add(const std::string& name) { return Add(name, storage_.Drive()); }
  static QString RowOf(const std::string& id) { return "drives.row." + QString::fromStdString(id); }

  static void Mount(test::Driver& ui, const QString& row) {
    ui.Click(row + ".action.connect");
    ui.WaitText(row + ".status", "Mounted");
  }
  static void Unmount(test::Driver& ui, const QString& row) {
    ui.Click(row + ".action.disconnect");
    ui.Click("drives.unmount.ok");
  }
  static pid_t ProcessOf(const std::string& name) { return test::Drive(name, "/").Child(); }
  int Rechecks() { return Root().drives.links.recovered_uploads_recheck.state(); }

  test::ApacheStorage storage_;
  const LogCapture log_;
};

TEST_F(DrivesSystem, AClickMountsAndAFileReachesTheServer) {
  const std::string name = "나의 Work";
  const QString row = Add(name);
  test::Driver& ui = StartSignedIn();
  ui.WaitText(row + ".status", "Not mounted");
  QElapsedTimer time;
  time.start();
  ui.DoubleClick(row + ".action.connect");
  ui.WaitText(row + ".status", "Mounted");
  RecordProperty("mount_ms", static_cast<int>(time.elapsed()));
  ui.Wait(row + ".quota");
  ui.Picture("drives", "real");
  EXPECT_EQ(log_.Count("연결 성공 id=") + log_.Count("연결 응답") + log_.Count("마운트 실패"), 1);
  test::WriteFile(MountPathOf(name) + "/a.txt", "hello");
  system_.service.AwaitUpload(MountPathOf(name) + "/a.txt");
  EXPECT_EQ(test::ReadFile(storage_.folder() / "a.txt"), "hello");
  desktop_.opened.clear();
  ui.Click(row + ".action.open");
  EXPECT_EQ(desktop_.opened.join('|').toStdString(), MountPathOf(name));

  ui.Click(row + ".action.disconnect");
  ui.Click("drives.unmount.skip");
  time.start();
  ui.Click("drives.unmount.ok");
  ui.WaitText(row + ".status", "Not mounted");
  RecordProperty("unmount_ms", static_cast<int>(time.elapsed()));
  EXPECT_FALSE(platform::IsMounted(MountPathOf(name)));

  Quit();
  test::Driver& again = StartSignedIn();
  Mount(again, row);
  again.Click(row + ".action.disconnect");
  again.WaitText(row + ".status", "Not mounted");
}

TEST_F(DrivesSystem, AFailureSaysWhyAndCanBeTriedAgain) {
  test::DriveSpec wrong = storage_.Drive(), unshipped = storage_.Drive();
  wrong.sign_in = storage_.WrongSignIn();
  unshipped.type = "s3";
  const QString denied = Add("Denied", wrong), missing = Add("S3", unshipped), work = Add("Work");
  test::Driver& ui = StartSignedIn();
  const auto expect_failure = [&](const QString& row, const QString& text) {
    ui.Click(row + ".action.connect");
    ui.WaitText(row + ".status", "Failed");
    EXPECT_EQ(ui.Text(row + ".error"), text);
  };
  expect_failure(denied, "Access Denied.");
  expect_failure(missing, "Mount failed (code -17).");
  storage_.Stop();
  expect_failure(work, "Connection error.");
  ui.Click(work + ".action.log");
  ASSERT_EQ(desktop_.revealed.size(), 1);
  EXPECT_TRUE(desktop_.revealed[0].endsWith("/ts3svc_Work.log"));
  EXPECT_TRUE(test::Exists(desktop_.revealed[0].toStdString()));
  storage_.Start();
  ui.Click(work + ".action.retry");
  ui.WaitText(work + ".status", "Mounted");
  EXPECT_FALSE(ui.Has(work + ".error"));
}

TEST_F(DrivesSystem, AnUploadHoldsUpTheUnmountAndForceKeepsItsFile) {
  const QString row = Add("Work");
  test::Driver& ui = StartSignedIn();
  Mount(ui, row);
  platform::UniqueFd file(
      open((MountPathOf("Work") + "/late.txt").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
  ASSERT_EQ(write(file.get(), "unsent", 6), 6);
  ui.Wait(row + ".quota");
  storage_.Freeze();
  file = {};
  system_.service.AwaitFsEvent(JsonOf({{"method", "upload"}}));
  Unmount(ui, row);
  ui.Click("drives.unmountForce.cancel");
  ui.WaitText(row + ".status", "Mounted");
  EXPECT_EQ(Rechecks(), 0);
  Unmount(ui, row);
  ui.Click("drives.unmountForce.ok");
  ui.WaitUntil("the kept copy", [] { return !test::KeptCopies("late.txt").empty(); });
  storage_.Thaw();  // The drive's process still asks it what has arrived.
  ui.WaitText(row + ".status", "Not mounted");
  ui.WaitUntil("the recheck", [&] { return Rechecks() == 1; });
  EXPECT_THAT(test::KeptCopies("late.txt"), testing::ElementsAre("unsent"));
}

TEST_F(DrivesSystem, AFileThatIsOpenAtAPlainUnmountIsLookedFor) {
  const QString row = Add("Work");
  test::Driver& ui = StartSignedIn();
  Mount(ui, row);
  const platform::UniqueFd file(
      open((MountPathOf("Work") + "/open.txt").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
  ASSERT_EQ(write(file.get(), "unsent", 6), 6);
  Unmount(ui, row);
  ui.WaitText(row + ".status", "Not mounted");
  ui.WaitUntil("the recheck", [&] { return Rechecks() == 1; });
  EXPECT_THAT(test::KeptCopies("open.txt"), testing::ElementsAre("unsent"));
}

TEST_F(DrivesSystem, AMountThatEndsElsewhereLeavesItsRowUnmounted) {
  const QString row = Add("Work");
  test::Driver& ui = StartSignedIn();
  Mount(ui, row);
  ui.Wait(row + ".quota");
  ASSERT_EQ(test::Shell("umount -l " + MountPathOf("Work")).status, 0);
  ui.WaitText(row + ".status", "Not mounted");
  Mount(ui, row);
  ASSERT_EQ(kill(ProcessOf("Work"), SIGKILL), 0);
  ui.WaitText(row + ".status", "Not mounted");
}

TEST_F(DrivesSystem, ADeadMountIsCleanedUpButAUsersFileStays) {
  const QString dead = Add("Dead"), full = Add("Full");
  test::WriteFile(MountPathOf("Full"), "mine");
  ASSERT_EQ(test::Shell("mkdir " + MountPathOf("Dead") + "; exec 7<>/dev/fuse\n" +
                        "mount -i -t fuse -o fd=7,rootmode=40000,user_id=0,group_id=0 x " +
                        MountPathOf("Dead"))
                .status,
            0);
  test::Driver& ui = StartSignedIn();
  ui.Click(dead + ".action.connect");
  ui.Click("drives.mountPoint.ok");
  ui.WaitText(dead + ".status", "Mounted");
  ui.Click(full + ".action.connect");
  ui.Click("drives.mountPoint.ok");
  EXPECT_TRUE(ui.Text(full + ".error").startsWith("That path holds other files"));
  EXPECT_EQ(test::ReadFile(MountPathOf("Full")), "mine");
}

TEST_F(DrivesSystem, WhatWasSavedWhileTheDriveWasOffKeepsItNotOff) {
  const QString row = Add("Work");
  test::Driver& ui = StartSignedIn();
  Mount(ui, row);
  ASSERT_EQ(kill(ProcessOf("Work"), SIGKILL), 0);
  ui.WaitText(row + ".status", "Not mounted");
  test::WriteFile(MountPathOf("Work") + "/plan.txt", "mine");
  Mount(ui, row);
  ui.Wait("recoveredUploads.dialog");
  EXPECT_THAT(test::KeptCopies("plan.txt"), testing::ElementsAre("mine"));
}

TEST_F(DrivesSystem, AMountThatTheAgentDoesNotKnowIsShownAndRemoved) {
  const QString row = Add("Work");
  const std::string path = MountPathOf("Work");
  ASSERT_EQ(test::Shell("mkdir " + path + "; mount -t tmpfs none " + path).status, 0);
  test::Driver& ui = StartSignedIn();
  ui.WaitText(row + ".status", "Mounted");
  Unmount(ui, row);
  ui.WaitText(row + ".status", "Not mounted");
  EXPECT_FALSE(platform::IsMounted(path));
}

TEST_F(DrivesSystem, ADriveWhoseNameIsTakenHereGetsAnotherAndAMountOfItsOwn) {
  const JsonObject record = test::StorageRecord("Work", storage_.Drive());
  const QString mine = RowOf(system_.agent.AddDrive(Token(), record, test::Agent::Kept::kLocally));
  test::Driver& ui = StartSignedIn();
  Mount(ui, mine);
  // The server knows nothing of this device's own drives.
  const int id =
      system_.server.AddDrive(system_.server.SignIn("ann@example.org", "elsewhere"), record);
  const QString theirs = RowOf(std::to_string(id));
  ui.Wait(theirs);
  Mount(ui, theirs);
  EXPECT_EQ(ui.Text(mine + ".status"), "Mounted");
  EXPECT_TRUE(platform::IsMounted(MountPathOf("Work")));
  EXPECT_TRUE(platform::IsMounted(MountPathOf("Work (2)")));
}

TEST_F(DrivesSystem, AStuckDriveHoldsUpNeitherThePageNorOtherDrives) {
  const QString stuck = Add("Stuck"), other = Add("Other");
  test::Driver& ui = StartSignedIn();
  Mount(ui, stuck);
  const pid_t process = ProcessOf("Stuck");
  ASSERT_EQ(kill(process, SIGSTOP), 0);
  const auto threads = [] { return QDir("/proc/self/task").count(); };
  const auto before = threads();
  for (int i = 0; i < 20; ++i) {
    ui.Click("drives.refresh");
    Spawn(Root().drives.controller.refreshUsage(
        Root().drives.controller.find(stuck.mid(11)).value()));
  }
  Mount(ui, other);
  // One for its state, one for its space, and the scan of all volumes.
  ui.WaitUntil("the threads to end", [&] { return threads() <= before + 3; });
  EXPECT_EQ(kill(process, SIGCONT), 0);
}

TEST_F(DrivesSystem, ACopyMountsBesideItsOriginalAndDeletingLeavesTheFiles) {
  test::WriteFile(storage_.folder() / "a.txt", "stays");
  const QString work = Add("Work");
  test::Driver& ui = StartSignedIn();
  Mount(ui, work);
  ui.Click(work + ".action.more");
  ui.Click(work + ".menu.duplicate");
  ui.Click("drives.duplicate.ok");
  ui.WaitText("shell.nav.drives.badge", "2");
  const DriveList list = test::Await(Root().drives.controller.whenLoaded());
  const auto copied = std::ranges::find(list, "Work(1)", &Drive::name);
  ASSERT_NE(copied, list.end());
  const QString copy = "drives.row." + copied->id;
  Mount(ui, copy);
  EXPECT_EQ(test::ReadFile(MountPathOf("Work(1)") + "/a.txt"), "stays");
  Unmount(ui, copy);
  ui.WaitText(copy + ".status", "Not mounted");
  ui.Click(copy + ".action.more");
  ui.Click(copy + ".menu.delete");
  ui.Click("drives.delete.ok");
  ui.WaitGone(copy);
  EXPECT_EQ(test::ReadFile(storage_.folder() / "a.txt"), "stays");
}

TEST_F(DrivesSystem, WithoutTheAgentTheListStaysUnderItsBanner) {
  const QString row = Add("Work");
  test::Driver& ui = StartSignedIn();
  ui.Wait(row);
  system_.agent.Stop(SIGKILL);
  ui.Click("drives.refresh");
  ui.Wait("drives.refreshBanner");
  EXPECT_TRUE(ui.Has(row));
}

TEST_F(DrivesSystem, WhatHappensAtTheServerShowsByItself) {
  test::Driver& ui = StartSignedIn();
  ui.Wait("drives.empty");
  const int id = system_.server.AddDrive(system_.server.SignIn("ann@example.org", "elsewhere"),
                                         test::StorageRecord("Pushed", storage_.Drive()));
  ui.Wait(RowOf(std::to_string(id)));
  system_.server.SignOut("ann@example.org");
  ui.WaitGone("shell");
}

}  // namespace
}  // namespace ui
