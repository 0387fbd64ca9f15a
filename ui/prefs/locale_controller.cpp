#include "ui/prefs/locale_controller.h"

#include "ui/prefs/ui_prefs.h"

namespace ui {
namespace {

constexpr char kLocaleKey[] = "ui.locale";

}  // namespace

std::optional<Locale> readSavedLocale() {
  const QString tag = readUiPref(kLocaleKey).value_or(QString());
  return tag.isEmpty() ? std::nullopt : std::optional(localeFromLanguageTag(tag));
}

LocaleController::LocaleController() : StateHolder(readSavedLocale()) {}

void LocaleController::select(const std::optional<Locale>& locale) {
  // Stored first: an observer may tell another process to read it.
  writeUiPref(kLocaleKey, locale ? std::optional(languageTagOf(*locale)) : std::nullopt);
  setState(locale);
}

}  // namespace ui
