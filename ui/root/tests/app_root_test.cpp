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

using test::Await;
using test::MountPathOf;
using testing::HasSubstr;
using testing::Not;

class AppRootTest : public test::AppTest {
 protected:
  ~AppRootTest() override {
    test::Shell("kill -9 $(pgrep -x Tessara_helper)");
    if (HasFailure()) std::cerr << log_.Text();
  }

  // Gives the key of its row.
  QString AddDrive() {
    id_ = system_.agent.AddDrive(Token(), test::StorageRecord("Work", storage_.Drive()));
    return "drives.row." + QString::fromStdString(id_);
  }
  static void Mount(test::Driver& ui, const QString& row) {
    ui.Click(row + ".action.connect");
    ui.WaitText(row + ".status", "Mounted");
  }

  // As the tray helper does it.
  static void TellFromTray(const JsonObject& message) {
    HelperConnection(helperUiSocketName()).write(message);
  }
  static JsonObject AskFromTray() {
    return Await(RunOnWorker([] {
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
  Root().backend.gate.start();
  const std::unique_ptr<MainWindow> window = Root().MakeWindow();
  test::Driver ui(window->window());
  ui.WaitText("login.statusText", "Connecting to the Tessara agent…");
  EXPECT_FALSE(ui.Enabled("login.submit"));
  ui.Picture("shell", "gate");
  system_.agent.Start();
  ui.WaitText("login.statusText", "Preparing the SDK…");
  system_.service.Start();
  ui.WaitUntil("the form", [&] { return ui.Enabled("login.submit"); });
  ui.WaitUntil("the settings", [&] { return Root().settings.controller.settings().has_value(); });
  EXPECT_FALSE(log_.Has("설정을 다시 읽지 못했다"));
}

TEST_F(AppRootTest, TheTrayOpensARecentDriveAndSignsOut) {
  const QString row = AddDrive();
  test::WriteFile(storage_.folder() / "a.txt", "a");
  Root().backend.tray.attach(nullptr);
  test::Driver& ui = StartSignedIn();
  Mount(ui, row);
  ui.Click("shell.nav.browse");
  ui.Click("browse.launcher.card." +
           QString::fromStdString(system_.agent.Entry(Token(), id_).TextAt("guid")));
  ui.Wait("browse.row.a.txt");
  const JsonObject status = AskFromTray();
  EXPECT_EQ(status.NumberAt("user_status"), 2);
  ASSERT_EQ(status.ItemsAt("fb_list").size(), 1u);

  TellFromTray(JsonOf({{"op", "checkupdate"}}));
  ui.WaitGone("browse.row.a.txt");
  EXPECT_EQ(Root().shell.navigation.state(), NavDestination::about);
  TellFromTray(
      JsonOf({{"op", "fb_open"}, {"fb_title", status.ItemsAt("fb_list")[0].TextAt("fb_title")}}));
  ui.Wait("browse.row.a.txt");

  TellFromTray(JsonOf({{"op", "logout"}}));
  ui.WaitGone("shell");
  ui.WaitUntil("the unmount", [] { return !platform::IsMounted(MountPathOf("Work")); });
  EXPECT_FALSE(Root().sign_in.account.tokens.readToken());
  ui.WaitUntil("the sign-in form", [] { return AskFromTray().NumberAt("user_status") == 0; });
  EXPECT_THAT(AskFromTray().ItemsAt("fb_list"), testing::IsEmpty());
}

TEST_F(AppRootTest, ARestartDuringAHungUploadKeepsTheFileAndBringsTheListBack) {
  const QString row = AddDrive();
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
  test::Driver& ui = StartSignedIn();
  Mount(ui, row);
  FILE* file = fopen((MountPathOf("Work") + "/only copy").c_str(), "we");
  ASSERT_TRUE(file);
  storage_.Freeze();
  fputs("precious", file);
  ASSERT_EQ(fclose(file), 0);
  ui.WaitText("shell.nav.uploading.badge", "1");

  auto restarted = Root().drives.links.restart_services();
  ui.Click("settings.restart.ok");
  EXPECT_EQ(Await(std::move(restarted)), KillServicesResult::ok);
  ui.WaitUntil("the rescue", [] { return !test::KeptCopies("only copy").empty(); });
  EXPECT_THAT(test::KeptCopies("only copy"), testing::ElementsAre("precious"));
  ui.WaitText(row + ".status", "Not mounted");
  EXPECT_EQ(log_.Count("게이트 통과"), 2);

  storage_.Stop();
  Quit();
  EXPECT_NE(launcher.Stop(SIGTERM), -1);
}

TEST_F(AppRootTest, TheMostTalkativeLogHoldsNoTokenAndNoPassword) {
  system_.agent.Ask("set_settings", {}, JsonOf({{"loglevel", "VERBOSE"}}));
  system_.server.AddAccount("bob@example.org");
  test::Driver& ui = Start();
  ui.Type("login.email", "bob@example.org");
  ui.Type("login.password", test::kAccountPassword);
  ui.Click("login.submit");
  ui.Wait("shell");
  const std::string token = Root().sign_in.account.tokens.readToken().value().toStdString();

  const DriveEditRepository& edits = Root().drives.edits;
  ASSERT_EQ(Await(edits.add(test::StorageRecord("Work", storage_.Drive()), false)), 0);
  Await(Root().drives.controller.refresh());
  const QString id = Root().drives.controller.state().value.value().at(0).id;
  Mount(ui, "drives.row." + id);
  ASSERT_THAT(Await(edits.info(id)).ToText(), HasSubstr(storage_.Secret()));

  ASSERT_TRUE(log_.Has(R"("cmd":"add_drive")") && log_.Has("event payload="));
  for (const std::string& secret :
       {token, storage_.Secret(), std::string(test::kAccountPassword)}) {
    EXPECT_THAT(log_.Text(), Not(HasSubstr(secret)));
  }
}

}  // namespace
}  // namespace ui
