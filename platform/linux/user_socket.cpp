#include "platform/user_socket.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>

#include "platform/linux/unix_address.h"

namespace platform {
namespace {

using Clock = std::chrono::steady_clock;

UniqueFd NewSocket(const std::string& path, int flags) {
  if (path.size() <= kLongestSocketPath) {
    return UniqueFd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0));
  }
  errno = ENAMETOOLONG;
  return {};
}

bool IsOwnUser(int connection) {
  ucred peer{};
  socklen_t size = sizeof peer;
  return getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         peer.uid == geteuid();
}

bool WaitFor(int socket, short event, Clock::time_point deadline) {
  pollfd wanted{socket, event, 0};
  const auto left = [&] {
    return std::max<long>(ceil<std::chrono::milliseconds>(deadline - Clock::now()).count(), 0);
  };
  if (TEMP_FAILURE_RETRY(poll(&wanted, 1, static_cast<int>(left()))) > 0) return true;
  errno = ETIMEDOUT;
  return false;
}

}  // namespace

UniqueFd ConnectToOwnUser(const std::string& path, std::chrono::milliseconds timeout,
                          bool* stranger) {
  // A local connect can't be awaited with poll, but a blocking one heeds the time-out for sending.
  const long micros = std::max<long>(std::chrono::microseconds(timeout).count(), 1);
  const timeval limit{micros / std::micro::den, micros % std::micro::den};
  const UnixAddress address(path);
  UniqueFd connection = NewSocket(path, 0);
  if (!connection ||
      setsockopt(connection.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit) != 0 ||
      TEMP_FAILURE_RETRY(connect(connection.get(), address.get(), address.size())) != 0 ||
      fcntl(connection.get(), F_SETFL, O_NONBLOCK) != 0) {
    return {};
  }
  if (IsOwnUser(connection.get())) return connection;
  if (stranger) *stranger = true;
  errno = EACCES;
  return {};
}

UniqueFd ListenForOwnUser(const std::string& path) {
  const UnixAddress address(path);
  UniqueFd listener = NewSocket(path, SOCK_NONBLOCK);
  // The file gets the socket's mode, so there is no moment at which it is open to others.
  if (!listener || fchmod(listener.get(), 0600) != 0 ||
      bind(listener.get(), address.get(), address.size()) != 0 ||
      listen(listener.get(), SOMAXCONN) != 0) {
    return {};
  }
  return listener;
}

UniqueFd AcceptOwnUser(int listener) {
  while (true) {
    UniqueFd connection(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (!connection || IsOwnUser(connection.get())) return connection;
  }
}

bool SendAll(int socket, std::string_view bytes, std::chrono::milliseconds timeout) {
  const Clock::time_point deadline = Clock::now() + timeout;
  while (!bytes.empty()) {
    const ssize_t count = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count >= 0) {
      bytes.remove_prefix(count);
    } else if (errno != EAGAIN || !WaitFor(socket, POLLOUT, deadline)) {
      return false;
    }
  }
  return true;
}

Received Receive(int socket, std::string& bytes, std::chrono::milliseconds timeout) {
  if (!WaitFor(socket, POLLIN, Clock::now() + timeout)) return Received::kNothing;
  char buffer[65536];
  const ssize_t count = recv(socket, buffer, sizeof buffer, 0);
  if (count < 0) return errno == EAGAIN ? Received::kNothing : Received::kError;
  bytes.append(buffer, count);
  return count > 0 ? Received::kBytes : Received::kEnd;
}

}  // namespace platform
