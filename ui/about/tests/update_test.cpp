#include <gmock/gmock.h>

#include "ui/about/release_notes_api.h"
#include "ui/about/update_dialog.h"
#include "ui/about/update_offer_host.h"
#include "ui/desktop/tests/fake_desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/settings/tests/scripted_settings.h"
#include "ui/shell/shell.h"
#include "ui/state/tests/manual_clock.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::await;

const auto ok = test::ScriptedBackend::ok;
const std::string kNewer = R"({"version":"4.0.100","download_url":"https://d.test/")";

TEST(VersionTest, ComparesThreeNumbers) {
  for (const char* newer : {"4.0.100", "4.1.0", "10.0.0.x"})
    EXPECT_TRUE(isNewerVersion(newer, "4.0.95"));
  for (const char* other : {"4.1", "4.0.96-beta", "4.0.95.1", "3.9.99", "5.-1.0", ""}) {
    EXPECT_FALSE(isNewerVersion(other, "4.0.95")) << other;
  }
}

class UpdateTest : public testing::Test {
 protected:
  UpdateTest() { backend_.pages["latest/"] = ok(kNewer + "}"); }

  QString check(bool manual) {
    const UpdateCheckResult result = await(checker_.check(manual));
    if (const auto* offer = std::get_if<UpdateOffer>(&result))
      return offer->force ? "forced" : "offer";
    return std::holds_alternative<UpToDate>(result) ? "current" : "unknown";
  }
  UpdateOfferHost::Needs hostNeeds() {
    return {clock_,
            shell_,
            l10n_,
            desktop_,
            "Tessara",
            pending_,
            backend_.settings,
            [this] { return guidance_.wait(); },
            [this](const QString& text) { toasts_ << text; }};
  }
  void pressPill() {
    emit shell_.updatePill.pressed.changed();
    test::settle();
  }

  test::FreshPrefs prefs_;
  test::ManualClock clock_;
  test::ScriptedSettings backend_{clock_};
  std::optional<QString> token_ = "T";
  AgentSettings settings_{.autoUpdate = true};
  std::function<Task<AgentSettings>()> read_settings_ = [this] { return readyTask(settings_); };
  UpdateChecker checker_{{clock_, VersionApi("https://api.test", backend_.client()), "4.0.95",
                          [this] { return token_; }, [this] { return read_settings_(); },
                          [] { return readyTask(QString("desk")); }}};
  PendingUpdateOffer pending_;
  Shell shell_{clock_};
  LocalizationScope l10n_{std::vector{Locale{"en"}}};
  test::FakeDesktop desktop_;
  Completer<> guidance_;
  QStringList toasts_;
};

TEST_F(UpdateTest, EachAnswerHasItsResult) {
  const std::pair<HttpResponse, const char*> cases[] = {
      {ok(kNewer + R"(,"force_update":"TRUE"})"), "forced"},
      {ok(kNewer + R"(,"force_update":1,"force":true})"), "offer"},
      {ok(kNewer + R"(,"force_update":null,"force":true})"), "forced"},
      {ok(kNewer + R"(,"code":401})"), "unknown"},
      {ok(R"({"version":"4.0.95"})"), "current"},
      {ok(R"({"version":"5.0.0"})"), "unknown"},
      {ok(R"({"version":"5.0.0","force":true,"download_url":"file:///bin/sh"})"), "unknown"},
      {{204}, "unknown"},
      {{500}, "unknown"},
      {{}, "unknown"}};
  for (const auto& [answer, result] : cases) {
    backend_.pages["latest/"] = answer;
    EXPECT_EQ(check(true), result) << answer.body;
  }
  token_.reset();
  backend_.requests.clear();
  EXPECT_EQ(check(true), "unknown");
  EXPECT_TRUE(backend_.requests.empty());
}

TEST_F(UpdateTest, TheUsersWishesHoldOnlyForAutomaticChecksOfAnOrdinaryUpdate) {
  settings_.skipVersion = "4.0.100";
  EXPECT_EQ(check(false) + " " + check(true), "unknown offer");
  backend_.pages["latest/"] = ok(kNewer + R"(,"force":true})");
  EXPECT_EQ(check(false), "forced");
  settings_.autoUpdate = false;
  EXPECT_EQ(check(false), "unknown");
  EXPECT_EQ(check(true), "forced");
  EXPECT_EQ(backend_.requests.back().query.front().second, "false");

  backend_.pages["4.0.95/"] = ok(R"({"is_beta":true})");
  EXPECT_EQ(check(false), "forced");
  EXPECT_EQ(backend_.requests.back().query.front().second, "true");
  backend_.requests.clear();
  check(false);
  EXPECT_EQ(backend_.requests.size(), 1u);
}

TEST_F(UpdateTest, ChecksAtSignInAndTwelveHoursAfterEachCheck) {
  ManualVersionCheck manual([this] { return checker_.check(true); });
  const UpdateScheduler scheduler({clock_, shell_.signedIn, checker_, pending_, manual});
  const Completer<AgentSettings> late;
  read_settings_ = [late] { return late.wait(); };
  shell_.signedIn.set(true);
  test::settle();
  shell_.signedIn.set(false);
  clock_.advance(5s);
  EXPECT_FALSE(pending_.state());
  EXPECT_EQ(clock_.pending(), 0);

  shell_.signedIn.set(true);
  clock_.advance(5s);
  EXPECT_TRUE(pending_.state());
  pending_.clear();
  late.complete(settings_);
  clock_.advance(12h - 1s);
  EXPECT_FALSE(pending_.state());
  clock_.advance(1s);
  EXPECT_TRUE(pending_.state());
  backend_.pages.clear();
  clock_.advance(12h);
  EXPECT_TRUE(pending_.state());
  EXPECT_EQ(clock_.pending(), 1);
  shell_.signedIn.set(false);
  EXPECT_FALSE(pending_.state());
}

TEST_F(UpdateTest, AHiddenWindowGivesOneNoticeAndARequiredUpdateWaitsForIt) {
  std::optional<UpdateOfferHost> host(hostNeeds());
  const UpdateOffer offer{"5.0.0", "4.0.95", "https://d.test/", "", false, true};
  for (int round = 0; round < 2; ++round) {
    pending_.clear();
    pending_.set(offer);
  }
  EXPECT_EQ(toasts_.join('|'), "Tessara 5.0.0 is available. Open Tessara to update.");
  shell_.windowVisible.set(true);
  pressPill();
  EXPECT_FALSE(shell_.dialogs.top());
  guidance_.complete();
  test::settle();
  EXPECT_TRUE(isUpdateDialogOpen(shell_.dialogs));

  host.reset();
  EXPECT_FALSE(shell_.updatePill.state());
  shell_.dialogs.dismissAll();
  host.emplace(hostNeeds());
  pressPill();
  EXPECT_EQ(shell_.dialogs.state().size(), 1u);
  EXPECT_FALSE(host->state());
  shell_.dialogs.top()->close();
  test::settle();
}

TEST_F(UpdateTest, WithoutTheSettingsThereIsNoSkipping) {
  const Completer<IpcEnvelope> silent;
  backend_.commands["get_settings"] = [silent] { return silent.wait(); };
  AgentSettingsController waiting(backend_.repository, backend_.gate, clock_);
  UpdateOfferHost host({clock_, shell_, l10n_, desktop_, "Tessara", pending_, waiting, nullptr,
                        [](const QString&) {}});
  pending_.set(UpdateOffer{"5.0.0", "4.0.95", "https://d.test/"});
  pressPill();
  pressPill();
  clock_.advance(5s);
  ASSERT_TRUE(host.state());
  EXPECT_FALSE(host.state()->canSkip);
  host.choose(UpdatePopoverChoice::primary);
  clock_.advance(5s);
  EXPECT_FALSE(host.state());
  EXPECT_EQ(desktop_.addresses.join(' '), "https://d.test/");
  EXPECT_EQ(shell_.updatePill.state(), "Update Available: 5.0.0");
  silent.complete(test::reply(-1));
  test::settle();
}

TEST_F(UpdateTest, ReleaseNotesFallBackToTheWholeHistory) {
  backend_.pages["own/"] = ok("<p>nothing here");
  backend_.pages["Tessara3/"] = ok(R"html(
    <div class="x version_header"><b class=version> 4.1
      é</b><i class=build_number>( 12, Beta )</i><i class=released_at>May</i></div><hr>
    <div class="col-sm-12"><p> </p><p>Sum &amp; <b>more</b></p><p>second</p>
      <h4><span class="label label-info">I</span></h4><ul><li>a<li> </ul><ul><li>b</ul>
      <h4><span class="label label-danger label-success"></span></h4><ul><li>c</ul>
      <h4><span class="label label-danger"></span></h4><ul><li></ul><ul><li>d</ul></div>
    <div class=version_header><b class=version>4.0</b><i class=build_number>(7</i></div>
    <div class=version_header><b class=version> </b></div><div class=col-sm-12><p>lost</div>)html");
  using enum ReleaseNoteKind;
  const ReleaseNotes expected = {{"4.1 é",
                                  "12, Beta",
                                  true,
                                  "May",
                                  "Sum & more",
                                  {{improved, {"a"}}, {etc, {"b"}}, {added, {"c"}}, {etc, {"d"}}}},
                                 {"4.0", "(7"}};
  const ReleaseNotesApi api("https://sso.test", backend_.client());
  EXPECT_TRUE(await(api.fetchPreferring("https://sso.test/own/")) == expected);
  EXPECT_EQ(backend_.requests.back().url,
            "https://sso.test/product_history/Tessara3/?app=Tessara3");
  EXPECT_EQ(expected[0].buildText(), "12");
}

}  // namespace
}  // namespace ui
