#include <gmock/gmock.h>

#include "ui/log/tests/log_capture.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/settings/agent_proxy_controller.h"
#include "ui/settings/service_restart.h"
#include "ui/settings/tests/scripted_settings.h"
#include "ui/shell/dialogs.h"
#include "ui/state/tests/manual_clock.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::await;
using test::ScriptedBackend;

class SettingsTest : public testing::Test {
 protected:
  void setCacheSize(int size) {
    settings_.edit([=](AgentSettings& settings) { settings.cacheSize = size; });
  }
  std::vector<long long> writtenSizes() const {
    std::vector<long long> sizes;
    for (const auto& sent : agent_.sent("set_settings"))
      sizes.push_back(sent.NumberAt("data/cache_size"));
    return sizes;
  }
  // The command stays unanswered until the test completes the result.
  Completer<IpcEnvelope> hold(const char* command) {
    const Completer<IpcEnvelope> reply;
    agent_.commands[command] = [reply] { return reply.wait(); };
    return reply;
  }

  test::FreshPrefs prefs_;
  const LogCapture log_{TsLogLevel::message};
  test::ManualClock clock_;
  test::ScriptedSettings agent_{clock_};
  AgentSettingsController& settings_ = agent_.settings;
};

TEST_F(SettingsTest, ReadsLooselyAndWritesThirteenMembers) {
  const JsonObject wire = AgentSettings::fromJson(JsonObject(R"({"cache_size":"12","log_path":"/l",
      "notify_cache_path_size":3.9,"open_explorer":"true","cache_path":5,"sort_by":"n"})"))
                              .toWire();
  EXPECT_EQ(wire.ToText(),
            R"({"auto_update":false,"beta_update":false,"cache_path":"5","cache_size":12,)"
            R"("drive_unlock":false,"fb_file_open_msg":false,"language":"","loglevel":"",)"
            R"("notify_cache_path_size":3,"open_explorer":false,"show_upload_progress":false,)"
            R"("skip_version":"","sort_by":"n"})");
  EXPECT_THROW(await(agent_.repository.mountAtStart()), SettingsIpcException);
  EXPECT_TRUE(agent_.sent("mount_at_start").empty());
}

TEST_F(SettingsTest, EditsWaitForTheGateAndForEachOther) {
  for (int size = 1; size <= 20; ++size) setCacheSize(size);
  clock_.advance(1s);
  EXPECT_TRUE(writtenSizes().empty());
  const auto reply = hold("set_settings");
  agent_.passGate();
  setCacheSize(30);
  clock_.advance(250ms);
  setCacheSize(40);
  const Task<> flushed = settings_.flushNow();
  test::settle();
  EXPECT_THAT(writtenSizes(), testing::ElementsAre(20));
  EXPECT_FALSE(flushed.isReady());

  reply.complete(test::reply(0));
  clock_.advance(1s);
  EXPECT_TRUE(flushed.isReady());
  await(settings_.flushNow());
  EXPECT_THAT(writtenSizes(), testing::ElementsAre(20, 40));
}

TEST_F(SettingsTest, AFailedWriteUndoesAllThatWasNotStored) {
  agent_.passGate();
  const auto reply = hold("set_settings");
  settings_.edit([](AgentSettings& settings) { settings.logLevel = "DEBUG"; });
  clock_.advance(250ms);
  setCacheSize(9);
  reply.complete(test::reply(-1));
  clock_.advance(1s);
  EXPECT_THAT(writtenSizes(), testing::ElementsAre(7));
  EXPECT_EQ(settings_.settings()->cacheSize, 7);
  EXPECT_TRUE(settings_.state().value->saveError);
  EXPECT_EQ(TsLog::level(), TsLogLevel::message);
}

TEST_F(SettingsTest, ASlowReadUndoesNoEdit) {
  agent_.passGate();
  const auto reply = hold("get_settings");
  spawn(settings_.reload());
  setCacheSize(9);
  reply.complete(test::reply(0, JsonObject(R"({"data":{"cache_size":7}})")));
  clock_.advance(1s);
  EXPECT_THAT(writtenSizes(), testing::ElementsAre(9));
}

TEST_F(SettingsTest, AReadThatCameTooEarlyIsMadeAgain) {
  const auto usual = agent_.commands["get_settings"];
  const auto slow_reply = hold("get_settings");
  AgentSettingsController slow(agent_.repository, agent_.gate, clock_);
  agent_.commands["get_settings"] = ScriptedBackend::unreachable;
  AgentSettingsController early(agent_.repository, agent_.gate, clock_);
  EXPECT_THROW(await(early.loaded()), SettingsIpcException);

  agent_.commands["get_settings"] = usual;
  agent_.passGate();
  slow_reply.complete(test::reply(-1));
  test::settle();
  EXPECT_TRUE(await(early.loaded()).autoUpdate);
  EXPECT_TRUE(await(slow.loaded()).autoUpdate);
}

TEST_F(SettingsTest, EachProxySettingHasItsRoute) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"use_system_proxy":true,"type":3,"address":"p","port":1})", "environment"},
      {R"({"use_system_proxy":"true","type":2,"address":"p","port":1})", "direct"},
      {R"({"type":3,"address":"","port":8})", "direct"},
      {R"({"type":3,"address":"p","port":65544})", "direct"},
      {R"({"type":3,"address":"p","port":"8","user":"u","password":"old"})",
       "proxy http=p:8 https=p:8 bypass=0 인증=있음"},
      {R"({"type":1,"address":"[::2]","port":8,"user":"u","password_set":false})",
       "socks5 [::2]:8 인증=없음"}};
  for (const auto& [json, route] : cases) {
    await(agent_.proxy.apply(AgentProxySettings::fromJson(JsonObject(json))));
    EXPECT_EQ(agent_.route.state().toString(), route) << json;
  }
}

TEST_F(SettingsTest, TheLastProxySettingWinsOverASlowerOne) {
  const Completer<std::optional<SystemProxy>> system;
  AppProxy proxy(agent_.route, [system] { return system.wait(); });
  spawn(proxy.apply({.useSystemProxy = true}));
  spawn(proxy.apply({}));
  system.complete(SystemProxy{"p:8"});
  test::settle();
  EXPECT_EQ(agent_.route.state(), AppProxyRoute::direct());
}

TEST_F(SettingsTest, AnOlderAgentGetsItsPasswordBackUntilThatIsCleared) {
  agent_.commands["get_proxy_settings"] = ScriptedBackend::code(
      0, R"({"data":{"type":1,"address":"p","port":8,"user":"u","password":"old"}})");
  AgentProxyController controller(agent_.repository, clock_);
  await(controller.loaded());
  const auto write = [&](const AgentProxyController::Change& change) {
    controller.draft(change);
    await(controller.flushNow());
    return agent_.sent("set_proxy_settings").back();
  };
  EXPECT_EQ(write([](auto& proxy) { proxy.port = 9; }).TextAt("data/password"), "old");
  write([](auto& proxy) { proxy.password = "new"; });
  EXPECT_EQ(agent_.proxy.passwordStore.read(), "new");
  EXPECT_FALSE(controller.state().value->toString().contains("new"));
  EXPECT_EQ(write([](auto& proxy) { proxy.password = ""; }).TextAt("data/password"), "new");
  EXPECT_TRUE(write([](auto& proxy) { proxy.clearPassword = true; }).BoolAt("data/password_clear"));
  EXPECT_EQ(controller.settings()->legacyPassword, "");
  EXPECT_FALSE(agent_.proxy.passwordStore.read());
  EXPECT_EQ(agent_.route.state().toString(), "socks5 p:9 인증=없음");
}

TEST_F(SettingsTest, ARestartReconnectsOnlyAfterItHasWorked) {
  Dialogs dialogs;
  bool confirmed = false;
  Completer<KillServicesResult> killed;
  QStringList steps;
  ServiceRestart restart({clock_, dialogs, [&] { return readyTask(confirmed); },
                          [&] { steps << "reconnect"; },
                          [&](QString name) { return steps << "kill " + name, killed.wait(); }});
  const auto run = [&] {
    return restart.runServiceRestartFlow(&restart, [&] { return steps << "save", readyTask(); });
  };
  EXPECT_FALSE(await(run()));
  EXPECT_TRUE(steps.empty());

  confirmed = true;
  auto hanging = run();
  clock_.advance(39s);
  dialogs.dismissAll();
  EXPECT_TRUE(dialogs.top());
  clock_.advance(1s);
  EXPECT_EQ(await(std::move(hanging)), KillServicesResult::failed);
  killed.complete(KillServicesResult::ok);
  EXPECT_EQ(await(run()), KillServicesResult::ok);
  EXPECT_EQ(steps.join(','), "save,kill Tessara3,save,kill Tessara3,reconnect");

  killed = {};
  killed.fail(std::make_exception_ptr(std::runtime_error("no ps")));
  EXPECT_THROW(await(run()), std::runtime_error);
  EXPECT_FALSE(dialogs.top());
}

}  // namespace
}  // namespace ui
