// An agent and an account server that answer what a test says, for the failures that the real ones
// can't be brought to.
#pragma once

#include <map>

#include "ui/auth/auth_controller.h"
#include "ui/ffi/tests/fake_channels.h"
#include "ui/ipc/channels.h"
#include "ui/state/tests/loop.h"

namespace test {

class ScriptedSocket : public ui::AppWebSocket {
 public:
  ui::Task<std::optional<QString>> next() override { return next_.wait(); }
  void close() override {
    closed = true;
    send(std::nullopt);
  }
  // Nothing ends it.
  void send(std::optional<QString> message) {
    std::exchange(next_, {}).complete(std::move(message));
  }

  bool closed = false;

 private:
  ui::Completer<std::optional<QString>> next_;
};

struct ScriptedBackend {
  using AgentAnswer = std::function<ui::Task<ui::IpcEnvelope>()>;

  static AgentAnswer code(int code, const std::string& data = "{}") {
    return [=] { return ui::readyTask(reply(code, JsonObject(data))); };
  }
  static ui::Task<ui::IpcEnvelope> unreachable() {
    co_await ui::readyTask();
    throw ui::AgentChannelException("down");
  }
  static ui::HttpResponse ok(const std::string& body) { return {200, body, ""}; }

  explicit ScriptedBackend(ui::Clock& clock) : clock(clock) {
    agent->onSend = [this](const JsonObject& request) {
      const auto known = commands.find(request.TextAt("cmd"));
      return known == commands.end() ? ui::readyTask(reply(0)) : known->second();
    };
  }

  void passGate() {
    gate.start();
    if (!RunUntil([&] { return gate.state().ready(); })) throw std::runtime_error("No gate.");
    settle();
  }

  std::vector<JsonObject> sent(const std::string& command) const {
    std::vector<JsonObject> found = agent->sent;
    std::erase_if(found, [&](const JsonObject& sent) { return sent.TextAt("cmd") != command; });
    return found;
  }

  ui::AppRequestClient client() {
    return {[this](ui::HttpRequest request) { return serve(std::move(request)); }};
  }

  ui::AuthController::Needs authNeeds() {
    const ui::AuthApi api("https://api.test", client());
    const auto connect = [this](QUrl) {
      socket = std::make_shared<ScriptedSocket>();
      return ui::readyTask(std::shared_ptr<ui::AppWebSocket>(socket));
    };
    const ui::Flavor flavor{.ssoServer = "https://sso.test", .pushServer = "wss://push.test"};
    return {clock,
            channels.agent(),
            gate,
            account,
            api,
            ui::PushSocialLogin(api, flavor, connect, clock),
            flavor.ssoServer,
            [this] { return legacy; }};
  }

  ui::Clock& clock;
  std::map<std::string, AgentAnswer> commands = {
      {"get_agent_status", code(6)},
      {"get_device_id", code(0, R"({"data":{"guid":"desk"}})")},
      {"get_settings", code(0, R"({"data":{"auto_update":true,"cache_size":7}})")}};
  // By the end of the path. Status 0, or no entry, is no answer.
  std::map<QString, ui::HttpResponse> pages = {
      {"login/", ok(R"({"code":0,"token":"T"})")},
      {"products/", {200, "", "X-Orvel-Session-Key: S\r\n"}},
      {"push_channel/", ok(R"({"channel_id":"c","channel_lookup_key":"k"})")}};
  std::vector<ui::HttpRequest> requests;
  std::shared_ptr<ScriptedSocket> socket;
  std::optional<ui::LegacyCredentials> legacy;

  const std::shared_ptr<FakeAgentChannel> agent = std::make_shared<FakeAgentChannel>();
  ui::Channels channels{[this] { return agent; }, [] { return std::make_shared<FakeFsChannel>(); }};
  ui::Bootstrap gate{channels, clock, [] {}};
  ui::Account account;

 private:
  ui::Task<ui::HttpResponse> serve(ui::HttpRequest request) {
    requests.push_back(request);
    ui::HttpResponse response;
    for (const auto& [end, page] : pages) {
      if (request.url.section('?', 0, 0).endsWith(end)) response = page;
    }
    if (response.status == 0) throw ui::HttpException(ui::HttpFailure::receiveTimeout, nullptr);
    if (response.status >= 300) throw ui::HttpException(response);
    co_return response;
  }
};

}  // namespace test
