// Owners of ZeroMQ's objects, for the sessions in this folder.
#pragma once

#include <zmq.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The request that the transport answers itself, with "<publish port> uid=<uid> pid=<pid>".
inline constexpr std::string_view kSubPortRequest = "ov_req_sub_port";

// Shared by its sockets. The last holder waits until they have sent what lingers.
using ZmqContext = std::shared_ptr<void>;
ZmqContext NewZmqContext();

// For one thread at a time. Setting up throws std::runtime_error; sending and receiving don't.
class ZmqSocket {
 public:
  ZmqSocket(ZmqContext context, int type, int linger_ms);

  void SetOption(int option, int value);
  void SubscribeToAll();
  void Bind(const std::string& endpoint);
  void Connect(const std::string& endpoint);
  // A socket that receives a message for each of the ZMQ_EVENT_ bits that happens to this one.
  // Call `EndMonitor` before that socket goes: a report that nobody can take blocks the context.
  ZmqSocket Monitor(int events);
  void EndMonitor() { zmq_socket_monitor(socket_.get(), nullptr, 0); }

  // Neither waits. One message is one or more frames.
  bool Send(const std::vector<std::string>& frames);
  std::optional<std::vector<std::string>> Receive();

  // Takes note of peers that came, went or subscribed, which sending does only now and then.
  void CatchUp();

  zmq_pollitem_t Readable() const { return {socket_.get(), 0, ZMQ_POLLIN, 0}; }

 private:
  ZmqContext context_;
  std::unique_ptr<void, int (*)(void*)> socket_;
};

inline zmq_pollitem_t ReadableDescriptor(int fd) { return {nullptr, fd, ZMQ_POLLIN, 0}; }
