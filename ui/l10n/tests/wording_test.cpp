// Whole texts, from the shipped catalogues through the accessors.

#include <gtest/gtest.h>

#include <map>

#include "ui/l10n/app_localizations.h"

namespace ui {
namespace {

const AppLocalizations& In(const QString& tag) {
  static std::map<QString, AppLocalizations> loaded;
  if (!loaded.contains(tag))
    loaded.emplace(tag, lookupAppLocalizations(localeFromLanguageTag(tag)));
  return loaded.at(tag);
}

using Rows = std::initializer_list<std::pair<QString, std::string>>;

void ExpectRows(Rows rows) {
  for (const auto& [shown, expected] : rows) EXPECT_EQ(shown.toStdString(), expected);
}

TEST(WordingTest, English) {
  const AppLocalizations& en = In("en");
  ExpectRows({
      {en.drivesSubtitle(0, 0), "0 drives · 0 mounted"},
      {en.drivesSubtitle(1, 1), "1 drive · 1 mounted"},
      {en.drivesSubtitle(21, 5), "21 drives · 5 mounted"},
      {en.driveGroupCount(en.driveStateConnected(), 3), "Mounted 3"},
      {en.browseStatusCounts(1, 2), "1 folder · 2 files"},
      {en.browseReauthRedoBatch(0, 1), "Reconnected. 0 of 1 item done — please do the rest again."},
      {en.browseLoadingCount(1), "Reading — 1 item…"},
      {en.loginErrorDeviceId("T"), "Could not read this device's information. Please update T."},
      {en.updateOfferForcedBody("T", "2", "1"),
       "T 2 is a required update. Download and install it to keep using T. You are using 1."},
  });
}

TEST(WordingTest, CountsDraggedItems) {
  const std::pair<const char*, std::string> cases[] = {
      {"ru", "0 элементов|1 элемент|2 элемента|5 элементов|10 элементов|21 элемент|22 элемента"},
      {"pl", "0 elementów|1 element|2 elementy|5 elementów|10 elementów|21 elementów|22 elementy"},
      {"cs", "0 položek|1 položka|2 položky|5 položek|10 položek|21 položek|22 položek"},
      {"lv", "0 vienumu|1 vienums|2 vienumi|5 vienumi|10 vienumu|21 vienums|22 vienumi"},
      {"ja", "0 件|1 件|2 件|5 件|10 件|21 件|22 件"},
      {"he", "0 פריטים|פריט אחד|2 פריטים|5 פריטים|10 פריטים|21 פריטים|22 פריטים"},
  };
  for (const auto& [language, expected] : cases) {
    QStringList shown;
    for (const int count : {0, 1, 2, 5, 10, 21, 22}) shown += In(language).browseDragCount(count);
    EXPECT_EQ(shown.join('|').toStdString(), expected);
  }
}

TEST(WordingTest, Counts) {
  ExpectRows({
      {In("ca").drivesSubtitle(0, 1), "0 unitats · 1 muntada"},
      {In("ca").drivesSubtitle(1, 1), "1 unitat · 1 muntada"},
      {In("da").drivesSubtitle(2, 1), "2 drev · 1 monteret"},
      {In("fr").drivesSubtitle(0, 0), "0 lecteur · 0 monté"},
      {In("fr").drivesSubtitle(2, 5), "2 lecteurs · 5 montés"},
      {In("ja").drivesSubtitle(2, 1), "2台 · 1台マウント済み"},
      {In("ru").drivesSubtitle(21, 5), "Дисков: 21 · Подключено: 5"},
      {In("zh").drivesSubtitle(2, 1), "共 2 个 · 已挂载 1 个"},
      {In("zh-Hant").drivesSubtitle(2, 1), "共 2 個 · 已掛載 1 個"},
      {In("fr").serviceRestartWarning(1),
       "1 lecteur monté sera démonté et les fichiers non enregistrés risquent d’être perdus."},
      {In("ru").serviceRestartWarning(3),
       "Подключённые диски: 3. Все они будут отключены, а несохранённые файлы могут быть "
       "потеряны."},
      {In("fr").logoutConfirmBody(1), "1 lecteur monté va être démonté."},
      {In("ru").logoutConfirmBody(1), "Подключённые диски: 1. Все они будут отключены."},
      {In("cs").browseLockCount(2), "Zamknout položky (2)"},
      {In("cs").browseLockStatus(3, 0), "Zamčené: 3 · Vaše: 0"},
      {In("cs").browseConflictTitle(1), "Některé soubory už tam jsou (1)"},
      {In("cs").browseFailuresTitle(4), "Nepodařilo se zpracovat: 4"},
      {In("cs").browseConflictSampleMore("a", 2), "a a další (2)"},
      {In("it").browseConflictSampleMore("a", 2), "a e altri 2"},
      {In("fr").browseLockMoveSkipped(1), "1 élément verrouillé n'a pas été déplacé."},
      {In("fr").browseConflictTitle(1), "1 fichier est déjà là"},
      {In("hu").browseReauthRedoBatch(3, 5),
       "A kapcsolat megújult. 5 elemből 3 elkészült – a többit ismételje meg."},
      {In("de").browseStatusCounts(1, 1), "1 Ordner · 1 Datei"},
      {In("de").browseStatusCounts(2, 2), "2 Ordner · 2 Dateien"},
      {In("fr").browseStatusCounts(0, 0), "0 dossier · 0 fichier"},
      {In("ru").browseStatusCounts(1, 2), "Папок: 1 · Файлов: 2"},
      {In("ru").browseLoadingCount(7), "Чтение — элементов: 7…"},
      {In("ru").browseStatusSelected(7), "Выбрано: 7"},
      {In("zh").browseStatusSelected(7), "已选择 7 项"},
      {In("zh").browseStatusTransfers(7), "正在传输 7 项"},
      {In("ru").browseDeleteCount(2), "Удалить элементы (2)…"},
      {In("de").browseDeleteTitle(1), "1 Element löschen?"},
      {In("ru").browseMoveItemCount(21), "Элементов: 21"},
  });
}

TEST(WordingTest, ArgumentsStandWhereTheLanguageWantsThem) {
  ExpectRows({
      {In("tr").socialWaitTitle("Apple"), "Apple girişini tarayıcıda tamamlayın"},
      {In("fi").socialWaitTitle("Apple"), "Viimeistele Apple-kirjautuminen selaimessa"},
      {In("ru").driveQuotaFree("5 GB"), "Свободно 5 GB"},
      {In("de").driveDuplicateTitle("X"), "„X“ duplizieren?"},
      {In("ja").driveDuplicateTitle("X"), "「X」を複製しますか？"},
      {In("hy").driveDeleteTitle("X"), "Ջնջե՞լ «X»"},
      {In("ja").driveCredentialsTitle("X"), "X にログイン"},
      {In("de").driveCredentialsTitle("X"), "Bei X anmelden"},
      {In("ja").driveFormMinValue(1), "1 以上を入力してください。"},
      {In("ko").driveFormMinValue(1), "1 이상을 입력해 주세요."},
      {In("fi").driveFormMinValue(1), "Syötä vähintään 1."},
      {In("hu").driveFormMinValue(1), "Legalább ennyit adjon meg: 1."},
      {In("de").browseDropSubtitle("X"), "Wird nach X hochgeladen"},
      {In("zh").browseErrorUnknown("X"), "无法读取此文件夹。（X）"},
      {In("de").settingsCacheFree("5 GB"), "Derzeit 5 GB verfügbar"},
      {In("hu").aboutVersion("4.1"), "4.1 verzió"},
      {In("pl").updateOfferBody("T", "2", "1"),
       "Dostępna jest wersja 2 aplikacji T. Używasz wersji 1."},
  });
}

TEST(WordingTest, PlainTexts) {
  ExpectRows({
      {In("de").accountAppearanceDark() + In("de").accountAppearanceLight(), "NachtTag"},
      {In("de").themeModeDark() + In("de").themeModeLight(), "DunkelHell"},
      {In("fr").accountAppearanceDark() + In("fr").accountAppearanceLight(), "NuitJour"},
      {In("fr").themeModeDark() + In("fr").themeModeLight(), "SombreClair"},
      {In("ko").driveStateFailed(), "마운트 실패"},
      {In("ca").browseOpErrorUnsupported(), "Aquest protocol no admet aquesta operació."},
      {In("zh-Hant").commonCancel() + In("zh-Hant").themeModeDark(), "取消深色"},  // Inherited.
  });
}

}  // namespace
}  // namespace ui
