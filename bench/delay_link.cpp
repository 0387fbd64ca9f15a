// delay_link PORT PEER-PORT MILLISECONDS [KB/S]: passes a loopback port on to another and holds
// every byte back for so long, each way. All connections share the KB/s of each way. Without them
// it has to be faster than anything that is measured through it, which the tests' fault proxy is
// not.
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include "platform/unique_fd.h"

namespace {

using Clock = std::chrono::steady_clock;

// One direction of the link.
class Way {
 public:
  Way(int delay_ms, double kb_per_s) : delay_(delay_ms), bytes_per_s_(kb_per_s * 1000) {}

  std::chrono::milliseconds delay() const { return delay_; }
  bool is_limited() const { return bytes_per_s_ > 0; }

  // Returns when so many bytes more are through.
  Clock::time_point Pass(size_t bytes) {
    if (!is_limited()) return Clock::now();
    const std::scoped_lock lock(mutex_);
    const std::chrono::duration<double> time(bytes / bytes_per_s_);
    free_ = std::max(free_, Clock::now()) + std::chrono::duration_cast<Clock::duration>(time);
    return free_;
  }

 private:
  const std::chrono::milliseconds delay_;
  const double bytes_per_s_;
  std::mutex mutex_;
  Clock::time_point free_;
};

// One direction of a connection.
class Line {
 public:
  explicit Line(Way& way) : way_(way) {}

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
  static constexpr size_t kLimitedPiece = 8 << 10;    // So that the connections take turns.
  static constexpr std::chrono::milliseconds kAhead{20};

  struct Piece {
    Clock::time_point due;
    std::string bytes;  // Empty at the end.
  };

  void Receive(int from) {
    char buffer[kLargestPiece];
    for (ssize_t size = 1; size > 0;) {
      size = read(from, buffer, way_.is_limited() ? kLimitedPiece : sizeof buffer);
      const size_t received = std::max<ssize_t>(size, 0);
      const Clock::time_point through = way_.Pass(received);
      Piece piece{through + way_.delay(), std::string(buffer, received)};
      std::unique_lock lock(mutex_);
      under_way_ += piece.bytes.size();
      pieces_.push_back(std::move(piece));
      changed_.notify_one();
      changed_.wait(lock, [&] { return under_way_ < kMostUnderWay; });
      lock.unlock();
      if (way_.is_limited()) std::this_thread::sleep_until(through - kAhead);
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

  Way& way_;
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

void Serve(platform::UniqueFd client, int peer_port, Way& up, Way& down) {
  const platform::UniqueFd server(socket(AF_INET, SOCK_STREAM, 0));
  if (!AtPort(connect, server.get(), peer_port)) return;
  const int on = 1;
  for (const int end : {client.get(), server.get()}) {
    setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  }
  const std::jthread answers([&] { Line(down).Carry(server.get(), client.get()); });
  Line(up).Carry(client.get(), server.get());
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4 && argc != 5) {
    fputs("usage: delay_link PORT PEER-PORT MILLISECONDS [KB/S]\n", stderr);
    return EXIT_FAILURE;
  }
  const platform::UniqueFd listener(socket(AF_INET, SOCK_STREAM, 0));
  if (!AtPort(bind, listener.get(), atoi(argv[1])) || listen(listener.get(), SOMAXCONN) != 0) {
    perror("delay_link");
    return EXIT_FAILURE;
  }
  const double kb_per_s = argc == 5 ? atof(argv[4]) : 0;
  Way up(atoi(argv[3]), kb_per_s), down(atoi(argv[3]), kb_per_s);
  for (int client; (client = accept(listener.get(), nullptr, nullptr)) >= 0;) {
    std::thread(Serve, platform::UniqueFd(client), atoi(argv[2]), std::ref(up), std::ref(down))
        .detach();
  }
  perror("delay_link");
  return EXIT_FAILURE;
}
