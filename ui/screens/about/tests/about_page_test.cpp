#include "ui/about/update_dialog.h"
#include "ui/screens/about/about_page_model.h"
#include "ui/screens/about/update_offer_model.h"
#include "ui/settings/tests/scripted_settings.h"
#include "ui/tests/window_test.h"

namespace ui {
namespace {

const UpdateOffer kOffer{"4.1.0", "4.0.95", "https://d.test/", "https://n.test/", true};

ReleaseNotes FourReleases() {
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
    shell_.signed_in.Set(true);
    shell_.navigation.Set(NavDestination::about);
    shell_.pages[NavDestination::about] = Screen("about/AboutPage.qml", [this] {
      return std::make_shared<AboutPageModel>(
          AboutPageModel::Needs{l10n_, desktop_, shell_.dialogs, flavor_, check_, history_});
    });
    shell_.hosts.emplace_back("about/UpdatePopover.qml", [this] {
      return std::make_shared<UpdateOfferModel>(
          UpdateOfferHost::Needs{clock_, shell_, l10n_, desktop_, "Tessara", pending_,
                                 backend_.settings, [] { return Ready(); }, [](const QString&) {}});
    });
  }

  test::ScriptedSettings backend_{clock_};
  UpdateCheckResult result_ = UpToDate{"4.0.95"};
  int checks_ = 0;
  ManualVersionCheck check_{[this] { return ++checks_, Ready(result_); }};
  Completer<ReleaseHistory> fetched_;
  OnDemand<ReleaseHistory> history_{[this] { return fetched_.Wait(); }};
  PendingUpdateOffer pending_;
};

TEST_F(AboutPageTest, ShowsTheCheckAndThreeOfFourReleases) {
  test::Driver& ui = Open();
  ui.Wait("about.upToDate");
  EXPECT_TRUE(ui.Has("about.section.releaseNotes"));
  fetched_.Complete({FourReleases(), "https://all.test/"});
  EXPECT_TRUE(ui.Text("about.releaseNote.4.1.0").startsWith("4.1.0\nBETA\n412 · 2026-11-30"));
  EXPECT_EQ(ui.Keys("about.releaseNote.").size(), 3);
  Pictures("about", "up-to-date");

  result_ = kOffer;
  shell_.navigation.Set(NavDestination::drives);
  ui.WaitGone("about.page");
  shell_.navigation.Set(NavDestination::about);
  ui.Wait("about.upToDate");
  ui.Click("about.checkUpdate");
  ui.Wait("about.updateAvailable");
  EXPECT_EQ(checks_, 2);
  Pictures("about", "offer");
  for (const char* key : {"about.download", "about.openSource", "about.releaseNotes.all"})
    ui.Click(key);
  EXPECT_EQ(desktop_.addresses.join(' '), "https://d.test/ /license/ https://all.test/");

  desktop_.opens = false;  // No browser: the address is told.
  for (const char* key : {"about.download", "about.openSource", "about.releaseNotes.all"}) {
    ui.Click(key);
    EXPECT_TRUE(ui.Text("unopenedPlace").contains(desktop_.addresses.last())) << key;
    ui.Click("unopenedPlace.close");
    ui.WaitGone("unopenedPlace");
  }
}

TEST_F(AboutPageTest, WithoutNotesThereIsNoSection) {
  result_ = UpdateUnknown();
  test::Driver& ui = Open();
  fetched_.Complete({});
  ui.WaitGone("about.section.releaseNotes");
  EXPECT_FALSE(ui.Has("about.upToDate") || ui.Has("about.updateAvailable"));
}

TEST_F(AboutPageTest, ThePopoverClosesButARequiredUpdateStays) {
  fetched_.Complete({FourReleases(), ""});
  test::Driver& ui = Open();
  pending_.Set(kOffer);
  ui.Click("shell.updatePill");
  ui.Click("about.updatePopover.notes");
  ui.Wait("about.updatePopover.beta");
  Pictures("about", "popover");
  ui.ClickAt(500, 500);
  ui.WaitGone("about.updatePopover");
  ui.Click("shell.updatePill");
  ui.Click("about.updatePopover.later");
  ui.WaitGone("about.updatePopover");

  UpdateOffer forced = kOffer;
  forced.force = true;
  pending_.Set(forced);
  ui.Wait("about.updateDialog");
  ui.Press(Qt::Key_Escape);
  ui.ClickAt(5, 300);
  ui.Click("about.updateDialog.update");
  Pictures("about", "required");
  EXPECT_TRUE(ui.Has("about.updateDialog"));
  EXPECT_EQ(desktop_.addresses.join(' '), "https://n.test/ https://d.test/");
}

}  // namespace
}  // namespace ui
