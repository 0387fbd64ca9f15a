#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "common/deadline.h"
#include "common/stop_signal.h"
#include "platform/wakeup.h"

// The client side of a control protocol (server_session.h). It follows the server through restarts
// and talks only to one that runs as this process's user or as root.
class CZClientSession {
 public:
  using EventHandler = std::function<void(const std::string& event)>;

  // The server writes its port into [NET] PORT of that file, which is read before each connection.
  explicit CZClientSession(std::string ini_path);
  ~CZClientSession();

  // The reply. Nothing when no server is there, when it goes away meanwhile, when the time is over,
  // or after `Stop`. Calls from several threads overlap.
  std::optional<std::string> Request(const std::string& text, Deadline deadline);

  // False when no server answers in time. Else every later event goes to `handler`, on a thread of
  // the session; after a restart of the server it subscribes anew. Call it until it succeeds once.
  bool Subscribe(EventHandler handler, Deadline deadline);

  // Ends every wait, for good. No handler runs after it has returned, so don't call it from one.
  void Stop();

 private:
  class Connection;

  std::unique_ptr<Connection> Connect(int type, int port);
  std::unique_ptr<Connection> ConnectToEvents(Deadline deadline);
  void ReceiveEvents(std::unique_ptr<Connection> connection, const EventHandler& handler);

  const std::string ini_path_;
  const std::shared_ptr<void> context_;
  StopSignal stopped_;
  const platform::Wakeup stop_wakeup_;
  std::mutex event_thread_mutex_;
  std::thread event_thread_;
};
