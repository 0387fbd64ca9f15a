#pragma once

#include <sys/types.h>

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace platform {

// A long-running program started by this process. One thread calls `Reap()`; any other may signal
// the process or wait for its end meanwhile. A signal never reaches a stranger that has been given
// the process id since. Destroying the object does nothing to the process.
class ChildProcess {
 public:
  // As `Spawn` does. Null, with errno set, when it can't be started.
  static std::shared_ptr<ChildProcess> Start(const std::string& program,
                                             const std::vector<std::string>& arguments);

  pid_t pid() const { return pid_; }

  // Blocks until the process has ended; returns its raw wait status.
  int Reap();
  // Whether `Reap()` has seen the end within the time.
  bool WaitUntilEnded(std::chrono::steady_clock::duration timeout);
  void Signal(int signal);

 private:
  explicit ChildProcess(pid_t pid) : pid_(pid) {}

  const pid_t pid_;
  std::mutex mutex_;
  std::condition_variable ended_changed_;
  bool ended_ = false;
};

}  // namespace platform
