#include "platform/tcp_state.h"

#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <cerrno>

#include "platform/unique_fd.h"

namespace platform {
namespace {

bool IsOwnAddressGone(int socket) {
  sockaddr_storage own = {};
  socklen_t size = sizeof own;
  auto* const address = reinterpret_cast<sockaddr*>(&own);
  if (getsockname(socket, address, &size) != 0) return false;
  if (own.ss_family == AF_INET) {
    reinterpret_cast<sockaddr_in&>(own).sin_port = 0;
  } else if (own.ss_family == AF_INET6) {
    reinterpret_cast<sockaddr_in6&>(own).sin6_port = 0;
  } else {
    return false;
  }
  const UniqueFd probe(::socket(own.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  return probe && bind(probe.get(), address, size) != 0 && errno == EADDRNOTAVAIL;
}

}  // namespace

long long UnacknowledgedBytes(int socket) {
  int bytes = 0;
  return ioctl(socket, SIOCOUTQ, &bytes) == 0 ? bytes : 0;
}

bool IsLineCut(int socket, std::chrono::milliseconds time) {
  tcp_info info = {};
  socklen_t size = sizeof info;
  if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) return false;
  if (info.tcpi_state != TCP_ESTABLISHED) return false;
  const bool is_unanswered =
      info.tcpi_unacked > 0 && std::chrono::milliseconds(info.tcpi_last_ack_recv) >= time;
  return is_unanswered || IsOwnAddressGone(socket);
}

}  // namespace platform
