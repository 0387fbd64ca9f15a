// The look that the user has chosen.
#pragma once

#include <QString>
#include <optional>

#include "ui/state/state_holder.h"

namespace ui {

enum class ThemeMode { system, light, dark };

QString themeModeName(ThemeMode mode);
// Only the three names, exactly as they are written.
std::optional<ThemeMode> decodeThemeMode(const std::optional<QString>& text);

// Starts with the saved choice, and dark without one.
class ThemeModeController : public StateHolder<ThemeMode> {
 public:
  ThemeModeController();

  // Switches at once and stores the choice.
  void setMode(ThemeMode mode);
};

}  // namespace ui
