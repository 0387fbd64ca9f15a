#include "ui/l10n/locale.h"

#include <QLocale>
#include <algorithm>
#include <utility>

#include "platform/locale.h"

namespace ui {
namespace {

struct Language {
  const char* code;
  const char* script;
  const char* ownName;
  QLocale::Language id;
};

constexpr Language kLanguages[] = {
    {"ca", "", "Català", QLocale::Catalan},
    {"cs", "", "Čeština", QLocale::Czech},
    {"da", "", "Dansk", QLocale::Danish},
    {"de", "", "Deutsch", QLocale::German},
    {"en", "", "English", QLocale::English},
    {"es", "", "Español", QLocale::Spanish},
    {"fi", "", "Suomi", QLocale::Finnish},
    {"fr", "", "Français", QLocale::French},
    {"he", "", "עברית", QLocale::Hebrew},
    {"hu", "", "Magyar", QLocale::Hungarian},
    {"hy", "", "Հայերեն", QLocale::Armenian},
    {"it", "", "Italiano", QLocale::Italian},
    {"ja", "", "日本語", QLocale::Japanese},
    {"ko", "", "한국어", QLocale::Korean},
    {"lv", "", "Latviešu", QLocale::Latvian},
    {"nl", "", "Nederlands", QLocale::Dutch},
    {"pl", "", "Polski", QLocale::Polish},
    {"ru", "", "Русский", QLocale::Russian},
    {"sk", "", "Slovenčina", QLocale::Slovak},
    {"sv", "", "Svenska", QLocale::Swedish},
    {"tr", "", "Türkçe", QLocale::Turkish},
    {"uk", "", "Українська", QLocale::Ukrainian},
    {"vi", "", "Tiếng Việt", QLocale::Vietnamese},
    {"zh", "", "中文（简体）", QLocale::Chinese},
    {"zh", "Hant", "中文（繁體）", QLocale::Chinese},
};

// The registry also retires three-letter codes, but none in favour of a language above.
constexpr std::pair<const char*, const char*> kRetiredCodes[] = {
    {"in", "id"}, {"iw", "he"}, {"ji", "yi"}, {"jw", "jv"}, {"mo", "ro"}};

// The entry for the language in that script, else for the language alone, else null.
const Language* findLanguage(const Locale& locale) {
  const QString code = locale.languageCode();
  const Language* found = nullptr;
  for (const Language& language : kLanguages) {
    if (code == language.code && (!found || locale.script == language.script)) found = &language;
  }
  return found;
}

QStringList subtagsOf(QString tag) { return tag.replace('_', '-').split('-', Qt::SkipEmptyParts); }

}  // namespace

QString Locale::languageCode() const {
  for (const auto& [retired, successor] : kRetiredCodes) {
    if (language == retired) return successor;
  }
  return language;
}

QString Locale::toString() const {
  QString text = languageCode();
  if (!script.isEmpty()) text += '_' + script;
  if (!region.isEmpty()) text += '_' + region;
  return text;
}

const std::vector<Locale>& supportedLocales() {
  static const std::vector<Locale> locales = [] {
    std::vector<Locale> all;
    for (const Language& language : kLanguages) all.push_back({language.code, language.script});
    return all;
  }();
  return locales;
}

bool isSupported(const Locale& locale) { return findLanguage(locale) != nullptr; }

std::vector<Locale> systemLocales() {
  const QStringList tags = QLocale::system().uiLanguages();
  return localesFromSystemTags(tags.isEmpty() ? QStringList("en") : tags);
}

std::vector<Locale> localesFromSystemTags(const QStringList& tags) {
  std::vector<Locale> locales;
  for (const QString& tag : tags) {
    Locale locale = localeFromLanguageTag(tag);
    for (const QString& subtag : subtagsOf(tag).mid(1)) {
      if (subtag.size() == 2) locale.region = subtag.toUpper();
    }
    if (locale.script.isEmpty()) {
      locale.script = QString::fromStdString(
          platform::LikelyScript(locale.languageCode().toStdString(), locale.region.toStdString()));
    }
    locales.push_back(std::move(locale));
  }
  return locales;
}

Locale resolveAppLocale(const std::vector<Locale>& preferred,
                        const std::vector<Locale>& supported) {
  for (const Locale& wish : preferred) {
    for (const Locale& wanted : {Locale{wish.language, wish.script}, Locale{wish.language}}) {
      if (auto found = std::ranges::find(supported, wanted); found != supported.end())
        return *found;
    }
  }
  return {"en"};
}

QString languageTagOf(const Locale& locale) {
  return locale.script.isEmpty() ? locale.languageCode()
                                 : locale.languageCode() + '-' + locale.script;
}

Locale localeFromLanguageTag(const QString& tag) {
  const QStringList subtags = subtagsOf(tag);
  if (subtags.isEmpty()) return {tag};
  for (const QString& subtag : subtags.mid(1)) {
    if (subtag.size() == 4)
      return {subtags.first(), subtag.left(1).toUpper() + subtag.mid(1).toLower()};
  }
  return {subtags.first()};
}

QString languageNameOf(const Locale& locale) {
  const Language* language = findLanguage(locale);
  return language ? QString::fromUtf8(language->ownName) : locale.languageCode();
}

int qtLanguageIdOf(const Locale& locale) {
  const Language* language = findLanguage(locale);
  return language ? language->id : QLocale::English;
}

}  // namespace ui
