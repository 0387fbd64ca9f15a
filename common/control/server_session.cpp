#include "common/control/server_session.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>
#include <thread>

#include "common/control/peer_gate.h"
#include "common/control/request_workers.h"
#include "common/control/zmq_socket.h"
#include "common/log.h"
#include "common/text.h"

namespace {

using namespace std::chrono_literals;

constexpr size_t kUsualWorkers = 5, kMostWorkers = 64;
constexpr int kLingerMs = 1000;
constexpr int kLastPort = 65534;
constexpr int kFirstPortAfterWrap = 4096;
constexpr auto kPauseBetweenPorts = 100ms;
constexpr auto kGraceForRunningRequests = 1s;
// A copy of many small files sends events faster than a busy client reads them.
constexpr int kEventsQueuedPerClient = 65536;

PeerGate::Entrance BindBehindGate(ZmqSocket& socket, platform::UniqueFd listener) {
  socket.SetOption(ZMQ_BACKLOG, SOMAXCONN);
  auto inner = platform::PrivateSocket::Create();
  if (!inner) throw std::runtime_error("no folder for the private socket");
  socket.Bind("ipc://" + inner->path());
  if (!inner->Seal()) throw std::runtime_error("the private socket is gone");
  return {std::move(listener), std::move(inner)};
}

}  // namespace

// The two share the gate's thread and ZeroMQ's. So a request can't overtake the subscription that
// its client has sent before it, and the client misses no event that follows the request.
struct CZServerSession::Sockets {
  Sockets(platform::UniqueFd request_listener, platform::UniqueFd publish_listener) {
    publisher.SetOption(ZMQ_SNDHWM, kEventsQueuedPerClient);
    std::vector<PeerGate::Entrance> entrances;
    entrances.push_back(BindBehindGate(clients, std::move(request_listener)));
    entrances.push_back(BindBehindGate(publisher, std::move(publish_listener)));
    gate.emplace(std::move(entrances));
  }

  std::optional<PeerGate> gate;  // Ends after the sockets, whose last messages it passes on.
  ZmqContext context = NewZmqContext();
  ZmqSocket clients{context, ZMQ_ROUTER, kLingerMs};
  ZmqSocket publisher{context, ZMQ_PUB, kLingerMs};
};

// The thread that carries requests from the clients to the workers, and the replies back.
class CZServerSession::Responder {
 public:
  Responder(ZmqSocket& clients, int publish_port, ParseFunction parse)
      : clients_(clients),
        publish_port_(publish_port),
        workers_(RequestWorkers::Start(kUsualWorkers, kMostWorkers, std::move(parse))),
        thread_([this] { Run(); }) {}

  ~Responder() {
    workers_->Stop(kGraceForRunningRequests);
    stop_.Signal();
    thread_.join();
  }

 private:
  void Run() {
    enum Slot { kClients, kReplies, kStop };
    zmq_pollitem_t slots[] = {clients_.Readable(), ReadableDescriptor(workers_->replies_fd()),
                              ReadableDescriptor(stop_.fd())};
    while (slots[kStop].revents == 0) {
      if (zmq_poll(slots, std::size(slots), -1) < 0) continue;
      // A reply for a client that has left is dropped.
      for (const auto& reply : workers_->TakeReplies()) clients_.Send(reply);
      if (auto request = clients_.Receive()) Dispatch(std::move(*request));
    }
  }

  void Dispatch(RequestWorkers::Message message) {
    // An empty frame ends the way back; the text follows it.
    const auto delimiter = std::find(message.begin(), message.end(), "");
    if (message.end() - delimiter < 2) return;
    message.erase(delimiter + 2, message.end());
    if (message.back() != kSubPortRequest) return workers_->Submit(std::move(message));
    message.back() = SubPortReply(publish_port_);
    clients_.Send(message);
  }

  ZmqSocket& clients_;
  const int publish_port_;
  const platform::Wakeup stop_;
  const std::shared_ptr<RequestWorkers> workers_;
  std::thread thread_;
};

CZServerSession& CZServerSession::GetInstance() {
  static auto* const instance = new CZServerSession;
  return *instance;
}

CZServerSession::CZServerSession() : parse_([](const std::string&) { return std::string(); }) {}

CZServerSession::~CZServerSession() { Stop(); }

void CZServerSession::SetLogModule(const char* tag) {
  if (tag) tag_ = tag;
}

int CZServerSession::Start(int port) {
  const std::lock_guard lock(start_stop_mutex_);
  return SearchPort(port, [this](int candidate) { return StartAt(candidate); });
}

int CZServerSession::SearchPort(int port, const std::function<bool(int)>& bind) {
  while (port >= 0) {
    TS_LOG(DEBUG, tag_.c_str(), "Try to start server with port %d", port);
    if (bind(port)) break;
    TS_LOG(ERROR, tag_.c_str(), "Failed to start server with port %d", port);
    port = GetNextPort(port);
    if (port >= 0) std::this_thread::sleep_for(kPauseBetweenPorts);
  }
  return port;
}

bool CZServerSession::StartAt(int port) try {
  platform::UniqueFd request_listener = platform::ListenOnLoopback(port);
  if (!request_listener) throw std::runtime_error("zmq_bind for clients failed");
  TS_LOG(DEBUG, tag_.c_str(), "Report Port Bound: %d", port);

  const int first_publish_port = GetNextPort(port);
  if (first_publish_port < 0) throw std::runtime_error("GetNextPort failed");
  TS_LOG(DEBUG, tag_.c_str(), "Try to start publish server with port %d", first_publish_port);
  platform::UniqueFd publish_listener;
  const int publish_port = SearchPort(first_publish_port, [&](int candidate) {
    publish_listener = platform::ListenOnLoopback(candidate);
    return static_cast<bool>(publish_listener);
  });
  if (publish_port < 0) {
    TS_LOG(ERROR, tag_.c_str(), "Failed to start publish server");
    throw std::runtime_error("CZServerSession::static_StartPubServer failed");
  }
  TS_LOG(DEBUG, tag_.c_str(), "Publish Port Bound: %d", publish_port);

  // Under the lock, so that the very first request can already publish.
  const std::lock_guard lock(publish_mutex_);
  auto sockets =
      std::make_unique<Sockets>(std::move(request_listener), std::move(publish_listener));
  responder_ = std::make_unique<Responder>(sockets->clients, publish_port, parse_);
  sockets_ = std::move(sockets);
  return true;
} catch (const std::exception& error) {
  TS_LOG(ERROR, tag_.c_str(),
         "Exception occurred while Start ZServerSession with last error = %d(%s)", zmq_errno(),
         error.what());
  return false;
}

int CZServerSession::Publish(const std::string& text) {
  const std::lock_guard lock(publish_mutex_);
  if (!sockets_) return -1;
  sockets_->publisher.CatchUp();
  if (sockets_->publisher.Send({text})) return static_cast<int>(text.size());
  TS_LOG(ERROR, tag_.c_str(), "Failed to send publish message %d", zmq_errno());
  return -1;
}

void CZServerSession::Stop() {
  const std::lock_guard lock(start_stop_mutex_);
  TS_LOG(ERROR, tag_.c_str(), "CZServerSession::Stop called");
  responder_.reset();
  const std::lock_guard publish_lock(publish_mutex_);
  sockets_.reset();
}

int CZServerSession::GetNextPort(int port) {
  if (port < kLastPort) return port + 1;
  return std::exchange(wrapped_, true) ? -1 : kFirstPortAfterWrap;
}

std::string CZServerSession::SubPortReply(int port) {
  return string_format("%d uid=%u pid=%d", port, getuid(), getpid());
}
