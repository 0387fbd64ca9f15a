// Keeps the tray helper, a program with its own translations, in the interface's language.
// Wherever a locale is absent, the system's is meant. Failures are logged, not thrown.
#pragma once

#include <optional>

#include "ui/l10n/app_localizations.h"
#include "ui/l10n/locale.h"

namespace ui {

// The texts for tooltips and notices, in the window's language.
AppLocalizations helperL10n(const std::optional<Locale>& locale);

// Nothing for a language that the helper doesn't speak.
std::optional<int> qtCountryIdOf(const Locale& locale);

// Writes the helper's two preferences: English for a language that it lacks.
void writeHelperLanguage(const std::optional<Locale>& locale);

// Copies the bundle's translations to where the helper reads them.
void installHelperTranslations();
// A copy of the same size counts as current. Gives the number of files copied.
int syncHelperTranslations(const QString& source, const QString& target);
// Nothing unless the executable lies in a folder "MacOS".
std::optional<QString> bundledHelperTranslationsDir(const QString& executable);

}  // namespace ui
