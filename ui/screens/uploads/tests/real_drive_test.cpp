// The page with the real agent, service and server. What counts are the bytes at either end.
#include <gmock/gmock.h>

#include <QQuickWindow>
#include <csignal>

#include "common/places.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "tests/servers/fault_proxy.h"
#include "tests/support/support.h"
#include "ui/drives/drives.h"
#include "ui/tests/app_test.h"
#include "ui/uploads/uploads_controller.h"

namespace test {
namespace {

using testing::HasSubstr;

struct QuickFailures {
  QuickFailures() {
    WriteFile(GetSettingsPath("tsfs.ini"),
              "[FILESYSTEM]\nupload_retry_count=0\nupload_cancel_timeout=1000\n");
  }
};

class RealUploads : private QuickFailures, public AppTest {
 protected:
  void SetUp() override {
    id_ = system_.agent.AddDrive(token(), StorageRecord("Work", WebDavDrive(link_.Url("http"))));
    ui_ = &startSignedIn();
    ui_->click("shell.nav.uploading");
    ui_->wait("uploads.empty");
  }

  static QString row(const std::string& name) {
    return "uploads.row.Work/" + QString::fromStdString(name);
  }
  std::string onServer(const std::string& name) const { return server_.folder() / name; }
  void awaitListed(ui::DriveState state) {
    ui_->waitUntil("the drive's state", [&] {
      const auto drive = root().drives.controller.find(QString::fromStdString(id_));
      return drive && drive->state == state;
    });
  }
  void mount() {
    drive_ = system_.agent.Mount(token(), id_);
    awaitListed(ui::DriveState::connected);
  }
  void unmount(bool force = false) {
    ASSERT_TRUE(RunUntil([&] { return system_.agent.Disconnect(token(), id_, force) == 0; }));
    awaitListed(ui::DriveState::disconnected);
  }
  void refuse(const std::string& method) {
    server_.Restart({{"CONFIG", "<Location />\n<Limit " + method +
                                    ">\nRequire user nobody\n</Limit>\n</Location>"}});
  }
  void refuseUploads(bool on = true) { on ? refuse("PUT") : server_.Restart({{"CONFIG", ""}}); }
  void saveInVain(const std::string& name, const std::string& content) {
    WriteFile(drive_ + "/" + name, content);
    ui_->wait(row(name) + ".retry");
  }
  void closeRecoveredDialog(const char* told) {
    ui_->wait("recoveredUploads.dialog");
    EXPECT_THAT(ui_->text("recoveredUploads.dialog").toStdString(), HasSubstr(told));
    ui_->click("recoveredUploads.close");
    ui_->waitGone("recoveredUploads.dialog");
  }
  void choose(const std::string& path) {
    desktop_.choice = QStringList(QString::fromStdString(path));
  }
  static std::string keptCopy(const std::string& name) {
    return Shell("cat '" + GetSettingsPath("Recovered") + "'/Work/*/" + name).output;
  }

  const std::string content_ = RandomBytes(3 << 20);
  const TempDir disk_;
  Server server_{ServerKind::kApache};
  FaultProxy link_{server_.port()};
  std::string id_, drive_;
  Driver* ui_ = nullptr;
};

TEST_F(RealUploads, ASlowUploadShowsItsProgressAndGoes) {
  const std::string slow = RandomBytes(12 << 20);
  JsonObject record = system_.agent.Record(token(), id_);
  record.Insert("option_info", JsonObject(FormValues(R"({"speedlimit":"3000"})")));
  ASSERT_EQ(system_.agent.EditDrive(token(), id_, record), 0);
  mount();
  WriteFile(drive_ + "/film", slow);
  QSet<QString> seen;
  ui_->waitUntil("rising figures", [&] {
    if (ui_->has(row("film")) && ui_->text(row("film")).contains("/ 12 MB"))
      seen << ui_->text(row("film"));
    return seen.size() >= 2;
  });
  EXPECT_EQ(root().shell.activeUploads.state(), 1);
  ui_->wait("uploads.empty");
  EXPECT_EQ(root().shell.activeUploads.state(), 0);
  EXPECT_TRUE(ReadFile(onServer("film")) == slow);
}

TEST_F(RealUploads, AtASilentServerTheWaitingFilesFoldAndArriveLater) {
  constexpr int kFiles = 16;  // Several more than are sent at once.
  mount();
  Shell("ls " + drive_);
  server_.Freeze();
  for (int file = 0; file < kFiles; ++file) WriteFile(drive_ + "/" + std::to_string(file), "x");
  ui_->waitUntil("the badge", [&] { return root().shell.activeUploads.state() == kFiles; });
  ui_->resize(1000, 1600);
  const QString last = row(std::to_string(kFiles - 1));
  EXPECT_FALSE(ui_->has(last));
  ui_->click("uploads.waiting.more");
  ui_->wait(last);
  ui_->click("uploads.waiting.more");
  ui_->waitGone(last);
  server_.Thaw();
  ui_->wait("uploads.empty");
  for (int file = 0; file < kFiles; ++file)
    EXPECT_EQ(ReadFile(onServer(std::to_string(file))), "x");
}

TEST_F(RealUploads, WhatWaitsForItsServerSaysThatItGoesOutAndDoes) {
  mount();
  Shell("ls " + drive_);
  server_.Stop();
  saveInVain("draft", content_);
  EXPECT_THAT(ui_->text(row("draft")).toStdString(), HasSubstr("as soon as it answers"));
  server_.Start();
  ui_->wait("uploads.empty");
  EXPECT_TRUE(ReadFile(onServer("draft")) == content_);
}

TEST_F(RealUploads, ARefusedFileFollowsItsRenameAndARetryBringsItToTheServer) {
  mount();
  refuseUploads();
  saveInVain("draft", content_);
  EXPECT_THAT(ui_->text(row("draft")).toStdString(), HasSubstr("permission to write here"));
  std::filesystem::rename(drive_ + "/draft", drive_ + "/report");
  ui_->wait(row("report") + ".retry");
  ui_->waitGone(row("draft"));
  refuseUploads(false);
  ui_->click(row("report") + ".retry");
  ui_->wait("uploads.empty");
  EXPECT_TRUE(ReadFile(onServer("report")) == content_);
}

TEST_F(RealUploads, ADeleteThatTheServerRefusesLateIsTold) {
  WriteFile(onServer("doc"), "x");
  mount();
  Shell("ls " + drive_);
  refuse("DELETE");
  QStringList told;
  const QObject listener;
  QObject::connect(&root().uploads, &ui::UploadsController::changeFailed, &listener,
                   [&](const QString& name) { told << name; });
  ASSERT_TRUE(std::filesystem::remove(drive_ + "/doc"));
  ui_->waitUntil("the news", [&] { return told == QStringList("doc"); });
  ui_->waitUntil("the file", [&] { return Exists(drive_ + "/doc"); });
}

TEST_F(RealUploads, SavingLocallyGivesTheBytesAndHarmsNoOtherFile) {
  ASSERT_EQ(
      Shell("mkdir " + disk_ / "full; mount -t tmpfs -o size=1m none " + disk_ / "full").status, 0);
  WriteFile(disk_ / "full/a", "old");
  WriteFile(disk_ / "Work/b", "mine");
  mount();
  refuseUploads();
  saveInVain("a", content_);
  saveInVain("b", "unsent");

  for (const std::string& target : {drive_ + "/a", disk_ / "full/a"}) {
    choose(disk_ / "a");
    ui_->click(row("a") + ".save");
    ui_->wait(row("a") + ".savedBadge");
    ui_->waitGone(row("a") + ".actionFailed");
    EXPECT_TRUE(ReadFile(disk_ / "a") == content_);
    choose(target);
    ui_->click(row("a") + ".save");
    ui_->waitText(row("a") + ".actionFailed", "Could not save locally.");
  }
  EXPECT_EQ(ReadFile(disk_ / "full/a"), "old");
  Shell("umount " + disk_ / "full");

  choose(disk_.path());
  ui_->click("uploads.batch.save");
  ui_->wait(row("b") + ".savedBadge");
  EXPECT_EQ(ReadFile(disk_ / "Work/b"), "mine");
  EXPECT_EQ(ReadFile(disk_ / "Work/b (1)"), "unsent");
  unmount();
  closeRecoveredDialog("before 2 file");
  EXPECT_TRUE(keptCopy("a") == content_);
}

TEST_F(RealUploads, CancellingDropsANewFileAndAnEditButOnlyWhenConfirmed) {
  WriteFile(onServer("edited"), "the server's");
  mount();
  refuseUploads();
  saveInVain("new", "unsent");
  saveInVain("edited", "unsent");
  ui_->click(row("new") + ".cancel");
  ui_->click("uploads.cancel.close");
  ui_->waitGone("uploads.cancel.dialog");
  EXPECT_EQ(ReadFile(drive_ + "/new"), "unsent");

  ui_->click("uploads.batch.cancel");
  ui_->click("uploads.cancel.ok");
  ui_->wait("uploads.empty");
  EXPECT_TRUE(RunUntil(
      [&] { return !Exists(drive_ + "/new") && ReadFile(drive_ + "/edited") == "the server's"; }));
}

TEST_F(RealUploads, WhatAnUnmountHasKeptIsNoLongerUnsent) {
  mount();
  refuseUploads();
  saveInVain("doc", "edit");
  unmount();
  closeRecoveredDialog("before 1 file");
  ui_->click(row("doc") + ".openRecovered");
  ASSERT_EQ(desktop_.opened.size(), 1);
  EXPECT_EQ(ReadFile(desktop_.opened[0].toStdString() + "/doc"), "edit");
  EXPECT_EQ(root().uploads.state().failedUploadsOn("Work", ""), 0);
  ui_->click(row("doc") + ".cancel");
  ui_->click("uploads.cancel.ok");
  ui_->wait("uploads.empty");
}

TEST_F(RealUploads, AfterACrashTheRowLeadsToTheKeptEditAndNotToTheServersVersion) {
  WriteFile(onServer("doc"), "old");
  mount();
  refuseUploads();
  saveInVain("doc", "edit");
  Shell("pkill -KILL -f 'ts3svc -[c]'");
  awaitListed(ui::DriveState::disconnected);

  choose(disk_ / "doc");
  ui_->click(row("doc") + ".save");
  ui_->waitText(row("doc") + ".actionFailed", "Mount the drive to save locally.");
  ui_->click(row("doc") + ".cancel");
  ui_->click("uploads.cancel.ok");
  ui_->waitText(row("doc") + ".actionFailed", "Mount the drive to cancel.");

  mount();
  closeRecoveredDialog("before 1 file");
  ASSERT_EQ(ReadFile(drive_ + "/doc"), "old");
  ui_->click(row("doc") + ".openRecovered");
  ASSERT_EQ(desktop_.opened.size(), 1);
  EXPECT_EQ(ReadFile(desktop_.opened[0].toStdString() + "/doc"), "edit");
  EXPECT_FALSE(ui_->has("recoveredUploads.dialog"));
}

TEST_F(RealUploads, WhatAForcedUnmountOrAKillLeavesUnsentIsTold) {
  for (const bool killed : {true, false}) {
    link_.Script({});
    mount();
    if (!killed) closeRecoveredDialog("before 1 file");
    Shell("ls " + drive_);
    link_.Script({"*cut-request 100000"});
    server_.Freeze();
    const std::string name = killed ? "killed" : "forced";
    WriteFile(drive_ + "/" + name, content_);
    ui_->wait(row(name));
    if (killed) {
      Shell("pkill -KILL -f 'ts3svc -[c]'");
      awaitListed(ui::DriveState::disconnected);
    } else {
      unmount(true);
    }
    server_.Thaw();
  }
  closeRecoveredDialog("before 1 file");
  EXPECT_TRUE(keptCopy("killed") == content_);
  EXPECT_TRUE(keptCopy("forced") == content_);
}

}  // namespace
}  // namespace test
