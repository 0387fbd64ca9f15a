#include <QQuickItem>
#include <QQuickWindow>

#include "ui/shell/mobile_app_notice.h"
#include "ui/tests/window_test.h"

namespace ui {
namespace {

class MainWindowTest : public test::WindowTest {
 protected:
  // Notes in `lives_` when its model comes and goes.
  Screen noted(const QString& name, const QString& qml = "shell/tests/Page.qml") {
    return {qml, [this, name] {
              lives_ << "+" + name;
              const auto model = std::make_shared<QObject>();
              model->setObjectName(name);
              QObject::connect(model.get(), &QObject::destroyed,
                               [=, this] { lives_ << "-" + name; });
              return model;
            }};
  }

  test::Driver& openShell() {
    shell_.signIn = noted("signIn");
    shell_.pages[NavDestination::drives] = noted("drives");
    shell_.pages[NavDestination::settings] = noted("settings");
    shell_.driveEditor = noted("editor");
    shell_.hosts = {noted("host", "")};
    shell_.signedIn.set(true);
    return open();
  }

  QString takeLives() {
    ui_.flush();
    return std::exchange(lives_, {}).join(' ');
  }

  static Alert makeQuestion(const QString& key) {
    return Alert(key, "Unmount Work?")
        .withText(
            "Files open from this drive will be closed. You can use them again after mounting "
            "again.")
        .withBox("2 mounted drives will all be unmounted, and unsaved files may be lost.")
        .withCheck(key + ".skip", "Don’t ask again")
        .withButton(key + ".no", "Cancel")
        .withDanger(key + ".yes", "Unmount");
  }

  QStringList lives_;
  test::Driver& ui_ = openShell();
};

TEST_F(MainWindowTest, AScreensModelLivesExactlyWhileItIsShown) {
  lives_.sort();
  EXPECT_EQ(takeLives(), "+drives +host");
  ui_.click("shell.nav.drives");
  EXPECT_EQ(takeLives(), "");
  shell_.driveEditorOpen.set(true);
  EXPECT_EQ(takeLives(), "-drives +editor");
  ui_.click("shell.nav.settings");
  EXPECT_EQ(takeLives(), "-editor +settings");
  shell_.signedIn.set(false);
  ui_.wait("page.signIn");
  EXPECT_EQ(lives_.size(), 3);
  EXPECT_TRUE(takeLives().endsWith("+signIn"));
  shell_.signedIn.set(true);
  ui_.wait("page.settings");
}

TEST_F(MainWindowTest, BadgesShowAKnownCountOfDrivesAndAnyActiveTransfers) {
  EXPECT_FALSE(ui_.has("shell.nav.drives.badge"));
  EXPECT_FALSE(ui_.has("shell.nav.uploading.badge"));
  shell_.driveCount.set(0);
  shell_.activeUploads.set(2);
  shell_.activeTransfers.set(1);
  EXPECT_EQ(ui_.text("shell.nav.drives.badge"), "0");
  EXPECT_EQ(ui_.text("shell.nav.uploading.badge"), "3");
}

TEST_F(MainWindowTest, TabBeginsOnThePage) {
  for (const char* page : {"drives", "settings"}) {
    ui_.click(QString("shell.nav.") + page);
    ui_.wait(QString("page.") + page);
    ui_.press(Qt::Key_Tab);
    EXPECT_EQ(ui_.focusedKey(), "field") << page;
  }
}

TEST_F(MainWindowTest, ADialogKeepsPointerAndKeysAndGivesTheFocusBack) {
  ui_.type("field", "typed");
  auto asked = shell_.dialogs.ask(makeQuestion("q"));
  ui_.picture("shell", "dialog");
  for (const char* key : {"q.skip", "q.no", "q.yes", "q.skip"}) {
    ui_.press(Qt::Key_Tab);
    EXPECT_EQ(ui_.focusedKey(), key);
  }
  ui_.click("q");  // Its text: nothing happens.
  ui_.press(Qt::Key_Space);
  ui_.click("q.yes");
  const AlertAnswer answer = test::await(std::move(asked));
  EXPECT_EQ(answer.button, "q.yes");
  EXPECT_TRUE(answer.checked);
  EXPECT_EQ(ui_.focusedKey(), "field");

  auto dismissed = shell_.dialogs.confirm(makeQuestion("q"));
  ui_.click("shell.nav.settings");
  EXPECT_FALSE(test::await(std::move(dismissed)));
  EXPECT_TRUE(ui_.has("page.drives"));
}

TEST_F(MainWindowTest, TheSecondHalfOfADoubleClickLeavesTheDialogThatTheFirstOpened) {
  shell_.navigation.guard.install(&shell_.dialogs,
                                  [this] { return shell_.dialogs.confirm(makeQuestion("q")); });
  ui_.doubleClick("shell.nav.settings");
  EXPECT_TRUE(ui_.has("q"));
  ui_.clickAt(5, 5);
  EXPECT_FALSE(ui_.has("q"));
}

TEST_F(MainWindowTest, EscapeClosesOnlyTheTopmostDialogAndNotOneThatMustStay) {
  auto outer = shell_.dialogs.confirm(makeQuestion("outer"));
  auto inner = shell_.dialogs.confirm(makeQuestion("inner"));
  ui_.press(Qt::Key_Escape);
  EXPECT_FALSE(ui_.has("inner"));
  shell_.dialogs.top()->setDismissible(false);
  ui_.press(Qt::Key_Escape);
  ui_.clickAt(5, 5);
  EXPECT_TRUE(ui_.has("outer"));
  shell_.dialogs.top()->setDismissible(true);
  ui_.press(Qt::Key_Escape);
  EXPECT_FALSE(test::await(std::move(outer)));
}

TEST_F(MainWindowTest, NoticesAndThePillAnswerClicks) {
  const std::pair<TsNoticeKind, const char*> kinds[] = {{TsNoticeKind::info, "info"},
                                                        {TsNoticeKind::success, "success"},
                                                        {TsNoticeKind::warning, "warning"}};
  ui_.resize(900, 600);
  for (const auto& [kind, name] : kinds) {
    shell_.notices.showTsSnackBar("Saved <b>report.pdf</b> to Downloads.", kind);
    ui_.picture("shell", QString("notice-") + name);
  }
  int actions = 0;
  const Notice notice{
      "Could not sign out. Please try again.", TsNoticeKind::error, "n", true, "Try again", [&] {
        ++actions;
      }};
  shell_.notices.showTsSnackBar(notice);
  ui_.picture("shell", "notice-error");
  ui_.click("shell.notice.close");
  EXPECT_FALSE(ui_.has("n"));
  shell_.notices.showTsSnackBar(notice);
  ui_.click("shell.notice.action");
  EXPECT_FALSE(ui_.has("n"));
  EXPECT_EQ(actions, 1);

  const QObject listener;
  shell_.updatePill.pressed.watch(&listener, [&] { ++actions; });
  shell_.updatePill.show("Update");
  ui_.click("shell.updatePill");
  EXPECT_EQ(actions, 2);
  shell_.updatePill.hide();
  EXPECT_FALSE(ui_.has("shell.updatePill"));
}

TEST_F(MainWindowTest, ThemeAndLanguageChangeLiveAndKeepWhatWasTyped) {
  ui_.type("field", "typed");
  shell_.driveCount.set(4);
  shell_.activeUploads.set(12);
  shell_.updatePill.show("Update available");
  ui_.picture("shell", "light");
  theme_mode_.set(ThemeMode::dark);
  ui_.picture("shell", "dark");
  EXPECT_EQ(ui_.window().color().name(), "#0e1116");
  l10n_.setLocale(Locale{"ko"});
  ui_.picture("shell", "korean");
  l10n_.setLocale(Locale{"he"});
  ui_.resize(900, 600);
  ui_.picture("shell", "hebrew-small");
  EXPECT_EQ(ui_.text("shell.nav.drives"), l10n_.texts().navDrives());
  EXPECT_GT(ui_.wait("shell.nav.drives").mapToScene({}).x(), 700);
  EXPECT_EQ(ui_.text("field"), "typed");

  l10n_.setLocale(Locale{"en"});
  auto notice = showMobileAppNoticeDialog(shell_.dialogs, l10n_.texts());
  ui_.picture("shell", "mobile-notice");
  ui_.click("mobileAppNoticeDontShow");
  EXPECT_EQ(test::await(std::move(notice)), MobileAppNoticeChoice::dontShowAgain);
}

TEST_F(MainWindowTest, TellsWhetherItIsSeen) {
  EXPECT_TRUE(shell_.windowVisible.state());
  EXPECT_TRUE(shell_.windowActive.state());
  ui_.window().hide();
  EXPECT_FALSE(shell_.windowVisible.state());
}

}  // namespace
}  // namespace ui
