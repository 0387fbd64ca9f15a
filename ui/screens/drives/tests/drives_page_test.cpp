#include <QQuickItem>
#include <QQuickWindow>
#include <QTest>

#include "ui/drives/tests/scripted_drives.h"
#include "ui/l10n/tests/bracketed_language.h"
#include "ui/screens/drives/drives_page_model.h"
#include "ui/tests/window_test.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using enum DriveState;

class DrivesPage : public test::WindowTest {
 protected:
  test::Driver& Show() {
    shell_.pages[NavDestination::drives] = DrivesScreen(drives_);
    test::Driver& ui = Open();
    shell_.signed_in.Set(true);
    ui.Resize(1200, 800);
    return ui;
  }

  void Pictures(const QString& state) {
    driver_->Picture("drives", state);
    theme_mode_.Set(ThemeMode::dark);
    driver_->Picture("drives", state + "-dark");
    theme_mode_.Set(ThemeMode::light);
    ExpectFitsInEveryLanguage(*driver_, l10n_, "drives-" + state);
  }

  void ListEveryKind() {
    const auto list = [&](const char* id, const char* name, DriveState state, const char* info) {
      script_.List(id, name, state, JsonObject(info));
    };
    list("1", "Work", connected, R"({"user_info":"ann@example.org"})");
    list("2", "Photos", connected, R"({"type":"google_drive","item_type":"team"})");
    list("3", "Backup", connecting, R"({"type":"sftp"})");
    list("4", "Old site", disconnecting, R"({"type":"ftp"})");
    list("5_local", "Files", disconnected, R"({"type":"localdisk"})");
    list("6", "Clients", disconnected,
         R"({"connect_info":{"values":{"saveuserpassword":{"value":false}}}})");
    list("7",
         "<b>A drive</b> whose name goes on and on, far beyond anything that a row of this list "
         "could ever hope to hold",
         disconnected, R"({"type":"box"})");
    list("8", "Archive", disconnected, R"({"type":"b2"})");
    list("9", "팀 문서", disconnected, R"({"type":"onedrive","item_type":"team"})");
    drives_.links.role.Set({.multiUser = true});
    drives_.recent.record({.guid = "guid-8"});
    drives_.probes.disk_space = [](QString path) {
      return Ready(std::optional(
          DriveUsage{path.contains("Work") ? 700ll << 30 : 50ll << 30, 1000ll << 30}));
    };
  }

  // As with a real hand, the window has answered the first click when the second comes.
  void SlowDoubleClick(const QString& key) {
    const QQuickItem& item = driver_->Wait(key);
    driver_->Flush();
    const QPoint place = item.mapToScene({item.width() / 2, item.height() / 2}).toPoint();
    driver_->ClickAt(place.x(), place.y());
    QTest::lastMouseTimestamp -= QTest::mouseDoubleClickInterval;  // Which each click adds.
    driver_->ClickAt(place.x(), place.y());
  }

  void ListMany() {
    for (int i = 100; i < 300; ++i) script_.List(std::to_string(i), "Drive " + std::to_string(i));
  }

  test::ScriptedDrives script_{clock_, shell_, l10n_, desktop_};
  Drives& drives_ = script_.drives;
};

TEST_F(DrivesPage, ShowsLoadingErrorEmptyNoMatchAndTheBanner) {
  int added = 0;
  drives_.links.start_add_drive = [&] { ++added; };
  const auto first = script_.AnswerLater("get_drives_list");
  test::Driver& ui = Show();
  EXPECT_TRUE(ui.Has("drives.loading"));
  EXPECT_FALSE(ui.Enabled("drives.refresh"));
  Pictures("loading");
  first.Complete(test::Reply(-1));
  ui.Wait("drives.error");
  Pictures("error");
  ui.Click("drives.retry");
  ui.Type("drives.search", "x");
  ui.Click("drives.empty.add");
  ui.Click("drives.add");
  EXPECT_EQ(added, 2);
  EXPECT_EQ(ui.Text("shell.nav.drives.badge"), "0");
  Pictures("empty");

  script_.List("1", "Work");
  ui.Click("drives.refresh");
  ui.Wait("drives.searchNoResult");
  Pictures("no-match");
  ui.Click("shell.nav.about");
  ui.Click("shell.nav.drives");
  EXPECT_EQ(ui.Text("drives.search"), "x");
  ui.Type("drives.search", "");
  script_.Lose("get_drives_list");
  ui.Click("drives.refresh");
  ui.Wait("drives.row.1");
  Pictures("banner");
  ui.Click("drives.refreshBanner.retry");
  EXPECT_FALSE(ui.Has("drives.refreshBanner"));
}

TEST_F(DrivesPage, ShowsEveryKindOfRow) {
  ListEveryKind();
  test::Driver& ui = Show();
  ui.Resize(1200, 900);
  EXPECT_EQ(ui.Text("drives.subtitle"), "9 drives · 3 mounted");
  EXPECT_EQ(ui.Text("drives.row.2.quota"), "950 / 1000 GB");
  for (const char* key : {"1.icon", "1.quota.fill", "2.initials", "2.team", "5_local.local",
                          "6.needsPassword", "9.actionNeeded"}) {
    EXPECT_TRUE(ui.Has(QString("drives.row.") + key)) << key;
  }
  Pictures("list");
  ui.Click("drives.row.1.action.more");
  Pictures("menu");
  QQuickItem* entry = ui.Find("drives.row.1.menu.edit");
  script_.SetState("3", connected);
  test::Await(drives_.controller.refresh());
  ui.Flush();
  EXPECT_EQ(ui.Find("drives.row.1.menu.edit"), entry);
  ui.Press(Qt::Key_Escape);

  ui.Resize(900, 600);
  Pictures("list-small");
  l10n_.SetTexts(test::BracketedLanguage());
  ui.Type("drives.search", "Clients");
  ui.Flush();
  EXPECT_EQ(test::UnbracketedTexts(ui.Wait("drives.list")).join('|'), "Clients|WebDAV");
}

TEST_F(DrivesPage, AFailedRowOffersWhatMayHelp) {
  ListEveryKind();
  test::Driver& ui = Show();
  ui.Resize(1000, 1000);
  MountFailure stale = MountFailure::Backend(-5, "<i>mount</i> exited with 69");
  stale.reason = FskitMountFailureReason::staleMountRecord;
  drives_.errors.record("8", stale);
  drives_.errors.record("6", MountFailure::Backend(-110));
  desktop_.opens = false;
  ui.Click("drives.row.1.action.open");
  ui.Click("unopenedPlace.close");  // The drive is mounted: only a file manager is missing.
  EXPECT_FALSE(ui.Has("drives.row.1.error"));
  ui.Click("drives.row.6.fskitSettings");
  EXPECT_EQ(desktop_.addresses.size(), 3);
  EXPECT_TRUE(ui.Tooltip("drives.row.8.error").endsWith("\n\n<i>mount</i> exited with 69"));
  Pictures("failed");
  ui.Click("drives.row.8.mountOtherName");
  ui.Click("drives.mountOtherName.ok");
  ui.WaitText("drives.row.8.status", "Mounted");
}

TEST_F(DrivesPage, TheSlowHintComesAfter40SecondsWhereverTheListIs) {
  ListMany();
  script_.SetState("100", connected);
  const auto reply = script_.AnswerLater("disconnect");
  drives_.links.restart_services = [] { return Ready(std::optional(KillServicesResult::failed)); };
  test::Driver& ui = Show();
  Spawn(drives_.controller.disconnectDrive(*drives_.controller.find("100"), false));
  clock_.Advance(39s);
  ui.Wheel("drives.list", 100);
  ASSERT_FALSE(ui.Has("drives.row.100"));
  ui.Wheel("drives.list", -200);
  EXPECT_FALSE(ui.Has("drives.row.100.slowUnmount"));
  clock_.Advance(1s);
  Pictures("slow-hint");
  ui.Click("drives.row.100.slowUnmount.restart");
  EXPECT_TRUE(ui.Text("drives.row.100.slowUnmount").contains("Could not restart"));
  reply.Complete(test::Reply(0));
  ui.WaitUntil("the end of the hint", [&] { return !ui.Has("drives.row.100.slowUnmount"); });
}

TEST_F(DrivesPage, AMountScrollsToItsRowAndAFailureBack) {
  ListMany();
  test::Driver& ui = Show();
  ui.ScrollTo("drives.list", "drives.row.150");
  const auto in_sight = [&](const char* key) {
    const QQuickItem* item = ui.Find(key);
    return item && item->mapToScene({}).y() >= 68 && item->mapToScene({}).y() < 780;
  };
  const auto reply = script_.AnswerLater("connect");
  ui.Click("drives.row.150.action.connect");
  ui.WaitUntil("the top", [&] { return in_sight("drives.group.connecting"); });
  reply.Complete(test::Reply(-3));
  ui.WaitUntil("the old place", [&] { return in_sight("drives.row.150.error"); });
  ui.WaitUntil("rest", [&] { return !ui.Property("drives.list", "gliding").toBool(); });
  ui.Click("drives.row.150.action.retry");
  ui.WaitUntil("the top", [&] { return in_sight("drives.group.connected"); });
}

TEST_F(DrivesPage, ADoubleClickDoesNotActOnWhatComesUnderThePointer) {
  int browsed = 0;
  drives_.links.open_in_browser = [&](const QString&) { ++browsed; };
  script_.List("1", "A");
  script_.List("2", "B");
  test::Driver& ui = Show();
  const auto reply = script_.AnswerLater("connect");
  SlowDoubleClick("drives.row.1.action.connect");
  EXPECT_EQ(script_.Sent("connect").size(), 1u);
  EXPECT_EQ(browsed, 0);
  script_.SetState("1", connected);
  script_.SetState("2", connected);
  reply.Complete(test::Reply(0));

  SlowDoubleClick("drives.row.1.action.disconnect");
  ASSERT_TRUE(ui.Has("drives.unmount.dialog"));
  ui.Click("drives.unmount.cancel");
  drives_.skipUnmountConfirm.set();
  SlowDoubleClick("drives.row.1.action.disconnect");
  EXPECT_EQ(script_.Sent("disconnect").size(), 1u);
  EXPECT_EQ(ui.Text("drives.row.2.status"), "Mounted");
}

TEST_F(DrivesPage, TheCodeDialogTakesDigitsWithBlanks) {
  script_.List("1", "Work");
  script_.Answer("connect", -16);
  test::Driver& ui = Show();
  ui.Click("drives.row.1.action.connect");
  ui.Wait("drives.tfa.dialog");
  ui.TypeText("  ");
  ui.Press(Qt::Key_Return);
  EXPECT_FALSE(ui.Enabled("drives.tfa.ok"));
  ui.TypeText("123 456");
  Pictures("dialog-tfa");
  ui.Press(Qt::Key_Return);
  ui.WaitText("drives.row.1.status", "Mounted");
  EXPECT_EQ(script_.Sent("connect").back().TextAt("data/keyfile_passphrase/passphrase"), "123456");
}

TEST_F(DrivesPage, EveryQuestionFitsTheSmallestWindowInEveryLanguage) {
  test::Driver& ui = Show();
  ui.Resize(900, 600);
  const MountDialogs& ask = drives_.dialogs;
  const std::function<void()> questions[] = {
      [&] { ask.confirmUnmount("Work", 3); },
      [&] { ask.confirmForceUnmount("Work", false); },
      [&] { ask.confirmForceUnmount("Work", true); },
      [&] { ask.confirmRestartServices(2); },
      [&] { ask.confirmPublishDrive("Work", false); },
      [&] { ask.confirmUnpublishDrive("Work"); },
      [&] { ask.confirmDeleteDrive("Work"); },
      [&] { ask.confirmDuplicateDrive("Work(1)", "Work"); },
      [&] { ask.showDriveInfoFailed(); },
      [&] { ask.confirmTeamDriveSetup("Work"); },
      [&] { ask.confirmLocalDriveConvert("Work"); },
      [&] { ask.showFsExtensionGate([] {}, false); },
      [&] { ask.showFskitEnableDialog([] {}); },
      [&] { ask.showFskitNotRegisteredDialog(); },
      [&] { ask.showLocalDiskUnsupported(); },
      [&] { ask.confirmMountPointCleanup("/Volumes/Work_ann"); },
      [&] { ask.confirmMountUnderOtherName("Work", "/Volumes/Work 2_ann"); },
  };
  for (const Locale& locale : supportedLocales()) {
    l10n_.SetLocale(locale);
    for (const auto& question : questions) {
      question();
      const QString key = shell_.dialogs.top_alert()->alert().key;
      EXPECT_EQ(ui.CutTexts().join('|'), "") << qPrintable(key + " in " + locale.toString());
      if (locale.language == "en") ui.Picture("drives", "dialog-" + key.section('.', 1, 1));
      ui.Press(Qt::Key_Escape);
    }
  }
}

}  // namespace
}  // namespace ui
