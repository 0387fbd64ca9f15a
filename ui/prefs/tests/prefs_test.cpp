#include <gtest/gtest.h>

#include "ui/log/tests/log_capture.h"
#include "ui/prefs/locale_controller.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/prefs/theme_mode.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

class Prefs : public testing::Test {
  test::FreshPrefs fresh_;
};

TEST_F(Prefs, TheLanguageSurvivesARestartUntilTheSystemsIsChosen) {
  EXPECT_FALSE(LocaleController().state());
  LocaleController().select(Locale{"zh", "Hant", "TW"});
  EXPECT_EQ(readUiPref("ui.locale"), "zh-Hant");
  EXPECT_EQ(LocaleController().state(), (Locale{"zh", "Hant"}));
  LocaleController().select(std::nullopt);
  EXPECT_FALSE(readUiPref("ui.locale"));
  writeUiPref("ui.locale", "");
  EXPECT_FALSE(LocaleController().state());
}

TEST_F(Prefs, TheLookIsDarkUnlessAKnownOneIsStored) {
  EXPECT_EQ(ThemeModeController().state(), ThemeMode::dark);
  ThemeModeController().setMode(ThemeMode::system);
  EXPECT_EQ(ThemeModeController().state(), ThemeMode::system);
  writeUiPref("ui.themeMode", "Light");
  EXPECT_EQ(ThemeModeController().state(), ThemeMode::dark);
}

TEST_F(Prefs, AChoiceThatCannotBeStoredHoldsForThisRun) {
  const LogCapture log;
  std::filesystem::create_directories(
      std::filesystem::path(test::FreshPrefs::file()).parent_path());
  std::filesystem::create_symlink(test::FreshPrefs::file(), test::FreshPrefs::file());
  ThemeModeController modes;
  modes.setMode(ThemeMode::light);
  EXPECT_EQ(modes.state(), ThemeMode::light);
  EXPECT_TRUE(log.has("UI 설정을 읽지 못했다 (ui.themeMode)"));
  EXPECT_TRUE(log.has("UI 설정을 저장하지 못했다 (ui.themeMode)"));
}

}  // namespace
}  // namespace ui
