#pragma once

#include <functional>
#include <memory>

#include "ui/ffi/agent_channel.h"
#include "ui/ffi/fs_channel.h"

namespace ui {

// The process's two channels. A channel that was shut down is never used again, so a retry makes
// new ones; `agent()` and `fs()` stay the same objects and stand for whichever are current, so that
// their users connect to them once. Event loop only.
class Channels : public QObject {
  Q_OBJECT

 public:
  using AgentMaker = std::function<std::shared_ptr<AgentChannel>()>;
  using FsMaker = std::function<std::shared_ptr<FsChannel>()>;

  explicit Channels(AgentMaker make_agent = newFfiAgentChannel, FsMaker make_fs = newFfiFsChannel);
  ~Channels() override;  // Starts their shutdown.

  AgentChannel& agent() const;
  FsChannel& fs() const;

  // Shuts both down and makes new ones, which are not connected yet.
  void renew();

 signals:
  // What was known from the old channels' events may be out of date.
  void renewed();

 private:
  class CurrentAgent;
  class CurrentFs;

  void make();
  void shutDown();

  const AgentMaker make_agent_;
  const FsMaker make_fs_;
  const std::unique_ptr<CurrentAgent> agent_;
  const std::unique_ptr<CurrentFs> fs_;
};

}  // namespace ui
