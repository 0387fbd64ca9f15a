// What every catalogue must keep to, whoever translates it.

#include <gmock/gmock.h>
#include <unicode/translit.h>

#include <QFontMetrics>
#include <QRegularExpression>
#include <QSet>
#include <set>

#include "tests/support/support.h"
#include "ui/l10n/locale.h"
#include "ui/l10n/message.h"
#include "ui/l10n/tests/source_catalogue.h"

namespace ui {
namespace {

using test::Texts;
using Names = std::set<std::string>;

Names wordsOf(const QString& text) {
  Names words;
  for (const QString& word : text.split(' ', Qt::SkipEmptyParts)) words.insert(word.toStdString());
  return words;
}

const Names kSameEverywhere = wordsOf(
    "loginContinueWithApple loginContinueWithGoogle driveAddProxyHttp driveAddProxySocks5 "
    "proxyTypeHttp proxyTypeSocks5 aboutReleaseBeta aboutReleaseKindAdded aboutReleaseKindImproved "
    "aboutReleaseKindFixed aboutReleaseKindEtc aboutCopyright aboutReleaseBuild driveGroupCount "
    "browseForceUnlockItem browseModifiedAt browseOpErrorUnknown");

// A message taken apart, its plural forms included.
struct Anatomy {
  explicit Anatomy(const QString& text) { add(Message::parse(text)); }

  void add(const Message& message) {
    for (const Message::Piece& piece : message.pieces()) {
      literals += piece.literal;
      if (!piece.argument.isEmpty()) arguments.insert(piece.argument.toStdString());
      for (const auto& [name, form] : piece.forms) {
        forms.insert(name.toStdString());
        add(form);
      }
    }
  }

  QString literals;
  Names arguments;
  Names forms;
};

Texts withInherited(const std::string& language) {
  Texts texts = test::readCatalogue(language);
  if (language == "zh_Hant") texts.merge(test::readCatalogue("zh"));
  return texts;
}

std::vector<std::string> languages() {
  std::vector<std::string> names;
  for (const Locale& locale : supportedLocales()) names.push_back(locale.toString().toStdString());
  return names;
}

class CatalogueTest : public testing::TestWithParam<std::string> {
 protected:
  bool isOneOf(const char* languages) const { return wordsOf(languages).contains(GetParam()); }

  const Texts english_ = test::readCatalogue("en");
  const Texts texts_ = withInherited(GetParam());
};

INSTANTIATE_TEST_SUITE_P(All, CatalogueTest, testing::ValuesIn(languages()),
                         [](const auto& test) { return test.param; });

TEST_P(CatalogueTest, HasEnglishsKeysAndArguments) {
  EXPECT_EQ(texts_.size(), english_.size());
  for (const auto& [key, english] : english_) {
    ASSERT_TRUE(texts_.contains(key)) << key;
    const QString& text = texts_.at(key);
    EXPECT_TRUE(!text.isEmpty() && text == text.trimmed()) << key;
    const Anatomy anatomy(text);
    EXPECT_EQ(anatomy.arguments, Anatomy(english).arguments) << key;
    // What a single apostrophe before an argument leaves.
    EXPECT_FALSE(anatomy.literals.contains('{') || anatomy.literals.contains('}')) << key;
    EXPECT_EQ(text.count('\n'), english.count('\n')) << key;
  }
}

TEST_P(CatalogueTest, HasItsLanguagesPluralForms) {
  const std::map<std::string, QString> also_selecting = {
      {"browseConflictTitle", "da fi fr he sv"},
      {"browseDeleteTitle", "da fi fr he"},
      {"browseFailuresTitle", "da fr he"},
      {"browseLoadingCount", "da fi fr he"},
      {"browseLockMoveSkipped", "da fi fr he sv"},
      {"browseMoveItemCount", "da fi fr he"},
      {"browseReauthRedoBatch", "da he"},
      {"browseStatusCounts", "da fi fr sv"},
      {"drivesSubtitle", "fr"},
      {"logoutConfirmBody", "da fr"},
      {"serviceRestartWarning", "da fr"},
      {"uploadsCancelManyTitle", "da fr he sv"},
      {"uploadsCancelUnsaved", "fi fr he"},
      {"uploadsErrorSkipped", "da fi fr he sv"},
  };
  for (const auto& [key, text] : texts_) {
    QString forms;
    if (key == "browseDragCount") {
      forms = isOneOf("cs sk")      ? "one few other"
              : isOneOf("pl ru uk") ? "one few many other"
              : isOneOf("lv")       ? "zero one other"
                                    : "one other";
    } else if (also_selecting.contains(key) &&
               wordsOf("ca de en es it nl " + also_selecting.at(key)).contains(GetParam())) {
      forms = "one other";
    }
    EXPECT_EQ(Anatomy(text).forms, wordsOf(forms)) << key;
  }
}

// French and Armenian take the one form for 0; Latvian, Russian and Ukrainian for 21.
TEST_P(CatalogueTest, ShowsTheCountThatItWasGiven) {
  const Names never_zero = wordsOf("browseDragCount uploadsCancelUnsaved uploadsErrorSkipped");
  const LocaleRules rules(QString::fromStdString(GetParam()));
  for (const auto& [key, text] : texts_) {
    const Anatomy anatomy(text);
    if (anatomy.forms.empty()) continue;
    for (const qint64 count : {0, 2, 5, 21}) {
      if (count == 0 && never_zero.contains(key)) continue;
      std::vector<MessageArgument> arguments;
      for (const std::string& name : anatomy.arguments) arguments.push_back({name.c_str(), count});
      EXPECT_EQ(Message::parse(text).format(arguments, rules).count(QString::number(count)),
                static_cast<int>(arguments.size()))
          << key << " with " << count;
    }
  }
}

TEST_P(CatalogueTest, LeavesOnlyTheSharedTextsInEnglish) {
  const std::map<std::string, QString> scripts = {
      {"he", "\\p{Hebrew}"}, {"hy", "\\p{Armenian}"}, {"ja", "\\p{Han}\\p{Hiragana}\\p{Katakana}"},
      {"ko", "\\p{Hangul}"}, {"ru", "\\p{Cyrillic}"}, {"uk", "\\p{Cyrillic}"},
      {"zh", "\\p{Han}"},    {"zh_Hant", "\\p{Han}"}};
  const QRegularExpression own_letter(
      scripts.contains(GetParam()) ? "^OK$|[" + scripts.at(GetParam()) + "]" : "\\p{Latin}");
  const QRegularExpression three_words("\\pL+\\PL+\\pL+\\PL+\\pL");
  for (const auto& [key, text] : texts_) {
    if (kSameEverywhere.contains(key)) {
      EXPECT_EQ(text, english_.at(key)) << key;
      continue;
    }
    const QString literals = Anatomy(text).literals;
    EXPECT_TRUE(literals.contains(own_letter)) << key;
    EXPECT_FALSE(!isOneOf("en") && text == english_.at(key) && literals.contains(three_words))
        << key;
  }
}

TEST_P(CatalogueTest, KeepsNamesAndNumbers) {
  QStringList names = {
      "Tessara", "SDK",         "App Store", "Google Play", "FSKit",        "Finder",
      "macOS",   "Mac",         "Windows",   "MS Office",   "desktop.ini",  ".tmp",
      "PikPak",  "Apple",       "tsagent",   "Local Disk",  "extensionKit", "516",
      "60",      "14",          "ⓘ",         "↗",           "*.$$$, *.BAK", "…",
      " · ",     "'Orvel Inc.'"};
  if (!isOneOf("ko"))
    names << "HWP"
          << "Google";
  for (const auto& [key, text] : texts_) {
    for (const QString& name : names) {
      EXPECT_TRUE(text.contains(name) || !english_.at(key).contains(name))
          << key << " lost " << name.toStdString();
    }
    EXPECT_FALSE(text.contains("...")) << key;
  }
}

TEST_P(CatalogueTest, UsesItsLanguagesQuotationMarks) {
  const std::pair<const char*, QString> marks[] = {
      {"cs de sk", "„“"},     {"hu pl", "„”"},    {"fi sv", "”"}, {"ca es fr hy it ru uk", "«»"},
      {"ja zh_Hant", "「」"}, {"tr vi zh", "“”"}, {"nl", "‘"}};
  for (const auto& [languages, own] : marks) {
    if (!isOneOf(languages)) continue;
    for (const auto& [key, text] : texts_) {
      for (const QChar mark : QString("\"„“”«»「」‘"))
        EXPECT_TRUE(own.contains(mark) || !text.contains(mark)) << key;
    }
  }
}

TEST_P(CatalogueTest, SaysOneThingOneWay) {
  // The two keys, and the languages that may word them apart.
  const std::tuple<const char*, const char*, const char*> equal[] = {
      {"driveAddSectionName", "driveAddName", ""},
      {"browseColumnName", "driveAddName", ""},
      {"browseNameLabel", "driveAddName", ""},
      {"driveEditTeamTitle", "driveAddTeamTitle", ""},
      {"driveAddSubViewOk", "driveEditSubmit", ""},
      {"driveAddProxyType", "proxyTypeLabel", ""},
      {"driveAddProxyPort", "driveFormPort", ""},
      {"driveAddProxyUser", "proxyUser", ""},
      {"driveAddProxyPassword", "loginPassword", ""},
      {"browseNewFolderTitle", "browseNewFolder", ""},
      {"aboutReleaseNotes", "updateOfferReleaseNotes", ""},
      {"driveAddProxyUseSystem", "proxyUseSystem", "en nl ru zh_Hant"},
      {"browseRenameConfirm", "browseRenameTitle", "ca ja ko nl"},
      {"browseDeleteConfirm", "spoolDelete", "ko sk sv"},
      {"browseDownload", "aboutDownload", "ko"},
      {"browseOpErrorNetwork", "browseErrorNetwork", "ko"},
      {"browseOpErrorUnsupported", "browseErrorUnsupported", "ca it ko"},
  };
  for (const auto& [one, other, apart] : equal)
    EXPECT_TRUE(isOneOf(apart) || texts_.at(one) == texts_.at(other)) << one;
}

TEST_P(CatalogueTest, CallsControlsByTheirCaptions) {
  const std::pair<const char*, const char*> mentions[] = {
      {"unmountConfirmFailedUploads", "uploadsSaveLocal"},
      {"unmountConfirmFailedUploads", "navUploading"},
      {"settingsUploadProgressFskit", "navUploading"},
      {"spoolRequeueBody", "spoolExtract"},
      {"browseReauthWaitHint", "commonCancel"},
      {"browseEmptyFolderHint", "browseUpload"},
      {"browseErrorTeamSetupRequired", "navDrives"},
      {"proxyAuthReenterPassword", "proxyTitle"},
      {"mountBusy", "navSettings"},
      {"mountBusy", "settingsSectionTrouble"},
      {"mountBusy", "settingsRestartServices"},
  };
  for (const auto& [key, caption] : mentions)
    EXPECT_TRUE(texts_.at(key).contains(QString(texts_.at(caption)).remove(u'…'))) << key;
  const QString& downloaded = texts_.at("uploadsSectionDownloaded");
  EXPECT_EQ(downloaded, downloaded.toUpper());
}

// A text runs the way of its first letter, and a path's leading slash would join the words before.
TEST(CataloguesTest, AHebrewTextRunsRightToLeftWhateverItsArguments) {
  const QString arguments =
      QString::fromStdString(test::ReadFile(test::SourcePath("ui/l10n/arguments.txt")));
  for (const auto& [key, text] : test::readCatalogue("he")) {
    if (kSameEverywhere.contains(key)) continue;
    const QString declared =
        arguments.section('\n' + QString::fromStdString(key) + '(', 1).section(')', 0, 0) + ',';
    const Names names = Anatomy(text).arguments;
    std::vector<MessageArgument> given;
    for (const std::string& name : names) {
      given.push_back({name.c_str(), qint64(3)});
      if (declared.contains(QString("text %1,").arg(name.c_str()))) given.back().value = "/Latin";
    }
    const QString shown = Message::parse(text).format(given, LocaleRules("he"));
    EXPECT_TRUE(shown.isRightToLeft()) << key;
    EXPECT_FALSE(QString(shown).remove(QRegularExpression("\u2068.*?\u2069")).contains("/Latin"))
        << key;
  }
}

TEST_P(CatalogueTest, HasAGlyphForEveryCharacter) {
  Texts texts = texts_;
  if (!isOneOf("en")) {
    texts.merge(test::readTexts("ui/assets/i18n/protocol_forms/" + GetParam() + ".json"));
  }
  QSet<QChar> characters;
  for (const auto& [key, text] : texts) characters += QSet<QChar>(text.begin(), text.end());
  const QFontMetrics font(QFont("Sans Serif"));  // With its fall-backs.
  for (const QChar character : characters) {
    EXPECT_TRUE(!character.isPrint() || font.inFont(character)) << QString(character).toStdString();
  }
}

TEST(CataloguesTest, NoneIsACopyOfAnother) {
  std::map<std::string, Texts> earlier;
  for (const std::string& language : languages()) {
    const Texts texts = withInherited(language);
    for (const auto& [neighbour, theirs] : earlier) {
      size_t same = 0;
      for (const auto& [key, text] : texts) same += theirs.at(key) == text;
      EXPECT_LT(same, texts.size() / 5) << language << " and " << neighbour;
    }
    earlier[language] = texts;
  }
}

TEST(CataloguesTest, TraditionalChineseHasNoSimplifiedCharacter) {
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<icu::Transliterator> to_traditional(
      icu::Transliterator::createInstance("Hans-Hant", UTRANS_FORWARD, error));
  ASSERT_TRUE(U_SUCCESS(error));
  Texts texts = withInherited("zh_Hant");
  texts.merge(test::readTexts("ui/assets/i18n/protocol_forms/zh_Hant.json"));
  for (auto& [key, text] : texts) {
    text.remove(u'台');  // At home in both scripts.
    icu::UnicodeString converted = icu::UnicodeString::fromUTF8(text.toStdString());
    to_traditional->transliterate(converted);
    std::string traditional;
    EXPECT_EQ(text.toStdString(), converted.toUTF8String(traditional)) << key;
  }
}

}  // namespace
}  // namespace ui
