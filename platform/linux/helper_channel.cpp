#include "platform/helper_channel.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <system_error>
#include <thread>

#include "platform/linux/unix_address.h"

// A request is one packet: the operation's letter, then the name. The reply is one 32-bit number.

namespace platform {
namespace {

// Longer than any valid name, so that one that is cut here is still refused as too long.
constexpr size_t kMaxRequestSize = 1024;
constexpr std::chrono::seconds kRequestTimeout{5};
constexpr std::chrono::milliseconds kPauseWhenOutOfResources{100};
constexpr mode_t kOpenToAll = 0666;

std::string SocketPath(const std::string& service_name) { return "/run/" + service_name + ".sock"; }

UniqueFd NewSocket() { return UniqueFd(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0)); }

bool SetTimeout(int socket, std::chrono::microseconds timeout) {
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(timeout);
  const timeval time{seconds.count(), (timeout - seconds).count()};
  return setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time) == 0 &&
         setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &time, sizeof time) == 0;
}

// systemd listens itself, and starts the helper with that socket when the first request comes.
UniqueFd SocketFromServiceManager() {
  constexpr int kFirstPassedDescriptor = 3;
  const char* const meant_for = std::getenv("LISTEN_PID");
  if (!meant_for || meant_for != std::to_string(getpid()) ||
      fcntl(kFirstPassedDescriptor, F_SETFD, FD_CLOEXEC) != 0) {
    return {};
  }
  return UniqueFd(kFirstPassedDescriptor);
}

bool RunsProgram(pid_t pid, const std::string& program) {
  struct stat running, installed;
  return stat(("/proc/" + std::to_string(pid) + "/exe").c_str(), &running) == 0 &&
         stat(program.c_str(), &installed) == 0 && running.st_dev == installed.st_dev &&
         running.st_ino == installed.st_ino;
}

void ServeRequest(UniqueFd connection, const ucred& peer, const std::string& admitted_program,
                  const HelperHandler& handler) {
  char packet[kMaxRequestSize];
  if (!SetTimeout(connection.get(), kRequestTimeout)) return;
  const ssize_t size = recv(connection.get(), packet, sizeof packet, 0);
  // The peer may have become another program since it connected.
  if (size < 1 || !RunsProgram(peer.pid, admitted_program)) return;
  const auto operation = static_cast<HelperOperation>(packet[0]);
  if (operation != HelperOperation::kCreate && operation != HelperOperation::kRemove) return;
  const int32_t answer = handler({peer.uid, peer.pid, operation, {packet + 1, packet + size}});
  send(connection.get(), &answer, sizeof answer, MSG_NOSIGNAL);
}

UniqueFd ConnectToHelper(std::chrono::milliseconds timeout) {
  const std::string own = "com.orvel.Tessara3." + std::to_string(getuid()) + ".mountpoint";
  for (const std::string& name : {own, std::string(kMountPointHelperName)}) {
    UniqueFd connection = NewSocket();
    const UnixAddress address(SocketPath(name));
    if (connection && SetTimeout(connection.get(), timeout) &&
        connect(connection.get(), address.get(), address.size()) == 0) {
      return connection;
    }
  }
  return {};
}

}  // namespace

std::optional<int> CallMountPointHelper(HelperOperation operation, const std::string& name,
                                        std::chrono::milliseconds timeout) {
  const UniqueFd connection = ConnectToHelper(timeout);
  const std::string packet = static_cast<char>(operation) + name;
  if (!connection || send(connection.get(), packet.data(), packet.size(), MSG_NOSIGNAL) < 0) {
    return std::nullopt;
  }
  int32_t answer = 0;
  const ssize_t size = TEMP_FAILURE_RETRY(recv(connection.get(), &answer, sizeof answer, 0));
  if (size == sizeof answer) return answer;
  if (size >= 0) errno = ECONNRESET;
  return std::nullopt;
}

std::optional<HelperListener> HelperListener::Open(const std::string& service_name) {
  if (UniqueFd given = SocketFromServiceManager()) return HelperListener(std::move(given));
  const std::string path = SocketPath(service_name);
  const UnixAddress address(path);
  UniqueFd listener = NewSocket();
  unlink(path.c_str());
  if (!listener || bind(listener.get(), address.get(), address.size()) != 0 ||
      listen(listener.get(), SOMAXCONN) != 0 || chmod(path.c_str(), kOpenToAll) != 0) {
    return std::nullopt;
  }
  return HelperListener(std::move(listener));
}

void HelperListener::Serve(const std::string& admitted_program,
                           const HelperHandler& handler) const {
  for (;;) {
    UniqueFd connection(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!connection) {
      std::this_thread::sleep_for(kPauseWhenOutOfResources);
      continue;
    }
    ucred peer{};
    socklen_t length = sizeof peer;
    if (getsockopt(connection.get(), SOL_SOCKET, SO_PEERCRED, &peer, &length) != 0 ||
        !RunsProgram(peer.pid, admitted_program)) {
      continue;
    }
    try {
      std::thread(ServeRequest, std::move(connection), peer, admitted_program, handler).detach();
    } catch (const std::system_error&) {
      std::this_thread::sleep_for(kPauseWhenOutOfResources);
    }
  }
}

}  // namespace platform
