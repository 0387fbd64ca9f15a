#include "common/control/zmq_socket.h"

#include <atomic>
#include <cerrno>
#include <stdexcept>

namespace {

void Require(bool succeeded, const char* step) {
  if (!succeeded) throw std::runtime_error(std::string(step) + " failed");
}

}  // namespace

ZmqContext NewZmqContext() {
  // The first context sets up libraries behind ZeroMQ and the last one shuts them down, without a
  // lock between the two. This one is never used and never ends, so none is the last.
  [[maybe_unused]] static void* const anchor = zmq_ctx_new();
  void* context = zmq_ctx_new();
  Require(context != nullptr, "zmq_ctx_new");
  return ZmqContext(context, [](void* ended) {
    while (zmq_ctx_term(ended) != 0 && zmq_errno() == EINTR) {
    }
  });
}

ZmqSocket::ZmqSocket(ZmqContext context, int type, int linger_ms)
    : context_(std::move(context)), socket_(zmq_socket(context_.get(), type), zmq_close) {
  Require(socket_ != nullptr, "zmq_socket");
  SetOption(ZMQ_LINGER, linger_ms);
}

void ZmqSocket::SetOption(int option, int value) {
  Require(zmq_setsockopt(socket_.get(), option, &value, sizeof value) == 0, "zmq_setsockopt");
}

void ZmqSocket::SubscribeToAll() {
  Require(zmq_setsockopt(socket_.get(), ZMQ_SUBSCRIBE, "", 0) == 0, "zmq_setsockopt");
}

void ZmqSocket::Bind(const std::string& endpoint) {
  Require(zmq_bind(socket_.get(), endpoint.c_str()) == 0, "zmq_bind");
}

void ZmqSocket::Connect(const std::string& endpoint) {
  Require(zmq_connect(socket_.get(), endpoint.c_str()) == 0, "zmq_connect");
}

ZmqSocket ZmqSocket::Monitor(int events) {
  static std::atomic<unsigned long long> monitors;
  const std::string endpoint = "inproc://monitor" + std::to_string(++monitors);
  ZmqSocket monitor(context_, ZMQ_PAIR, 0);
  Require(zmq_socket_monitor(socket_.get(), endpoint.c_str(), events) == 0, "zmq_socket_monitor");
  monitor.Connect(endpoint);
  return monitor;
}

bool ZmqSocket::Send(const std::vector<std::string>& frames) {
  for (const std::string& frame : frames) {
    const int flags = ZMQ_DONTWAIT | (&frame == &frames.back() ? 0 : ZMQ_SNDMORE);
    while (zmq_send(socket_.get(), frame.data(), frame.size(), flags) < 0) {
      if (zmq_errno() != EINTR) return false;
    }
  }
  return true;
}

std::optional<std::vector<std::string>> ZmqSocket::Receive() {
  std::vector<std::string> frames;
  zmq_msg_t frame;
  zmq_msg_init(&frame);
  bool more = true;
  while (more) {
    if (zmq_msg_recv(&frame, socket_.get(), ZMQ_DONTWAIT) >= 0) {
      frames.emplace_back(static_cast<const char*>(zmq_msg_data(&frame)), zmq_msg_size(&frame));
      more = zmq_msg_more(&frame) != 0;
    } else if (zmq_errno() != EINTR) {
      break;
    }
  }
  zmq_msg_close(&frame);
  if (more) return std::nullopt;
  return frames;
}

void ZmqSocket::CatchUp() {
  int events = 0;
  size_t size = sizeof events;
  zmq_getsockopt(socket_.get(), ZMQ_EVENTS, &events, &size);
}

#ifdef __SANITIZE_THREAD__
// ZeroMQ hands memory between its threads by atomics, which the thread sanitizer can't see in a
// library that was built without it.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "called_from_lib:libzmq.so.5\nrace:libzmq.so.5\n";
}
#endif
