// Channels for failures that the real agent and service can't be brought to.
#pragma once

#include <functional>
#include <vector>

#include "common/json_of.h"
#include "ui/ffi/agent_channel.h"
#include "ui/ffi/fs_channel.h"

namespace test {

// A reply with that code beside the members of `data`.
inline ui::IpcEnvelope reply(int code, JsonObject data = JsonOf({})) {
  data.Insert("code", code);
  return {"result", "", code, data};
}

class FakeAgentChannel : public ui::AgentChannel {
 public:
  ui::Task<> connect() override { co_await onConnect(); }
  ui::Task<> shutdown() override { return ui::readyTask(); }
  void publish(const JsonObject& event) {
    emit received({QString::fromStdString(event.TextAt("cmd")), event});
  }

  // Both may throw.
  std::function<ui::Task<>()> onConnect = [] { return ui::readyTask(); };
  std::function<ui::Task<ui::IpcEnvelope>(const JsonObject&)> onSend = [](const JsonObject&) {
    return ui::readyTask(reply(0));
  };
  std::vector<JsonObject> sent;

 private:
  ui::Task<ui::IpcEnvelope> exchange(JsonObject command, std::chrono::milliseconds) override {
    sent.push_back(command.Copy());
    co_return co_await onSend(command);
  }
};

class FakeFsChannel : public ui::FsChannel {
 public:
  ui::Task<> init() override { co_await onInit(); }
  ui::Task<> shutdown() override { return ui::readyTask(); }
  void publish(const JsonObject& event) {
    emit received({QString::fromStdString(event.TextAt("cmd")),
                   QString::fromStdString(event.TextAt("data/method")), event});
  }

  std::function<ui::Task<>()> onInit = [] { return ui::readyTask(); };
};

}  // namespace test
