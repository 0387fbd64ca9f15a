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
    id_ = system_.agent.AddDrive(Token(), StorageRecord("Work", WebDavDrive(link_.Url("http"))));
    ui_ = &StartSignedIn();
    ui_->Click("shell.nav.uploading");
    ui_->Wait("uploads.empty");
  }

  static QString Row(const std::string& name) {
    return "uploads.row.Work/" + QString::fromStdString(name);
  }
  std::string OnServer(const std::string& name) const { return server_.folder() / name; }
  void AwaitListed(ui::DriveState state) {
    ui_->WaitUntil("the drive's state", [&] {
      const auto drive = Root().drives.controller.find(QString::fromStdString(id_));
      return drive && drive->state == state;
    });
  }
  void Mount() {
    drive_ = system_.agent.Mount(Token(), id_);
    AwaitListed(ui::DriveState::connected);
  }
  void Unmount(bool force = false) {
    ASSERT_TRUE(RunUntil([&] { return system_.agent.Disconnect(Token(), id_, force) == 0; }));
    AwaitListed(ui::DriveState::disconnected);
  }
  void Refuse(const std::string& method) {
    server_.Restart({{"CONFIG", "<Location />\n<Limit " + method +
                                    ">\nRequire user nobody\n</Limit>\n</Location>"}});
  }
  void RefuseUploads(bool refuse = true) {
    refuse ? Refuse("PUT") : server_.Restart({{"CONFIG", ""}});
  }
  void SaveInVain(const std::string& name, const std::string& content) {
    WriteFile(drive_ + "/" + name, content);
    ui_->Wait(Row(name) + ".retry");
  }
  void CloseRecoveredDialog(const char* told) {
    ui_->Wait("recoveredUploads.dialog");
    EXPECT_THAT(ui_->Text("recoveredUploads.dialog").toStdString(), HasSubstr(told));
    ui_->Click("recoveredUploads.close");
    ui_->WaitGone("recoveredUploads.dialog");
  }
  void Choose(const std::string& path) {
    desktop_.choice = QStringList(QString::fromStdString(path));
  }
  static std::string KeptCopy(const std::string& name) {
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
  JsonObject record = system_.agent.Record(Token(), id_);
  record.Insert("option_info", JsonObject(FormValues(R"({"speedlimit":"3000"})")));
  ASSERT_EQ(system_.agent.EditDrive(Token(), id_, record), 0);
  Mount();
  WriteFile(drive_ + "/film", slow);
  QSet<QString> seen;
  ui_->WaitUntil("rising figures", [&] {
    if (ui_->Has(Row("film")) && ui_->Text(Row("film")).contains("/ 12 MB"))
      seen << ui_->Text(Row("film"));
    return seen.size() >= 2;
  });
  EXPECT_EQ(Root().shell.active_uploads.state(), 1);
  ui_->Wait("uploads.empty");
  EXPECT_EQ(Root().shell.active_uploads.state(), 0);
  EXPECT_TRUE(ReadFile(OnServer("film")) == slow);
}

TEST_F(RealUploads, AtASilentServerTheWaitingFilesFoldAndArriveLater) {
  constexpr int kFiles = 16;  // Several more than are sent at once.
  Mount();
  Shell("ls " + drive_);
  server_.Freeze();
  for (int file = 0; file < kFiles; ++file) WriteFile(drive_ + "/" + std::to_string(file), "x");
  ui_->WaitUntil("the badge", [&] { return Root().shell.active_uploads.state() == kFiles; });
  ui_->Resize(1000, 1600);
  const QString last = Row(std::to_string(kFiles - 1));
  EXPECT_FALSE(ui_->Has(last));
  ui_->Click("uploads.waiting.more");
  ui_->Wait(last);
  ui_->Click("uploads.waiting.more");
  ui_->WaitGone(last);
  server_.Thaw();
  ui_->Wait("uploads.empty");
  for (int file = 0; file < kFiles; ++file)
    EXPECT_EQ(ReadFile(OnServer(std::to_string(file))), "x");
}

TEST_F(RealUploads, ARefusedFileFollowsItsRenameAndARetryBringsItToTheServer) {
  Mount();
  RefuseUploads();
  SaveInVain("draft", content_);
  EXPECT_THAT(ui_->Text(Row("draft")).toStdString(),
              HasSubstr("The server refused to write the file"));
  std::filesystem::rename(drive_ + "/draft", drive_ + "/report");
  ui_->Wait(Row("report") + ".retry");
  ui_->WaitGone(Row("draft"));
  RefuseUploads(false);
  ui_->Click(Row("report") + ".retry");
  ui_->Wait("uploads.empty");
  EXPECT_TRUE(ReadFile(OnServer("report")) == content_);
}

TEST_F(RealUploads, ADeleteThatTheServerRefusesLateIsTold) {
  WriteFile(OnServer("doc"), "x");
  Mount();
  Shell("ls " + drive_);
  Refuse("DELETE");
  QStringList told;
  const QObject listener;
  QObject::connect(&Root().uploads, &ui::UploadsController::changeFailed, &listener,
                   [&](const QString& name) { told << name; });
  ASSERT_TRUE(std::filesystem::remove(drive_ + "/doc"));
  ui_->WaitUntil("the news", [&] { return told == QStringList("doc"); });
  ui_->WaitUntil("the file", [&] { return Exists(drive_ + "/doc"); });
}

TEST_F(RealUploads, SavingLocallyGivesTheBytesAndHarmsNoOtherFile) {
  ASSERT_EQ(
      Shell("mkdir " + disk_ / "full; mount -t tmpfs -o size=1m none " + disk_ / "full").status, 0);
  WriteFile(disk_ / "full/a", "old");
  WriteFile(disk_ / "Work/b", "mine");
  Mount();
  RefuseUploads();
  SaveInVain("a", content_);
  SaveInVain("b", "unsent");

  for (const std::string& target : {drive_ + "/a", disk_ / "full/a"}) {
    Choose(disk_ / "a");
    ui_->Click(Row("a") + ".save");
    ui_->Wait(Row("a") + ".savedBadge");
    ui_->WaitGone(Row("a") + ".actionFailed");
    EXPECT_TRUE(ReadFile(disk_ / "a") == content_);
    Choose(target);
    ui_->Click(Row("a") + ".save");
    ui_->WaitText(Row("a") + ".actionFailed", "Could not save locally.");
  }
  EXPECT_EQ(ReadFile(disk_ / "full/a"), "old");
  Shell("umount " + disk_ / "full");

  Choose(disk_.path());
  ui_->Click("uploads.batch.save");
  ui_->Wait(Row("b") + ".savedBadge");
  EXPECT_EQ(ReadFile(disk_ / "Work/b"), "mine");
  EXPECT_EQ(ReadFile(disk_ / "Work/b (1)"), "unsent");
  Unmount();
  CloseRecoveredDialog("before 2 file");
  EXPECT_TRUE(KeptCopy("a") == content_);
}

TEST_F(RealUploads, CancellingDropsANewFileAndAnEditButOnlyWhenConfirmed) {
  WriteFile(OnServer("edited"), "the server's");
  Mount();
  RefuseUploads();
  SaveInVain("new", "unsent");
  SaveInVain("edited", "unsent");
  ui_->Click(Row("new") + ".cancel");
  ui_->Click("uploads.cancel.close");
  ui_->WaitGone("uploads.cancel.dialog");
  EXPECT_EQ(ReadFile(drive_ + "/new"), "unsent");

  ui_->Click("uploads.batch.cancel");
  ui_->Click("uploads.cancel.ok");
  ui_->Wait("uploads.empty");
  EXPECT_TRUE(RunUntil(
      [&] { return !Exists(drive_ + "/new") && ReadFile(drive_ + "/edited") == "the server's"; }));
}

TEST_F(RealUploads, WhatAnUnmountHasKeptIsNoLongerUnsent) {
  Mount();
  RefuseUploads();
  SaveInVain("doc", "edit");
  Unmount();
  CloseRecoveredDialog("before 1 file");
  ui_->Click(Row("doc") + ".openRecovered");
  ASSERT_EQ(desktop_.opened.size(), 1);
  EXPECT_EQ(ReadFile(desktop_.opened[0].toStdString() + "/doc"), "edit");
  EXPECT_EQ(Root().uploads.state().failedUploadsOn("Work", ""), 0);
  ui_->Click(Row("doc") + ".cancel");
  ui_->Click("uploads.cancel.ok");
  ui_->Wait("uploads.empty");
}

TEST_F(RealUploads, AfterACrashTheRowLeadsToTheKeptEditAndNotToTheServersVersion) {
  WriteFile(OnServer("doc"), "old");
  Mount();
  RefuseUploads();
  SaveInVain("doc", "edit");
  Shell("pkill -KILL -f 'ts3svc -[c]'");
  AwaitListed(ui::DriveState::disconnected);

  Choose(disk_ / "doc");
  ui_->Click(Row("doc") + ".save");
  ui_->WaitText(Row("doc") + ".actionFailed", "Mount the drive to save locally.");
  ui_->Click(Row("doc") + ".cancel");
  ui_->Click("uploads.cancel.ok");
  ui_->WaitText(Row("doc") + ".actionFailed", "Mount the drive to cancel.");

  Mount();
  CloseRecoveredDialog("before 1 file");
  ASSERT_EQ(ReadFile(drive_ + "/doc"), "old");
  ui_->Click(Row("doc") + ".save");
  ui_->Click(Row("doc") + ".openRecovered");
  ASSERT_EQ(desktop_.opened.size(), 1);
  EXPECT_EQ(ReadFile(desktop_.opened[0].toStdString() + "/doc"), "edit");
  EXPECT_FALSE(Exists(disk_ / "doc"));
  EXPECT_FALSE(ui_->Has("recoveredUploads.dialog"));
}

TEST_F(RealUploads, WhatAForcedUnmountOrAKillLeavesUnsentIsTold) {
  for (const bool killed : {true, false}) {
    link_.Script({});
    Mount();
    if (!killed) CloseRecoveredDialog("before 1 file");
    Shell("ls " + drive_);
    link_.Script({"*cut-request 100000"});
    server_.Freeze();
    const std::string name = killed ? "killed" : "forced";
    WriteFile(drive_ + "/" + name, content_);
    ui_->Wait(Row(name));
    if (killed) {
      Shell("pkill -KILL -f 'ts3svc -[c]'");
      AwaitListed(ui::DriveState::disconnected);
    } else {
      Unmount(true);
    }
    server_.Thaw();
  }
  CloseRecoveredDialog("before 1 file");
  EXPECT_TRUE(KeptCopy("killed") == content_);
  EXPECT_TRUE(KeptCopy("forced") == content_);
}

}  // namespace
}  // namespace test
