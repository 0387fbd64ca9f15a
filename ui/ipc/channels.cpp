#include "ui/ipc/channels.h"

namespace ui {

class Channels::CurrentAgent final : public AgentChannel {
 public:
  Task<> connect() override { return channel->connect(); }
  Task<> shutdown() override { return channel->shutdown(); }

  std::shared_ptr<AgentChannel> channel;

 private:
  Task<IpcEnvelope> exchange(JsonObject command, std::chrono::milliseconds timeout) override {
    return channel->send(std::move(command), timeout);
  }
};

class Channels::CurrentFs final : public FsChannel {
 public:
  Task<> init() override { return channel->init(); }
  Task<> shutdown() override { return channel->shutdown(); }

  std::shared_ptr<FsChannel> channel;
};

Channels::Channels(AgentMaker make_agent, FsMaker make_fs)
    : make_agent_(std::move(make_agent)),
      make_fs_(std::move(make_fs)),
      agent_(std::make_unique<CurrentAgent>()),
      fs_(std::make_unique<CurrentFs>()) {
  make();
}

Channels::~Channels() { shutDown(); }

AgentChannel& Channels::agent() const { return *agent_; }

FsChannel& Channels::fs() const { return *fs_; }

void Channels::renew() {
  shutDown();
  make();
  emit renewed();
}

void Channels::make() {
  agent_->channel = make_agent_();
  fs_->channel = make_fs_();
  connect(agent_->channel.get(), &AgentChannel::received, agent_.get(), &AgentChannel::received);
  connect(fs_->channel.get(), &FsChannel::received, fs_.get(), &FsChannel::received);
}

void Channels::shutDown() {
  spawn(agent_->shutdown());
  spawn(fs_->shutdown());
}

}  // namespace ui
