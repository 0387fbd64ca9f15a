// The page and the pop-up in states that are hard to reach with real drives.
#include <gmock/gmock.h>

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
  Driver& Show() {
    const auto noting = [this](const char* what) {
      return [this, what](const QString& key) { browser_calls_ << what + key; };
    };
    const UploadsPageModel::Needs needs{uploads_,
                                        spool_,
                                        {transfers_, noting("cancel "), noting("retry "),
                                         noting("dismiss "), [this] { browser_calls_ << "clear"; }},
                                        drives_,
                                        shell_.window_active,
                                        l10n_,
                                        shell_.dialogs,
                                        desktop_};
    shell_.pages[NavDestination::uploading] = {
        "uploads/UploadsPage.qml", [needs] { return std::make_shared<UploadsPageModel>(needs); }};
    shell_.navigation.Set(NavDestination::uploading);
    shell_.signed_in.Set(true);
    return Open();
  }
  void Tick() { clock_.Advance(200ms); }
  void Picture(const Driver& ui, const QString& state) {
    for (const ThemeMode mode : {ThemeMode::dark, ThemeMode::light}) {
      theme_mode_.Set(mode);
      ASSERT_TRUE(RunUntil([&] { return !theme_.changing(); }));
      ui.Picture("uploads", state + "-" + themeModeName(mode));
    }
    if (driver_ && &ui == &*driver_) ExpectFitsInEveryLanguage(*driver_, l10n_, "uploads-" + state);
  }
  void SetSpool(const std::string& list) {
    WriteFile(disk_ / "ts3cmd", "#!/bin/sh\n[ $2 = list ] || exit 1\necho '" + list + "'");
    Shell("chmod +x " + disk_ / "ts3cmd");
  }
  void Transfer(const QString& name, BrowseTransferStatus status) {
    BrowseTransferState state = transfers_.state();
    state.transfers << std::make_shared<const BrowseTransfer>(
        BrowseTransfer{.driveGuid = "g",
                       .driveLabel = "Photos",
                       .remotePath = name,
                       .localPath = "/home/ann/Downloads/" + name,
                       .status = status,
                       .total = 8 << 20,
                       .sent = 2 << 20});
    transfers_.Set(state);
  }

  const TempDir disk_;
  UploadEvents service_;
  FakeAgentChannel agent_;
  Value<AsyncValue<std::vector<Drive>>> drives_{
      AsyncValue<std::vector<Drive>>::Data({Drive{.name = "Work",
                                                  .type = "dav",
                                                  .state = DriveState::connected,
                                                  .mountPath = UploadEvents::kMount}})};
  UploadsController::RecoveredCopies kept_;
  UploadsController uploads_{
      {clock_, service_, &agent_,
       [this](const UploadItem& item) { return isUploadDriveMounted(drives_.state().value, item); },
       [] { return Ready(false); }, [this](QStringList) { return Ready(kept_); }}};
  SpoolController spool_{{clock_, QString::fromStdString(disk_ / "ts3cmd")},
                         [] { return Ready(true); }};
  Value<BrowseTransferState> transfers_;
  const Observable recheck_;
  QStringList browser_calls_;
};

TEST_F(UploadsPage, AllSectionsStandInTheirOrderAndTheirButtonsReachTheirOwners) {
  Driver& ui = Show();
  ui.Wait("uploads.empty");
  Picture(ui, "empty");
  ui.Resize(1100, 1300);
  SetSpool(
      R"([{"kind":"failed","uuid":"1","volume_key":"v","name":"notes.md","remote_path":"/docs/notes.md",
      "size":4096,"payload":true,"payload_size_ok":true,"spooled_at":1798280000,"last_error":"AERROR::TIMEDOUT"}])");
  Await(spool_.refresh());
  service_.Begin("film.mov");
  service_.Progress("film.mov", 90 << 20, 200 << 20);
  for (const char* name : {"1.txt", "2.txt", "3.txt", "4.txt", "5.txt"}) service_.Begin(name);
  service_.Fail("<b>.txt");
  Transfer("running.jpg", BrowseTransferStatus::active);
  Transfer("failed.jpg", BrowseTransferStatus::failed);
  Transfer("done.jpg", BrowseTransferStatus::completed);
  Tick();
  ui.Wait("uploads.section.downloaded");
  EXPECT_THAT(
      ui.Keys("uploads.section."),
      ElementsAre("uploads.section.spool", "uploads.section.uploading", "uploads.section.waiting",
                  "uploads.section.failed", "uploads.section.downloaded"));
  EXPECT_THAT(ui.Text("uploads.row.Work/film.mov").toStdString(),
              testing::AllOf(HasSubstr("90 / 200 MB"), HasSubstr("MB/s"), HasSubstr("45%")));
  Picture(ui, "all-sections");

  service_.Progress("film.mov", 200 << 20, 200 << 20);
  Tick();
  EXPECT_TRUE(RunUntil([&] { return ui.Text("uploads.row.Work/film.mov").contains("100%"); }));
  EXPECT_FALSE(ui.Text("uploads.row.Work/film.mov").contains("/s")) << "the server is storing it";

  EXPECT_FALSE(ui.Has("uploads.row.Work/4.txt"));
  ui.WaitText("uploads.waiting.more", "Show 2 more");
  ui.Click("uploads.waiting.more");
  ui.Wait("uploads.row.Work/5.txt");
  ui.Click("uploads.waiting.more");
  ui.WaitGone("uploads.row.Work/5.txt");

  for (const char* key : {"running.jpg.cancel", "failed.jpg.retry", "failed.jpg.cancel",
                          "done.jpg.reveal", "done.jpg.dismiss"}) {
    ui.Click(QString("uploads.row.g:") + key);
  }
  ui.Click("uploads.downloaded.clear");
  EXPECT_THAT(browser_calls_, ElementsAre("cancel g:running.jpg", "retry g:failed.jpg",
                                          "dismiss g:failed.jpg", "dismiss g:done.jpg", "clear"));
  EXPECT_THAT(desktop_.revealed, ElementsAre("/home/ann/Downloads/done.jpg"));

  ui.Click("uploads.spool.row.v/failed/1.delete");
  ui.Wait("uploads.spool.delete.dialog");
  ui.Click("uploads.spool.dialog.confirm");
  ui.WaitText("uploads.spool.notice", "Could not delete the file.");
  EXPECT_EQ(ui.Tooltip("uploads.spool.notice"), "exit 1");
}

TEST_F(UploadsPage, ABatchActsOnTheSelectionAndLeavesRecoveredFilesToCancel) {
  Driver& ui = Show();
  ui.Resize(1000, 760);
  for (const char* name : {"selected.docx", "saved.xlsx", "saving.pdf", "kept.txt", "lost.txt"})
    service_.Fail(name);
  service_.Save("saved.xlsx", "finished", "/home/ann/saved.xlsx");
  service_.Save("saving.pdf", "begin", "/home/ann/saving.pdf");
  agent_.on_send = [](const JsonObject&) { return Ready(Reply(3005)); };
  Await(uploads_.retry({"Work/lost.txt"}));
  kept_["Work/kept.txt"] = "/Recovered/Work/1/kept.txt";
  Await(uploads_.retry({"Work/kept.txt"}));
  ui.Click("uploads.row.Work/selected.docx.check");
  ui.Click("uploads.row.Work/kept.txt.check");
  ui.WaitText("uploads.batch.retry", "Retry 1");
  ui.WaitText("uploads.batch.cancel", "Cancel 2");
  Picture(ui, "failed");

  ui.Click("uploads.row.Work/kept.txt.cancel");
  ui.Wait("uploads.cancel.dialog");
  Picture(ui, "cancel-kept");
  ui.Click("uploads.cancel.openRecovered");
  ui.WaitUntil("the folder", [&] { return desktop_.opened == QStringList("/Recovered/Work/1"); });
  ui.Click("uploads.row.Work/selected.docx.cancel");
  ui.WaitText("uploads.cancel.savedNote", "It has not been saved locally yet.");
  Picture(ui, "cancel-one");
  ui.Press(Qt::Key_Escape);
  ui.WaitGone("uploads.cancel.dialog");

  const Completer<IpcEnvelope> reply;
  agent_.sent.clear();
  agent_.on_send = [&](const JsonObject&) { return reply.Wait(); };
  ui.Click("uploads.selectAll");
  ui.Click("uploads.batch.cancel");
  ui.WaitText("uploads.cancel.savedNote", "4 of these have not been saved locally yet.");
  Picture(ui, "cancel-many");
  EXPECT_TRUE(agent_.sent.empty());
  ui.Click("uploads.cancel.ok");
  ui.WaitText("uploads.batch.progress", "Processing 0/5…");
  Picture(ui, "batch");
  reply.Complete(Reply(-1));
  ui.WaitText("uploads.commandError", "3 could not be processed.");
  Picture(ui, "error-note");
}

TEST_F(UploadsPage, AYesToCancelDoesNotCoverASaveThatFailedWhileTheQuestionStood) {
  Driver& ui = Show();
  for (const char* button : {"uploads.row.Work/a.cancel", "uploads.batch.cancel"}) {
    uploads_.reset();
    service_.Fail("a");
    service_.Save("a", "finished", "/home/ann/a");
    Tick();
    ui.Click(button);
    ui.Wait("uploads.cancel.dialog");
    service_.Fail("a");
    Tick();
    ui.Click("uploads.cancel.ok");
    ui.WaitGone("uploads.cancel.dialog");
    ui.WaitText("uploads.commandError", "1 was skipped because it cannot be processed.");
    EXPECT_TRUE(agent_.sent.empty()) << button;
  }
}

TEST_F(UploadsPage, TooltipsTellWhereAFileWasSavedAndWhyItsButtonsAreOff) {
  Driver& ui = Show();
  service_.Save("a", "finished", "/home/ann/<b>");  // The row has no id.
  ui.Wait("uploads.row.Work/a");
  EXPECT_EQ(ui.Tooltip("uploads.row.Work/a.savedBadge"), "Saved to /home/ann/<b>");
  EXPECT_FALSE(ui.Enabled("uploads.row.Work/a.retry"));
  EXPECT_EQ(ui.Tooltip("uploads.row.Work/a.retry"), "This item cannot be processed.");
}

TEST_F(UploadsPage, TheLongestNameLeavesRoomForTheButtonsInTheSmallestWindow) {
  Driver& ui = Show();
  ui.Resize(900, 600);
  const std::string name = std::string(251, 'n') + ".txt";
  service_.Fail(name);
  service_.Save(name, "finished", "/home/ann/x");
  Tick();
  const QString row = "uploads.row.Work/" + QString::fromStdString(name);
  ui.Wait(row + ".savedBadge");
  Picture(ui, "long-name");
  ui.Click(row + ".cancel");
  ui.Wait("uploads.cancel.ok");
  Picture(ui, "long-name-cancel");
}

TEST_F(UploadsPage, OfTenThousandRowsOnlyThoseInSightAreMade) {
  Driver& ui = Show();
  for (int file = 0; file < 10'000; ++file) service_.Fail(std::to_string(file));
  Tick();
  ui.Click("uploads.selectAll");
  ui.WaitText("uploads.batch.retry", "Retry 10000");
  EXPECT_LE(ui.Keys("uploads.row.").filter(".check").size(), 40);

  int publications = 0;
  const QObject watcher;
  uploads_.Watch(&watcher, [&] { ++publications; });
  ui.Click("uploads.batch.retry");
  ui.WaitUntil("the batch",
               [&] { return agent_.sent.size() == 10'000 && !uploads_.state().batchTotal; });
  EXPECT_EQ(publications, 2);  // The clock stands.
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
                                          shell_.window_active,
                                          recheck_,
                                          shell_.signed_in};
  shell_.hosts.push_back({"", [needs] { return std::make_shared<RecoveredUploadsHost>(needs); }});
  Driver& ui = Show();
  ui.Wait("recoveredUploads.dialog");
  EXPECT_EQ(shell_.dialogs.top_alert()->alert().texts.size(), 4u);
  Picture(ui, "recovered");

  // A sign-out closes it unread.
  shell_.signed_in.Set(false);
  ui.WaitGone("recoveredUploads.dialog");
  Settle();
  shell_.signed_in.Set(true);
  ui.Wait("recoveredUploads.dialog");
  EXPECT_FALSE(Exists(disk_ / "Work/1/.seen"));
}

TEST_F(UploadsPage, ThePopupComesWithItsFirstRowGrowsAndEndsWithItsLast) {
  UploadPopup popup(uploads_, theme_, l10n_);
  int ends = 0;
  QObject::connect(&popup, &UploadPopup::ended, [&] { ++ends; });
  EXPECT_FALSE(popup.window().isVisible());
  service_.Progress("0", 90 << 20, 200 << 20);
  Tick();
  ASSERT_TRUE(popup.window().isVisible());
  const QPoint corner = popup.window().geometry().bottomRight();
  EXPECT_EQ(popup.window().height(), 170);
  const AllowedWarning takes_no_focus("WindowDoesNotAcceptFocus");
  const Driver ui(popup.window());
  Picture(ui, "popup-one");

  for (const char* name : {"1", "2"}) service_.Begin(name);
  for (const char* name : {"3", "4", "5", "6"}) service_.Fail(name);
  Tick();
  ui.WaitText("uploadPopup.more", "2 more");
  EXPECT_EQ(ui.Keys("uploadPopup.row.").size(), 5);
  EXPECT_EQ(popup.window().height(), 440);
  EXPECT_EQ(popup.window().geometry().bottomRight(), corner);
  Picture(ui, "popup-seven");
  EXPECT_EQ(ends, 0);
  uploads_.reset();
  EXPECT_EQ(ends, 1);
}

}  // namespace
}  // namespace test
