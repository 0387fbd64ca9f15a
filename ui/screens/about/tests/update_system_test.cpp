// Updates and release notes from the real account server.
#include "ui/log/tests/log_capture.h"
#include "ui/tests/app_test.h"

namespace ui {
namespace {

using UpdateSystem = test::AppTest;

TEST_F(UpdateSystem, ASkippedVersionStaysSkippedWhenTheAgentStartsLate) {
  const LogCapture log;
  system_.server.Set("RELEASE", "VERSION", "4.0.100");
  system_.server.Set("RELEASE", "DOWNLOAD_URL", "https://example.org/new");
  test::Driver* ui = &startSignedIn();
  ui->waitText("shell.updatePill", "Update Available: 4.0.100");
  ui->click("shell.updatePill");
  ui->click("about.updatePopover.primary");
  ui->waitUntil("the browser",
                [&] { return desktop_.addresses.contains("https://example.org/new"); });
  ui->click("shell.updatePill");
  ui->click("about.updatePopover.skip");
  ui->waitGone("shell.updatePill");

  quit();
  system_.agent.Stop(SIGTERM);
  ui = &show();
  ui->wait("login");
  system_.agent.Start();
  ui->waitUntil("the check", [&] { return log.has("업데이트 확인(자동): 알 수 없음"); });
  ui->click("shell.nav.about");
  ui->wait("about.updateAvailable");
  EXPECT_FALSE(ui->has("shell.updatePill"));
  ui->wait("about.releaseNote.4.0.95");
  ui->picture("about", "real");

  system_.server.Set("RELEASE", "VERSION", "");
  ui->click("about.checkUpdate");
  ui->wait("about.upToDate");
}

}  // namespace
}  // namespace ui
