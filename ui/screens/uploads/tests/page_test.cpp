// The page and the pop-up in states that are hard to reach with real drives.
#include <gmock/gmock.h>

#include <QQuickItem>
#include <QQuickWindow>

#include "tests/support/support.h"
#include "ui/screens/uploads/upload_popup.h"
#include "ui/screens/uploads/uploads_page_model.h"
#include "ui/tests/window_test.h"
#include "ui/uploads/recovered_uploads_host.h"
#include "ui/uploads/tests/upload_events.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using namespace ui;
using testing::ElementsAre;
using testing::HasSubstr;

class UploadsPage : public WindowTest {
 protected:
  Driver& show() {
    const auto noting = [this](const char* what) {
      return [this, what](const QString& key) { browser_calls_ << what + key; };
    };
    const UploadsPageModel::Needs needs{uploads_,
                                        spool_,
                                        {transfers_, noting("cancel "), noting("retry "),
                                         noting("dismiss "), [this] { browser_calls_ << "clear"; }},
                                        drives_,
                                        shell_.windowActive,
                                        l10n_,
                                        shell_.dialogs,
                                        desktop_};
    shell_.pages[NavDestination::uploading] = {
        "uploads/UploadsPage.qml", [needs] { return std::make_shared<UploadsPageModel>(needs); }};
    shell_.navigation.set(NavDestination::uploading);
    shell_.signedIn.set(true);
    return open();
  }
  void tick() { clock_.advance(200ms); }
  void picture(const Driver& ui, const QString& state) {
    for (const ThemeMode mode : {ThemeMode::dark, ThemeMode::light}) {
      theme_mode_.set(mode);
      ASSERT_TRUE(RunUntil([&] { return !theme_.changing(); }));
      ui.picture("uploads", state + "-" + themeModeName(mode));
    }
    if (driver_ && &ui == &*driver_) expectFitsInEveryLanguage(*driver_, l10n_, "uploads-" + state);
  }
  void setSpool(const std::string& list) {
    WriteFile(disk_ / "ts3cmd", "#!/bin/sh\n[ $2 = list ] || exit 1\necho '" + list + "'");
    Shell("chmod +x " + disk_ / "ts3cmd");
  }
  void transfer(const QString& name, BrowseTransferStatus status) {
    BrowseTransferState state = transfers_.state();
    state.transfers << std::make_shared<const BrowseTransfer>(
        BrowseTransfer{.driveGuid = "g",
                       .driveLabel = "Photos",
                       .remotePath = name,
                       .localPath = "/home/ann/Downloads/" + name,
                       .status = status,
                       .total = 8 << 20,
                       .sent = 2 << 20});
    transfers_.set(state);
  }

  const TempDir disk_;
  UploadEvents service_;
  FakeAgentChannel agent_;
  Value<AsyncValue<std::vector<Drive>>> drives_{
      AsyncValue<std::vector<Drive>>::data({Drive{.name = "Work",
                                                  .type = "dav",
                                                  .state = DriveState::connected,
                                                  .mountPath = UploadEvents::kMount}})};
  UploadsController::RecoveredCopies kept_;
  UploadsController uploads_{
      {clock_, service_, &agent_,
       [this](const UploadItem& item) { return isUploadDriveMounted(drives_.state().value, item); },
       [] { return readyTask(false); }, [this](QStringList) { return readyTask(kept_); }}};
  SpoolController spool_{{clock_, QString::fromStdString(disk_ / "ts3cmd")},
                         [] { return readyTask(true); }};
  Value<BrowseTransferState> transfers_;
  const Observable recheck_;
  QStringList browser_calls_;
};

TEST_F(UploadsPage, AllSectionsStandInTheirOrderAndTheirButtonsReachTheirOwners) {
  Driver& ui = show();
  ui.wait("uploads.empty");
  picture(ui, "empty");
  ui.resize(1100, 1300);
  setSpool(
      R"([{"kind":"failed","uuid":"1","volume_key":"v","name":"notes.md","remote_path":"/docs/notes.md",
      "size":4096,"payload":true,"payload_size_ok":true,"spooled_at":1798280000,"last_error":"AERROR::TIMEDOUT"}])");
  await(spool_.refresh());
  service_.begin("film.mov");
  service_.progress("film.mov", 90 << 20, 200 << 20);
  for (const char* name : {"1.txt", "2.txt", "3.txt", "4.txt", "5.txt"}) service_.begin(name);
  service_.fail("<b>.txt");
  transfer("running.jpg", BrowseTransferStatus::active);
  transfer("failed.jpg", BrowseTransferStatus::failed);
  transfer("done.jpg", BrowseTransferStatus::completed);
  tick();
  ui.wait("uploads.section.downloaded");
  EXPECT_THAT(
      ui.keys("uploads.section."),
      ElementsAre("uploads.section.spool", "uploads.section.uploading", "uploads.section.waiting",
                  "uploads.section.failed", "uploads.section.downloaded"));
  EXPECT_THAT(ui.text("uploads.row.Work/film.mov").toStdString(),
              testing::AllOf(HasSubstr("90 / 200 MB"), HasSubstr("MB/s"), HasSubstr("45%")));
  picture(ui, "all-sections");

  service_.progress("film.mov", 200 << 20, 200 << 20);
  tick();
  EXPECT_TRUE(RunUntil([&] { return ui.text("uploads.row.Work/film.mov").contains("100%"); }));
  EXPECT_FALSE(ui.text("uploads.row.Work/film.mov").contains("/s")) << "the server is storing it";

  EXPECT_FALSE(ui.has("uploads.row.Work/4.txt"));
  ui.waitText("uploads.waiting.more", "Show 2 more");
  ui.click("uploads.waiting.more");
  ui.wait("uploads.row.Work/5.txt");
  ui.click("uploads.waiting.more");
  ui.waitGone("uploads.row.Work/5.txt");

  for (const char* key : {"running.jpg.cancel", "failed.jpg.retry", "failed.jpg.cancel",
                          "done.jpg.reveal", "done.jpg.dismiss"}) {
    ui.click(QString("uploads.row.g:") + key);
  }
  ui.click("uploads.downloaded.clear");
  EXPECT_THAT(browser_calls_, ElementsAre("cancel g:running.jpg", "retry g:failed.jpg",
                                          "dismiss g:failed.jpg", "dismiss g:done.jpg", "clear"));
  EXPECT_THAT(desktop_.revealed, ElementsAre("/home/ann/Downloads/done.jpg"));

  ui.click("uploads.spool.row.v/failed/1.delete");
  ui.wait("uploads.spool.delete.dialog");
  ui.click("uploads.spool.dialog.confirm");
  ui.waitText("uploads.spool.notice", "Could not delete the file.");
  EXPECT_EQ(ui.tooltip("uploads.spool.notice"), "exit 1");
}

TEST_F(UploadsPage, ABatchActsOnTheSelectionAndLeavesRecoveredFilesToCancel) {
  Driver& ui = show();
  ui.resize(1000, 760);
  for (const char* name : {"selected.docx", "saved.xlsx", "saving.pdf", "kept.txt", "lost.txt"})
    service_.fail(name);
  service_.save("saved.xlsx", "finished", "/home/ann/saved.xlsx");
  service_.save("saving.pdf", "begin", "/home/ann/saving.pdf");
  agent_.onSend = [](const JsonObject&) { return readyTask(reply(3005)); };
  await(uploads_.retry({"Work/lost.txt"}));
  kept_["Work/kept.txt"] = "/Recovered/Work/1/kept.txt";
  await(uploads_.retry({"Work/kept.txt"}));
  ui.click("uploads.row.Work/selected.docx.check");
  ui.click("uploads.row.Work/kept.txt.check");
  ui.waitText("uploads.batch.retry", "Retry 1");
  ui.waitText("uploads.batch.cancel", "Cancel 2");
  picture(ui, "failed");

  ui.click("uploads.row.Work/kept.txt.cancel");
  ui.wait("uploads.cancel.dialog");
  picture(ui, "cancel-kept");
  ui.click("uploads.cancel.openRecovered");
  ui.waitUntil("the folder", [&] { return desktop_.opened == QStringList("/Recovered/Work/1"); });
  ui.click("uploads.row.Work/selected.docx.cancel");
  ui.waitText("uploads.cancel.savedNote", "It has not been saved locally yet.");
  picture(ui, "cancel-one");
  ui.press(Qt::Key_Escape);
  ui.waitGone("uploads.cancel.dialog");

  const Completer<IpcEnvelope> answer;
  agent_.sent.clear();
  agent_.onSend = [&](const JsonObject&) { return answer.wait(); };
  ui.click("uploads.selectAll");
  ui.click("uploads.batch.cancel");
  ui.waitText("uploads.cancel.savedNote", "4 of these have not been saved locally yet.");
  picture(ui, "cancel-many");
  EXPECT_TRUE(agent_.sent.empty());
  ui.click("uploads.cancel.ok");
  ui.waitText("uploads.batch.progress", "Processing 0/5…");
  picture(ui, "batch");
  answer.complete(reply(-1));
  ui.waitText("uploads.commandError", "3 could not be processed.");
  picture(ui, "error-note");
}

TEST_F(UploadsPage, AYesToCancelDoesNotCoverASaveThatFailedWhileTheQuestionStood) {
  Driver& ui = show();
  for (const char* button : {"uploads.row.Work/a.cancel", "uploads.batch.cancel"}) {
    uploads_.reset();
    service_.fail("a");
    service_.save("a", "finished", "/home/ann/a");
    tick();
    ui.click(button);
    ui.wait("uploads.cancel.dialog");
    service_.fail("a");
    tick();
    ui.click("uploads.cancel.ok");
    ui.waitGone("uploads.cancel.dialog");
    ui.waitText("uploads.commandError", "1 was skipped because it cannot be processed.");
    EXPECT_TRUE(agent_.sent.empty()) << button;
  }
}

TEST_F(UploadsPage, TooltipsTellWhereAFileWasSavedAndWhyItsButtonsAreOff) {
  Driver& ui = show();
  service_.save("a", "finished", "/home/ann/<b>");  // The row has no id.
  ui.wait("uploads.row.Work/a");
  EXPECT_EQ(ui.tooltip("uploads.row.Work/a.savedBadge"), "Saved to /home/ann/<b>");
  EXPECT_FALSE(ui.enabled("uploads.row.Work/a.retry"));
  EXPECT_EQ(ui.tooltip("uploads.row.Work/a.retry"), "This item cannot be processed.");
}

TEST_F(UploadsPage, TheLongestNameLeavesRoomForTheButtonsInTheSmallestWindow) {
  Driver& ui = show();
  ui.resize(900, 600);
  const std::string name = std::string(251, 'n') + ".txt";
  service_.fail(name);
  service_.save(name, "finished", "/home/ann/x");
  tick();
  const QString row = "uploads.row.Work/" + QString::fromStdString(name);
  ui.wait(row + ".savedBadge");
  picture(ui, "long-name");
  ui.click(row + ".cancel");
  ui.wait("uploads.cancel.ok");
  picture(ui, "long-name-cancel");
}

TEST_F(UploadsPage, WhyAnUploadHasFailedShowsWholeInTheSmallestWindow) {
  Driver& ui = show();
  for (const char* code :
       {"UPLOAD_CANCELED", "FILE_WRITE_FAILED", "CERT_NEED_CONFIRM", "CACHE_READ_FAILED"}) {
    service_.fail("plan.odt", std::string("AERROR::") + code);
    tick();
    ui.wait("uploads.row.Work/plan.odt");
    expectFitsInEveryLanguage(ui, l10n_, QString("uploads-reason-") + code);
  }
}

TEST_F(UploadsPage, OfTenThousandRowsOnlyThoseInSightAreMade) {
  Driver& ui = show();
  for (int file = 0; file < 10'000; ++file) service_.fail(std::to_string(file));
  tick();
  ui.click("uploads.selectAll");
  ui.waitText("uploads.batch.retry", "Retry 10000");
  EXPECT_LE(ui.keys("uploads.row.").filter(".check").size(), 40);

  int publications = 0;
  const QObject watcher;
  uploads_.watch(&watcher, [&] { ++publications; });
  ui.click("uploads.batch.retry");
  ui.waitUntil("the batch",
               [&] { return agent_.sent.size() == 10'000 && !uploads_.state().batchTotal; });
  EXPECT_EQ(publications, 2);  // The clock stands.
}

TEST_F(UploadsPage, WhatSomebodyReadsStaysInItsPlaceWhileFilesGoUp) {
  Driver& ui = show();
  ui.resize(900, 600);
  constexpr int kUnderWay = 5;
  const auto send = [&](int file) { service_.progress(std::to_string(file), 1, 2); };
  for (int file = 0; file < 100; ++file) service_.begin(std::to_string(file));
  for (int file = 0; file < kUnderWay; ++file) send(file);
  for (int file = 0; file < 10; ++file) service_.fail("failed" + std::to_string(file));
  tick();
  const QString read = "uploads.section.failed";
  int done = 0;
  for (const int distance : {300, 0}) {  // With others above it, and alone.
    ui.scrollTo("uploads.list", read);
    QQuickItem& list = ui.wait("uploads.list");
    const auto place = [&] { return ui.wait(read).mapToItem(&list, {0, 0}).y(); };
    list.setProperty("contentY", list.property("contentY").toDouble() + place() - distance);
    for (const int at_once : {1, 1, kUnderWay, kUnderWay, kUnderWay, kUnderWay}) {
      for (const int end = done + at_once; done < end; ++done) {
        service_.finish(std::to_string(done));
        send(done + kUnderWay);
      }
      tick();
      ui.flush();
      EXPECT_EQ(place(), distance) << at_once << " at once";
    }
    ui.wheel("uploads.list", -1);
    EXPECT_GT(place(), distance);
  }
}

TEST_F(UploadsPage, WhenTheEndOfTheListVanishesOtherRowsFillTheView) {
  constexpr int kFailed = 15;
  Driver& ui = show();
  ui.resize(900, 600);
  for (int file = 0; file < 100; ++file) service_.begin(std::to_string(file));
  tick();
  ui.click("uploads.waiting.more");
  for (int file = 0; file < kFailed; ++file) service_.fail("failed" + std::to_string(file));
  tick();
  ui.scrollTo("uploads.list", "uploads.section.failed");
  QQuickItem& list = ui.wait("uploads.list");
  const auto place = [&](const QString& key) { return ui.wait(key).mapToItem(&list, {0, 0}).y(); };
  const QString top = "uploads.waiting.more";
  list.setProperty("contentY", list.property("contentY").toDouble() + place(top));
  ui.flush();
  for (int file = 0; file < kFailed; ++file) service_.begin("failed" + std::to_string(file));
  tick();
  ui.waitGone("uploads.section.failed");
  EXPECT_LT(place(ui.keys("uploads.row.").value(0)), list.property("spacing").toDouble());
  EXPECT_LT(place(top), list.height());
}

TEST_F(UploadsPage, TabReachesWhatHasFailedOutOfSight) {
  Driver& ui = show();
  ui.resize(900, 600);
  for (int file = 0; file < 20; ++file) service_.fail(std::to_string(file));
  tick();
  const QString last = "uploads.row.Work/19.cancel";
  for (int presses = 0; ui.focusedKey() != last && presses < 100; ++presses) {
    ui.press(Qt::Key_Tab);
    ui.flush();
  }
  ASSERT_EQ(ui.focusedKey(), last);
  EXPECT_LT(ui.wait(last).mapToScene({0, 0}).y(), 600);
}

TEST_F(UploadsPage, FilesOfOneNameAreToldApartByTheirFolders) {
  Driver& ui = show();
  for (const char* name : {"2025/report.odt", "2026/report.odt", "2026/other"}) service_.fail(name);
  tick();
  EXPECT_TRUE(ui.text("uploads.row.Work/2025/report.odt").contains("2025/report.odt"));
  EXPECT_FALSE(ui.text("uploads.row.Work/2026/other").contains("2026/"));
  ui.click("uploads.row.Work/2026/report.odt.cancel");
  EXPECT_TRUE(ui.text("uploads.cancel.dialog").contains("2026/report.odt"));
}

TEST_F(UploadsPage, TheRecoveredDialogHasAParagraphForEachKindOfNewsAndOutlastsASignOut) {
  WriteFile(disk_ / "Work/1/kept.jsonl", R"({"event":"kept"}
{"event":"not_kept"}
{"event":"not_kept","reason":"damaged"}
{"event":"server","server":"may_be_cut"})");
  const RecoveredUploadsHost::Needs needs{QString::fromStdString(disk_.path()),
                                          l10n_,
                                          shell_.dialogs,
                                          desktop_,
                                          shell_.windowActive,
                                          recheck_,
                                          shell_.signedIn,
                                          [](const QHash<QString, QString>&) {}};
  shell_.hosts.push_back({"", [needs] { return std::make_shared<RecoveredUploadsHost>(needs); }});
  Driver& ui = show();
  ui.wait("recoveredUploads.dialog");
  EXPECT_EQ(shell_.dialogs.topAlert()->alert().texts.size(), 4u);
  picture(ui, "recovered");

  // A sign-out closes it unread.
  shell_.signedIn.set(false);
  ui.waitGone("recoveredUploads.dialog");
  settle();
  shell_.signedIn.set(true);
  ui.wait("recoveredUploads.dialog");
  EXPECT_FALSE(Exists(disk_ / "Work/1/.seen"));
}

TEST_F(UploadsPage, ThePopupComesWithItsFirstRowGrowsAndEndsWithItsLast) {
  UploadPopup popup(uploads_, theme_, l10n_);
  int ends = 0;
  QObject::connect(&popup, &UploadPopup::ended, [&] { ++ends; });
  EXPECT_FALSE(popup.window().isVisible());
  service_.progress("0", 90 << 20, 200 << 20);
  tick();
  ASSERT_TRUE(popup.window().isVisible());
  const QPoint corner = popup.window().geometry().bottomRight();
  EXPECT_EQ(popup.window().height(), 170);
  const AllowedWarning takes_no_focus("WindowDoesNotAcceptFocus");
  const Driver ui(popup.window());
  picture(ui, "popup-one");

  for (const char* name : {"1", "2"}) service_.begin(name);
  for (const char* name : {"3", "4", "5", "6"}) service_.fail(name);
  tick();
  ui.waitText("uploadPopup.more", "2 more");
  EXPECT_EQ(ui.keys("uploadPopup.row.").size(), 5);
  EXPECT_EQ(popup.window().height(), 440);
  EXPECT_EQ(popup.window().geometry().bottomRight(), corner);
  picture(ui, "popup-seven");
  EXPECT_EQ(ends, 0);
  uploads_.reset();
  EXPECT_EQ(ends, 1);
}

}  // namespace
}  // namespace test
