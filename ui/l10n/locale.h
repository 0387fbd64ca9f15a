// Locales: the 25 that have a catalogue, the system's, and the text under which a choice is stored.
#pragma once

#include <QString>
#include <QStringList>
#include <vector>

namespace ui {

struct Locale {
  QString language;  // As it was given; read it through languageCode().
  QString script;    // "Hant", or empty.
  QString region;    // "TW", or empty.

  // The language, with a retired code replaced by its successor ("iw" reads "he").
  QString languageCode() const;
  // The subtags that are present, joined by "_".
  QString toString() const;

  bool operator==(const Locale& other) const { return toString() == other.toString(); }
};

// In the order of the settings page's list. None has a region; only the last has a script.
const std::vector<Locale>& supportedLocales();

// Whether lookupAppLocalizations has a catalogue for it. Only the language counts.
bool isSupported(const Locale& locale);

// The user's languages, best first, each with the script that its region implies. Never empty.
std::vector<Locale> systemLocales();
// The same for tags such as "zh-TW" or "de_AT".
std::vector<Locale> localesFromSystemTags(const QStringList& tags);

// The supported locale for the first preferred language that has one, else English.
Locale resolveAppLocale(const std::vector<Locale>& preferred,
                        const std::vector<Locale>& supported = supportedLocales());

// A stored choice: "en", "zh-Hant". A region is neither stored nor read.
QString languageTagOf(const Locale& locale);
Locale localeFromLanguageTag(const QString& tag);

// The language's name in that language; its code when it has no catalogue.
QString languageNameOf(const Locale& locale);

// The number by which the agent and the tray helper know the language; English's for any other.
int qtLanguageIdOf(const Locale& locale);

}  // namespace ui
