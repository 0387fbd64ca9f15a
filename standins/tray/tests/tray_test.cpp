// The real helper in a real tray, worked with the mouse and the keyboard, and the interface's real
// side of it.
#include <gmock/gmock.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <csignal>

#include "common/text.h"
#include "platform/user_socket.h"
#include "tests/support/virtual_desktop.h"
#include "tests/system/agent.h"
#include "ui/helper/helper_channel.h"
#include "ui/ipc/channels.h"
#include "ui/log/tests/log_capture.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/state/tests/loop.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class TrayTest : public testing::Test {
 protected:
  explicit TrayTest(VirtualDesktop::Tray tray = VirtualDesktop::Tray::kWith) : desktop_(tray) {
    ui::syncHelperTranslations(BundlePath("Resources/languages").c_str(),
                               ui::helperTranslationsDir());
  }
  void TearDown() override {
    if (HasFailure()) std::cerr << log_.text();
  }

  void Attach() {
    channel_.attach([this] { done_.push_back("quit"); });
    ASSERT_TRUE(RunUntil([&] { return StatusQuestions() > 0; }));
  }
  int StatusQuestions() const { return log_.count("recv op=get_status_ts"); }

  // The helper's windows that are on the screen, as `xdotool` sees them.
  bool Shows(const std::string& geometry_pattern) const {
    return Shell(
               "xdotool search --onlyvisible --class Tessara getwindowgeometry %@ | grep -E "
               "'Geometry: " +
               geometry_pattern + "'")
               .status == 0;
  }
  void ClickIcon(int button) {
    ASSERT_TRUE(RunUntil([&] { return Shows("2.x2.$"); }));
    // At another spot each time, or two of them would make a double click.
    desktop_.Do(string_format("mousemove %d 12 click %d", 3 + ++clicks_ % 2 * 16, button));
  }
  void OpenMenu() {
    const int asked = StatusQuestions();
    ClickIcon(3);
    ASSERT_TRUE(RunUntil([&] { return StatusQuestions() > asked && Shows(".*x...$"); }));
  }
  // Until it is gone, the menu takes every click.
  void CloseMenu() {
    desktop_.Do("key Escape");
    ASSERT_TRUE(RunUntil([&] { return !Shows(".*x...$"); }));
  }
  // Counts the enabled entries only.
  void Choose(int entry) {
    OpenMenu();
    desktop_.Do("key --repeat " + std::to_string(entry) + " Down");
    desktop_.Do("key Return");
  }
  bool Did(const char* what) {
    return RunUntil([&] { return std::erase(done_, what) > 0; });
  }
  // The helper asks again after each message, so it has had the answer to an earlier question.
  void Refresh() {
    for (int i = 0; i < 2; ++i) {
      const int asked = StatusQuestions();
      ui::HelperConnection(ui::helperTraySocketName()).write(JsonOf({{"op", "ts_set_tray"}}));
      ASSERT_TRUE(RunUntil([&] { return StatusQuestions() > asked; }));
    }
  }
  void Photograph(const char* state) {
    OpenMenu();
    QImage last;
    EXPECT_TRUE(RunUntil([&] {
      const QImage now = desktop_.Picture().copy(0, 0, 320, 260);
      return now.pixel(60, 100) != now.pixel(319, 259) && std::exchange(last, now) == now;
    }));
    EXPECT_TRUE(last.save(PicturePath("tray", state)));
    CloseMenu();
  }

  const FreshPrefs prefs_;
  const ui::LogCapture log_{ui::TsLogLevel::debug};
  const VirtualDesktop desktop_;
  std::optional<Process> helper_;
  ui::SystemClock clock_;
  ui::Channels channels_;
  ui::Value<ui::BootstrapState> gate_;
  ui::Value<std::optional<ui::Locale>> locale_{ui::Locale{"en"}};
  ui::AppLinks links_;
  std::vector<QString> done_;
  int clicks_ = 0;
  ui::HelperChannel channel_{
      {"Tessara", clock_, channels_.agent(), gate_, locale_, links_,
       [this] { done_.push_back("front"); }, [this] { done_.push_back("about"); },
       [this] { helper_.emplace(ui::helperExecutablePath().toStdString()); }}};
};

TEST_F(TrayTest, TheMenuWorksTheInterfaceAndQuitsWithTheDrivesUnmounted) {
  AgentSystem system;
  const TempDir folder;
  const std::string token = system.SignIn();
  const std::string id = system.agent.AddDrive(token, FolderRecord("Work", folder.path()));
  system.agent.Mount(token, id);
  await(channels_.agent().connect());
  gate_.set({ui::BootstrapStage::ready});
  links_.signIn.set(ui::SignInKind::Success);
  links_.readToken = [&] { return QString::fromStdString(token); };
  links_.drives.set(std::vector<ui::TrayDrive>{{"1", "R&D", true}, {"2", "Photos"}});
  links_.recentDrives = [] { return QStringList{"1", "2"}; };
  links_.openInBrowser = [&](const QString& guid) { done_.push_back("browse " + guid); };
  links_.logout = [&] {
    done_.push_back("logout");
    return ui::readyTask();
  };
  Attach();
  Refresh();
  Photograph("signed-in");

  ClickIcon(1);
  EXPECT_TRUE(Did("front"));
  Choose(2);
  EXPECT_TRUE(Did("browse 1"));
  Choose(4);
  EXPECT_TRUE(Did("logout"));
  Choose(5);
  EXPECT_TRUE(Did("about"));
  Choose(6);
  EXPECT_TRUE(Did("quit"));
  EXPECT_EQ(helper_->AwaitExit(), 0);
  system.agent.AwaitState(token, id, 0);
  await(channels_.agent().shutdown());
}

TEST_F(TrayTest, BeforeTheStartIsOverItOnlyOpensAndQuits) {
  Attach();
  Photograph("starting");
  EXPECT_EQ(Process(ui::helperExecutablePath().toStdString()).AwaitExit(), 0);
  Choose(1);
  EXPECT_TRUE(Did("front"));
  Choose(2);
  EXPECT_TRUE(Did("quit"));
}

TEST_F(TrayTest, TheMenuOpensAndStaysOpenThoughTheStatusHasChanged) {
  gate_.set({ui::BootstrapStage::ready});
  Attach();
  Refresh();
  links_.signIn.set(ui::SignInKind::Success);  // No message tells the helper.
  OpenMenu();
  links_.signIn.set(ui::SignInKind::Ready);
  Refresh();
  desktop_.Do("key Down Return");
  EXPECT_TRUE(Did("front"));
}

// The interface doesn't answer while xdotool runs, so the loss of the focus that came with the
// closing is still pending in the helper when the menu is back.
TEST_F(TrayTest, TheMenuStaysOpenThoughItHasJustBeenClosed) {
  Attach();
  OpenMenu();
  const int asked = StatusQuestions();
  CloseMenu();
  desktop_.Do("mousemove 11 5 click 3 sleep 0.5");
  ASSERT_TRUE(RunUntil([&] { return StatusQuestions() > asked && Shows(".*x...$"); }));
  desktop_.Do("key Down Return");
  EXPECT_TRUE(Did("front"));
}

TEST_F(TrayTest, FollowsTheLanguage) {
  gate_.set({ui::BootstrapStage::ready});
  Attach();
  for (const char* language : {"ja", "zh", "ko"}) {
    locale_.set(ui::Locale{language});
    EXPECT_TRUE(RunUntil([&] {
      return ReadFile("/proc/" + std::to_string(helper_->pid()) + "/maps")
                 .find(string_format("languages/Tessara_helper_%s.qm", language)) !=
             std::string::npos;
    }));
  }
  Refresh();
  Photograph("korean");
  EXPECT_EQ(helper_->Stop(SIGTERM), 128 + SIGTERM);
}

TEST_F(TrayTest, AKilledHelperComesBackAfterThreeFailedSends) {
  helper_.emplace(ui::helperExecutablePath().toStdString());
  ASSERT_TRUE(RunUntil([&] { return Shows("2.x2.$"); }));
  Attach();
  helper_.reset();
  for (int i = 0; i < 3; ++i) channel_.showInfoToast("lost");
  ASSERT_TRUE(RunUntil([&] { return helper_.has_value(); }));
  ClickIcon(1);
  EXPECT_TRUE(Did("front"));
  channel_.showCriticalToast("<b>a.txt</b> could not be uploaded.");
  EXPECT_TRUE(RunUntil([&] { return Shows("...x"); }));
}

class NotificationServer : public QDBusVirtualObject {
 public:
  QString introspect(const QString&) const override { return {}; }
  bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
    if (call.member() != "Notify") return bus.send(call.createReply(QStringList("body-markup")));
    const std::string body = call.arguments().value(4).toString().toStdString();
    ui::postToLoop([this, body] { bodies.push_back(body); });
    return bus.send(call.createReply(1u));
  }

  std::vector<std::string> bodies;
};

class NoTrayTest : public TrayTest {
 protected:
  NoTrayTest() : TrayTest(VirtualDesktop::Tray::kWithout) {}
};

TEST_F(NoTrayTest, NoticesAndALowCacheDiskGoToTheDesktopAsPlainText) {
  const TempDir sockets;
  const std::string address = "unix:path=" + sockets / "bus";
  const Process daemon("dbus-daemon", {"--session", "--address=" + address});
  ASSERT_TRUE(
      Eventually([&] { return platform::ConnectToOwnUser(sockets / "bus", {}).get() >= 0; }));
  NotificationServer server;
  QDBusConnection bus = QDBusConnection::connectToBus(address.c_str(), "test");
  ASSERT_TRUE(bus.registerVirtualObject("/org/freedesktop/Notifications", &server) &&
              bus.registerService("org.freedesktop.Notifications"));
  Service service;
  setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
  Attach();
  unsetenv("DBUS_SESSION_BUS_ADDRESS");

  channel_.showCriticalToast("<img src=x>");
  ASSERT_TRUE(RunUntil([&] { return !server.bodies.empty(); }));
  EXPECT_THAT(server.bodies, ElementsAre("&lt;img src=x&gt;"));

  SetSetting("CACHE", "notify_cache_path_size", "1000000", "tsfs.ini");
  const TempDir folder;
  WriteFile(folder / "a", RandomBytes(1 << 20));
  const Drive drive = service.Mount(Drive("Work", folder.path()));
  WriteFile(drive / "b", ReadFile(drive / "a"));
  ASSERT_TRUE(RunUntil([&] { return server.bodies.size() == 2; }));
  EXPECT_THAT(server.bodies[1], HasSubstr("running out of space"));
  QDBusConnection::disconnectFromBus("test");
}

TEST_F(NoTrayTest, WithoutNotificationsEitherItKeepsServing) {
  Attach();
  channel_.showInfoToast("nobody sees this");
  Refresh();
  EXPECT_TRUE(helper_->IsRunning());
}

}  // namespace
}  // namespace test
