// The settings and proxy pages where agent and system don't do their part.
#include <gmock/gmock.h>

#include "ui/browse/browse_prefs.h"
#include "ui/prefs/locale_controller.h"
#include "ui/screens/settings/proxy_page_model.h"
#include "ui/screens/settings/settings_page_model.h"
#include "ui/settings/service_restart.h"
#include "ui/settings/tests/scripted_settings.h"
#include "ui/tests/window_test.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::ScriptedBackend;

class SettingsPageTest : public test::WindowTest {
 protected:
  SettingsPageTest() {
    agent_.commands["get_proxy_settings"] = ScriptedBackend::Code(0, R"({"data":{"type":3,
        "address":"proxy.example.org","port":3128,"user":"ann","password_set":true}})");
    shell_.signed_in.Set(true);
    shell_.navigation.Set(NavDestination::settings);
    shell_.pages[NavDestination::settings] = Screen("settings/SettingsPage.qml", [this] {
      return std::make_shared<SettingsPageModel>(Needs(), nullptr);
    });
  }

  SettingsPageModel::Needs Needs() {
    const auto proxy_page = [this](std::function<void()> back) {
      return Screen("settings/ProxyPage.qml",
                    [this, back] { return std::make_shared<ProxyPageModel>(proxy_, back); });
    };
    const auto fskit = [this] { return Ready(fskit_); };
    return {l10n_,
            desktop_,
            shell_.dialogs,
            "Tessara",
            agent_.gate,
            *settings_,
            mode_,
            locale_,
            download_dir_,
            resume_,
            restart_,
            proxy_page,
            [] { return false; },
            [](bool) { return false; },
            [](QString) { return Ready(std::optional<qint64>(1 << 30)); },
            fskit,
            fskit,
            windows_};
  }
  JsonObject LastProxyWrite() const {
    return agent_.Sent("set_proxy_settings").back()["data"].Copy();
  }

  test::ScriptedSettings agent_{clock_};
  AgentSettingsController* settings_ = &agent_.settings;
  std::optional<AgentSettingsController> never_loaded_;
  AgentProxyController proxy_{agent_.repository, clock_};
  ThemeModeController mode_;
  LocaleController locale_;
  BrowseDownloadDirController download_dir_;
  BrowseResumeLastPathController resume_;
  Completer<KillServicesResult> killed_;
  ServiceRestart restart_{{clock_, shell_.dialogs, [] { return Ready(true); }, [] {},
                           [this](QString) { return killed_.Wait(); }}};
  bool fskit_ = false, windows_ = false;
};

TEST_F(SettingsPageTest, BeforeTheAgentOnlyOurOwnSettingsWork) {
  const auto usual = std::exchange(agent_.commands["get_settings"], ScriptedBackend::Unreachable);
  settings_ = &never_loaded_.emplace(agent_.repository, agent_.gate, clock_);
  test::Driver& ui = Open();
  ui.Wait("settings.note.loadFailed");
  ui.Wait("settings.note.notReady");
  Pictures("settings", "not-ready");
  for (const char* key :
       {"openExplorer", "showUploadProgress", "driveUnlock", "showFilePath", "autoUpdate",
        "betaUpdate", "cacheBrowse", "notifySize", "cacheSize", "logLevel", "openLogFolder"}) {
    EXPECT_FALSE(ui.Enabled(QString("settings.") + key)) << key;
  }
  EXPECT_EQ(ui.Text("settings.cacheSize") + ui.Text("settings.notifySize"), "10");
  ui.Click("settings.launchAtStartup");
  ui.Wait("settings.note.startupFailed");
  EXPECT_EQ(ui.Property("settings.launchAtStartup", "value"), false);
  desktop_.choice << "/somewhere";
  ui.Click("settings.browseDownloadDir.browse");
  ui.WaitText("settings.browseDownloadDir", "/somewhere");
  ui.Click("settings.browseDownloadDir.reset");
  ui.WaitText("settings.browseDownloadDir", defaultBrowseDownloadDir());

  agent_.commands["get_settings"] = usual;
  ui.Click("settings.note.retry");
  ui.WaitText("settings.cacheSize", "7");
  EXPECT_FALSE(ui.Enabled("settings.cacheSize"));
  EXPECT_THAT(optionsWith({1, 5, 10}, 7), testing::ElementsAre(1, 5, 7, 10));
}

TEST_F(SettingsPageTest, UnderFskitNotesTakeThePlaceOfWhatDoesNotApply) {
  fskit_ = true;
  agent_.commands["get_settings"] =
      ScriptedBackend::Code(0, R"({"data":{"cache_path":"/cache","loglevel":"warning"}})");
  agent_.PassGate();
  test::Driver& ui = Open();
  ui.Wait("settings.uploadProgressFskitNote");
  EXPECT_FALSE(ui.Has("settings.showUploadProgress") || ui.Has("settings.cacheFree") ||
               ui.Enabled("settings.cacheBrowse") || ui.Enabled("settings.cacheSize"));
  EXPECT_EQ(ui.Text("settings.logLevel"), "");
  ui.Resize(900, 600);
  ui.Hover("settings.cacheSize");
  ui.Wait("settings.cacheFskitNote");
  Pictures("settings", "fskit");

  EXPECT_EQ(SettingsPageModel(Needs(), nullptr).view().openExplorerLabel,
            "Open the file manager when a drive is mounted");
  windows_ = true;
  const SettingsView view = SettingsPageModel(Needs(), nullptr).view();
  EXPECT_EQ(view.openExplorerLabel, "Open File Explorer when a drive is mounted");
  EXPECT_FALSE(view.popupBlocked || view.fskitManagesCache);
}

TEST_F(SettingsPageTest, LongAndMirroredTextsFit) {
  agent_.PassGate();
  test::Driver& ui = Open();
  ui.Resize(900, 600);
  ui.Hover("settings.restart");
  Pictures("settings", "lower-end");
}

TEST_F(SettingsPageTest, ARestartThatFailsLeavesItsNote) {
  agent_.PassGate();
  test::Driver& ui = Open();
  ui.Click("settings.betaUpdate");
  ui.Click("settings.restart");
  ui.Wait("settings.restart.progress");
  EXPECT_TRUE(agent_.Sent("set_settings").at(0).BoolAt("data/beta_update"));
  ui.Press(Qt::Key_Escape);
  Pictures("settings", "restarting");
  clock_.Advance(40s);
  ui.WaitText("settings.note.restartFailed", "Could not restart the background service.");
  killed_.Complete(KillServicesResult::elevationDenied);
  ui.Click("settings.restart");
  ui.WaitUntil("the other note",
               [&] { return ui.Text("settings.note.restartFailed").startsWith("Admin"); });
  killed_ = {};
  killed_.Complete(KillServicesResult::ok);
  ui.Click("settings.restart");
  ui.WaitGone("settings.note.restartFailed");
}

TEST_F(SettingsPageTest, TheProxyPageWritesTypedTextOnlyWhenItIsCommitted) {
  test::Driver& ui = Open();
  ui.Click("settings.proxyOpen");
  ui.Wait("proxy.password.clear");
  Pictures("proxy", "saved-password");
  for (const char* no_port : {"", "x", "65536"}) {
    ui.Type("proxy.port", no_port);
    EXPECT_EQ(ui.Text("proxy.port"), "0");
  }
  ui.Type("proxy.port", "8080");
  clock_.Advance(1s);
  EXPECT_TRUE(agent_.Sent("set_proxy_settings").empty());
  ui.Press(Qt::Key_Return);
  EXPECT_EQ(
      LastProxyWrite().ToText(),
      R"({"address":"proxy.example.org","port":8080,"type":3,"use_system_proxy":false,"user":"ann"})");

  ui.Click("proxy.password.clear");
  ui.Click("proxy.type.2");
  EXPECT_FALSE(ui.Enabled("proxy.user"));
  ui.Click("proxy.type.1");
  EXPECT_FALSE(ui.Has("proxy.password.clear"));
  clock_.Advance(600ms);
  EXPECT_TRUE(LastProxyWrite().BoolAt("password_clear"));
  EXPECT_EQ(LastProxyWrite().NumberAt("type"), 1);

  const Completer<IpcEnvelope> reply;
  agent_.commands["set_proxy_settings"] = [reply] { return reply.Wait(); };
  ui.Click("proxy.useSystem");
  EXPECT_FALSE(ui.Enabled("proxy.type.1") || ui.Enabled("proxy.user"));
  reply.Complete(test::Reply(-1));
  clock_.Advance(600ms);
  ui.Wait("proxy.note.saveFailed");
  ui.Type("proxy.password", "typed last");
  shell_.navigation.Set(NavDestination::about);
  ui.WaitGone("proxy.page");
  EXPECT_EQ(LastProxyWrite().TextAt("password"), "typed last");
}

}  // namespace
}  // namespace ui
