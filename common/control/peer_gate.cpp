#include "common/control/peer_gate.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "common/trust.h"

namespace {

constexpr size_t kRelayBufferSize = 64 * 1024;
constexpr int kPauseWhenOutOfDescriptorsMs = 100;

// What ZeroMQ's clients send first, before they wait for an answer: these two bytes with eight
// between them, whose value is free.
constexpr int kSignatureSize = 10;
constexpr char kSignatureStart = '\xFF', kSignatureEnd = '\x7F';

// No client says more before it has an answer. But a file can hold all that one would say, and an
// FTP server tells its clients to which port they shall send a file.
constexpr int kLongestOpening = 64;

// From now on the socket counts as readable when so many bytes are there, or its end.
bool WaitForBytes(int socket, int count) {
  return setsockopt(socket, SOL_SOCKET, SO_RCVLOWAT, &count, sizeof count) == 0;
}

bool WouldBlock() { return errno == EAGAIN || errno == EINTR; }

}  // namespace

PeerGate::PeerGate(std::vector<Entrance> entrances)
    : entrances_(std::move(entrances)), thread_([this] { Run(); }) {}

PeerGate::~PeerGate() {
  stop_.Signal();
  thread_.join();
  for (Connection& connection : connections_) Pump(connection.inner, connection.outer);
}

void PeerGate::Run() {
  std::vector<pollfd> slots;
  bool accepting = true;
  for (;;) {
    slots = {{stop_.fd(), POLLIN, 0}};
    for (const Connection& connection : connections_) {
      slots.push_back(Interest(connection.outer, connection.inner));
      slots.push_back(Interest(connection.inner, connection.outer));
    }
    for (const Entrance& entrance : entrances_) {
      slots.push_back({accepting ? entrance.listener.get() : -1, POLLIN, 0});
    }
    if (poll(slots.data(), slots.size(), accepting ? -1 : kPauseWhenOutOfDescriptorsMs) < 0) {
      continue;
    }
    const pollfd* slot = slots.data();
    if (slot++->revents != 0) return;
    for (auto it = connections_.begin(); it != connections_.end(); slot += 2) {
      const bool idle = slot[0].revents == 0 && slot[1].revents == 0;
      const bool alive = idle || Serve(*it);
      it = alive ? std::next(it) : connections_.erase(it);
    }
    accepting = true;
    for (const Entrance& entrance : entrances_) {
      if (slot++->revents != 0) accepting &= AcceptWaiting(entrance);
    }
  }
}

bool PeerGate::AcceptWaiting(const Entrance& entrance) {
  platform::UniqueFd outer = platform::AcceptConnection(entrance.listener.get());
  if (!outer) return errno != EMFILE && errno != ENFILE;
  if (!IsTrustedUser(platform::PeerUid(outer.get()))) return true;
  if (WaitForBytes(outer.get(), kSignatureSize)) {
    connections_.push_back({entrance, {std::move(outer), {}}, {}});
  }
  return true;
}

bool PeerGate::Serve(Connection& connection) {
  if (!connection.inner.socket && !Admit(connection)) return false;
  return Pump(connection.inner, connection.outer) && Pump(connection.outer, connection.inner);
}

bool PeerGate::Admit(Connection& connection) {
  const int outer = connection.outer.socket.get();
  char first[kLongestOpening + 1];
  const ssize_t length = recv(outer, first, sizeof first, MSG_PEEK);
  if (length < kSignatureSize || length > kLongestOpening || first[0] != kSignatureStart ||
      first[kSignatureSize - 1] != kSignatureEnd || !WaitForBytes(outer, 1)) {
    return false;
  }
  connection.inner.socket = connection.entrance.inner->Connect();
  return static_cast<bool>(connection.inner.socket);
}

pollfd PeerGate::Interest(const End& end, const End& other) {
  const short events = (other.unsent.empty() ? POLLIN : 0) | (end.unsent.empty() ? 0 : POLLOUT);
  // An end that waits for nothing is left out: its hang-up would wake the loop again and again.
  return {events != 0 ? end.socket.get() : -1, events, 0};
}

bool PeerGate::Pump(End& from, End& to) {
  char buffer[kRelayBufferSize];
  for (;;) {
    if (to.unsent.empty()) {
      const ssize_t received = recv(from.socket.get(), buffer, sizeof buffer, 0);
      if (received <= 0) return received < 0 && WouldBlock();
      to.unsent.assign(buffer, received);
    }
    const ssize_t sent = send(to.socket.get(), to.unsent.data(), to.unsent.size(), MSG_NOSIGNAL);
    if (sent < 0) return WouldBlock();
    to.unsent.erase(0, sent);
  }
}
