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
  void StartTray() {
    tray_.emplace(helperTraySocketName(), [this](const QString& op, const JsonObject& message) {
      heard_.push_back(op.toStdString() + " " + message.TextAt("msg"));
      return std::nullopt;
    });
  }
  void Attach() {
    channel_.attach([this] { done_.push_back("quit"); });
    ASSERT_TRUE(RunUntil([&] { return starts_ > 0 || log_.Has("spawn 생략"); }));
  }
  // All messages since the last call.
  std::vector<std::string> Heard() {
    channel_.showInfoToast("end");
    EXPECT_TRUE(RunUntil([&] { return !heard_.empty() && heard_.back().ends_with(" end"); }));
    if (!heard_.empty()) heard_.pop_back();
    return std::exchange(heard_, {});
  }
  static void Tell(const JsonObject& message) {
    HelperConnection(helperUiSocketName()).write(message);
  }
  // The server has then also handled all that was told before.
  static std::string Status() {
    return test::Await(RunOnWorker([] {
      const HelperConnection interface(helperUiSocketName());
      interface.write(JsonOf({{"op", "get_status_ts"}}));
      return interface.read().toStdString();
    }));
  }
  void FailSends(int count) {
    const int expected = log_.Count("헬퍼 전송 실패") + count;
    for (int i = 0; i < count; ++i) channel_.showCriticalToast("lost");
    ASSERT_TRUE(RunUntil([&] { return log_.Count("헬퍼 전송 실패") == expected; }));
  }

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
  gate_.Set({BootstrapStage::waitingAgentReady, std::nullopt, 2});
  Attach();
  ASSERT_TRUE(RunUntil([&] { return log_.Has("헬퍼 전송 실패"); }));
  StartTray();
  EXPECT_FALSE(JsonObject(Status()).BoolAt("is_init"));
  Status();
  EXPECT_THAT(Heard(), ElementsAre("set_tooltip_tray Tessara - Preparing the SDK…"));

  gate_.Set({BootstrapStage::waitingAgentReady, std::nullopt, 0});
  gate_.Set({BootstrapStage::waitingAgentReady, std::nullopt, 1});
  gate_.Set({BootstrapStage::initFs});
  gate_.Set({BootstrapStage::ready});
  EXPECT_THAT(Heard(), ElementsAre("set_tooltip_tray Tessara - Starting the service…",
                                   "set_tooltip_tray Tessara - Connecting to the Tessara agent…",
                                   "set_tooltip_tray Tessara"));
}

TEST_F(HelperChannelTest, AHelperThatRunsIsToldEachLanguage) {
  StartTray();
  Attach();
  EXPECT_EQ(starts_, 0);
  EXPECT_THAT(Heard(), ElementsAre("change_language_helper "));
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"ko", "66", "114"}, {"de", "31", "225"}};  // It speaks no German: then English.
  for (const auto& [language, number, country] : cases) {
    locale_.Set(Locale{language});
    EXPECT_THAT(Heard(), ElementsAre("change_language_helper "));
    EXPECT_EQ(readUiPref("settings.locale"), number);
    EXPECT_EQ(readUiPref("settings.country"), country);
  }
  EXPECT_EQ(channel_.texts().localeName(), "de");
}

TEST_F(HelperChannelTest, OffersEachRecentDrivesNameOnce) {
  links_.recent_drives = [] { return QStringList{"B", "gone", "a", "c"}; };
  links_.open_in_browser = [&](const QString& guid) { done_.push_back(guid); };
  links_.drives.Set(Drives{{"a", "Work"}, {"b", "Work"}, {"c", "Home"}});
  links_.sign_in.Set(SignInKind::AwaitingTfa);
  gate_.Set({BootstrapStage::ready});
  Attach();
  EXPECT_EQ(Status(), R"({"fb_count":0,"fb_list":[],"is_init":true,)"
                      R"("op":"response_get_status_ts","user_status":1})");
  links_.sign_in.Set(SignInKind::Success);
  EXPECT_EQ(JsonObject(Status())["fb_list"].ToText(),
            R"([{"fb_title":"Work"},{"fb_title":"Home"}])");
  for (const char* title : {"", "Work", "Unknown"}) {
    Tell(JsonOf({{"op", "fb_open"}, {"fb_title", title}}));
  }
  Status();
  EXPECT_THAT(done_, ElementsAre("B", "front", "front"));
}

TEST_F(HelperChannelTest, TellsWhenTheLastDriveIsUnmounted) {
  Attach();
  StartTray();
  links_.sign_in.Set(SignInKind::Success);
  links_.drives.Set(Drives{{"a", "A", true}, {"b", "B", true}});
  links_.drives.Set(std::nullopt);
  EXPECT_THAT(Heard(), ElementsAre());
  links_.drives.Set(Drives{{"a", "A"}});
  links_.drives.Set(Drives{});
  EXPECT_THAT(Heard(), ElementsAre("ts_set_tray connected"));
}

TEST_F(HelperChannelTest, CarriesOutTheMenu) {
  links_.check_version_again = [&] { done_.push_back("check"); };
  links_.read_token = [] { return "t"; };
  links_.logout = [&] {
    done_.push_back("logout");
    return Ready();
  };
  Attach();
  for (const char* op : {"logout", "login", "checkupdate", "unknown", "quit"}) {
    Tell(JsonOf({{"op", op}}));
  }
  Status();
  EXPECT_THAT(std::exchange(done_, {}), ElementsAre("front", "about", "check", "front", "quit"));
  EXPECT_TRUE(agent_.sent.empty());

  links_.sign_in.Set(SignInKind::Success);
  agent_.on_send = [](const JsonObject&) -> Task<IpcEnvelope> {
    throw AgentChannelException("no");
  };
  for (const char* op : {"logout", "quit"}) Tell(JsonOf({{"op", op}}));
  Status();
  EXPECT_THAT(done_, ElementsAre("logout", "quit"));
  EXPECT_EQ(agent_.sent.at(0).TextAt("cmd"), "quit_ui");
}

TEST_F(HelperChannelTest, ADeadHelperIsStartedAgainWithinLimits) {
  Attach();
  clock_.Advance(60s);
  FailSends(2);
  StartTray();
  Heard();
  tray_.reset();
  FailSends(2);
  EXPECT_FALSE(log_.Has("재실행"));
  FailSends(1);
  for (int starts = 2; starts <= 4; ++starts) {
    ASSERT_TRUE(RunUntil([&] { return starts_ == starts; }));
    clock_.Advance(59s);
    FailSends(3);
    EXPECT_EQ(log_.Count("헬퍼 재실행 시도"), starts - 1);
    clock_.Advance(1s);
    FailSends(3);
  }
  EXPECT_TRUE(log_.Has("상한(3회)"));
  EXPECT_EQ(log_.Count("헬퍼 재실행 시도"), 3);
}

TEST_F(HelperChannelTest, AKilledHelperIsMissedAlsoWhileThereIsNothingToTellIt) {
  Attach();
  StartTray();
  clock_.Advance(60s);
  ASSERT_TRUE(RunUntil([&] { return log_.Has("헬퍼가 응답한다"); }));
  tray_.reset();
  clock_.Advance(20s);
  EXPECT_TRUE(RunUntil([&] { return starts_ == 2; }));
}

TEST_F(HelperChannelTest, StaysSilentWhenAnotherInterfaceHasTheSocket) {
  const HelperServerHandle other(helperUiSocketName(), nullptr);
  channel_.attach(nullptr);
  gate_.Set({BootstrapStage::ready});
  channel_.showInfoToast("a");
  test::Settle();
  EXPECT_FALSE(channel_.isActive());
  EXPECT_FALSE(log_.Has("send op=") || readUiPref("settings.locale"));
}

}  // namespace
}  // namespace ui
