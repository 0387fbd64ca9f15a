#include "ui/l10n/localization_scope.h"
#include "ui/prefs/locale_controller.h"
#include "ui/root/features.h"
#include "ui/theme/theme.h"

namespace ui {

Appearance& addAppearance(Foundation& root) {
  auto& locale = root.make<LocaleController>();
  auto& l10n = root.make<LocalizationScope>();
  locale.follow(&l10n, [&] { l10n.setLocale(locale.state()); });

  auto& theme_mode = root.make<ThemeModeController>();
  auto& theme = root.make<Theme>(root.outside.flavor.brand, theme_mode, root.outside.systemIsDark);
  return root.make<Appearance>(locale, l10n, theme_mode, theme);
}

}  // namespace ui
