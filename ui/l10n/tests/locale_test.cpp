#include "ui/l10n/locale.h"

#include <gmock/gmock.h>

#include "ui/l10n/app_localizations.h"

namespace ui {
namespace {

TEST(LocaleTest, LooksUpByLanguageAndForChineseByScript) {
  const std::pair<Locale, std::string> cases[] = {
      {{"iw"}, "he"},
      {{"en", "", "GB"}, "en"},
      {{"de", "Latn", "AT"}, "de"},
      {{"de", "Hant"}, "de"},
      {{"zh"}, "zh"},
      {{"zh", "Hans"}, "zh"},
      {{"zh", "", "TW"}, "zh"},
      {{"zh", "Hant", "HK"}, "zh_Hant"},
  };
  for (const auto& [locale, name] : cases)
    EXPECT_EQ(lookupAppLocalizations(locale).localeName().toStdString(), name);
}

TEST(LocaleTest, LookUpDoesNotFallBack) {
  const std::pair<Locale, std::string> cases[] = {
      {{"pt", "", "BR"}, "pt_BR"}, {{"in"}, "id"}, {{"EN"}, "EN"}, {{"C"}, "C"}};
  for (const auto& [locale, name] : cases) {
    EXPECT_FALSE(isSupported(locale)) << name;
    EXPECT_THAT(
        [&] { lookupAppLocalizations(locale); },
        testing::ThrowsMessage<std::invalid_argument>(
            "AppLocalizations.delegate failed to load unsupported locale \"" + name + "\"."));
  }
}

TEST(LocaleTest, ResolvesTheSystemsLanguages) {
  const std::pair<QStringList, std::string> cases[] = {
      {{"C"}, "en"},          {{"pt-BR"}, "en"},      {{"pt-BR", "fr-CA", "de"}, "fr"},
      {{"de_AT"}, "de"},      {{"iw-IL"}, "he"},      {{"zh_TW"}, "zh_Hant"},
      {{"zh-HK"}, "zh_Hant"}, {{"zh-Hans-HK"}, "zh"}, {{"zh-SG"}, "zh"},
      {{"zh"}, "zh"},
  };
  for (const auto& [tags, name] : cases) {
    EXPECT_EQ(resolveAppLocale(localesFromSystemTags(tags)).toString().toStdString(), name)
        << tags.join(' ').toStdString();
  }
}

TEST(LocaleTest, AStoredChoiceComesBack) {
  for (const Locale& locale : supportedLocales())
    EXPECT_EQ(localeFromLanguageTag(languageTagOf(locale)), locale);
  EXPECT_EQ(languageTagOf(localeFromLanguageTag("zh__TW-hant")), "zh-Hant");
  EXPECT_EQ(localeFromLanguageTag("pt-BR"), Locale{"pt"});
  EXPECT_EQ(localeFromLanguageTag("-").language, "-");
}

TEST(LocaleTest, NamesAndNumbersLanguages) {
  EXPECT_EQ(languageNameOf({"zh", "Hant"}), "中文（繁體）");
  EXPECT_EQ(languageNameOf({"zh", "Hans"}), "中文（简体）");
  EXPECT_EQ(languageNameOf({"pt"}), "pt");
  // The numbers are stored and sent, so they must not move with Qt's enumeration.
  std::vector<int> numbers;
  for (const Locale& locale : supportedLocales()) numbers.push_back(qtLanguageIdOf(locale));
  EXPECT_THAT(numbers, testing::ElementsAre(24, 28, 29, 42, 31, 111, 36, 37, 48, 50, 9, 58, 59, 66,
                                            71, 30, 90, 96, 108, 114, 125, 129, 132, 25, 25));
  EXPECT_EQ(qtLanguageIdOf({"iw"}), 48);
  EXPECT_EQ(qtLanguageIdOf({"pt"}), 31);
}

}  // namespace
}  // namespace ui
