// delay_link DEVICE MILLISECONDS [KB/S]: makes this machine's servers distant ones. Each packet
// that leaves through the TUN device comes back so much later, so TCP sees the distance, and begins
// slowly. All connections share the KB/s of each way. With the addresses of bench/servers.py:
//
//   client 127.0.0.2 -> 10.0.1.2   becomes   10.0.1.3 -> 127.0.0.1 server
//   client 127.0.0.2 <- 10.0.1.2   becomes   10.0.1.3 <- 127.0.0.1 server
//
// Their sums are equal, and so the checksums stay right.
#include <arpa/inet.h>
#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <netinet/ip.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t kSegmentHeader = 10;  // virtio_net_hdr, which <linux/virtio_net.h> keeps from C++.

// One direction of the line.
class Way {
 public:
  Way(int device, std::chrono::milliseconds delay, double kb_per_s)
      : device_(device), delay_(delay), bytes_per_s_(kb_per_s * 1000) {}

  void Send(std::string packet) {
    const Clock::time_point now = Clock::now();
    if (bytes_per_s_ > 0) {
      if (free_ > now + kLongestQueue) return;  // It is lost, as on a real line.
      const std::chrono::duration<double> time(packet.size() / bytes_per_s_);
      free_ = std::max(free_, now) + std::chrono::duration_cast<Clock::duration>(time);
    }
    const std::scoped_lock lock(mutex_);
    packets_.push_back({std::max(free_, now) + delay_, std::move(packet)});
    changed_.notify_one();
  }

  void Deliver() {
    for (;;) {
      std::unique_lock lock(mutex_);
      changed_.wait(lock, [&] { return !packets_.empty(); });
      Packet packet = std::move(packets_.front());
      packets_.pop_front();
      lock.unlock();
      std::this_thread::sleep_until(packet.due);
      if (write(device_, packet.bytes.data(), packet.bytes.size()) < 0) perror("delay_link");
    }
  }

 private:
  static constexpr std::chrono::milliseconds kLongestQueue{250};

  struct Packet {
    Clock::time_point due;
    std::string bytes;
  };

  const int device_;
  const std::chrono::milliseconds delay_;
  const double bytes_per_s_;
  Clock::time_point free_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Packet> packets_;
};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3 && argc != 4) {
    fputs("usage: delay_link DEVICE MILLISECONDS [KB/S]\n", stderr);
    return EXIT_FAILURE;
  }
  const double kb_per_s = argc == 4 ? atof(argv[3]) : 0;
  const int device = open("/dev/net/tun", O_RDWR);
  ifreq request = {};
  request.ifr_flags = IFF_TUN | IFF_NO_PI | IFF_VNET_HDR;
  strncpy(request.ifr_name, argv[1], IFNAMSIZ - 1);
  // Large segments come undivided, which is faster than anything that is measured through it. But a
  // limited line must be able to lose single packets.
  const unsigned offload = kb_per_s > 0 ? 0 : TUN_F_CSUM | TUN_F_TSO4;
  if (ioctl(device, TUNSETIFF, &request) != 0 || ioctl(device, TUNSETOFFLOAD, offload) != 0) {
    perror("delay_link");
    return EXIT_FAILURE;
  }
  const std::chrono::milliseconds delay(atoi(argv[2]));
  Way up(device, delay, kb_per_s), down(device, delay, kb_per_s);
  const std::jthread up_thread([&] { up.Deliver(); }), down_thread([&] { down.Deliver(); });

  char buffer[kSegmentHeader + IP_MAXPACKET];
  for (ssize_t size; (size = read(device, buffer, sizeof buffer)) > 0;) {
    iphdr ip;
    char* const header = buffer + kSegmentHeader;
    memcpy(&ip, header, sizeof ip);
    if (ip.version != 4) continue;
    const uint32_t to = ntohl(ip.daddr);
    const bool is_up = to % 2 == 0;
    ip.saddr = htonl(is_up ? to + 1 : to - 1);
    ip.daddr = htonl(is_up ? INADDR_LOOPBACK : INADDR_LOOPBACK + 1);
    memcpy(header, &ip, sizeof ip);
    (is_up ? up : down).Send(std::string(buffer, size));
  }
  perror("delay_link");
  return EXIT_FAILURE;
}
