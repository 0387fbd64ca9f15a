// A change of language in the running application.
#include "ui/helper/helper_channel.h"
#include "ui/l10n/localization_scope.h"
#include "ui/prefs/locale_controller.h"
#include "ui/tests/app_test.h"

namespace ui {
namespace {

class Language : public test::AppTest {
 protected:
  static void openSignInForm(test::Driver& ui, const QString& type) {
    ui.click("drives.add");
    ui.click("driveAdd.protocol");
    ui.click("driveAdd.protocol." + type);
    ui.waitGone("driveAdd.protocol.menu");
    ui.click("driveAdd.connect");
    ui.wait("driveForm.field.user");
  }
};

TEST_F(Language, AChangeReachesPageTrayAndFormsAndKeepsTypedText) {
  system_.server.AddAccount("bob@example.org");
  test::Driver& ui = start();
  ui.type("login.email", "bob@example.org");
  ui.type("login.password", test::kAccountPassword);
  EXPECT_EQ(root().backend.tray.texts().localeName(), "en");
  ui.click("login.settings");
  ui.click("settings.language");
  ui.click("settings.language.de");
  EXPECT_EQ(ui.text("settings.themeMode"), "Hell");
  EXPECT_EQ(root().backend.tray.texts().localeName(), "de");

  ui.click("settings.back");
  EXPECT_EQ(ui.text("login.submit"), "Anmelden");
  ui.click("login.submit");
  ui.waitText("shell.account.email", "bob@example.org");
  EXPECT_EQ(ui.property("shell.account.email", "truncated"), false);
  openSignInForm(ui, "dav");
  EXPECT_TRUE(ui.text("driveAdd.page").contains("Benutzer und Passwort speichern"));
}

// A form keeps the language that it was loaded in.
TEST_F(Language, AConnectorsFormFitsTheSmallestWindowInEachOne) {
  test::Driver& ui = startSignedIn();
  ui.resize(900, 600);
  for (const Locale& locale : supportedLocales()) {
    root().appearance.locale.select(locale);
    openSignInForm(ui, "dav");
    EXPECT_EQ(ui.cutTexts().join('|').toStdString(), "") << qPrintable(locale.toString());
    root().shell.driveEditorOpen.set(false);
    ui.waitGone("driveAdd.page");
  }
}

}  // namespace
}  // namespace ui
