#include "connectors/tests/fake/push_server.h"

namespace fake {

void PushServer::Send(const std::string& channel, const std::string& message) {
  const std::lock_guard lock(mutex_);
  for (const auto& [name, socket] : listeners_) {
    if (name == channel) WriteAll(socket, message + "\n");
  }
}

size_t PushServer::Listeners(const std::string& channel) const {
  const std::lock_guard lock(mutex_);
  return listeners_.count(channel);
}

void PushServer::Refuse(bool refuse) {
  const std::lock_guard lock(mutex_);
  refuse_ = refuse;
}

void PushServer::Serve(int socket) {
  std::string line;
  if (!ReadLine(socket, line)) return;
  std::unique_lock lock(mutex_);
  if (refuse_) return;
  const auto listener = listeners_.emplace(line, socket);
  WriteAll(socket, "ok\n");
  lock.unlock();
  while (ReadLine(socket, line)) {
  }
  lock.lock();
  listeners_.erase(listener);
}

}  // namespace fake
