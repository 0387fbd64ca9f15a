#include "ui/shell/shell.h"

#include <gtest/gtest.h>

#include "ui/desktop/tests/fake_desktop.h"
#include "ui/l10n/app_localizations.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/shell/burst_notifier.h"
#include "ui/shell/mobile_app_notice.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

class ShellTest : public testing::Test {
 protected:
  static Alert makeQuestion() {
    return Alert("q", "Sure?").withButton("no", "No").withFilled("yes", "Yes");
  }

  Task<> runMobileNotice(const QString& site) {
    return runMobileAppNotice({site, [this] { return visible_.wait(); },
                               [this] { return page_shown_; },
                               [this] { return showMobileAppNoticeDialog(shell_.dialogs, texts_); },
                               desktop_.openExternalUrl});
  }

  test::FreshPrefs prefs_;
  test::ManualClock clock_;
  test::FakeDesktop desktop_;
  Shell shell_{clock_};
  const AppLocalizations texts_ = lookupAppLocalizations({"en"});
  Completer<> visible_;
  bool page_shown_ = true;
};

TEST_F(ShellTest, TheGuardHoldsThePageWhileItsOwnerLives) {
  Navigation& navigation = shell_.navigation;
  auto page = std::make_unique<QObject>();
  navigation.guard.install(page.get(), [&] { return shell_.dialogs.confirm(makeQuestion()); });
  for (const auto& [answer, reached] :
       {std::pair("no", NavDestination::drives), std::pair("yes", NavDestination::settings)}) {
    auto going = navigation.go(NavDestination::settings);
    shell_.dialogs.top()->close(answer);
    test::await(std::move(going));
    EXPECT_EQ(navigation.state(), reached);
  }

  navigation.guard.install(page.get(), []() -> Task<bool> { throw std::range_error("failed"); });
  EXPECT_THROW(test::await(navigation.go(NavDestination::about)), std::range_error);
  EXPECT_EQ(navigation.state(), NavDestination::settings);
  page.reset();
  test::await(navigation.go(NavDestination::about));
  EXPECT_EQ(navigation.state(), NavDestination::about);
}

TEST_F(ShellTest, TheEndOfTheSessionAnswersNoButLeavesADialogThatMustStay) {
  shell_.signedIn.set(true);
  const auto progress = std::make_shared<DialogModel>();
  progress->setDismissible(false);
  auto waiting = shell_.dialogs.show("Progress.qml", progress);
  auto question = shell_.dialogs.confirm(makeQuestion());
  shell_.signedIn.set(false);
  EXPECT_FALSE(test::await(std::move(question)));
  EXPECT_EQ(shell_.dialogs.top(), progress.get());
  progress->close(7);
  progress->close(8);
  EXPECT_EQ(test::await(std::move(waiting)), 7);
  EXPECT_FALSE(shell_.dialogs.top());
}

TEST_F(ShellTest, ANoticeReplacesTheLastAndHasItsOwnTime) {
  Notices& notices = shell_.notices;
  notices.showTsSnackBar("first");
  clock_.advance(3s);
  const Notice with_action{
      .text = "second", .actionLabel = "Again", .action = [&] { notices.showTsSnackBar("third"); }};
  notices.showTsSnackBar(with_action);
  clock_.advance(5999ms);
  ASSERT_TRUE(notices.state());
  EXPECT_EQ(notices.state()->text, "second");
  clock_.advance(1ms);
  EXPECT_FALSE(notices.state());

  notices.showTsSnackBar(with_action);
  notices.runAction();
  ASSERT_TRUE(notices.state());
  EXPECT_EQ(notices.state()->text, "third");
  clock_.advance(4s);
  EXPECT_FALSE(notices.state());
}

TEST_F(ShellTest, TheFirstOfABurstIsToldAtOnceAndTheRestTogether) {
  QStringList told;
  BurstNotifier notifier(
      clock_, "test", [&](const QString& name) { told << name; },
      [&](int count) { told << QString::number(count); });
  for (const char* name : {"a", "b", "c"}) notifier.add(name);
  EXPECT_EQ(told.join(' '), "a");
  clock_.advance(30s);
  notifier.add("d");
  EXPECT_EQ(told.join(' '), "a 2");
  clock_.advance(60s);
  EXPECT_EQ(told.join(' '), "a 2 d");
  EXPECT_EQ(clock_.pending(), 0);
}

TEST_F(ShellTest, TheMobileNoticeWaitsForTheWindowAndComesOnce) {
  auto first = runMobileNotice("https://site");
  test::settle();
  EXPECT_FALSE(shell_.dialogs.top());
  visible_.complete();
  ASSERT_TRUE(test::RunUntil([&] { return shell_.dialogs.top(); }));
  EXPECT_EQ(readUiPref("ui.mobileAppNoticeShown"), "1");
  shell_.dialogs.top()->close("mobileAppNoticeOpen");
  test::await(std::move(first));
  EXPECT_EQ(desktop_.addresses.join(' '), "https://site/download/#mobile");
  EXPECT_TRUE(runMobileNotice("https://site").isReady());
}

TEST_F(ShellTest, AMobileNoticeThatWasNotShownCanComeLater) {
  visible_.complete();
  EXPECT_TRUE(runMobileNotice("").isReady());
  page_shown_ = false;
  EXPECT_TRUE(runMobileNotice("https://site").isReady());
  EXPECT_FALSE(readUiPref("ui.mobileAppNoticeShown"));
}

}  // namespace
}  // namespace ui
