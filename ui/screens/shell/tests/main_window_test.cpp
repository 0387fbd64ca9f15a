#include <QQuickItem>
#include <QQuickWindow>

#include "ui/shell/mobile_app_notice.h"
#include "ui/tests/window_test.h"

namespace ui {
namespace {

class MainWindowTest : public test::WindowTest {
 protected:
  // Notes in `lives_` when its model comes and goes.
  Screen Noted(const QString& name, const QString& qml = "shell/tests/Page.qml") {
    return {qml, [this, name] {
              lives_ << "+" + name;
              const auto model = std::make_shared<QObject>();
              model->setObjectName(name);
              QObject::connect(model.get(), &QObject::destroyed,
                               [=, this] { lives_ << "-" + name; });
              return model;
            }};
  }

  test::Driver& OpenShell() {
    shell_.sign_in = Noted("signIn");
    shell_.pages[NavDestination::drives] = Noted("drives");
    shell_.pages[NavDestination::settings] = Noted("settings");
    shell_.drive_editor = Noted("editor");
    shell_.hosts = {Noted("host", "")};
    shell_.signed_in.Set(true);
    return Open();
  }

  QString TakeLives() {
    ui_.Flush();
    return std::exchange(lives_, {}).join(' ');
  }

  static Alert Question(const QString& key) {
    return Alert(key, "Unmount Work?")
        .Text(
            "Files open from this drive will be closed. You can use them again after mounting "
            "again.")
        .Box("2 mounted drives will all be unmounted, and unsaved files may be lost.")
        .Check(key + ".skip", "Don’t ask again")
        .Button(key + ".no", "Cancel")
        .Danger(key + ".yes", "Unmount");
  }

  QStringList lives_;
  test::Driver& ui_ = OpenShell();
};

TEST_F(MainWindowTest, AScreensModelLivesExactlyWhileItIsShown) {
  lives_.sort();
  EXPECT_EQ(TakeLives(), "+drives +host");
  ui_.Click("shell.nav.drives");
  EXPECT_EQ(TakeLives(), "");
  shell_.drive_editor_open.Set(true);
  EXPECT_EQ(TakeLives(), "-drives +editor");
  ui_.Click("shell.nav.settings");
  EXPECT_EQ(TakeLives(), "-editor +settings");
  shell_.signed_in.Set(false);
  ui_.Wait("page.signIn");
  EXPECT_EQ(lives_.size(), 3);
  EXPECT_TRUE(TakeLives().endsWith("+signIn"));
  shell_.signed_in.Set(true);
  ui_.Wait("page.settings");
}

TEST_F(MainWindowTest, BadgesShowAKnownCountOfDrivesAndAnyActiveTransfers) {
  EXPECT_FALSE(ui_.Has("shell.nav.drives.badge"));
  EXPECT_FALSE(ui_.Has("shell.nav.uploading.badge"));
  shell_.drive_count.Set(0);
  shell_.active_uploads.Set(2);
  shell_.active_transfers.Set(1);
  EXPECT_EQ(ui_.Text("shell.nav.drives.badge"), "0");
  EXPECT_EQ(ui_.Text("shell.nav.uploading.badge"), "3");
}

TEST_F(MainWindowTest, TabBeginsOnThePage) {
  for (const char* page : {"drives", "settings"}) {
    ui_.Click(QString("shell.nav.") + page);
    ui_.Wait(QString("page.") + page);
    ui_.Press(Qt::Key_Tab);
    EXPECT_EQ(ui_.FocusedKey(), "field") << page;
  }
}

TEST_F(MainWindowTest, ADialogKeepsPointerAndKeysAndGivesTheFocusBack) {
  ui_.Type("field", "typed");
  auto asked = shell_.dialogs.Ask(Question("q"));
  ui_.Picture("shell", "dialog");
  for (const char* key : {"q.skip", "q.no", "q.yes", "q.skip"}) {
    ui_.Press(Qt::Key_Tab);
    EXPECT_EQ(ui_.FocusedKey(), key);
  }
  ui_.Click("q");  // Its text: nothing happens.
  ui_.Press(Qt::Key_Space);
  ui_.Click("q.yes");
  const AlertAnswer answer = test::Await(std::move(asked));
  EXPECT_EQ(answer.button, "q.yes");
  EXPECT_TRUE(answer.checked);
  EXPECT_EQ(ui_.FocusedKey(), "field");

  auto dismissed = shell_.dialogs.Confirm(Question("q"));
  ui_.Click("shell.nav.settings");
  EXPECT_FALSE(test::Await(std::move(dismissed)));
  EXPECT_TRUE(ui_.Has("page.drives"));
}

TEST_F(MainWindowTest, TheSecondHalfOfADoubleClickLeavesTheDialogThatTheFirstOpened) {
  shell_.navigation.guard.install(&shell_.dialogs,
                                  [this] { return shell_.dialogs.Confirm(Question("q")); });
  ui_.DoubleClick("shell.nav.settings");
  EXPECT_TRUE(ui_.Has("q"));
  ui_.ClickAt(5, 5);
  EXPECT_FALSE(ui_.Has("q"));
}

TEST_F(MainWindowTest, EscapeClosesOnlyTheTopmostDialogAndNotOneThatMustStay) {
  auto outer = shell_.dialogs.Confirm(Question("outer"));
  auto inner = shell_.dialogs.Confirm(Question("inner"));
  ui_.Press(Qt::Key_Escape);
  EXPECT_FALSE(ui_.Has("inner"));
  shell_.dialogs.top()->set_dismissible(false);
  ui_.Press(Qt::Key_Escape);
  ui_.ClickAt(5, 5);
  EXPECT_TRUE(ui_.Has("outer"));
  shell_.dialogs.top()->set_dismissible(true);
  ui_.Press(Qt::Key_Escape);
  EXPECT_FALSE(test::Await(std::move(outer)));
}

TEST_F(MainWindowTest, NoticesAndThePillAnswerClicks) {
  const std::pair<TsNoticeKind, const char*> kinds[] = {{TsNoticeKind::info, "info"},
                                                        {TsNoticeKind::success, "success"},
                                                        {TsNoticeKind::warning, "warning"}};
  ui_.Resize(900, 600);
  for (const auto& [kind, name] : kinds) {
    shell_.notices.showTsSnackBar("Saved <b>report.pdf</b> to Downloads.", kind);
    ui_.Picture("shell", QString("notice-") + name);
  }
  int actions = 0;
  const Notice notice{
      "Could not sign out. Please try again.", TsNoticeKind::error, "n", true, "Try again", [&] {
        ++actions;
      }};
  shell_.notices.showTsSnackBar(notice);
  ui_.Picture("shell", "notice-error");
  ui_.Click("shell.notice.close");
  EXPECT_FALSE(ui_.Has("n"));
  shell_.notices.showTsSnackBar(notice);
  ui_.Click("shell.notice.action");
  EXPECT_FALSE(ui_.Has("n"));
  EXPECT_EQ(actions, 1);

  const QObject listener;
  shell_.update_pill.pressed.Watch(&listener, [&] { ++actions; });
  shell_.update_pill.show("Update");
  ui_.Click("shell.updatePill");
  EXPECT_EQ(actions, 2);
  shell_.update_pill.hide();
  EXPECT_FALSE(ui_.Has("shell.updatePill"));
}

TEST_F(MainWindowTest, ThemeAndLanguageChangeLiveAndKeepWhatWasTyped) {
  ui_.Type("field", "typed");
  shell_.drive_count.Set(4);
  shell_.active_uploads.Set(12);
  shell_.update_pill.show("Update available");
  ui_.Picture("shell", "light");
  theme_mode_.Set(ThemeMode::dark);
  ui_.Picture("shell", "dark");
  EXPECT_EQ(ui_.window().color().name(), "#0e1116");
  l10n_.SetLocale(Locale{"ko"});
  ui_.Picture("shell", "korean");
  l10n_.SetLocale(Locale{"he"});
  ui_.Resize(900, 600);
  ui_.Picture("shell", "hebrew-small");
  EXPECT_EQ(ui_.Text("shell.nav.drives"), l10n_.texts().navDrives());
  EXPECT_GT(ui_.Wait("shell.nav.drives").mapToScene({}).x(), 700);
  EXPECT_EQ(ui_.Text("field"), "typed");

  l10n_.SetLocale(Locale{"en"});
  auto notice = showMobileAppNoticeDialog(shell_.dialogs, l10n_.texts());
  ui_.Picture("shell", "mobile-notice");
  ui_.Click("mobileAppNoticeDontShow");
  EXPECT_EQ(test::Await(std::move(notice)), MobileAppNoticeChoice::dontShowAgain);
}

TEST_F(MainWindowTest, TellsWhetherItIsSeen) {
  EXPECT_TRUE(shell_.window_visible.state());
  EXPECT_TRUE(shell_.window_active.state());
  ui_.window().hide();
  EXPECT_FALSE(shell_.window_visible.state());
}

}  // namespace
}  // namespace ui
