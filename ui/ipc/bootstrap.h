// The start-up gate: nothing that needs the agent or the mount service runs before it is `ready`.
#pragma once

#include <QString>
#include <functional>
#include <optional>

#include "ui/state/clock.h"
#include "ui/state/state_holder.h"

namespace ui {

class Channels;

enum class BootstrapStage {
  idle,  // Not started.
  loadingLibrary,
  connectingAgent,
  waitingAgentReady,
  initFs,
  ready,
};

enum class BootstrapFailure {
  libraryNotFound,
  agentUnreachable,
  agentConnectStuck,
  agentNotReady,
  fsInitFailed,
};

const char* nameOf(BootstrapStage stage);
const char* nameOf(BootstrapFailure failure);

struct BootstrapState {
  bool ready() const { return stage == BootstrapStage::ready; }
  QString toString() const;
  bool operator==(const BootstrapState&) const = default;

  BootstrapStage stage = BootstrapStage::idle;
  std::optional<BootstrapFailure> failure;  // With one, this is the last state of its run.
  std::optional<int> agentStatus;           // 0 to 5, while the agent starts.
};

// Who only reads the state takes a const StateHolder<BootstrapState>&.
class Bootstrap : public StateHolder<BootstrapState> {
 public:
  // `probe` runs on a worker and throws when a client library can't be opened; empty: the real one.
  Bootstrap(Channels& channels, Clock& clock, std::function<void()> probe = nullptr);

  // Runs the gate, unless it has been started.
  void start();
  // Gives up the current run and starts anew, with new channels.
  void retry();

 private:
  class Run;

  Channels& channels_;
  Clock& clock_;
  const std::function<void()> probe_;
  std::unique_ptr<QObject> current_run_;  // A run goes on while its object lives.
};

}  // namespace ui
