// The test stands where the tray helper would, on the real sockets.
#include "ui/helper/helper_channel.h"

#include <gmock/gmock.h>

#include "ui/ffi/tests/fake_channels.h"
#include "ui/log/tests/log_capture.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::RunUntil;
using testing::ElementsAre;
using Drives = std::vector<TrayDrive>;

class HelperChannelTest : public testing::Test {
 protected:
  void startTray() {
    tray_.emplace(helperTraySocketName(), [this](const QString& op, const JsonObject& message) {
      heard_.push_back(op.toStdString() + " " + message.TextAt("msg"));
      return std::nullopt;
    });
  }
  void attach() {
    channel_.attach([this] { done_.push_back("quit"); });
    ASSERT_TRUE(RunUntil([&] { return starts_ > 0 || log_.has("spawn 생략"); }));
  }
  // All messages since the last call.
  std::vector<std::string> heard() {
    channel_.showInfoToast("end");
    EXPECT_TRUE(RunUntil([&] { return !heard_.empty() && heard_.back().ends_with(" end"); }));
    if (!heard_.empty()) heard_.pop_back();
    return std::exchange(heard_, {});
  }
  static void tell(const JsonObject& message) {
    HelperConnection(helperUiSocketName()).write(message);
  }
  // The server has then also handled all that was told before.
  static std::string status() {
    return test::await(runOnWorker([] {
      const HelperConnection interface(helperUiSocketName());
      interface.write(JsonOf({{"op", "get_status_ts"}}));
      return interface.read().toStdString();
    }));
  }
  void failSends(int count) {
    const int expected = log_.count("헬퍼 전송 실패") + count;
    for (int i = 0; i < count; ++i) channel_.showCriticalToast("lost");
    ASSERT_TRUE(RunUntil([&] { return log_.count("헬퍼 전송 실패") == expected; }));
  }

  // First of all, as the sockets are named after it: a message that an earlier test's channel is
  // still sending must not come here.
  const bool has_own_sockets_ =
      qputenv("USER", testing::UnitTest::GetInstance()->current_test_info()->name());
  const test::FreshPrefs prefs_;
  const LogCapture log_;
  test::ManualClock clock_;
  test::FakeAgentChannel agent_;
  Value<BootstrapState> gate_;
  Value<std::optional<Locale>> locale_{Locale{"en"}};
  AppLinks links_;
  std::vector<QString> done_;
  int starts_ = 0;
  std::vector<std::string> heard_;
  std::optional<HelperServerHandle> tray_;
  HelperChannel channel_{{"Tessara", clock_, agent_, gate_, locale_, links_,
                          [this] { done_.push_back("front"); },
                          [this] { done_.push_back("about"); }, [this] { ++starts_; }}};
};

TEST_F(HelperChannelTest, TheTooltipFollowsTheGateAndANewHelperGetsItOnce) {
  gate_.set({BootstrapStage::waitingAgentReady, std::nullopt, 2});
  attach();
  ASSERT_TRUE(RunUntil([&] { return log_.has("헬퍼 전송 실패"); }));
  startTray();
  EXPECT_FALSE(JsonObject(status()).BoolAt("is_init"));
  status();
  EXPECT_THAT(heard(), ElementsAre("set_tooltip_tray Tessara - Preparing the SDK…"));

  gate_.set({BootstrapStage::waitingAgentReady, std::nullopt, 0});
  gate_.set({BootstrapStage::waitingAgentReady, std::nullopt, 1});
  gate_.set({BootstrapStage::initFs});
  gate_.set({BootstrapStage::ready});
  EXPECT_THAT(heard(), ElementsAre("set_tooltip_tray Tessara - Starting the service…",
                                   "set_tooltip_tray Tessara - Connecting to the Tessara agent…",
                                   "set_tooltip_tray Tessara"));
}

TEST_F(HelperChannelTest, AHelperThatRunsIsToldEachLanguage) {
  startTray();
  attach();
  EXPECT_EQ(starts_, 0);
  EXPECT_THAT(heard(), ElementsAre("change_language_helper "));
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"ko", "66", "114"}, {"de", "31", "225"}};  // It speaks no German: then English.
  for (const auto& [language, number, country] : cases) {
    locale_.set(Locale{language});
    EXPECT_THAT(heard(), ElementsAre("change_language_helper "));
    EXPECT_EQ(readUiPref("settings.locale"), number);
    EXPECT_EQ(readUiPref("settings.country"), country);
  }
  EXPECT_EQ(channel_.texts().localeName(), "de");
}

TEST_F(HelperChannelTest, OffersEachRecentDrivesNameOnce) {
  links_.recentDrives = [] { return QStringList{"B", "gone", "a", "c"}; };
  links_.openInBrowser = [&](const QString& guid) { done_.push_back(guid); };
  links_.drives.set(Drives{{"a", "Work"}, {"b", "Work"}, {"c", "Home"}});
  links_.signIn.set(SignInKind::AwaitingTfa);
  gate_.set({BootstrapStage::ready});
  attach();
  EXPECT_EQ(status(), R"({"fb_count":0,"fb_list":[],"is_init":true,)"
                      R"("op":"response_get_status_ts","user_status":1})");
  links_.signIn.set(SignInKind::Success);
  EXPECT_EQ(JsonObject(status())["fb_list"].ToText(),
            R"([{"fb_title":"Work"},{"fb_title":"Home"}])");
  for (const char* title : {"", "Work", "Unknown"}) {
    tell(JsonOf({{"op", "fb_open"}, {"fb_title", title}}));
  }
  status();
  EXPECT_THAT(done_, ElementsAre("B", "front", "front"));
}

TEST_F(HelperChannelTest, TellsWhenTheLastDriveIsUnmounted) {
  attach();
  startTray();
  links_.signIn.set(SignInKind::Success);
  links_.drives.set(Drives{{"a", "A", true}, {"b", "B", true}});
  links_.drives.set(std::nullopt);
  EXPECT_THAT(heard(), ElementsAre());
  links_.drives.set(Drives{{"a", "A"}});
  links_.drives.set(Drives{});
  EXPECT_THAT(heard(), ElementsAre("ts_set_tray connected"));
}

TEST_F(HelperChannelTest, CarriesOutTheMenu) {
  links_.checkVersionAgain = [&] { done_.push_back("check"); };
  links_.readToken = [] { return "t"; };
  links_.logout = [&] {
    done_.push_back("logout");
    return readyTask();
  };
  attach();
  for (const char* op : {"logout", "login", "checkupdate", "unknown", "quit"}) {
    tell(JsonOf({{"op", op}}));
  }
  status();
  EXPECT_THAT(std::exchange(done_, {}), ElementsAre("front", "about", "check", "front", "quit"));
  EXPECT_TRUE(agent_.sent.empty());

  links_.signIn.set(SignInKind::Success);
  agent_.onSend = [](const JsonObject&) -> Task<IpcEnvelope> { throw AgentChannelException("no"); };
  for (const char* op : {"logout", "quit"}) tell(JsonOf({{"op", op}}));
  status();
  EXPECT_THAT(done_, ElementsAre("logout", "quit"));
  EXPECT_EQ(agent_.sent.at(0).TextAt("cmd"), "quit_ui");
}

TEST_F(HelperChannelTest, ADeadHelperIsStartedAgainWithinLimits) {
  attach();
  clock_.advance(60s);
  failSends(2);
  startTray();
  heard();
  tray_.reset();
  failSends(2);
  EXPECT_FALSE(log_.has("재실행"));
  failSends(1);
  for (int starts = 2; starts <= 4; ++starts) {
    ASSERT_TRUE(RunUntil([&] { return starts_ == starts; }));
    clock_.advance(59s);
    failSends(3);
    EXPECT_EQ(log_.count("헬퍼 재실행 시도"), starts - 1);
    clock_.advance(1s);
    failSends(3);
  }
  EXPECT_TRUE(log_.has("상한(3회)"));
  EXPECT_EQ(log_.count("헬퍼 재실행 시도"), 3);
}

TEST_F(HelperChannelTest, AKilledHelperIsMissedAlsoWhileThereIsNothingToTellIt) {
  attach();
  startTray();
  clock_.advance(60s);
  ASSERT_TRUE(RunUntil([&] { return log_.has("헬퍼가 응답한다"); }));
  tray_.reset();
  clock_.advance(20s);
  EXPECT_TRUE(RunUntil([&] { return starts_ == 2; }));
}

TEST_F(HelperChannelTest, StaysSilentWhenAnotherInterfaceHasTheSocket) {
  const HelperServerHandle other(helperUiSocketName(), nullptr);
  channel_.attach(nullptr);
  gate_.set({BootstrapStage::ready});
  channel_.showInfoToast("a");
  test::settle();
  EXPECT_FALSE(channel_.isActive());
  EXPECT_FALSE(log_.has("send op=") || readUiPref("settings.locale"));
}

}  // namespace
}  // namespace ui
