#include "platform/child_process.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

#include "platform/process.h"

namespace platform {

std::shared_ptr<ChildProcess> ChildProcess::Start(const std::string& program,
                                                  const std::vector<std::string>& arguments) {
  const pid_t pid = Spawn(program, arguments);
  if (pid < 0) return nullptr;
  return std::shared_ptr<ChildProcess>(new ChildProcess(pid));
}

int ChildProcess::Reap() {
  // The id stays ours until `waitpid`, which therefore shares the lock with `Signal`.
  siginfo_t info;
  TEMP_FAILURE_RETRY(waitid(P_PID, pid_, &info, WEXITED | WNOWAIT));
  const std::lock_guard lock(mutex_);
  int status = 0;
  TEMP_FAILURE_RETRY(waitpid(pid_, &status, 0));
  ended_ = true;
  ended_changed_.notify_all();
  return status;
}

bool ChildProcess::WaitUntilEnded(std::chrono::steady_clock::duration timeout) {
  std::unique_lock lock(mutex_);
  return ended_changed_.wait_for(lock, timeout, [this] { return ended_; });
}

void ChildProcess::Signal(int signal) {
  const std::lock_guard lock(mutex_);
  if (!ended_) kill(pid_, signal);
}

}  // namespace platform
