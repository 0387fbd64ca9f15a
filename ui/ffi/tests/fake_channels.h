// Channels for failures that the real agent and service can't be brought to.
#pragma once

#include <functional>
#include <vector>

#include "common/json_of.h"
#include "ui/ffi/agent_channel.h"
#include "ui/ffi/fs_channel.h"

namespace test {

// A reply with that code beside the members of `data`.
inline ui::IpcEnvelope Reply(int code, JsonObject data = JsonOf({})) {
  data.Insert("code", code);
  return {"result", "", code, data};
}

class FakeAgentChannel : public ui::AgentChannel {
 public:
  ui::Task<> connect() override { co_await on_connect(); }
  ui::Task<> shutdown() override { return ui::Ready(); }
  void Publish(const JsonObject& event) {
    emit received({QString::fromStdString(event.TextAt("cmd")), event});
  }

  // Both may throw.
  std::function<ui::Task<>()> on_connect = [] { return ui::Ready(); };
  std::function<ui::Task<ui::IpcEnvelope>(const JsonObject&)> on_send = [](const JsonObject&) {
    return ui::Ready(Reply(0));
  };
  std::vector<JsonObject> sent;

 private:
  ui::Task<ui::IpcEnvelope> Send(JsonObject command, std::chrono::milliseconds) override {
    sent.push_back(command.Copy());
    co_return co_await on_send(command);
  }
};

class FakeFsChannel : public ui::FsChannel {
 public:
  ui::Task<> init() override { co_await on_init(); }
  ui::Task<> shutdown() override { return ui::Ready(); }
  void Publish(const JsonObject& event) {
    emit received({QString::fromStdString(event.TextAt("cmd")),
                   QString::fromStdString(event.TextAt("data/method")), event});
  }

  std::function<ui::Task<>()> on_init = [] { return ui::Ready(); };
};

}  // namespace test
