#include <gmock/gmock.h>

#include <QLineEdit>
#include <QWindow>

#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"
#include "ui/window/secure_input.h"
#include "ui/window/tray_start.h"
#include "ui/window/window_control.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::RunUntil;

TEST(ClampToVisible, MovesAWindowOnlyWhenItsTitleBarIsOutOfReach) {
  const std::vector<QRectF> displays{{0, 25, 1600, 975}, {1600, 0, 800, 600}};
  const std::pair<WindowGeometry, std::optional<WindowGeometry>> cases[] = {
      {{100, 100, 1000, 700}, {{100, 100, 1000, 700}}},
      {{100, 100, 800, 500}, {{100, 100, 900, 600}}},
      {{0, 25, 3000, 2000}, {{0, 25, 1600, 975}}},
      {{100, 0, 1000, 700}, {{100, 25, 1000, 700}}},
      {{-880, 100, 1000, 700}, {{-880, 100, 1000, 700}}},
      {{-881, 100, 1000, 700}, {{0, 100, 1000, 700}}},
      {{100, 980, 1000, 700}, {{100, 300, 1000, 700}}},
      {{2350, 10, 1000, 700}, {{1600, 0, 900, 600}}},
      {{2400, 100, 1000, 700}, std::nullopt}};
  for (const auto& [saved, expected] : cases) {
    EXPECT_EQ(clampToVisible(saved, displays), expected) << saved.toString().toStdString();
  }
}

class WindowControlTest : public testing::Test {
 protected:
  void setUpWindow(bool hidden) {
    control_.setupTsWindow(window_, "Tessara", hidden, [] { return true; });
  }

  const test::FreshPrefs prefs_;
  test::ManualClock clock_;
  QWindow window_;
  WindowControl control_{clock_};
  TrayStartWindow tray_start_{control_};
  Value<SignInKind> sign_in_{SignInKind::BootPending};
};

TEST_F(WindowControlTest, SavesTwoSecondsAfterTheLastChange) {
  writeUiPref("window.x", "nan");
  setUpWindow(false);
  ASSERT_TRUE(RunUntil([&] { return window_.isExposed(); }));
  EXPECT_EQ(window_.size(), kMinimumWindowSize);  // The screen is smaller still.
  for (const int width : {1000, 950}) {
    window_.resize(width, 700);
    ASSERT_TRUE(RunUntil([&] { return window_.width() == width; }));
    QCoreApplication::processEvents();
    clock_.advance(1999ms);
  }
  EXPECT_FALSE(TsWindowGeometryStore::load());
  clock_.advance(1ms);
  EXPECT_EQ(TsWindowGeometryStore::load().value_or(WindowGeometry()).width, 950);
}

TEST_F(WindowControlTest, ATrayStartStaysHiddenForARememberedAccount) {
  setUpWindow(true);
  tray_start_.watchTrayStart(sign_in_);
  const Task<> visible = tray_start_.whenVisible();
  for (const auto kind : {SignInKind::Resuming, SignInKind::Success, SignInKind::Ready}) {
    sign_in_.set(kind);
  }
  test::settle();
  EXPECT_FALSE(window_.isVisible() || visible.isReady());

  window_.show();
  window_.requestActivate();
  EXPECT_TRUE(RunUntil([&] { return visible.isReady(); }));
  EXPECT_FALSE(tray_start_.hidden());
}

TEST_F(WindowControlTest, ATrayStartAppearsWhenTheUserIsNeeded) {
  setUpWindow(true);
  sign_in_.set(SignInKind::ServiceUnavailable);
  tray_start_.watchTrayStart(sign_in_);
  EXPECT_TRUE(window_.isVisible());
  EXPECT_TRUE(tray_start_.whenVisible().isReady());
}

TEST(SecureInputGuard, TellsOnlyChanges) {
  std::vector<bool> sent;
  SecureInputGuard guard([&](bool wanted) { sent.push_back(wanted); });
  guard.install();
  QWidget form;
  QLineEdit name(&form), password(&form);
  password.setEchoMode(QLineEdit::Password);
  form.show();
  form.activateWindow();
  for (QLineEdit* field : {&name, &password, &name, &password}) {
    field->setFocus();
    ASSERT_TRUE(RunUntil([&] { return field->hasFocus(); }));
    guard.update();
  }
  password.setEchoMode(QLineEdit::Normal);
  guard.update();
  EXPECT_THAT(sent, testing::ElementsAre(true, false, true, false));
}

}  // namespace
}  // namespace ui
