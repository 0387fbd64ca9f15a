#pragma once

#include <memory>
#include <string>

#include "connectors/tests/fake/socket_server.h"

struct ssl_ctx_st;

namespace fake {

// An HTTPS proxy that leads every host name to one fake, for clients whose addresses cannot be
// changed. Its certificate is self-signed, so the client must not check it.
class AnyHost {
 public:
  explicit AnyHost(int fake_port);

  std::string url() const { return "http://127.0.0.1:" + std::to_string(server_.port()); }

 private:
  void Serve(int client);

  const int fake_port_;
  const std::shared_ptr<ssl_ctx_st> tls_;
  SocketServer server_{[this](int socket) { Serve(socket); }};
};

}  // namespace fake
