// Whole texts, from the shipped catalogues through the accessors.

#include <gtest/gtest.h>

#include <map>

#include "ui/l10n/app_localizations.h"

namespace ui {
namespace {

const AppLocalizations& in(const QString& tag) {
  static std::map<QString, AppLocalizations> loaded;
  if (!loaded.contains(tag))
    loaded.emplace(tag, lookupAppLocalizations(localeFromLanguageTag(tag)));
  return loaded.at(tag);
}

using Rows = std::initializer_list<std::pair<QString, std::string>>;

void expectRows(Rows rows) {
  for (const auto& [shown, expected] : rows) EXPECT_EQ(shown.toStdString(), expected);
}

TEST(WordingTest, English) {
  const AppLocalizations& en = in("en");
  expectRows({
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
    for (const int count : {0, 1, 2, 5, 10, 21, 22}) shown += in(language).browseDragCount(count);
    EXPECT_EQ(shown.join('|').toStdString(), expected);
  }
}

TEST(WordingTest, Counts) {
  expectRows({
      {in("ca").drivesSubtitle(0, 1), "0 unitats · 1 muntada"},
      {in("ca").drivesSubtitle(1, 1), "1 unitat · 1 muntada"},
      {in("da").drivesSubtitle(2, 1), "2 drev · 1 monteret"},
      {in("fr").drivesSubtitle(0, 0), "0 lecteur · 0 monté"},
      {in("fr").drivesSubtitle(2, 5), "2 lecteurs · 5 montés"},
      {in("ja").drivesSubtitle(2, 1), "2台 · 1台マウント済み"},
      {in("ru").drivesSubtitle(21, 5), "Дисков: 21 · Подключено: 5"},
      {in("zh").drivesSubtitle(2, 1), "共 2 个 · 已挂载 1 个"},
      {in("zh-Hant").drivesSubtitle(2, 1), "共 2 個 · 已掛載 1 個"},
      {in("fr").serviceRestartWarning(1),
       "1 lecteur monté sera démonté et les fichiers non enregistrés risquent d’être perdus."},
      {in("ru").serviceRestartWarning(3),
       "Подключённые диски: 3. Все они будут отключены, а несохранённые файлы могут быть "
       "потеряны."},
      {in("fr").logoutConfirmBody(1), "1 lecteur monté va être démonté."},
      {in("ru").logoutConfirmBody(1), "Подключённые диски: 1. Все они будут отключены."},
      {in("cs").browseLockCount(2), "Zamknout položky (2)"},
      {in("cs").browseLockStatus(3, 0), "Zamčené: 3 · Vaše: 0"},
      {in("cs").browseConflictTitle(1), "Některé soubory už tam jsou (1)"},
      {in("cs").browseFailuresTitle(4), "Nepodařilo se zpracovat: 4"},
      {in("cs").browseConflictSampleMore("a", 2), "a a další (2)"},
      {in("it").browseConflictSampleMore("a", 2), "a e altri 2"},
      {in("fr").browseLockMoveSkipped(1), "1 élément verrouillé n'a pas été déplacé."},
      {in("fr").browseConflictTitle(1), "1 fichier est déjà là"},
      {in("hu").browseReauthRedoBatch(3, 5),
       "A kapcsolat megújult. 5 elemből 3 elkészült – a többit ismételje meg."},
      {in("de").browseStatusCounts(1, 1), "1 Ordner · 1 Datei"},
      {in("de").browseStatusCounts(2, 2), "2 Ordner · 2 Dateien"},
      {in("fr").browseStatusCounts(0, 0), "0 dossier · 0 fichier"},
      {in("ru").browseStatusCounts(1, 2), "Папок: 1 · Файлов: 2"},
      {in("ru").browseLoadingCount(7), "Чтение — элементов: 7…"},
      {in("ru").browseStatusSelected(7), "Выбрано: 7"},
      {in("zh").browseStatusSelected(7), "已选择 7 项"},
      {in("zh").browseStatusTransfers(7), "正在传输 7 项"},
      {in("ru").browseDeleteCount(2), "Удалить элементы (2)…"},
      {in("de").browseDeleteTitle(1), "1 Element löschen?"},
      {in("ru").browseMoveItemCount(21), "Элементов: 21"},
  });
}

TEST(WordingTest, ArgumentsStandWhereTheLanguageWantsThem) {
  expectRows({
      {in("tr").socialWaitTitle("Apple"), "Apple girişini tarayıcıda tamamlayın"},
      {in("fi").socialWaitTitle("Apple"), "Viimeistele Apple-kirjautuminen selaimessa"},
      {in("ru").driveQuotaFree("5 GB"), "Свободно 5 GB"},
      {in("de").driveDuplicateTitle("X"), "„X“ duplizieren?"},
      {in("ja").driveDuplicateTitle("X"), "「X」を複製しますか？"},
      {in("hy").driveDeleteTitle("X"), "Ջնջե՞լ «X»"},
      {in("ja").driveCredentialsTitle("X"), "X にログイン"},
      {in("de").driveCredentialsTitle("X"), "Bei X anmelden"},
      {in("ja").driveFormMinValue(1), "1 以上を入力してください。"},
      {in("ko").driveFormMinValue(1), "1 이상을 입력해 주세요."},
      {in("fi").driveFormMinValue(1), "Syötä vähintään 1."},
      {in("hu").driveFormMinValue(1), "Legalább ennyit adjon meg: 1."},
      {in("de").browseDropSubtitle("X"), "Wird nach X hochgeladen"},
      {in("zh").browseErrorUnknown("X"), "无法读取此文件夹。（X）"},
      {in("de").settingsCacheFree("5 GB"), "Derzeit 5 GB verfügbar"},
      {in("hu").aboutVersion("4.1"), "4.1 verzió"},
      {in("pl").updateOfferBody("T", "2", "1"),
       "Dostępna jest wersja 2 aplikacji T. Używasz wersji 1."},
  });
}

TEST(WordingTest, PlainTexts) {
  expectRows({
      {in("de").accountAppearanceDark() + in("de").accountAppearanceLight(), "NachtTag"},
      {in("de").themeModeDark() + in("de").themeModeLight(), "DunkelHell"},
      {in("fr").accountAppearanceDark() + in("fr").accountAppearanceLight(), "NuitJour"},
      {in("fr").themeModeDark() + in("fr").themeModeLight(), "SombreClair"},
      {in("ko").driveStateFailed(), "마운트 실패"},
      {in("ca").browseOpErrorUnsupported(), "Aquest protocol no admet aquesta operació."},
      {in("zh-Hant").commonCancel() + in("zh-Hant").themeModeDark(), "取消深色"},  // Inherited.
  });
}

}  // namespace
}  // namespace ui
