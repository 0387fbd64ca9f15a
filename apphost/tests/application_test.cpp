// The real program on a real X server.
#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "common/files.h"
#include "common/places.h"
#include "tests/support/virtual_desktop.h"
#include "tests/system/agent.h"
#include "ui/helper/helper_transport.h"
#include "ui/log/log_path.h"
#include "ui/platform/launch_at_startup.h"
#include "ui/prefs/tests/fresh_prefs.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

const std::string kProgram = BundlePath("MacOS/Tessara3");

// A start that has no display.
platform::ToolResult runBlind(const std::string& arguments) {
  return Shell("env -u DISPLAY -u QT_QPA_PLATFORM " + kProgram + " " + arguments);
}

class ApplicationTest : public testing::Test {
 protected:
  explicit ApplicationTest(VirtualDesktop::Tray tray = VirtualDesktop::Tray::kWith)
      : desktop_(tray) {}

  void TearDown() override {
    app_.reset();
    Shell("kill -9 $(pgrep -x Tessara_helper)");
    EXPECT_THAT(log(), Not(HasSubstr("[CRITICAL]")));
    if (HasFailure()) std::cerr << log().substr(0, 20000);
  }

  void start(const std::vector<std::string>& arguments = {},
             const std::string& program = kProgram) {
    for (const char* number : {"", ".0"}) std::filesystem::remove(logFile() + number);
    app_.emplace(program, arguments);
  }
  static std::string logFile() { return ui::tsLogFile()->toStdString(); }
  static std::string log() {
    return ReadWholeFile(logFile() + ".0").value_or("") + ReadWholeFile(logFile()).value_or("");
  }
  static bool logs(const char* text) {
    return Eventually([&] { return log().find(text) != std::string::npos; }, 60s);
  }

  std::string findWindow() const { return desktop_.ShownWindow(app_->pid(), "Tessara"); }
  bool appears() const {
    return Eventually([&] { return !findWindow().empty(); }, 60s);
  }
  // As a click on its close button does. Not by Alt+F4: the window manager binds its keys anew at
  // the first key from xdotool, and may miss the second.
  bool closes() const {
    return Shell("wmctrl -i -c " + findWindow()).status == 0 &&
           Eventually([&] { return findWindow().empty(); });
  }
  std::string geometry() const {
    return Shell("xwininfo -id " + findWindow() + " | grep -E 'Absolute|Width|Height' | xargs")
        .output;
  }
  // Or its close would find nothing that could bring it back.
  bool hasTrayIcon() const { return logs("헬퍼를 띄웠다"); }

  const FreshPrefs prefs_;
  const VirtualDesktop desktop_;
  std::optional<Process> app_;
};

TEST_F(ApplicationTest, WaitsForTheServicesWithItsWindowOpen) {
  start();
  ASSERT_TRUE(appears());
  ASSERT_TRUE(logs("connect 시작"));
  EXPECT_THAT(log().substr(0, log().find('\n')),
              HasSubstr("시작 Tessara flavor=tessara version=4.0.95 level=MESSAGE log=/"));
  EXPECT_THAT(geometry(), HasSubstr("Width: 1200 Height: 800"));

  const AgentSystem system;
  ASSERT_TRUE(logs("게이트 통과"));
  EXPECT_TRUE(logs("이벤트 복사 심 사용 (채널 A)") && logs("이벤트 복사 심 사용\n"));
  EXPECT_TRUE(logs("로그 레벨 반영 loglevel=MESSAGE"));
  EXPECT_TRUE(Exists(GetSettingsPath("languages/Tessara_helper_ko.qm")));
  EXPECT_EQ(Shell("ls ~/.config/autostart 2> /dev/null").output, "");

  desktop_.Do("windowactivate --sync " + findWindow() + " key ctrl+q");
  EXPECT_EQ(app_->AwaitExit(), 0);
  EXPECT_THAT(log(), HasSubstr("종료 종료 요청"));
  EXPECT_THAT(log(), Not(HasSubstr("3초를 넘겨")));
  EXPECT_EQ(Shell("pgrep -x Tessara_helper").status, 0);
}

TEST_F(ApplicationTest, AnIncompleteBundleStillOpensItsWindow) {
  const TempDir folder;
  const std::string contents = folder / "Tessara3.app/Contents";
  ASSERT_EQ(Shell("mkdir -p " + contents + "/MacOS; cp " + kProgram + " " + contents +
                  "/MacOS; ln -s " + BundlePath("Resources") + " " + contents)
                .status,
            0);
  start({}, contents + "/MacOS/Tessara3");
  EXPECT_TRUE(appears());
  EXPECT_TRUE(logs("라이브러리를 찾지 못했다 | libtsagentdll"));
  EXPECT_TRUE(logs("헬퍼 실행 파일이 없다"));
  EXPECT_EQ(app_->Stop(SIGINT), 0);
}

TEST_F(ApplicationTest, LaterStartsOnlyHandOverTheirRequest) {
  for (const char* option : {"--quit", "--register", "--checkservice"}) {
    EXPECT_EQ(runBlind(option).status, 0) << option;
  }
  EXPECT_THAT(runBlind("").output, HasSubstr("no display"));

  start({"--tray"});
  ASSERT_TRUE(logs("인스턴스 채널 열림"));  // The window is still being made.
  EXPECT_EQ(runBlind("--tray").status, 0);
  EXPECT_EQ(runBlind("").status, 0);
  ASSERT_TRUE(appears() && hasTrayIcon() && closes());
  EXPECT_EQ(runBlind("--filelocklist /Volumes/a").status, 0);
  EXPECT_TRUE(appears() && logs("잠긴 파일 목록 요청"));
  EXPECT_EQ(QString::fromStdString(log()).count("op 수신"), 2);

  app_->Stop(SIGKILL);
  start();
  ASSERT_TRUE(appears());
  EXPECT_THAT(runBlind("--quit").output, HasSubstr("종료를 요청했다"));
  EXPECT_EQ(app_->AwaitExit(), 0);
}

TEST_F(ApplicationTest, TheWindowComesBackWhereItWas) {
  start();
  ASSERT_TRUE(appears() && hasTrayIcon());
  desktop_.Do("windowsize --sync " + findWindow() + " 1000 700 windowmove --sync " + findWindow() +
              " 50 60");
  ASSERT_TRUE(Eventually([] { return ui::readUiPref("window.x") == "50.0"; }));
  const std::string moved = geometry();
  ASSERT_TRUE(closes());
  EXPECT_TRUE(app_->IsRunning());
  runBlind("");
  ASSERT_TRUE(appears());
  EXPECT_TRUE(Eventually([&] { return geometry() == moved; })) << geometry() << moved;

  ASSERT_EQ(app_->Stop(SIGTERM), 0);
  start();
  ASSERT_TRUE(appears());
  EXPECT_TRUE(Eventually([&] { return geometry() == moved; })) << geometry() << moved;

  app_.reset();
  ui::writeUiPref("window.x", "5000");
  start();
  ASSERT_TRUE(appears() && logs("보이는 화면에 없다"));
  EXPECT_THAT(geometry(), testing::ContainsRegex("X: 20. .*Width: 1200"));
}

TEST_F(ApplicationTest, TheTrayStartsItAgainAndEndsIt) {
  start();
  ASSERT_TRUE(appears() && hasTrayIcon());
  ASSERT_EQ(app_->Stop(SIGTERM), 0);
  const auto shown = [&](const char* size) {
    return Eventually([&] {
      return desktop_.Do("search --onlyvisible --class Tessara getwindowgeometry %@").find(size) !=
             std::string::npos;
    });
  };
  ASSERT_TRUE(shown("22x22"));
  desktop_.Do("mousemove 3 12 click 1");
  ASSERT_TRUE(shown("1200x800"));
  ASSERT_TRUE(logs("spawn 생략"));

  desktop_.Do("mousemove 19 12 click 3");
  ASSERT_TRUE(shown("Position: 19,12"));
  desktop_.Do("key Up Return");
  EXPECT_TRUE(logs("종료 헬퍼 quit"));
  EXPECT_TRUE(Eventually([] { return Shell("pgrep -r RSD ^Tessara").status == 1; }));
}

TEST_F(ApplicationTest, AtLogInItAppearsOnlyWithoutARememberedAccount) {
  AgentSystem system;
  system.agent.Ask("set_settings", {}, JsonOf({{"loglevel", "VERBOSE"}}));
  start({"--tray"});
  EXPECT_TRUE(appears() && logs("창을 띄운다 (Ready)"));
  ASSERT_EQ(app_->Stop(SIGTERM), 0);

  const TempDir folder;
  const std::string token = system.NewUser("ann@example.org");
  ASSERT_EQ(system.agent.SignIn(token, true, false, 0), 0);
  const std::string id = system.agent.AddDrive(token, FolderRecord("Work", folder.path()));
  system.agent.Mount(token, id);
  Shell("mkdir -p /Applications; ln -s " + BundlePath("..") + " /Applications/Tessara.app");
  const ui::LaunchAtStartup autostart("/Applications/Tessara.app/Contents/MacOS/Tessara3");
  ASSERT_TRUE(autostart.setLaunchAtStartup(true));
  const std::string command = Shell("sed -n 's/^Exec=//p' ~/.config/autostart/*.desktop").output;
  ASSERT_TRUE(autostart.setLaunchAtStartup(false));
  start({"-c", "exec " + command}, "/bin/sh");
  ASSERT_TRUE(logs("로그인됨 — 창을 숨긴 채 둔다") && logs("loglevel=VERBOSE"));
  EXPECT_EQ(findWindow(), "");

  ui::HelperConnection(ui::helperUiSocketName()).write(JsonOf({{"op", "quit"}}));
  EXPECT_EQ(app_->AwaitExit(), 0);
  system.agent.AwaitState(token, id, 0);
  EXPECT_THAT(log(), HasSubstr(R"("cmd":"quit_ui")"));
  EXPECT_THAT(log(), Not(HasSubstr(token)));
}

class ApplicationWithoutTrayTest : public ApplicationTest {
 protected:
  ApplicationWithoutTrayTest() : ApplicationTest(VirtualDesktop::Tray::kWithout) {}
};

TEST_F(ApplicationWithoutTrayTest, ClosingOnlyMinimises) {
  start();
  ASSERT_TRUE(appears() && hasTrayIcon());
  const std::string window = findWindow();
  ASSERT_TRUE(closes());
  EXPECT_THAT(Shell("xprop -id " + window + " WM_STATE").output, HasSubstr("Iconic"));
  runBlind("");
  EXPECT_TRUE(appears());
}

TEST_F(ApplicationTest, EndsCleanlyInAStormOfEventsAndKeepsSecretsOutOfItsLog) {
  AgentSystem system;
  system.agent.Ask("set_settings", {}, JsonOf({{"loglevel", "VERBOSE"}}));
  start();
  ASSERT_TRUE(logs("loglevel=VERBOSE"));
  const TempDir folder;
  const std::string token = system.SignIn();
  const std::string drive =
      system.agent.Mount(token, system.agent.AddDrive(token, FolderRecord("Work", folder.path())));
  ASSERT_TRUE(logs("event cmd=core_msg") && logs("method=connected"));
  const std::jthread storm([&](std::stop_token stop) {
    for (int i = 0; !stop.stop_requested(); ++i)
      WriteFile(drive + "/" + std::to_string(i % 99), "x");
  });
  ASSERT_TRUE(logs("/Work_root/98"));

  EXPECT_EQ(app_->Stop(SIGTERM), 0);
  EXPECT_THAT(log(), HasSubstr("shutdown 채널 B"));
  EXPECT_THAT(log(), Not(HasSubstr("3초를 넘겨")));
  EXPECT_THAT(log(), Not(HasSubstr(token)));
  EXPECT_TRUE(Exists(drive + "/98"));  // Only the tray's Quit unmounts.
}

TEST_F(ApplicationTest, AFrozenAgentDoesNotHoldUpTheEnd) {
  AgentSystem system;
  start();
  ASSERT_TRUE(logs("게이트 통과"));
  kill(system.agent.pid(), SIGSTOP);
  EXPECT_EQ(app_->Stop(SIGTERM), 0);
  EXPECT_THAT(log(), HasSubstr("shutdown 채널 B"));

  start();  // This one hangs in its connect.
  ASSERT_TRUE(logs("connect 시작"));
  EXPECT_EQ(app_->Stop(SIGTERM), 0);
}

}  // namespace
}  // namespace test
