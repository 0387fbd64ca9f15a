// Channel A: commands to the agent, and its events. Event loop only.
//
//   const JsonObject request = JsonOf({{"cmd", "get_drives_list"}, {"owner", token}});
//   const IpcEnvelope reply = co_await agent.send(request);
//   QObject::connect(&agent, &AgentChannel::received, this, [](const AgentEvent& event) { ... });
#pragma once

#include <QObject>
#include <memory>

#include "ui/ffi/channel_support.h"
#include "ui/ffi/ipc_envelope.h"
#include "ui/state/task.h"

namespace ui {

struct AgentEvent {
  QString cmd;  // Never empty.
  JsonObject raw;
};

class AgentChannelException : public ChannelException {
 public:
  explicit AgentChannelException(QString message, std::optional<int> rc = std::nullopt)
      : ChannelException("AgentChannelException", std::move(message), rc) {}
};

class AgentChannel : public QObject {
  Q_OBJECT

 public:
  static constexpr std::chrono::milliseconds kDefaultTimeout = std::chrono::seconds(180);

  // Throws AgentChannelException, and may then be called again. The start-up gate calls it.
  virtual Task<> connect() = 0;

  // Commands may overlap. Throws AgentChannelException when the channel is not connected or no
  // reply comes in time, and IpcEnvelopeFormatException. A code other than 0 is no error here.
  Task<IpcEnvelope> send(JsonObject command, std::chrono::milliseconds timeout = kDefaultTimeout) {
    return exchange(std::move(command), timeout);
  }

  // For good: no event comes after the call. A second call does nothing.
  virtual Task<> shutdown() = 0;

 signals:
  void received(const ui::AgentEvent& event);

 private:
  virtual Task<IpcEnvelope> exchange(JsonObject command, std::chrono::milliseconds timeout) = 0;
};

// The channel through libtsagentdll. A flow that is under way keeps it alive.
std::shared_ptr<AgentChannel> newFfiAgentChannel();

}  // namespace ui
