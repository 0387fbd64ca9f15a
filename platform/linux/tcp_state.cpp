#include "platform/tcp_state.h"

#include <linux/rtnetlink.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <cerrno>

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

long long UnsentBytes(int socket) {
  int bytes = 0;
  return ioctl(socket, SIOCOUTQNSD, &bytes) == 0 ? bytes : 0;
}

bool IsLineCut(int socket, std::chrono::milliseconds time) {
  tcp_info info = {};
  socklen_t size = sizeof info;
  if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) return false;
  if (info.tcpi_state != TCP_ESTABLISHED) return false;
  const bool is_unanswered =
      info.tcpi_unacked > 0 && std::chrono::milliseconds(info.tcpi_last_ack_recv) >= time;
  // The other machine's system answers these, also while its server is busy or frozen. What comes
  // from there doesn't count: it may be sent again and again as our answers don't arrive.
  constexpr int kMostProbes = 1, kMostRepeats = 4;
  const bool is_deaf = info.tcpi_probes > kMostProbes || info.tcpi_retransmits > kMostRepeats;
  return is_unanswered || is_deaf || IsOwnAddressGone(socket);
}

bool HasNewWay(int socket) {
  sockaddr_storage peer = {};
  socklen_t size = sizeof peer;
  auto* const address = reinterpret_cast<sockaddr*>(&peer);
  if (!IsOwnAddressGone(socket) || getpeername(socket, address, &size) != 0) return false;
  const UniqueFd probe(::socket(peer.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  return probe && connect(probe.get(), address, size) == 0;  // That sends nothing.
}

AddressChanges::AddressChanges()
    : news_(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE)) {
  sockaddr_nl wanted = {};
  wanted.nl_family = AF_NETLINK;
  wanted.nl_groups = RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
  if (bind(news_.get(), reinterpret_cast<sockaddr*>(&wanted), sizeof wanted) != 0) news_.reset();
}

bool AddressChanges::Happened() {
  bool happened = false;
  char ignored;
  while (recv(news_.get(), &ignored, sizeof ignored, MSG_DONTWAIT) >= 0 || errno == ENOBUFS)
    happened = true;
  return happened || errno != EAGAIN;
}

}  // namespace platform
