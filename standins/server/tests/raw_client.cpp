#include "standins/server/tests/raw_client.h"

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

ChannelClient::ChannelClient(int port, const std::string& channel, Wire wire)
    : client_(port), wire_(wire) {
  if (wire == Wire::kLines) {
    client_.Send(channel + "\n");
    opened_ = client_.ReadUntil("\n") == "ok";
    return;
  }
  client_.Send("GET /" + channel +
               " HTTP/1.1\r\nHost: localhost\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
               "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13\r\n\r\n");
  opened_ = client_.ReadUntil("\r\n\r\n").value_or("").starts_with("HTTP/1.1 101");
}

std::string ChannelClient::Next() {
  constexpr int kClose = 8, kPong = 10, kLongFrame = 126;
  if (wire_ == Wire::kLines) return client_.ReadUntil("\n").value_or("closed");
  const std::optional<std::string> head = client_.Read(2);
  if (!head || ((*head)[0] & 15) == kClose) return "closed";
  size_t size = (*head)[1];
  if (size == kLongFrame) {
    const std::string bytes = client_.Read(2).value();
    size = uint8_t(bytes[0]) << 8 | uint8_t(bytes[1]);
  }
  const std::string payload = client_.Read(size).value();
  return ((*head)[0] & 15) == kPong ? "pong" : payload;
}

void ChannelClient::SendFrame(int opcode, const std::string& payload) {
  // A client must mask what it sends.
  std::string frame = {char(0x80 | opcode), char(0x80 | payload.size()), 1, 1, 1, 1};
  for (const char c : payload) frame += char(c ^ 1);
  client_.Send(frame);
}

}  // namespace test
