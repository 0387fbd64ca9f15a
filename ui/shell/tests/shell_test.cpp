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
  static Alert Question() { return Alert("q", "Sure?").Button("no", "No").Filled("yes", "Yes"); }

  Task<> RunMobileNotice(const QString& site) {
    return runMobileAppNotice({site, [this] { return visible_.Wait(); },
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
  navigation.guard.install(page.get(), [&] { return shell_.dialogs.Confirm(Question()); });
  for (const auto& [answer, reached] :
       {std::pair("no", NavDestination::drives), std::pair("yes", NavDestination::settings)}) {
    auto going = navigation.go(NavDestination::settings);
    shell_.dialogs.top()->close(answer);
    test::Await(std::move(going));
    EXPECT_EQ(navigation.state(), reached);
  }

  navigation.guard.install(page.get(), []() -> Task<bool> { throw std::range_error("failed"); });
  EXPECT_THROW(test::Await(navigation.go(NavDestination::about)), std::range_error);
  EXPECT_EQ(navigation.state(), NavDestination::settings);
  page.reset();
  test::Await(navigation.go(NavDestination::about));
  EXPECT_EQ(navigation.state(), NavDestination::about);
}

TEST_F(ShellTest, TheEndOfTheSessionAnswersNoButLeavesADialogThatMustStay) {
  shell_.signed_in.Set(true);
  const auto progress = std::make_shared<DialogModel>();
  progress->set_dismissible(false);
  auto waiting = shell_.dialogs.Show("Progress.qml", progress);
  auto question = shell_.dialogs.Confirm(Question());
  shell_.signed_in.Set(false);
  EXPECT_FALSE(test::Await(std::move(question)));
  EXPECT_EQ(shell_.dialogs.top(), progress.get());
  progress->close(7);
  progress->close(8);
  EXPECT_EQ(test::Await(std::move(waiting)), 7);
  EXPECT_FALSE(shell_.dialogs.top());
}

TEST_F(ShellTest, ANoticeReplacesTheLastAndHasItsOwnTime) {
  Notices& notices = shell_.notices;
  notices.showTsSnackBar("first");
  clock_.Advance(3s);
  const Notice with_action{.text = "second", .action_label = "Again", .action = [&] {
                             notices.showTsSnackBar("third");
                           }};
  notices.showTsSnackBar(with_action);
  clock_.Advance(5999ms);
  ASSERT_TRUE(notices.state());
  EXPECT_EQ(notices.state()->text, "second");
  clock_.Advance(1ms);
  EXPECT_FALSE(notices.state());

  notices.showTsSnackBar(with_action);
  notices.RunAction();
  ASSERT_TRUE(notices.state());
  EXPECT_EQ(notices.state()->text, "third");
  clock_.Advance(4s);
  EXPECT_FALSE(notices.state());
}

TEST_F(ShellTest, TheFirstOfABurstIsToldAtOnceAndTheRestTogether) {
  QStringList told;
  BurstNotifier notifier(
      clock_, "test", [&](const QString& name) { told << name; },
      [&](int count) { told << QString::number(count); });
  for (const char* name : {"a", "b", "c"}) notifier.Add(name);
  EXPECT_EQ(told.join(' '), "a");
  clock_.Advance(30s);
  notifier.Add("d");
  EXPECT_EQ(told.join(' '), "a 2");
  clock_.Advance(60s);
  EXPECT_EQ(told.join(' '), "a 2 d");
  EXPECT_EQ(clock_.pending(), 0);
}

TEST_F(ShellTest, TheMobileNoticeWaitsForTheWindowAndComesOnce) {
  auto first = RunMobileNotice("https://site");
  test::Settle();
  EXPECT_FALSE(shell_.dialogs.top());
  visible_.Complete();
  ASSERT_TRUE(test::RunUntil([&] { return shell_.dialogs.top(); }));
  EXPECT_EQ(readUiPref("ui.mobileAppNoticeShown"), "1");
  shell_.dialogs.top()->close("mobileAppNoticeOpen");
  test::Await(std::move(first));
  EXPECT_EQ(desktop_.addresses.join(' '), "https://site/download/#mobile");
  EXPECT_TRUE(RunMobileNotice("https://site").isReady());
}

TEST_F(ShellTest, AMobileNoticeThatWasNotShownCanComeLater) {
  visible_.Complete();
  EXPECT_TRUE(RunMobileNotice("").isReady());
  page_shown_ = false;
  EXPECT_TRUE(RunMobileNotice("https://site").isReady());
  EXPECT_FALSE(readUiPref("ui.mobileAppNoticeShown"));
}

}  // namespace
}  // namespace ui
