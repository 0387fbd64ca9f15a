#include "ui/l10n/message.h"

#include <gtest/gtest.h>

#include "ui/l10n/app_localizations.h"

namespace ui {
namespace {

TEST(MessageTest, ChoosesAFormByCount) {
  const char* all = "{n, plural, zero {zero} one {one} few {few} many {many} other {other}}";
  const char* two = "{n, plural, one {one} other {other}}";
  const std::tuple<const char*, const char*, qint64, std::string> cases[] = {
      {"en", all, 0, "zero"},  {"en", two, 0, "other"},      {"en", two, 21, "other"},
      {"fr", two, 0, "one"},   {"fr", all, 0, "zero"},       {"fr", two, 1000000, "other"},
      {"ja", two, 1, "one"},   {"zh_Hant", two, 2, "other"}, {"he", all, 2, "few"},
      {"he", two, 2, "other"}, {"ru", all, 21, "one"},       {"ru", all, 5, "many"},
      {"ru", two, 3, "other"}, {"lv", all, 10, "zero"},      {"lv", two, 10, "other"},
  };
  for (const auto& [locale, text, count, form] : cases) {
    const MessageArgument arguments[] = {{"n", count}};
    EXPECT_EQ(Message::parse(text).format(arguments, LocaleRules(locale)).toStdString(), form)
        << locale << " " << count;
  }
}

TEST(MessageTest, RefusesWhatItCannotFormat) {
  for (const char* text : {"{name", "{n, plural, one {x}}", "{n, select, other {x}}", "{n, number}",
                           "{n, plural, offset:1 other {x}}"}) {
    EXPECT_THROW(Message::parse(text), std::invalid_argument) << text;
  }
  EXPECT_THROW(Message::parse("{name}").format({}, LocaleRules("en")), std::invalid_argument);
}

TEST(MessageTest, InsertsArgumentsAsTheyAre) {
  const AppLocalizations texts = lookupAppLocalizations({"en"});
  EXPECT_EQ(texts.browseForceUnlockItem("50%1 {owner} '{'.txt", "<b>#").toStdString(),
            "50%1 {owner} '{'.txt — <b>#");
  EXPECT_TRUE(texts.localConvertBody("Work").contains("Switch 'Work' to"));
  EXPECT_EQ(texts.browseOpErrorUnknown({}), "");
  EXPECT_TRUE(lookupAppLocalizations({"de"}).browseTruncated(100000).contains(" 100000 "));
  EXPECT_TRUE(lookupAppLocalizations({"sv"}).driveCommandFailed(-1002).contains(" -1002)"));
}

TEST(MessageTest, WritesTimesInTheLocalZone) {
  setenv("TZ", "JST-9", 1);
  const QDateTime time({2024, 3, 6}, {15, 5}, Qt::UTC);
  EXPECT_EQ(lookupAppLocalizations({"en"}).browseModifiedAt(time, time).toStdString(),
            "3/7/2024 00:05");
  unsetenv("TZ");
}

}  // namespace
}  // namespace ui
