// The texts of the user interface in one language: an accessor for each key of en.json.
//
//   texts.navDrives()                // "Drives"
//   texts.drivesSubtitle(2, 1)       // "2 drives · 1 mounted"
//
// A catalogue never changes. Copies share it, cost next to nothing and may be used on any thread.
#pragma once

#include <QString>
#include <functional>
#include <initializer_list>
#include <memory>

#include "ui/l10n/locale.h"

class QDateTime;

namespace ui {

struct MessageArgument;

class AppLocalizations {
 public:
  // `text_of` gives each key's text in ICU's message syntax. Throws std::invalid_argument when one
  // is missing or malformed. For the shipped languages there is lookupAppLocalizations.
  AppLocalizations(const QString& locale_name,
                   const std::function<QString(const char* key)>& text_of);

  // "de", "zh_Hant".
  const QString& localeName() const;
  bool rightToLeft() const;

  // A plain accessor's text lives as long as the catalogue.
#include "ui/l10n/accessors.inc"

 private:
  struct Catalogue;

  const QString& plain(int index) const;
  QString format(int index, std::initializer_list<MessageArgument> arguments) const;

  std::shared_ptr<const Catalogue> catalogue_;
};

// The catalogue of the locale's language; the script counts for Chinese, the region never. There is
// no fall-back: an unsupported language throws std::invalid_argument (see resolveAppLocale).
// Reads the catalogue anew, which takes a few milliseconds: keep the result.
AppLocalizations lookupAppLocalizations(const Locale& locale);

}  // namespace ui
