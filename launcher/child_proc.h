#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "common/deadline.h"
#include "common/json_object.h"
#include "common/stop_signal.h"
#include "platform/child_process.h"

// The pause before a program is started again: it grows by a second, up to 10, for as long as the
// program keeps ending within 10 s.
std::chrono::seconds RespawnDelay(std::chrono::seconds previous, std::chrono::nanoseconds ran_for);

// Keeps one program of the description file running, from a thread of its own.
class ChildProc {
 public:
  // Starts the program. Throws an AERROR for an entry whose members are of the wrong kind.
  explicit ChildProc(const JsonObject& entry);
  // Returns when the program has ended; it is killed 8 s after the request to stop.
  ~ChildProc();

  // Sends SIGTERM and returns at once. The program is not started again.
  void RequestStop();

 private:
  void Watch();
  // False when it is to stop.
  bool RunOnce(std::chrono::seconds& delay);

  const std::string name_, program_;
  const std::vector<std::string> arguments_;
  const bool run_once_;

  StopSignal stop_;
  std::mutex mutex_;  // A start and the request to stop exclude each other.
  std::shared_ptr<platform::ChildProcess> child_;
  std::optional<Deadline> time_to_kill_;
  std::thread watcher_;
};
