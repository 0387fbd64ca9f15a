#include "ui/prefs/theme_mode.h"

#include "ui/prefs/ui_prefs.h"

namespace ui {
namespace {

constexpr char kThemeModeKey[] = "ui.themeMode";

}  // namespace

QString themeModeName(ThemeMode mode) {
  constexpr const char* kNames[] = {"system", "light", "dark"};
  return kNames[static_cast<int>(mode)];
}

std::optional<ThemeMode> decodeThemeMode(const std::optional<QString>& text) {
  for (const ThemeMode mode : {ThemeMode::system, ThemeMode::light, ThemeMode::dark}) {
    if (text == themeModeName(mode)) return mode;
  }
  return std::nullopt;
}

ThemeModeController::ThemeModeController()
    : StateHolder(decodeThemeMode(readUiPref(kThemeModeKey)).value_or(ThemeMode::dark)) {}

void ThemeModeController::setMode(ThemeMode mode) {
  writeUiPref(kThemeModeKey, themeModeName(mode));
  setState(mode);
}

}  // namespace ui
