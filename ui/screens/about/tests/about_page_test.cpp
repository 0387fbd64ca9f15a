#include "ui/about/update_dialog.h"
#include "ui/screens/about/about_page_model.h"
#include "ui/screens/about/update_offer_model.h"
#include "ui/settings/tests/scripted_settings.h"
#include "ui/tests/window_test.h"

namespace ui {
namespace {

const UpdateOffer kOffer{"4.1.0", "4.0.95", "https://d.test/", "https://n.test/", true};

ReleaseNotes fourReleases() {
  using enum ReleaseNoteKind;
  return {
      {"4.1.0",
       "412, BETA",
       true,
       "2026-11-30",
       "Large folders open faster.",
       {{added, {"Team locks show who holds a file."}},
        {improved,
         {"Listings are fetched while the first entries are shown, so that a folder "
          "with many thousands of files can be used at once."}}}},
      {"4.0.95", "395", false, "2026-10-02", {}, {{fixed, {"<b>Names</b> keep their accents."}}}},
      {"4.0.90", "390", false, "2026-08-14", {}, {{etc, {"New translations."}}}},
      {"4.0.80", "380"}};
}

class AboutPageTest : public test::WindowTest {
 protected:
  AboutPageTest() {
    shell_.signedIn.set(true);
    shell_.navigation.set(NavDestination::about);
    shell_.pages[NavDestination::about] = Screen("about/AboutPage.qml", [this] {
      return std::make_shared<AboutPageModel>(
          AboutPageModel::Needs{l10n_, desktop_, shell_.dialogs, flavor_, check_, history_});
    });
    shell_.hosts.emplace_back("about/UpdatePopover.qml", [this] {
      return std::make_shared<UpdateOfferModel>(UpdateOfferHost::Needs{
          clock_, shell_, l10n_, desktop_, "Tessara", pending_, backend_.settings,
          [] { return readyTask(); }, [](const QString&) {}});
    });
  }

  test::ScriptedSettings backend_{clock_};
  UpdateCheckResult result_ = UpToDate{"4.0.95"};
  int checks_ = 0;
  ManualVersionCheck check_{[this] { return ++checks_, readyTask(result_); }};
  Completer<ReleaseHistory> fetched_;
  OnDemand<ReleaseHistory> history_{[this] { return fetched_.wait(); }};
  PendingUpdateOffer pending_;
};

TEST_F(AboutPageTest, ShowsTheCheckAndThreeOfFourReleases) {
  test::Driver& ui = open();
  ui.wait("about.upToDate");
  EXPECT_TRUE(ui.has("about.section.releaseNotes"));
  fetched_.complete({fourReleases(), "https://all.test/"});
  EXPECT_TRUE(ui.text("about.releaseNote.4.1.0").startsWith("4.1.0\nBETA\n412 · 2026-11-30"));
  EXPECT_EQ(ui.keys("about.releaseNote.").size(), 3);
  pictures("about", "up-to-date");

  result_ = kOffer;
  shell_.navigation.set(NavDestination::drives);
  ui.waitGone("about.page");
  shell_.navigation.set(NavDestination::about);
  ui.wait("about.upToDate");
  ui.click("about.checkUpdate");
  ui.wait("about.updateAvailable");
  EXPECT_EQ(checks_, 2);
  pictures("about", "offer");
  for (const char* key : {"about.download", "about.openSource", "about.releaseNotes.all"})
    ui.click(key);
  EXPECT_EQ(desktop_.addresses.join(' '), "https://d.test/ /license/ https://all.test/");

  desktop_.opens = false;  // No browser: the address is told.
  for (const char* key : {"about.download", "about.openSource", "about.releaseNotes.all"}) {
    ui.click(key);
    EXPECT_TRUE(ui.text("unopenedPlace").contains(desktop_.addresses.last())) << key;
    ui.click("unopenedPlace.close");
    ui.waitGone("unopenedPlace");
  }
}

TEST_F(AboutPageTest, WithoutNotesThereIsNoSection) {
  result_ = UpdateUnknown();
  test::Driver& ui = open();
  fetched_.complete({});
  ui.waitGone("about.section.releaseNotes");
  EXPECT_FALSE(ui.has("about.upToDate") || ui.has("about.updateAvailable"));
}

TEST_F(AboutPageTest, ThePopoverClosesButARequiredUpdateStays) {
  fetched_.complete({fourReleases(), ""});
  test::Driver& ui = open();
  pending_.set(kOffer);
  ui.click("shell.updatePill");
  ui.click("about.updatePopover.notes");
  ui.wait("about.updatePopover.beta");
  pictures("about", "popover");
  ui.clickAt(500, 500);
  ui.waitGone("about.updatePopover");
  ui.click("shell.updatePill");
  ui.click("about.updatePopover.later");
  ui.waitGone("about.updatePopover");

  UpdateOffer forced = kOffer;
  forced.force = true;
  pending_.set(forced);
  ui.wait("about.updateDialog");
  ui.press(Qt::Key_Escape);
  ui.clickAt(5, 300);
  ui.click("about.updateDialog.update");
  pictures("about", "required");
  EXPECT_TRUE(ui.has("about.updateDialog"));
  EXPECT_EQ(desktop_.addresses.join(' '), "https://n.test/ https://d.test/");
}

}  // namespace
}  // namespace ui
