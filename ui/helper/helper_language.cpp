#include "ui/helper/helper_language.h"

#include <QDir>

#include "common/files.h"
#include "platform/process.h"
#include "platform/system.h"
#include "platform/user_defaults.h"
#include "ui/helper/helper_wire.h"
#include "ui/log/ts_log.h"
#include "ui/prefs/ui_prefs.h"

namespace ui {
namespace {

// As the window does.
Locale resolved(const std::optional<Locale>& locale) {
  return resolveAppLocale(locale ? std::vector{*locale} : systemLocales());
}

void writeHelperDefault(const char* key, int value) {
  try {
    platform::WriteUserDefault(kPreferencesDomain, key, std::to_string(value));
  } catch (const std::exception& error) {
    TsLog::w("helper",
             QString("defaults write %1 %2 실패: %3").arg(kPreferencesDomain, key, error.what()));
  }
}

}  // namespace

AppLocalizations helperL10n(const std::optional<Locale>& locale) {
  return lookupAppLocalizations(resolved(locale));
}

std::optional<int> qtCountryIdOf(const Locale& locale) {
  constexpr std::pair<const char*, int> kCountries[] = {
      {"zh", 44}, {"en", 225}, {"ja", 108}, {"ko", 114}};
  for (const auto& [language, country] : kCountries) {
    if (locale.languageCode() == language) return country;
  }
  return std::nullopt;
}

void writeHelperLanguage(const std::optional<Locale>& locale) {
  Locale spoken = resolved(locale);
  if (!qtCountryIdOf(spoken)) spoken = {"en"};
  writeHelperDefault(kHelperLanguageKey, qtLanguageIdOf(spoken));
  writeHelperDefault(kHelperCountryKey, *qtCountryIdOf(spoken));
}

void installHelperTranslations() {
  try {
    const auto source =
        bundledHelperTranslationsDir(QString::fromStdString(platform::ExecutablePath()));
    const QString target = helperTranslationsDir();
    if (!source || target.isEmpty()) return;
    if (const int count = syncHelperTranslations(*source, target)) {
      TsLog::m("helper", "헬퍼 번역 " + QString::number(count) + "개를 " + target + " 로 복사했다");
    }
  } catch (const std::exception& error) {
    TsLog::w("helper", "헬퍼 번역 복사에 실패했다 — 트레이가 영어로 뜬다", error);
  }
}

int syncHelperTranslations(const QString& source, const QString& target) {
  int count = 0;
  for (const QFileInfo& file : QDir(source).entryInfoList(QDir::Files)) {
    const QFileInfo copy(target + "/" + file.fileName());
    if (file.suffix() != "qm" || (copy.exists() && copy.size() == file.size())) continue;
    // Replaced in one step: a running helper has its translation mapped.
    const std::optional<std::string> content = ReadWholeFile(file.filePath().toStdString());
    if (content && CreateDirectoryRecursively(target.toStdString()) &&
        ReplaceFile(copy.filePath().toStdString(), *content, 0644, Durability::kSurvivesProcess)) {
      ++count;
    } else {
      const std::string error = platform::ErrorText(errno);
      TsLog::w("helper", "헬퍼 번역 " + file.fileName() + " 을 복사하지 못했다", error);
    }
  }
  return count;
}

std::optional<QString> bundledHelperTranslationsDir(const QString& executable) {
  if (executable.section('/', -2, -2) != "MacOS") return std::nullopt;
  return executable.section('/', 0, -3) + "/Resources/languages";
}

}  // namespace ui
