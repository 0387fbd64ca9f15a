#include "platform/loopback.h"

#include <fcntl.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>

#include "platform/linux/unix_address.h"

namespace platform {
namespace {

constexpr int kSocketFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;

sockaddr_in LoopbackAddress(int port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

sockaddr_in6 LoopbackAddress6(int port) {
  return {.sin6_family = AF_INET6,
          .sin6_port = htons(static_cast<uint16_t>(port)),
          .sin6_addr = IN6ADDR_LOOPBACK_INIT};
}

bool SwitchOn(int socket, int level, int option) {
  const int on = 1;
  return setsockopt(socket, level, option, &on, sizeof on) == 0;
}

// One end of a connection, in the form in which the kernel is asked for its socket.
struct End {
  End(const sockaddr_in& from) : family(AF_INET), port(from.sin_port) {
    address[0] = from.sin_addr.s_addr;
  }
  End(const sockaddr_in6& from) : family(AF_INET6), port(from.sin6_port) {
    std::memcpy(address, &from.sin6_addr, sizeof address);
  }
  static End Of(const sockaddr_in6& either) {
    return either.sin6_family == AF_INET6 ? End(either)
                                          : End(reinterpret_cast<const sockaddr_in&>(either));
  }

  uint8_t family;
  in_port_t port;
  uint32_t address[4] = {};
};

// The owner of the socket that a packet from `remote` to `local` would reach, if it is in `state`.
std::optional<uid_t> SocketOwner(const End& local, const End& remote, int state) {
  struct {
    nlmsghdr header;
    inet_diag_req_v2 body;
  } request{};
  request.header.nlmsg_len = sizeof request;
  request.header.nlmsg_type = SOCK_DIAG_BY_FAMILY;
  request.header.nlmsg_flags = NLM_F_REQUEST;
  request.body.sdiag_family = local.family;
  request.body.sdiag_protocol = IPPROTO_TCP;
  request.body.idiag_states = ~0u;
  request.body.id.idiag_sport = local.port;
  std::memcpy(request.body.id.idiag_src, local.address, sizeof local.address);
  request.body.id.idiag_dport = remote.port;
  std::memcpy(request.body.id.idiag_dst, remote.address, sizeof remote.address);
  request.body.id.idiag_cookie[0] = request.body.id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;

  struct {
    nlmsghdr header;
    inet_diag_msg body;
  } reply{};
  const UniqueFd kernel(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  if (!kernel || send(kernel.get(), &request, sizeof request, 0) < 0 ||
      recv(kernel.get(), &reply, sizeof reply, 0) != static_cast<ssize_t>(sizeof reply) ||
      reply.header.nlmsg_type != SOCK_DIAG_BY_FAMILY) {
    return std::nullopt;
  }
  // A socket that its process has closed has no inode and is reported as root's.
  if (reply.body.idiag_state != state || reply.body.idiag_inode == 0) return std::nullopt;
  return reply.body.idiag_uid;
}

std::optional<uid_t> ListenerAt(const End& local) {
  // No connection comes from port 0, so the look-up falls through to the listener.
  End nobody = local;
  nobody.port = 0;
  return SocketOwner(local, nobody, TCP_LISTEN);
}

}  // namespace

UniqueFd ListenOnLoopback(int port) {
  UniqueFd listener(socket(AF_INET, SOCK_STREAM | kSocketFlags, 0));
  const sockaddr_in address = LoopbackAddress(port);
  // Accepted connections inherit TCP_NODELAY.
  if (!listener || !SwitchOn(listener.get(), SOL_SOCKET, SO_REUSEADDR) ||
      !SwitchOn(listener.get(), IPPROTO_TCP, TCP_NODELAY) ||
      bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      listen(listener.get(), SOMAXCONN) != 0) {
    return {};
  }
  return listener;
}

UniqueFd AcceptConnection(int listener) {
  return UniqueFd(accept4(listener, nullptr, nullptr, kSocketFlags));
}

std::optional<uid_t> PeerUid(int connection) {
  sockaddr_in6 ours{}, theirs{};
  socklen_t length = sizeof ours;
  if (getsockname(connection, reinterpret_cast<sockaddr*>(&ours), &length) != 0 ||
      getpeername(connection, reinterpret_cast<sockaddr*>(&theirs), &length) != 0) {
    return std::nullopt;
  }
  return SocketOwner(End::Of(theirs), End::Of(ours), TCP_ESTABLISHED);
}

std::optional<uid_t> ListenerUid(int port) { return ListenerAt(LoopbackAddress(port)); }

std::optional<uid_t> Ip6ListenerUid(int port) { return ListenerAt(LoopbackAddress6(port)); }

std::optional<uid_t> ListenerUid(const sockaddr& address) {
  End local = End::Of(reinterpret_cast<const sockaddr_in6&>(address));
  if (local.family == AF_INET && local.address[0] == INADDR_ANY)
    local.address[0] = htonl(INADDR_LOOPBACK);
  return ListenerAt(local);
}

bool IsOwnAddress(const sockaddr& address) {
  sockaddr_in6 any_port{};
  const bool is_ip6 = address.sa_family == AF_INET6;
  if (!is_ip6 && address.sa_family != AF_INET) return false;
  const socklen_t size = is_ip6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
  std::memcpy(&any_port, &address, size);
  any_port.sin6_port = 0;  // Lies where that of the other family does.
  const UniqueFd probe(socket(address.sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  return probe && bind(probe.get(), reinterpret_cast<const sockaddr*>(&any_port), size) == 0;
}

bool IsOnlyListener(uid_t user, int port) {
  const auto on_ip4 = ListenerUid(port), on_ip6 = Ip6ListenerUid(port);
  return (on_ip4 || on_ip6) && on_ip4.value_or(user) == user && on_ip6.value_or(user) == user;
}

std::unique_ptr<PrivateSocket> PrivateSocket::Create() {
  std::string folder = "/tmp/ts_control_XXXXXX";
  if (mkdtemp(folder.data()) == nullptr) return nullptr;
  return std::unique_ptr<PrivateSocket>(new PrivateSocket(folder));
}

PrivateSocket::~PrivateSocket() {
  if (!socket_file_) RemoveName();
}

bool PrivateSocket::Seal() {
  socket_file_ = UniqueFd(open(path().c_str(), O_PATH | O_CLOEXEC));
  if (socket_file_) RemoveName();
  return static_cast<bool>(socket_file_);
}

UniqueFd PrivateSocket::Connect() const {
  UniqueFd connection(socket(AF_UNIX, SOCK_STREAM | kSocketFlags, 0));
  const UnixAddress address("/proc/self/fd/" + std::to_string(socket_file_.get()));
  if (!connection || connect(connection.get(), address.get(), address.size()) != 0) {
    return {};
  }
  return connection;
}

void PrivateSocket::RemoveName() const {
  unlink(path().c_str());
  rmdir(folder_.c_str());
}

}  // namespace platform
