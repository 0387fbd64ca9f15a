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
    agent_.commands["get_proxy_settings"] = ScriptedBackend::code(0, R"({"data":{"type":3,
        "address":"proxy.example.org","port":3128,"user":"ann","password_set":true}})");
    shell_.signedIn.set(true);
    shell_.navigation.set(NavDestination::settings);
    shell_.pages[NavDestination::settings] = Screen("settings/SettingsPage.qml", [this] {
      return std::make_shared<SettingsPageModel>(needs(), nullptr);
    });
  }

  SettingsPageModel::Needs needs() {
    const auto proxy_page = [this](std::function<void()> back) {
      return Screen("settings/ProxyPage.qml",
                    [this, back] { return std::make_shared<ProxyPageModel>(proxy_, back); });
    };
    const auto fskit = [this] { return readyTask(fskit_); };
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
            [](QString) { return readyTask(std::optional<qint64>(1 << 30)); },
            fskit,
            fskit,
            windows_};
  }
  JsonObject lastProxyWrite() const {
    return agent_.sent("set_proxy_settings").back()["data"].Copy();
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
  ServiceRestart restart_{{clock_, shell_.dialogs, [] { return readyTask(true); }, [] {},
                           [this](QString) { return killed_.wait(); }}};
  bool fskit_ = false, windows_ = false;
};

TEST_F(SettingsPageTest, BeforeTheAgentOnlyOurOwnSettingsWork) {
  const auto usual = std::exchange(agent_.commands["get_settings"], ScriptedBackend::unreachable);
  settings_ = &never_loaded_.emplace(agent_.repository, agent_.gate, clock_);
  test::Driver& ui = open();
  ui.wait("settings.note.loadFailed");
  ui.wait("settings.note.notReady");
  pictures("settings", "not-ready");
  for (const char* key :
       {"openExplorer", "showUploadProgress", "driveUnlock", "showFilePath", "autoUpdate",
        "betaUpdate", "cacheBrowse", "notifySize", "cacheSize", "logLevel", "openLogFolder"}) {
    EXPECT_FALSE(ui.enabled(QString("settings.") + key)) << key;
  }
  EXPECT_EQ(ui.text("settings.cacheSize") + ui.text("settings.notifySize"), "10");
  ui.click("settings.launchAtStartup");
  ui.wait("settings.note.startupFailed");
  EXPECT_EQ(ui.property("settings.launchAtStartup", "value"), false);
  desktop_.choice << "/somewhere";
  ui.click("settings.browseDownloadDir.browse");
  ui.waitText("settings.browseDownloadDir", "/somewhere");
  ui.click("settings.browseDownloadDir.reset");
  ui.waitText("settings.browseDownloadDir", defaultBrowseDownloadDir());

  agent_.commands["get_settings"] = usual;
  ui.click("settings.note.retry");
  ui.waitText("settings.cacheSize", "7");
  EXPECT_FALSE(ui.enabled("settings.cacheSize"));
  EXPECT_THAT(optionsWith({1, 5, 10}, 7), testing::ElementsAre(1, 5, 7, 10));
}

TEST_F(SettingsPageTest, UnderFskitNotesTakeThePlaceOfWhatDoesNotApply) {
  fskit_ = true;
  agent_.commands["get_settings"] =
      ScriptedBackend::code(0, R"({"data":{"cache_path":"/cache","loglevel":"warning"}})");
  agent_.passGate();
  test::Driver& ui = open();
  ui.wait("settings.uploadProgressFskitNote");
  EXPECT_FALSE(ui.has("settings.showUploadProgress") || ui.has("settings.cacheFree") ||
               ui.enabled("settings.cacheBrowse") || ui.enabled("settings.cacheSize"));
  EXPECT_EQ(ui.text("settings.logLevel"), "");
  ui.resize(900, 600);
  ui.hover("settings.cacheSize");
  ui.wait("settings.cacheFskitNote");
  pictures("settings", "fskit");

  EXPECT_EQ(SettingsPageModel(needs(), nullptr).view().openExplorerLabel,
            "Open the file manager when a drive is mounted");
  windows_ = true;
  const SettingsView view = SettingsPageModel(needs(), nullptr).view();
  EXPECT_EQ(view.openExplorerLabel, "Open File Explorer when a drive is mounted");
  EXPECT_FALSE(view.popupBlocked || view.fskitManagesCache);
}

TEST_F(SettingsPageTest, LongAndMirroredTextsFit) {
  agent_.passGate();
  test::Driver& ui = open();
  ui.resize(900, 600);
  ui.hover("settings.restart");
  pictures("settings", "lower-end");
}

TEST_F(SettingsPageTest, ARestartThatFailsLeavesItsNote) {
  agent_.passGate();
  test::Driver& ui = open();
  ui.click("settings.betaUpdate");
  ui.click("settings.restart");
  ui.wait("settings.restart.progress");
  EXPECT_TRUE(agent_.sent("set_settings").at(0).BoolAt("data/beta_update"));
  ui.press(Qt::Key_Escape);
  pictures("settings", "restarting");
  clock_.advance(40s);
  ui.waitText("settings.note.restartFailed", "Could not restart the background service.");
  killed_.complete(KillServicesResult::elevationDenied);
  ui.click("settings.restart");
  ui.waitUntil("the other note",
               [&] { return ui.text("settings.note.restartFailed").startsWith("Admin"); });
  killed_ = {};
  killed_.complete(KillServicesResult::ok);
  ui.click("settings.restart");
  ui.waitGone("settings.note.restartFailed");
}

TEST_F(SettingsPageTest, TheProxyPageWritesTypedTextOnlyWhenItIsCommitted) {
  test::Driver& ui = open();
  ui.click("settings.proxyOpen");
  ui.wait("proxy.password.clear");
  pictures("proxy", "saved-password");
  for (const char* no_port : {"", "x", "65536"}) {
    ui.type("proxy.port", no_port);
    EXPECT_EQ(ui.text("proxy.port"), "0");
  }
  ui.type("proxy.port", "8080");
  clock_.advance(1s);
  EXPECT_TRUE(agent_.sent("set_proxy_settings").empty());
  ui.press(Qt::Key_Return);
  EXPECT_EQ(
      lastProxyWrite().ToText(),
      R"({"address":"proxy.example.org","port":8080,"type":3,"use_system_proxy":false,"user":"ann"})");

  ui.click("proxy.password.clear");
  ui.click("proxy.type.2");
  EXPECT_FALSE(ui.enabled("proxy.user"));
  ui.click("proxy.type.1");
  EXPECT_FALSE(ui.has("proxy.password.clear"));
  clock_.advance(600ms);
  EXPECT_TRUE(lastProxyWrite().BoolAt("password_clear"));
  EXPECT_EQ(lastProxyWrite().NumberAt("type"), 1);

  const Completer<IpcEnvelope> reply;
  agent_.commands["set_proxy_settings"] = [reply] { return reply.wait(); };
  ui.click("proxy.useSystem");
  EXPECT_FALSE(ui.enabled("proxy.type.1") || ui.enabled("proxy.user"));
  reply.complete(test::reply(-1));
  clock_.advance(600ms);
  ui.wait("proxy.note.saveFailed");
  ui.type("proxy.password", "typed last");
  shell_.navigation.set(NavDestination::about);
  ui.waitGone("proxy.page");
  EXPECT_EQ(lastProxyWrite().TextAt("password"), "typed last");
}

}  // namespace
}  // namespace ui
