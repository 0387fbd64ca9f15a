// What passes through several features, with the real agent, service and servers.
#include <gmock/gmock.h>

#include <csignal>

#include "connectors/webdav/tests/apache_storage.h"
#include "platform/mounts.h"
#include "tests/support/virtual_desktop.h"
#include "ui/auth/account.h"
#include "ui/drives/drives.h"
#include "ui/helper/helper_channel.h"
#include "ui/log/tests/log_capture.h"
#include "ui/platform/service_control.h"
#include "ui/screens/shell/main_window.h"
#include "ui/settings/agent_settings_controller.h"
#include "ui/state/worker.h"
#include "ui/tests/app_test.h"

namespace ui {
namespace {

using test::await;
using test::MountPathOf;
using testing::HasSubstr;
using testing::Not;

class AppRootTest : public test::AppTest {
 protected:
  ~AppRootTest() override {
    test::Shell("kill -9 $(pgrep -x Tessara_helper)");
    if (HasFailure()) std::cerr << log_.text();
  }

  // Gives the key of its row.
  QString addDrive() {
    id_ = system_.agent.AddDrive(token(), test::StorageRecord("Work", storage_.Drive()));
    return "drives.row." + QString::fromStdString(id_);
  }
  static void mount(test::Driver& ui, const QString& row) {
    ui.click(row + ".action.connect");
    ui.waitText(row + ".status", "Mounted");
  }

  // As the tray helper does it.
  static void tellFromTray(const JsonObject& message) {
    HelperConnection(helperUiSocketName()).write(message);
  }
  static JsonObject askFromTray() {
    return await(runOnWorker([] {
      const HelperConnection interface(helperUiSocketName());
      interface.write(JsonOf({{"op", "get_status_ts"}}));
      return JsonObject(interface.read().toStdString());
    }));
  }

  test::ApacheStorage storage_;
  const LogCapture log_;
  std::string id_;
};

TEST_F(AppRootTest, StartedBeforeTheServicesItTellsWhatItWaitsFor) {
  system_.agent.Stop(SIGTERM);
  system_.service.Stop(SIGTERM);
  root().backend.gate.start();
  const std::unique_ptr<MainWindow> window = root().makeWindow();
  test::Driver ui(window->window());
  ui.waitText("login.statusText", "Connecting to the Tessara agent…");
  EXPECT_FALSE(ui.enabled("login.submit"));
  ui.picture("shell", "gate");
  system_.agent.Start();
  ui.waitText("login.statusText", "Preparing the SDK…");
  system_.service.Start();
  ui.waitUntil("the form", [&] { return ui.enabled("login.submit"); });
  ui.waitUntil("the settings", [&] { return root().settings.controller.settings().has_value(); });
  EXPECT_FALSE(log_.has("설정을 다시 읽지 못했다"));
}

TEST_F(AppRootTest, TheTrayOpensARecentDriveAndSignsOut) {
  const QString row = addDrive();
  test::WriteFile(storage_.folder() / "a.txt", "a");
  root().backend.tray.attach(nullptr);
  test::Driver& ui = startSignedIn();
  mount(ui, row);
  ui.click("shell.nav.browse");
  ui.click("browse.launcher.card." +
           QString::fromStdString(system_.agent.Entry(token(), id_).TextAt("guid")));
  ui.wait("browse.row.a.txt");
  const JsonObject status = askFromTray();
  EXPECT_EQ(status.NumberAt("user_status"), 2);
  ASSERT_EQ(status.ItemsAt("fb_list").size(), 1u);

  tellFromTray(JsonOf({{"op", "checkupdate"}}));
  ui.waitGone("browse.row.a.txt");
  EXPECT_EQ(root().shell.navigation.state(), NavDestination::about);
  tellFromTray(
      JsonOf({{"op", "fb_open"}, {"fb_title", status.ItemsAt("fb_list")[0].TextAt("fb_title")}}));
  ui.wait("browse.row.a.txt");

  tellFromTray(JsonOf({{"op", "logout"}}));
  ui.waitGone("shell");
  ui.waitUntil("the unmount", [] { return !platform::IsMounted(MountPathOf("Work")); });
  EXPECT_FALSE(root().signIn.account.tokens.readToken());
  ui.waitUntil("the sign-in form", [] { return askFromTray().NumberAt("user_status") == 0; });
  EXPECT_THAT(askFromTray().ItemsAt("fb_list"), testing::IsEmpty());
}

TEST_F(AppRootTest, ARestartDuringAHungUploadKeepsTheFileAndBringsTheListBack) {
  const QString row = addDrive();
  system_.agent.Stop(SIGTERM);
  system_.service.Stop(SIGTERM);
  const test::TempDir folder;
  const auto entry = [](const std::string& name) {
    return JsonOf({{"name", name}, {"program", test::BundlePath("Helpers/" + name)}});
  };
  test::WriteFile(folder / "programs.json",
                  JsonOf({{"0", entry("ts3svc")}, {"1", entry("tsagent")}}).ToText());
  test::Process launcher(test::BundlePath("Helpers/launcher"),
                         {"Tessara3", folder / "programs.json"});
  test::Driver& ui = startSignedIn();
  mount(ui, row);
  FILE* file = fopen((MountPathOf("Work") + "/only copy").c_str(), "we");
  ASSERT_TRUE(file);
  storage_.Freeze();
  fputs("precious", file);
  ASSERT_EQ(fclose(file), 0);
  ui.waitText("shell.nav.uploading.badge", "1");

  auto restarted = root().drives.links.restartServices();
  ui.click("settings.restart.ok");
  EXPECT_EQ(await(std::move(restarted)), KillServicesResult::ok);
  ui.waitUntil("the rescue", [] { return !test::KeptCopies("only copy").empty(); });
  EXPECT_THAT(test::KeptCopies("only copy"), testing::ElementsAre("precious"));
  ui.waitText(row + ".status", "Not mounted");
  EXPECT_EQ(log_.count("게이트 통과"), 2);

  storage_.Stop();
  quit();
  EXPECT_NE(launcher.Stop(SIGTERM), -1);
}

TEST_F(AppRootTest, TheMostTalkativeLogHoldsNoTokenAndNoPassword) {
  system_.agent.Ask("set_settings", {}, JsonOf({{"loglevel", "VERBOSE"}}));
  system_.server.AddAccount("bob@example.org");
  test::Driver& ui = start();
  ui.type("login.email", "bob@example.org");
  ui.type("login.password", test::kAccountPassword);
  ui.click("login.submit");
  ui.wait("shell");
  const std::string token = root().signIn.account.tokens.readToken().value().toStdString();

  const DriveEditRepository& edits = root().drives.edits;
  ASSERT_EQ(await(edits.add(test::StorageRecord("Work", storage_.Drive()), false)), 0);
  await(root().drives.controller.refresh());
  const QString id = root().drives.controller.state().value.value().at(0).id;
  mount(ui, "drives.row." + id);
  ASSERT_THAT(await(edits.info(id)).ToText(), HasSubstr(storage_.Secret()));

  ASSERT_TRUE(log_.has(R"("cmd":"add_drive")") && log_.has("event payload="));
  for (const std::string& secret :
       {token, storage_.Secret(), std::string(test::kAccountPassword)}) {
    EXPECT_THAT(log_.text(), Not(HasSubstr(secret)));
  }
}

}  // namespace
}  // namespace ui
