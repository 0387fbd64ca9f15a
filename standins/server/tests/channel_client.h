#pragma once

#include <string>

#include "tests/support/raw_client.h"

namespace test {

// Listens on a push channel. It shares no code with the server, or with the product's own client.
class ChannelClient {
 public:
  enum class Wire { kLines, kWebSocket };

  ChannelClient(int port, const std::string& channel, Wire wire);

  bool opened() const { return opened_; }
  // The next message; "closed" when there is none to come, "pong" for a pong.
  std::string Next();
  // A short web-socket frame.
  void SendFrame(int opcode, const std::string& payload);
  RawClient& raw() { return client_; }

 private:
  RawClient client_;
  const Wire wire_;
  bool opened_ = false;
};

}  // namespace test
