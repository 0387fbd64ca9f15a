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
    if (HasFailure()) std::cerr << log_.text();
  }

  // Each gives the key of its row.
  QString add(const std::string& name, const test::DriveSpec& storage) {
    return rowOf(system_.agent.AddDrive(token(), test::StorageRecord(name, storage)));
  }
  QString add(const std::string& name) { return add(name, storage_.Drive()); }
  static QString rowOf(const std::string& id) { return "drives.row." + QString::fromStdString(id); }

  static void mount(test::Driver& ui, const QString& row) {
    ui.click(row + ".action.connect");
    ui.waitText(row + ".status", "Mounted");
  }
  static void unmount(test::Driver& ui, const QString& row) {
    ui.click(row + ".action.disconnect");
    ui.click("drives.unmount.ok");
  }
  static pid_t processOf(const std::string& name) { return test::Drive(name, "/").Child(); }
  int rechecks() { return root().drives.links.recoveredUploadsRecheck.state(); }

  test::ApacheStorage storage_;
  const LogCapture log_;
};

TEST_F(DrivesSystem, AClickMountsAndAFileReachesTheServer) {
  const std::string name = "나의 Work";
  const QString row = add(name);
  test::Driver& ui = startSignedIn();
  ui.waitText(row + ".status", "Not mounted");
  QElapsedTimer time;
  time.start();
  ui.doubleClick(row + ".action.connect");
  ui.waitText(row + ".status", "Mounted");
  RecordProperty("mount_ms", static_cast<int>(time.elapsed()));
  ui.wait(row + ".quota");
  ui.picture("drives", "real");
  EXPECT_EQ(log_.count("연결 성공 id=") + log_.count("연결 응답") + log_.count("마운트 실패"), 1);
  test::WriteFile(MountPathOf(name) + "/a.txt", "hello");
  system_.service.AwaitUpload(MountPathOf(name) + "/a.txt");
  EXPECT_EQ(test::ReadFile(storage_.folder() / "a.txt"), "hello");
  desktop_.opened.clear();
  ui.click(row + ".action.open");
  EXPECT_EQ(desktop_.opened.join('|').toStdString(), MountPathOf(name));

  ui.click(row + ".action.disconnect");
  ui.click("drives.unmount.skip");
  time.start();
  ui.click("drives.unmount.ok");
  ui.waitText(row + ".status", "Not mounted");
  RecordProperty("unmount_ms", static_cast<int>(time.elapsed()));
  EXPECT_FALSE(platform::IsMounted(MountPathOf(name)));

  quit();
  test::Driver& again = startSignedIn();
  mount(again, row);
  again.click(row + ".action.disconnect");
  again.waitText(row + ".status", "Not mounted");
}

TEST_F(DrivesSystem, AFailureSaysWhyAndCanBeTriedAgain) {
  test::DriveSpec wrong = storage_.Drive(), unshipped = storage_.Drive();
  wrong.sign_in = storage_.WrongSignIn();
  unshipped.type = "s3";
  const QString denied = add("Denied", wrong), missing = add("S3", unshipped), work = add("Work");
  test::Driver& ui = startSignedIn();
  const auto expect_failure = [&](const QString& row, const QString& text) {
    ui.click(row + ".action.connect");
    ui.waitText(row + ".status", "Failed");
    EXPECT_EQ(ui.text(row + ".error"), text);
  };
  expect_failure(denied, "Access Denied.");
  expect_failure(missing, "Mount failed (code -17).");
  storage_.Stop();
  expect_failure(work, "Connection error.");
  ui.click(work + ".action.log");
  ASSERT_EQ(desktop_.revealed.size(), 1);
  EXPECT_TRUE(desktop_.revealed[0].endsWith("/ts3svc_Work.log"));
  EXPECT_TRUE(test::Exists(desktop_.revealed[0].toStdString()));
  storage_.Start();
  ui.click(work + ".action.retry");
  ui.waitText(work + ".status", "Mounted");
  EXPECT_FALSE(ui.has(work + ".error"));
}

TEST_F(DrivesSystem, AnUploadHoldsUpTheUnmountAndForceKeepsItsFile) {
  const QString row = add("Work");
  test::Driver& ui = startSignedIn();
  mount(ui, row);
  platform::UniqueFd file(
      open((MountPathOf("Work") + "/late.txt").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
  ASSERT_EQ(write(file.get(), "unsent", 6), 6);
  ui.wait(row + ".quota");
  storage_.Freeze();
  file = {};
  system_.service.AwaitFsEvent(JsonOf({{"method", "upload"}}));
  unmount(ui, row);
  ui.click("drives.unmountForce.cancel");
  ui.waitText(row + ".status", "Mounted");
  EXPECT_EQ(rechecks(), 0);
  unmount(ui, row);
  ui.click("drives.unmountForce.ok");
  ui.waitUntil("the kept copy", [] { return !test::KeptCopies("late.txt").empty(); });
  storage_.Thaw();  // The drive's process still asks it what has arrived.
  ui.waitText(row + ".status", "Not mounted");
  ui.waitUntil("the recheck", [&] { return rechecks() == 1; });
  EXPECT_THAT(test::KeptCopies("late.txt"), testing::ElementsAre("unsent"));
}

TEST_F(DrivesSystem, AFileThatIsOpenAtAPlainUnmountIsLookedFor) {
  const QString row = add("Work");
  test::Driver& ui = startSignedIn();
  mount(ui, row);
  const platform::UniqueFd file(
      open((MountPathOf("Work") + "/open.txt").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
  ASSERT_EQ(write(file.get(), "unsent", 6), 6);
  unmount(ui, row);
  ui.waitText(row + ".status", "Not mounted");
  ui.waitUntil("the recheck", [&] { return rechecks() == 1; });
  EXPECT_THAT(test::KeptCopies("open.txt"), testing::ElementsAre("unsent"));
}

TEST_F(DrivesSystem, AMountThatEndsElsewhereLeavesItsRowUnmounted) {
  const QString row = add("Work");
  test::Driver& ui = startSignedIn();
  mount(ui, row);
  ui.wait(row + ".quota");
  ASSERT_EQ(test::Shell("umount -l " + MountPathOf("Work")).status, 0);
  ui.waitText(row + ".status", "Not mounted");
  mount(ui, row);
  ASSERT_EQ(kill(processOf("Work"), SIGKILL), 0);
  ui.waitText(row + ".status", "Not mounted");
}

TEST_F(DrivesSystem, ADeadMountIsCleanedUpButAUsersFileStays) {
  const QString dead = add("Dead"), full = add("Full");
  test::WriteFile(MountPathOf("Full"), "mine");
  ASSERT_EQ(test::Shell("mkdir " + MountPathOf("Dead") + "; exec 7<>/dev/fuse\n" +
                        "mount -i -t fuse -o fd=7,rootmode=40000,user_id=0,group_id=0 x " +
                        MountPathOf("Dead"))
                .status,
            0);
  test::Driver& ui = startSignedIn();
  ui.click(dead + ".action.connect");
  ui.click("drives.mountPoint.ok");
  ui.waitText(dead + ".status", "Mounted");
  ui.click(full + ".action.connect");
  ui.click("drives.mountPoint.ok");
  EXPECT_TRUE(ui.text(full + ".error").startsWith("That path holds other files"));
  EXPECT_EQ(test::ReadFile(MountPathOf("Full")), "mine");
}

TEST_F(DrivesSystem, WhatWasSavedWhileTheDriveWasOffKeepsItNotOff) {
  const QString row = add("Work");
  test::Driver& ui = startSignedIn();
  mount(ui, row);
  ASSERT_EQ(kill(processOf("Work"), SIGKILL), 0);
  ui.waitText(row + ".status", "Not mounted");
  test::WriteFile(MountPathOf("Work") + "/plan.txt", "mine");
  mount(ui, row);
  ui.wait("recoveredUploads.dialog");
  EXPECT_THAT(test::KeptCopies("plan.txt"), testing::ElementsAre("mine"));
}

TEST_F(DrivesSystem, AMountThatTheAgentDoesNotKnowIsShownAndRemoved) {
  const QString row = add("Work");
  const std::string path = MountPathOf("Work");
  ASSERT_EQ(test::Shell("mkdir " + path + "; mount -t tmpfs none " + path).status, 0);
  test::Driver& ui = startSignedIn();
  ui.waitText(row + ".status", "Mounted");
  unmount(ui, row);
  ui.waitText(row + ".status", "Not mounted");
  EXPECT_FALSE(platform::IsMounted(path));
}

TEST_F(DrivesSystem, ADriveWhoseNameIsTakenHereGetsAnotherAndAMountOfItsOwn) {
  const JsonObject record = test::StorageRecord("Work", storage_.Drive());
  const QString mine = rowOf(system_.agent.AddDrive(token(), record, test::Agent::Kept::kLocally));
  test::Driver& ui = startSignedIn();
  mount(ui, mine);
  // The server knows nothing of this device's own drives.
  const int id =
      system_.server.AddDrive(system_.server.SignIn("ann@example.org", "elsewhere"), record);
  const QString theirs = rowOf(std::to_string(id));
  ui.wait(theirs);
  mount(ui, theirs);
  EXPECT_EQ(ui.text(mine + ".status"), "Mounted");
  EXPECT_TRUE(platform::IsMounted(MountPathOf("Work")));
  EXPECT_TRUE(platform::IsMounted(MountPathOf("Work (2)")));
}

TEST_F(DrivesSystem, AStuckDriveHoldsUpNeitherThePageNorOtherDrives) {
  const QString stuck = add("Stuck"), other = add("Other");
  test::Driver& ui = startSignedIn();
  mount(ui, stuck);
  const pid_t process = processOf("Stuck");
  ASSERT_EQ(kill(process, SIGSTOP), 0);
  const auto threads = [] { return QDir("/proc/self/task").count(); };
  const auto before = threads();
  for (int i = 0; i < 20; ++i) {
    ui.click("drives.refresh");
    spawn(root().drives.controller.refreshUsage(
        root().drives.controller.find(stuck.mid(11)).value()));
  }
  mount(ui, other);
  // One for its state, one for its space, and the scan of all volumes.
  ui.waitUntil("the threads to end", [&] { return threads() <= before + 3; });
  EXPECT_EQ(kill(process, SIGCONT), 0);
}

TEST_F(DrivesSystem, ACopyMountsBesideItsOriginalAndDeletingLeavesTheFiles) {
  test::WriteFile(storage_.folder() / "a.txt", "stays");
  const QString work = add("Work");
  test::Driver& ui = startSignedIn();
  mount(ui, work);
  ui.click(work + ".action.more");
  ui.click(work + ".menu.duplicate");
  ui.click("drives.duplicate.ok");
  ui.waitText("shell.nav.drives.badge", "2");
  const DriveList list = test::await(root().drives.controller.whenLoaded());
  const auto copied = std::ranges::find(list, "Work(1)", &Drive::name);
  ASSERT_NE(copied, list.end());
  const QString copy = "drives.row." + copied->id;
  mount(ui, copy);
  EXPECT_EQ(test::ReadFile(MountPathOf("Work(1)") + "/a.txt"), "stays");
  unmount(ui, copy);
  ui.waitText(copy + ".status", "Not mounted");
  ui.click(copy + ".action.more");
  ui.click(copy + ".menu.delete");
  ui.click("drives.delete.ok");
  ui.waitGone(copy);
  EXPECT_EQ(test::ReadFile(storage_.folder() / "a.txt"), "stays");
}

TEST_F(DrivesSystem, WithoutTheAgentTheListStaysUnderItsBanner) {
  const QString row = add("Work");
  test::Driver& ui = startSignedIn();
  ui.wait(row);
  system_.agent.Stop(SIGKILL);
  ui.click("drives.refresh");
  ui.wait("drives.refreshBanner");
  EXPECT_TRUE(ui.has(row));
}

TEST_F(DrivesSystem, WhatHappensAtTheServerShowsByItself) {
  test::Driver& ui = startSignedIn();
  ui.wait("drives.empty");
  const int id = system_.server.AddDrive(system_.server.SignIn("ann@example.org", "elsewhere"),
                                         test::StorageRecord("Pushed", storage_.Drive()));
  ui.wait(rowOf(std::to_string(id)));
  system_.server.SignOut("ann@example.org");
  ui.waitGone("shell");
}

}  // namespace
}  // namespace ui
