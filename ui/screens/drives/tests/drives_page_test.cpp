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
  test::Driver& show() {
    shell_.pages[NavDestination::drives] = drivesScreen(drives_);
    test::Driver& ui = open();
    shell_.signedIn.set(true);
    ui.resize(1200, 800);
    return ui;
  }

  void pictures(const QString& state) {
    driver_->picture("drives", state);
    theme_mode_.set(ThemeMode::dark);
    driver_->picture("drives", state + "-dark");
    theme_mode_.set(ThemeMode::light);
    expectFitsInEveryLanguage(*driver_, l10n_, "drives-" + state);
  }

  void listEveryKind() {
    const auto list = [&](const char* id, const char* name, DriveState state, const char* info) {
      script_.list(id, name, state, JsonObject(info));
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
    drives_.links.role.set({.multiUser = true});
    drives_.recent.record({.guid = "guid-8"});
    drives_.probes.diskSpace = [](QString path) {
      return readyTask(std::optional(
          DriveUsage{path.contains("Work") ? 700ll << 30 : 50ll << 30, 1000ll << 30}));
    };
  }

  // As with a real hand, the window has answered the first click when the second comes.
  void slowDoubleClick(const QString& key) {
    const QQuickItem& item = driver_->wait(key);
    driver_->flush();
    const QPoint place = item.mapToScene({item.width() / 2, item.height() / 2}).toPoint();
    driver_->clickAt(place.x(), place.y());
    QTest::lastMouseTimestamp -= QTest::mouseDoubleClickInterval;  // Which each click adds.
    driver_->clickAt(place.x(), place.y());
  }

  void listMany() {
    for (int i = 100; i < 300; ++i) script_.list(std::to_string(i), "Drive " + std::to_string(i));
  }

  test::ScriptedDrives script_{clock_, shell_, l10n_, desktop_};
  Drives& drives_ = script_.drives;
};

TEST_F(DrivesPage, ShowsLoadingErrorEmptyNoMatchAndTheBanner) {
  int added = 0;
  drives_.links.startAddDrive = [&] { ++added; };
  const auto first = script_.answerLater("get_drives_list");
  test::Driver& ui = show();
  EXPECT_TRUE(ui.has("drives.loading"));
  EXPECT_FALSE(ui.enabled("drives.refresh"));
  pictures("loading");
  first.complete(test::reply(-1));
  ui.wait("drives.error");
  pictures("error");
  ui.click("drives.retry");
  ui.type("drives.search", "x");
  ui.click("drives.empty.add");
  ui.click("drives.add");
  EXPECT_EQ(added, 2);
  EXPECT_EQ(ui.text("shell.nav.drives.badge"), "0");
  pictures("empty");

  script_.list("1", "Work");
  ui.click("drives.refresh");
  ui.wait("drives.searchNoResult");
  pictures("no-match");
  ui.click("shell.nav.about");
  ui.click("shell.nav.drives");
  EXPECT_EQ(ui.text("drives.search"), "x");
  ui.type("drives.search", "");
  script_.lose("get_drives_list");
  ui.click("drives.refresh");
  ui.wait("drives.row.1");
  pictures("banner");
  ui.click("drives.refreshBanner.retry");
  EXPECT_FALSE(ui.has("drives.refreshBanner"));
}

TEST_F(DrivesPage, ShowsEveryKindOfRow) {
  listEveryKind();
  test::Driver& ui = show();
  ui.resize(1200, 900);
  EXPECT_EQ(ui.text("drives.subtitle"), "9 drives · 3 mounted");
  EXPECT_EQ(ui.text("drives.row.2.quota"), "950 / 1000 GB");
  for (const char* key : {"1.icon", "1.quota.fill", "2.initials", "2.team", "5_local.local",
                          "6.needsPassword", "9.actionNeeded"}) {
    EXPECT_TRUE(ui.has(QString("drives.row.") + key)) << key;
  }
  pictures("list");
  ui.click("drives.row.1.action.more");
  pictures("menu");
  QQuickItem* entry = ui.find("drives.row.1.menu.edit");
  script_.setState("3", connected);
  test::await(drives_.controller.refresh());
  ui.flush();
  EXPECT_EQ(ui.find("drives.row.1.menu.edit"), entry);
  ui.press(Qt::Key_Escape);

  ui.resize(900, 600);
  pictures("list-small");
  l10n_.setTexts(test::bracketedLanguage());
  ui.type("drives.search", "Clients");
  ui.flush();
  EXPECT_EQ(test::unbracketedTexts(ui.wait("drives.list")).join('|'), "Clients|WebDAV");
}

TEST_F(DrivesPage, AFailedRowOffersWhatMayHelp) {
  listEveryKind();
  test::Driver& ui = show();
  ui.resize(1000, 1000);
  MountFailure stale = MountFailure::backend(-5, "<i>mount</i> exited with 69");
  stale.reason = FskitMountFailureReason::staleMountRecord;
  drives_.errors.record("8", stale);
  drives_.errors.record("6", MountFailure::backend(-110));
  desktop_.opens = false;
  ui.click("drives.row.1.action.open");
  ui.click("unopenedPlace.close");  // The drive is mounted: only a file manager is missing.
  EXPECT_FALSE(ui.has("drives.row.1.error"));
  ui.click("drives.row.6.fskitSettings");
  EXPECT_EQ(desktop_.addresses.size(), 3);
  EXPECT_TRUE(ui.tooltip("drives.row.8.error").endsWith("\n\n<i>mount</i> exited with 69"));
  pictures("failed");
  ui.click("drives.row.8.mountOtherName");
  ui.click("drives.mountOtherName.ok");
  ui.waitText("drives.row.8.status", "Mounted");
}

TEST_F(DrivesPage, TheSlowHintComesAfter40SecondsWhereverTheListIs) {
  listMany();
  script_.setState("100", connected);
  const auto reply = script_.answerLater("disconnect");
  drives_.links.restartServices = [] {
    return readyTask(std::optional(KillServicesResult::failed));
  };
  test::Driver& ui = show();
  spawn(drives_.controller.disconnectDrive(*drives_.controller.find("100"), false));
  clock_.advance(39s);
  ui.wheel("drives.list", 100);
  ASSERT_FALSE(ui.has("drives.row.100"));
  ui.wheel("drives.list", -200);
  EXPECT_FALSE(ui.has("drives.row.100.slowUnmount"));
  clock_.advance(1s);
  pictures("slow-hint");
  ui.click("drives.row.100.slowUnmount.restart");
  EXPECT_TRUE(ui.text("drives.row.100.slowUnmount").contains("Could not restart"));
  reply.complete(test::reply(0));
  ui.waitUntil("the end of the hint", [&] { return !ui.has("drives.row.100.slowUnmount"); });
}

TEST_F(DrivesPage, AMountScrollsToItsRowAndAFailureBack) {
  listMany();
  // Taller than others, so that no two parts of the list are of one height.
  for (int i = 100; i < 200; i += 3) {
    drives_.errors.record(QString::number(i), MountFailure::backend(-5));
  }
  test::Driver& ui = show();
  ui.resize(900, 600);
  ui.scrollTo("drives.list", "drives.row.150");
  const auto whole_in_sight = [&](const char* key) {
    const QQuickItem* row = ui.find(key);
    const QQuickItem* list = ui.find("drives.list");
    if (!row) return false;
    const QRectF place = row->mapRectToItem(list, row->boundingRect());
    return place.top() >= 0 && place.bottom() <= list->height();
  };
  const auto reply = script_.answerLater("connect");
  ui.click("drives.row.150.action.connect");
  ui.waitUntil("the top", [&] { return whole_in_sight("drives.group.connecting"); });
  reply.complete(test::reply(-3));
  ui.wait("drives.row.150.error");
  ui.waitUntil("rest", [&] { return !ui.property("drives.list", "gliding").toBool(); });
  ui.flush();
  EXPECT_TRUE(whole_in_sight("drives.row.150"));
  ui.click("drives.row.150.action.retry");
  ui.waitUntil("the top", [&] { return whole_in_sight("drives.group.connected"); });
}

TEST_F(DrivesPage, ADoubleClickDoesNotActOnWhatComesUnderThePointer) {
  int browsed = 0;
  drives_.links.openInBrowser = [&](const QString&) { ++browsed; };
  script_.list("1", "A");
  script_.list("2", "B");
  test::Driver& ui = show();
  const auto reply = script_.answerLater("connect");
  slowDoubleClick("drives.row.1.action.connect");
  EXPECT_EQ(script_.sent("connect").size(), 1u);
  EXPECT_EQ(browsed, 0);
  script_.setState("1", connected);
  script_.setState("2", connected);
  reply.complete(test::reply(0));

  slowDoubleClick("drives.row.1.action.disconnect");
  ASSERT_TRUE(ui.has("drives.unmount.dialog"));
  ui.click("drives.unmount.cancel");
  drives_.skipUnmountConfirm.set();
  slowDoubleClick("drives.row.1.action.disconnect");
  EXPECT_EQ(script_.sent("disconnect").size(), 1u);
  EXPECT_EQ(ui.text("drives.row.2.status"), "Mounted");
}

TEST_F(DrivesPage, TheCodeDialogTakesDigitsWithBlanks) {
  script_.list("1", "Work");
  script_.answer("connect", -16);
  test::Driver& ui = show();
  ui.click("drives.row.1.action.connect");
  ui.wait("drives.tfa.dialog");
  ui.typeText("  ");
  ui.press(Qt::Key_Return);
  EXPECT_FALSE(ui.enabled("drives.tfa.ok"));
  ui.typeText("123 456");
  pictures("dialog-tfa");
  ui.press(Qt::Key_Return);
  ui.waitText("drives.row.1.status", "Mounted");
  EXPECT_EQ(script_.sent("connect").back().TextAt("data/keyfile_passphrase/passphrase"), "123456");
}

TEST_F(DrivesPage, EveryQuestionFitsTheSmallestWindowInEveryLanguage) {
  test::Driver& ui = show();
  ui.resize(900, 600);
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
    l10n_.setLocale(locale);
    for (const auto& question : questions) {
      question();
      const QString key = shell_.dialogs.topAlert()->alert().key;
      EXPECT_EQ(ui.cutTexts().join('|'), "") << qPrintable(key + " in " + locale.toString());
      if (locale.language == "en") ui.picture("drives", "dialog-" + key.section('.', 1, 1));
      ui.press(Qt::Key_Escape);
    }
  }
}

}  // namespace
}  // namespace ui
