#include "tests/support/raw_client.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace test {

RawClient::RawClient(int port) : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  const timeval patience{.tv_sec = 60};
  setsockopt(socket_.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  setsockopt(socket_.get(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
  const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
  EXPECT_EQ(connect(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
}

void RawClient::Send(const std::string& bytes) {
  send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
}

bool RawClient::Receive() {
  char bytes[4096];
  const ssize_t count = recv(socket_.get(), bytes, sizeof bytes, 0);
  EXPECT_FALSE(count < 0 && errno == EAGAIN) << "the server neither speaks nor closes";
  if (count > 0) received_.append(bytes, count);
  return count > 0;
}

std::optional<std::string> RawClient::ReadUntil(const std::string& end) {
  while (received_.find(end) == std::string::npos) {
    if (!Receive()) return std::nullopt;
  }
  const std::optional<std::string> text = Read(received_.find(end));
  Read(end.size());
  return text;
}

std::optional<std::string> RawClient::Read(size_t size) {
  while (received_.size() < size) {
    if (!Receive()) return std::nullopt;
  }
  const std::string bytes = received_.substr(0, size);
  received_.erase(0, size);
  return bytes;
}

std::string RawClient::ReadToEnd() {
  while (Receive()) {
  }
  return *Read(received_.size());
}

}  // namespace test
