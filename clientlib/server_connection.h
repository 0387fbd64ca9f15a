#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "common/control/client_session.h"

// A time-out as the libraries' callers give it: a negative one means no limit.
inline constexpr int kNoTimeLimit = -1;
Deadline DeadlineAfter(int timeout_ms);

// A library's connection to its control server, from the first try to the close. Once open it stays
// open through restarts of the server. Always held by std::shared_ptr; any thread.
class ServerConnection : public std::enable_shared_from_this<ServerConnection> {
 public:
  // `ini_name` is the file in the user's settings folder that holds the server's port.
  ServerConnection(const char* ini_name, CZClientSession::EventHandler on_event);

  // Whether a server has ever written its port.
  bool IsPortKnown() const;
  // Whether the server answers now. The first success starts the events.
  bool TryToOpen();
  bool IsOpen() const { return open_ && !closed_.IsStopped(); }
  // Waits between two tries. False as soon as the connection is closed.
  bool Pause() const;

  std::optional<std::string> Request(const std::string& text, int timeout_ms);

  // For good; it ends every wait. No further event is handed on after it has returned, and none is
  // still being handled, unless this is called by the handler itself.
  void Close();

 private:
  const std::string ini_path_;
  const CZClientSession::EventHandler on_event_;
  std::mutex opening_mutex_;
  std::atomic<bool> open_ = false;
  StopSignal closed_;
  CZClientSession session_;  // Last: its thread uses the others.
};
