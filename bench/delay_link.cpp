// delay_link PORT PEER-PORT MILLISECONDS: passes a loopback port on to another and holds every byte
// back for so long, each way. It has to be faster than anything that is measured through it, which
// the tests' fault proxy is not.
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

#include "platform/unique_fd.h"

namespace {

using Clock = std::chrono::steady_clock;

// One direction of a connection.
class Line {
 public:
  explicit Line(std::chrono::milliseconds delay) : delay_(delay) {}

  void Carry(int from, int to) {
    const std::jthread receiver([&] { Receive(from); });
    bool open = true;
    for (Piece piece; !(piece = Take()).bytes.empty();) {
      std::this_thread::sleep_until(piece.due);
      open = open && send(to, piece.bytes.data(), piece.bytes.size(), MSG_NOSIGNAL) >= 0;
      if (!open) shutdown(from, SHUT_RDWR);
    }
    shutdown(to, SHUT_WR);
  }

 private:
  // Like the window of a TCP connection.
  static constexpr size_t kMostUnderWay = 16 << 20;
  static constexpr size_t kLargestPiece = 120 << 10;  // Below what malloc maps anew each time.

  struct Piece {
    Clock::time_point due;
    std::string bytes;  // Empty at the end.
  };

  void Receive(int from) {
    char buffer[kLargestPiece];
    for (ssize_t size = 1; size > 0;) {
      size = read(from, buffer, sizeof buffer);
      Piece piece{Clock::now() + delay_, std::string(buffer, std::max<ssize_t>(size, 0))};
      std::unique_lock lock(mutex_);
      under_way_ += piece.bytes.size();
      pieces_.push_back(std::move(piece));
      changed_.notify_one();
      changed_.wait(lock, [&] { return under_way_ < kMostUnderWay; });
    }
  }

  Piece Take() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !pieces_.empty(); });
    Piece piece = std::move(pieces_.front());
    pieces_.pop_front();
    under_way_ -= piece.bytes.size();
    changed_.notify_one();
    return piece;
  }

  const std::chrono::milliseconds delay_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Piece> pieces_;
  size_t under_way_ = 0;
};

// Calls bind or connect with a port of the loopback address.
bool AtPort(int (*call)(int, const sockaddr*, socklen_t), int socket, int port) {
  const sockaddr_in address = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
  return call(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

void Serve(platform::UniqueFd client, int peer_port, std::chrono::milliseconds delay) {
  const platform::UniqueFd server(socket(AF_INET, SOCK_STREAM, 0));
  if (!AtPort(connect, server.get(), peer_port)) return;
  const int on = 1;
  for (const int end : {client.get(), server.get()}) {
    setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  }
  const std::jthread answers([&] { Line(delay).Carry(server.get(), client.get()); });
  Line(delay).Carry(client.get(), server.get());
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) {
    fputs("usage: delay_link PORT PEER-PORT MILLISECONDS\n", stderr);
    return EXIT_FAILURE;
  }
  const platform::UniqueFd listener(socket(AF_INET, SOCK_STREAM, 0));
  if (!AtPort(bind, listener.get(), atoi(argv[1])) || listen(listener.get(), SOMAXCONN) != 0) {
    perror("delay_link");
    return EXIT_FAILURE;
  }
  const std::chrono::milliseconds delay(atoi(argv[3]));
  for (int client; (client = accept(listener.get(), nullptr, nullptr)) >= 0;) {
    std::thread(Serve, platform::UniqueFd(client), atoi(argv[2]), delay).detach();
  }
  perror("delay_link");
  return EXIT_FAILURE;
}
