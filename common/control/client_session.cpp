#include "common/control/client_session.h"

#include <cstdlib>
#include <cstring>

#include "common/control/zmq_socket.h"
#include "common/guarded.h"
#include "common/trust.h"
#include "platform/loopback.h"
#include "platform/profile.h"

namespace {

using namespace std::chrono_literals;

constexpr auto kPauseBeforeResubscribing = 100ms;
constexpr auto kResubscribeTimeout = 3s;

}  // namespace

// One connection to one run of the server. It is never made again behind our back: by then the
// port may be somebody else's, and a new server would not answer its predecessor's requests.
class CZClientSession::Connection {
 public:
  Connection(ZmqContext context, int type, int port, int stop_fd)
      : socket_(std::move(context), type, 0), stop_fd_(stop_fd) {
    socket_.SetOption(ZMQ_RECONNECT_IVL, -1);
    if (type == ZMQ_SUB) socket_.SubscribeToAll();
    monitor_.emplace(
        socket_.Monitor(ZMQ_EVENT_HANDSHAKE_SUCCEEDED | ZMQ_EVENT_DISCONNECTED | ZMQ_EVENT_CLOSED));
    socket_.Connect("tcp://127.0.0.1:" + std::to_string(port));
  }

  ~Connection() { socket_.EndMonitor(); }

  bool Send(const std::string& text) { return socket_.Send({text}); }

  bool WaitUntilEstablished(Deadline deadline) {
    while (!established_ && Wait(deadline, false)) {
    }
    return established_;
  }

  // Nothing when the connection is over, the time is, or the session was stopped.
  std::optional<std::string> Receive(Deadline deadline) {
    for (bool usable = true;; usable = Wait(deadline, true)) {
      if (auto frames = socket_.Receive()) return std::move(frames->front());
      if (!usable) return std::nullopt;
    }
  }

 private:
  // Waits for something to happen; false when there is no point in waiting again.
  bool Wait(Deadline deadline, bool for_message) {
    enum Slot { kStop, kMonitor, kMessage, kSlotCount };
    zmq_pollitem_t slots[] = {ReadableDescriptor(stop_fd_), monitor_->Readable(),
                              socket_.Readable()};
    if (!closed_) zmq_poll(slots, for_message ? kSlotCount : kMessage, deadline.LeftMs());
    while (const auto frames = monitor_->Receive()) {
      uint16_t event = 0;
      std::memcpy(&event, frames->front().data(), sizeof event);
      (event == ZMQ_EVENT_HANDSHAKE_SUCCEEDED ? established_ : closed_) = true;
    }
    return !closed_ && slots[kStop].revents == 0 && !deadline.HasPassed();
  }

  ZmqSocket socket_;
  std::optional<ZmqSocket> monitor_;
  const int stop_fd_;
  bool established_ = false;
  bool closed_ = false;
};

CZClientSession::CZClientSession(std::string ini_path)
    : ini_path_(std::move(ini_path)), context_(NewZmqContext()) {}

CZClientSession::~CZClientSession() { Stop(); }

std::optional<std::string> CZClientSession::Request(const std::string& text, Deadline deadline) {
  const auto connection = Connect(ZMQ_REQ, GetPrivateProfileInt("NET", "PORT", 0, ini_path_));
  if (!connection || !connection->Send(text)) return std::nullopt;
  return connection->Receive(deadline);
}

bool CZClientSession::Subscribe(EventHandler handler, Deadline deadline) {
  auto connection = ConnectToEvents(deadline);
  const std::lock_guard lock(event_thread_mutex_);
  if (!connection || stopped_.IsStopped()) return false;
  event_thread_ =
      std::thread(&CZClientSession::ReceiveEvents, this, std::move(connection), std::move(handler));
  return true;
}

void CZClientSession::Stop() {
  stopped_.Stop();
  stop_wakeup_.Signal();
  const std::lock_guard lock(event_thread_mutex_);
  if (event_thread_.joinable()) event_thread_.join();
}

std::unique_ptr<CZClientSession::Connection> CZClientSession::Connect(int type, int port) {
  // Requests and events carry tokens, and any user can listen on a free port.
  if (stopped_.IsStopped() || port <= 0 || !IsTrustedUser(platform::ListenerUid(port))) return {};
  std::unique_ptr<Connection> connection;
  RunGuarded(kLogService, __func__, [&] {
    connection = std::make_unique<Connection>(context_, type, port, stop_wakeup_.fd());
  });
  return connection;
}

std::unique_ptr<CZClientSession::Connection> CZClientSession::ConnectToEvents(Deadline deadline) {
  const auto server = Request(std::string(kSubPortRequest), deadline);
  if (!server) return nullptr;
  auto connection = Connect(ZMQ_SUB, std::atoi(server->c_str()));
  if (!connection || !connection->WaitUntilEstablished(deadline)) return nullptr;
  // By the time of a second answer the subscription has arrived; and it is still the same server.
  if (Request(std::string(kSubPortRequest), deadline) != server) return nullptr;
  return connection;
}

void CZClientSession::ReceiveEvents(std::unique_ptr<Connection> connection,
                                    const EventHandler& handler) {
  for (;;) {
    while (connection && !stopped_.IsStopped()) {
      const auto event = connection->Receive(Deadline::Never());
      if (!event) break;
      RunGuarded(kLogService, __func__, [&] { handler(*event); });
    }
    connection.reset();
    if (stopped_.WaitFor(kPauseBeforeResubscribing)) return;
    connection = ConnectToEvents(Deadline(kResubscribeTimeout));
  }
}
