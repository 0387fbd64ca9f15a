#include "standins/server/tests/channel_client.h"

namespace test {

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
