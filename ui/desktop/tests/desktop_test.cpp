#include "ui/desktop/desktop.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/stat.h>

#include <QApplication>
#include <QFileDialog>

#include "common/servers.h"
#include "platform/loopback.h"
#include "tests/support/support.h"
#include "ui/desktop/system_appearance.h"
#include "ui/log/tests/log_capture.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

// The desktop's programs are scripts that note their last words.
class DesktopTest : public testing::Test {
 protected:
  DesktopTest() {
    test::WriteFile(folder_ / "a, b.txt", "");
    qputenv("PATH", (folder_ / "bin").c_str());
  }
  ~DesktopTest() override { qputenv("PATH", path_); }

  void program(const std::string& name, const std::string& ending) {
    test::WriteFile(folder_ / "bin/" + name,
                    "#!/bin/sh\necho \"$*\" >> " + folder_ / name + "\n" + ending + "\n");
    ASSERT_EQ(chmod((folder_ / "bin/" + name).c_str(), 0755), 0);
  }
  QString path(const char* name) const { return QString::fromStdString(folder_ / name); }

  const QByteArray path_ = qgetenv("PATH");
  const test::TempDir folder_;
  const Desktop desktop_ = systemDesktop();
};

TEST_F(DesktopTest, AnOpenerThatStaysIsASuccessAndOneThatFailsIsNot) {
  const LogCapture log;
  EXPECT_FALSE(test::await(desktop_.openPath(path(""))));
  EXPECT_TRUE(log.has("파일 탐색기를 열지 못했다"));
  program("xdg-open", "/bin/sleep 3; exit 4");  // It has asked many programs.
  EXPECT_FALSE(test::await(desktop_.openPath(path(""))));
  program("xdg-open", "exec /bin/sleep 600");
  EXPECT_TRUE(test::await(desktop_.openExternalUrl("https://host/")));
  EXPECT_FALSE(test::await(desktop_.openPath(path("gone"))));
  EXPECT_FALSE(test::await(desktop_.openPath("")));
}

TEST_F(DesktopTest, RevealsAFileOrElseOpensItsFolder) {
  program("xdg-open", "");
  program("dbus-send", "");
  EXPECT_TRUE(test::await(desktop_.revealFile(path("a, b.txt"))));
  EXPECT_NE(test::ReadFile(folder_ / "dbus-send").find("file://" + folder_ / "a%2C%20b.txt"),
            std::string::npos);
  EXPECT_FALSE(test::Exists(folder_ / "xdg-open"));

  EXPECT_TRUE(test::await(desktop_.revealFile(path("moved away"))));
  EXPECT_TRUE(test::await(desktop_.revealFile(path("bin"))));
  program("dbus-send", "exit 1");
  EXPECT_TRUE(test::await(desktop_.revealFile(path("a, b.txt"))));
  const std::string line = folder_.path() + "\n";
  EXPECT_EQ(test::ReadFile(folder_ / "xdg-open"), line + line + line);
}

TEST_F(DesktopTest, OnlyWebAddressesReachTheBrowser) {
  program("xdg-open", "");
  for (const char* address : {"file:///bin/sh", "/bin/sh", "--help", "ssh://host", "https:", ""}) {
    EXPECT_FALSE(test::await(desktop_.openExternalUrl(address))) << address;
  }
  EXPECT_TRUE(test::await(desktop_.openExternalUrl("https://host/a b?c=%26#d")));
  EXPECT_EQ(test::ReadFile(folder_ / "xdg-open"), "https://host/a%20b?c=%26#d\n");
}

TEST_F(DesktopTest, NoPageOfAStrangerIsOpenedInPlaceOfOurServers) {
  program("xdg-open", "");
  const QString address = QString::fromStdString(GetServerUrl() + "/accounts/google/login/");
  setfsuid(4711);
  platform::UniqueFd listener = platform::ListenOnLoopback(GetServerPort());
  setfsuid(0);
  ASSERT_TRUE(listener);
  EXPECT_FALSE(test::await(desktop_.openExternalUrl(address)));
  listener.reset();
  listener = platform::ListenOnLoopback(GetServerPort());
  EXPECT_TRUE(test::await(desktop_.openExternalUrl(address)));
}

TEST_F(DesktopTest, AChooserAnswersLater) {
  auto saving = desktop_.chooseSavePath(path("new.txt"));
  static_cast<QDialog*>(QApplication::activeModalWidget())->accept();
  EXPECT_EQ(test::await(std::move(saving)), path("new.txt"));

  auto cancelled = desktop_.chooseFolder(path("bin"));
  test::settle();
  EXPECT_FALSE(cancelled.isReady());
  QApplication::activeModalWidget()->close();
  EXPECT_FALSE(test::await(std::move(cancelled)));
}

TEST_F(DesktopTest, TheChooserOfOneFileShowsHiddenFoldersForKeys) {
  auto choosing = desktop_.chooseFile(QString());
  auto* const chooser = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
  ASSERT_TRUE(chooser);
  EXPECT_TRUE(chooser->filter().testFlag(QDir::Hidden));
  chooser->close();
  EXPECT_FALSE(test::await(std::move(choosing)));
}

TEST(SystemAppearance, FollowsThePortalsSignal) {
  const test::TempDir folder;
  const std::string bus = "unix:path=" + folder / "bus";
  ASSERT_EQ(test::Shell("dbus-daemon --session --fork --address=" + bus).status, 0);
  qputenv("DBUS_SESSION_BUS_ADDRESS", bus.c_str());
  const SystemAppearance dark;
  const auto announce = [](const std::string& scheme) {
    return test::Shell(
               "dbus-send --session --type=signal /org/freedesktop/portal/desktop "
               "org.freedesktop.portal.Settings.SettingChanged string:org.freedesktop.appearance "
               "string:color-scheme variant:uint32:" +
               scheme)
               .status == 0;
  };
  EXPECT_TRUE(test::RunUntil([&] { return announce("1") && dark.state(); }));
  EXPECT_TRUE(test::RunUntil([&] { return announce("2") && !dark.state(); }));
}

}  // namespace
}  // namespace ui
