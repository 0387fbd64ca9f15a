// The upload pop-up as the process that it is, beside the application on a real X server.
#include <gmock/gmock.h>

#include <csignal>

#include "common/files.h"
#include "common/places.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "tests/support/qt_support.h"
#include "tests/support/virtual_desktop.h"
#include "tests/system/agent.h"
#include "ui/log/log_path.h"
#include "ui/prefs/tests/fresh_prefs.h"

namespace test {
namespace {

class UploadPopupTest : public testing::Test {
 protected:
  void SetUp() override {
    ui::writeUiPref("ui.locale", "de");  // The picture shows that both hold in the pop-up.
    ui::writeUiPref("ui.themeMode", "light");
    const std::string token = system_.SignIn();
    ASSERT_EQ(system_.agent.Ask("set_settings", {}, JsonOf({{"show_upload_progress", true}})), 0);
    drive_ = system_.agent.Mount(
        token, system_.agent.AddDrive(token, StorageRecord("Work", server_.Drive())));
    Shell("ls " + drive_);
    app_.emplace(BundlePath("MacOS/Tessara3"));
    ASSERT_TRUE(logs(ui::tsLogFile(), "게이트 통과"));
    ASSERT_TRUE(Eventually(
        [&] { return !(main_window_ = desktop_.ShownWindow(app_->pid(), "Tessara")).empty(); }));
    desktop_.Do("windowactivate --sync " + main_window_);
  }
  void TearDown() override { server_.Thaw(); }

  static bool logs(const std::optional<QString>& file, const char* text) {
    return Eventually(
        [&] {
          return ReadWholeFile(file->toStdString()).value_or("").find(text) != std::string::npos;
        },
        std::chrono::seconds(60));
  }
  static std::string popups() {
    return Trimmed(Shell("pgrep -f 'Tessara3 --upload-popu[p]'").output);
  }
  // The pop-up hears only of what happens after its start; that may be news of the first file too.
  void startRun() {
    server_.Freeze();
    WriteFile(drive_ + "/first", "x");
    ASSERT_TRUE(logs(ui::uploadPopupLogFile(ui::tsLogFile()), "채널 B 연결"));
    pid_ = std::stoi(popups());
  }
  std::string popupWindow() const { return desktop_.ShownWindow(pid_, "Tessara"); }
  bool showsRows(int files, int height) {
    // Its subscription may take a moment longer than its connection.
    EXPECT_TRUE(Eventually([&] {
      WriteFile(drive_ + "/" + std::to_string(written_++), "x");
      return Eventually([&] { return !popupWindow().empty(); }, std::chrono::seconds(2));
    }));
    for (int i = 1; i < files; ++i) WriteFile(drive_ + "/" + std::to_string(written_++), "x");
    return Eventually([&] {
      return desktop_.Do("getwindowgeometry " + popupWindow())
          .ends_with("320x" + std::to_string(height));
    });
  }

  const FreshPrefs prefs_;
  const VirtualDesktop desktop_{VirtualDesktop::Tray::kWithout};
  ApacheStorage server_;
  AgentSystem system_;
  std::optional<Process> app_;
  std::string drive_, main_window_;
  pid_t pid_ = 0;
  int written_ = 0;
};

TEST_F(UploadPopupTest, OneServesARunWithoutTakingTheFocusAndEndsWithItsLastRow) {
  ASSERT_NO_FATAL_FAILURE(startRun());
  ASSERT_TRUE(showsRows(7, 440));
  EXPECT_EQ(popups(), std::to_string(pid_));
  EXPECT_EQ(desktop_.Do("getactivewindow"), main_window_);
  desktop_.Picture().save(PicturePath("uploads", "popup-on-the-desktop"));
  server_.Thaw();
  EXPECT_TRUE(Eventually([] { return popups().empty(); }));
}

TEST_F(UploadPopupTest, ItEndsWhenTheApplicationIsKilled) {
  ASSERT_NO_FATAL_FAILURE(startRun());
  app_->Stop(SIGKILL);
  EXPECT_TRUE(logs(ui::uploadPopupLogFile(ui::tsLogFile()), "본 창이 사라졌다"));
  EXPECT_TRUE(Eventually([] { return popups().empty(); }));
}

}  // namespace
}  // namespace test
