// Clients that share no code with the server, or with the product's own.
#pragma once

#include <optional>
#include <string>

#include "platform/unique_fd.h"

namespace test {

// A TCP connection to 127.0.0.1. A wait of more than a minute fails the test.
class RawClient {
 public:
  explicit RawClient(int port);

  void Send(const std::string& bytes);  // Whether they are taken is not its concern.
  // Nothing when the server closes first. The first is without its `end`.
  std::optional<std::string> ReadUntil(const std::string& end);
  std::optional<std::string> Read(size_t size);
  std::string ReadToEnd();

 private:
  bool Receive();

  platform::UniqueFd socket_;
  std::string received_;
};

// Listens on a push channel.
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
