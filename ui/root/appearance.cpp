#include "ui/l10n/localization_scope.h"
#include "ui/prefs/locale_controller.h"
#include "ui/root/app_root.h"
#include "ui/theme/theme.h"

namespace ui {

void AddAppearance(AppRoot& root) {
  root.locale = root.Make<LocaleController>();
  root.l10n = root.Make<LocalizationScope>();
  root.locale->Follow(root.l10n, [&root] { root.l10n->SetLocale(root.locale->state()); });

  root.theme_mode = root.Make<ThemeModeController>();
  root.theme =
      root.Make<Theme>(root.outside.flavor.brand, *root.theme_mode, root.outside.system_is_dark);
}

}  // namespace ui
