#pragma once

#include <map>
#include <mutex>
#include <string>

#include "connectors/tests/fake/socket_server.h"

namespace fake {

// The other end of platform/push.h. Thread-safe.
class PushServer {
 public:
  // What a client's GetPushServer must answer.
  std::string url() const { return "tcp://127.0.0.1:" + std::to_string(server_.port()); }

  // To everybody who listens on the channel now; nothing is kept for later.
  void Send(const std::string& channel, const std::string& message);
  size_t Listeners(const std::string& channel) const;
  void DropConnections() { server_.DropConnections(); }
  // While set, new connections are closed before the channel opens.
  void Refuse(bool refuse);

 private:
  void Serve(int socket);

  mutable std::mutex mutex_;
  std::multimap<std::string, int> listeners_;
  bool refuse_ = false;
  SocketServer server_{[this](int socket) { Serve(socket); }};
};

}  // namespace fake
