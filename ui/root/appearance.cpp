#include "ui/l10n/localization_scope.h"
#include "ui/prefs/locale_controller.h"
#include "ui/root/features.h"
#include "ui/theme/theme.h"

namespace ui {

Appearance& AddAppearance(Foundation& root) {
  auto& locale = root.Make<LocaleController>();
  auto& l10n = root.Make<LocalizationScope>();
  locale.Follow(&l10n, [&] { l10n.SetLocale(locale.state()); });

  auto& theme_mode = root.Make<ThemeModeController>();
  auto& theme =
      root.Make<Theme>(root.outside.flavor.brand, theme_mode, root.outside.system_is_dark);
  return root.Make<Appearance>(locale, l10n, theme_mode, theme);
}

}  // namespace ui
