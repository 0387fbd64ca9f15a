// A change of language in the running application.
#include "ui/helper/helper_channel.h"
#include "ui/l10n/localization_scope.h"
#include "ui/prefs/locale_controller.h"
#include "ui/tests/app_test.h"

namespace ui {
namespace {

class Language : public test::AppTest {
 protected:
  static void OpenSignInForm(test::Driver& ui, const QString& type) {
    ui.Click("drives.add");
    ui.Click("driveAdd.protocol");
    ui.Click("driveAdd.protocol." + type);
    ui.WaitGone("driveAdd.protocol.menu");
    ui.Click("driveAdd.connect");
    ui.Wait("driveForm.field.user");
  }
};

TEST_F(Language, AChangeReachesPageTrayAndFormsAndKeepsTypedText) {
  system_.server.AddAccount("bob@example.org");
  test::Driver& ui = Start();
  ui.Type("login.email", "bob@example.org");
  ui.Type("login.password", test::kAccountPassword);
  EXPECT_EQ(Root().backend.tray.texts().localeName(), "en");
  ui.Click("login.settings");
  ui.Click("settings.language");
  ui.Click("settings.language.de");
  EXPECT_EQ(ui.Text("settings.themeMode"), "Hell");
  EXPECT_EQ(Root().backend.tray.texts().localeName(), "de");

  ui.Click("settings.back");
  EXPECT_EQ(ui.Text("login.submit"), "Anmelden");
  ui.Click("login.submit");
  ui.WaitText("shell.account.email", "bob@example.org");
  EXPECT_EQ(ui.Property("shell.account.email", "truncated"), false);
  OpenSignInForm(ui, "dav");
  EXPECT_TRUE(ui.Text("driveAdd.page").contains("Benutzer und Passwort speichern"));
}

// A form keeps the language that it was loaded in.
TEST_F(Language, AConnectorsFormFitsTheSmallestWindowInEachOne) {
  test::Driver& ui = StartSignedIn();
  ui.Resize(900, 600);
  for (const Locale& locale : supportedLocales()) {
    Root().appearance.locale.select(locale);
    OpenSignInForm(ui, "dav");
    EXPECT_EQ(ui.CutTexts().join('|').toStdString(), "") << qPrintable(locale.toString());
    Root().shell.drive_editor_open.Set(false);
    ui.WaitGone("driveAdd.page");
  }
}

}  // namespace
}  // namespace ui
