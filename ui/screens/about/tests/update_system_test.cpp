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
  test::Driver* ui = &StartSignedIn();
  ui->WaitText("shell.updatePill", "Update Available: 4.0.100");
  ui->Click("shell.updatePill");
  ui->Click("about.updatePopover.primary");
  ui->WaitUntil("the browser",
                [&] { return desktop_.addresses.contains("https://example.org/new"); });
  ui->Click("shell.updatePill");
  ui->Click("about.updatePopover.skip");
  ui->WaitGone("shell.updatePill");

  Quit();
  system_.agent.Stop(SIGTERM);
  ui = &Show();
  ui->Wait("login");
  system_.agent.Start();
  ui->WaitUntil("the check", [&] { return log.Has("업데이트 확인(자동): 알 수 없음"); });
  ui->Click("shell.nav.about");
  ui->Wait("about.updateAvailable");
  EXPECT_FALSE(ui->Has("shell.updatePill"));
  ui->Wait("about.releaseNote.4.0.95");
  ui->Picture("about", "real");

  system_.server.Set("RELEASE", "VERSION", "");
  ui->Click("about.checkUpdate");
  ui->Wait("about.upToDate");
}

}  // namespace
}  // namespace ui
