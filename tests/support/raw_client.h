#pragma once

#include <optional>
#include <string>

#include "platform/unique_fd.h"

namespace test {

// A TCP connection to 127.0.0.1, without the product's code. A wait of more than a minute fails the
// test.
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

}  // namespace test
