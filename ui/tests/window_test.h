// The main window with only the screens that a test plugs in, and no other process. For states that
// are hard to reach with the real ones; AppTest (app_test.h) has those.
#pragma once

#include <gtest/gtest.h>

#include "ui/desktop/tests/fake_desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/screens/shell/main_window.h"
#include "ui/shell/shell.h"
#include "ui/state/tests/manual_clock.h"
#include "ui/tests/driver.h"
#include "ui/tests/languages.h"
#include "ui/theme/theme.h"

namespace test {

class WindowTest : public testing::Test {
 protected:
  // Once the screens are in `shell_`.
  Driver& open() {
    window_.emplace(shell_, flavor_, theme_, l10n_);
    return driver_.emplace(window_->window());
  }
  // Of the smallest window, light and dark. No text may be cut in it, in any language.
  void pictures(const QString& page, const QString& state) {
    driver_->resize(900, 600);
    for (const ui::ThemeMode mode : {ui::ThemeMode::dark, ui::ThemeMode::light}) {
      theme_mode_.set(mode);
      driver_->picture(page, state + "-" + ui::themeModeName(mode));
    }
    EXPECT_EQ(driver_->cutTexts().join('|'), "") << state.toStdString();
    expectFitsInEveryLanguage(*driver_, l10n_, page + "-" + state);
  }

  // Here, the subclass's holders are still there.
  void TearDown() override {
    driver_.reset();
    window_.reset();
    shell_.dialogs.dismissAll();
    settle();
  }

  FreshPrefs prefs_;
  ManualClock clock_;
  FakeDesktop desktop_;
  const ui::Flavor flavor_;
  ui::LocalizationScope l10n_{std::vector{ui::Locale{"en"}}};
  ui::Value<ui::ThemeMode> theme_mode_{ui::ThemeMode::light};
  ui::Value<bool> system_is_dark_;
  ui::Theme theme_{flavor_.brand, theme_mode_, system_is_dark_};
  ui::Shell shell_{clock_};
  std::optional<ui::MainWindow> window_;
  std::optional<Driver> driver_;
};

}  // namespace test
