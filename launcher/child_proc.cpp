#include "launcher/child_proc.h"

#include <algorithm>
#include <csignal>

#include "common/log.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kLongRun = 10s, kLongestDelay = 10s;
constexpr std::chrono::milliseconds kTimeToEnd = 8s;
constexpr int kMostArguments = 4096;

std::vector<std::string> ArgumentsOf(const JsonObject& entry) {
  const int count = entry["argc"];
  if (count < 0 || count > kMostArguments) throw AERROR::INVALID_PARAMETER;
  std::vector<std::string> arguments;
  for (int i = 0; i < count; ++i) arguments.push_back(entry["args"][std::to_string(i)]);
  return arguments;
}

}  // namespace

std::chrono::seconds RespawnDelay(std::chrono::seconds previous, std::chrono::nanoseconds ran_for) {
  return ran_for >= kLongRun ? 1s : std::min(previous + 1s, kLongestDelay);
}

ChildProc::ChildProc(const JsonObject& entry)
    : name_(entry["name"]),
      program_(entry["program"]),
      arguments_(ArgumentsOf(entry)),
      run_once_(entry["run_once"]),
      watcher_([this] { Watch(); }) {}

ChildProc::~ChildProc() {
  RequestStop();
  // Neither member changes any more.
  if (child_ && !child_->WaitUntilEnded(time_to_kill_->Left())) {
    TS_LOG(ERROR, kLogLauncher,
           "%s %d did not exit within %lld ms of SIGTERM -- SIGKILL (tessara3#1030)", name_.c_str(),
           child_->pid(), static_cast<long long>(kTimeToEnd.count()));
    child_->Signal(SIGKILL);
  }
  watcher_.join();
}

void ChildProc::RequestStop() {
  const std::lock_guard lock(mutex_);
  if (stop_.IsStopped()) return;
  stop_.Stop();
  time_to_kill_.emplace(kTimeToEnd);
  if (child_) child_->Signal(SIGTERM);
}

void ChildProc::Watch() {
  std::chrono::seconds delay = 0s;
  while (RunOnce(delay) && !run_once_ && !stop_.WaitFor(delay)) {
  }
}

bool ChildProc::RunOnce(std::chrono::seconds& delay) {
  TS_LOG(DEBUG, kLogLauncher, "Start to fork %s", name_.c_str());
  const auto start = Clock::now();
  std::unique_lock lock(mutex_);
  if (stop_.IsStopped()) return false;
  const auto child = child_ = platform::ChildProcess::Start(program_, arguments_);
  const int error = errno;
  lock.unlock();

  if (child) {
    const int status = child->Reap();
    delay = RespawnDelay(delay, Clock::now() - start);
    TS_LOG(ERROR, kLogLauncher, "%s %d is killed. ret = %d, status = %d, respawn in %ds",
           name_.c_str(), child->pid(), child->pid(), status, static_cast<int>(delay.count()));
    return true;
  }
  // Memory or processes may be short only for now, and the file missing only while an update is
  // being installed.
  delay = RespawnDelay(delay, 0s);
  if (error == EAGAIN || error == ENOMEM) {
    TS_LOG(ERROR, kLogLauncher, "Failed to fork %s", name_.c_str());
  } else if (program_.empty()) {
    TS_LOG(ERROR, kLogLauncher, "program path of %s is empty", name_.c_str());
  } else {
    TS_LOG(ERROR, kLogLauncher, "Failed to exec %s. errno %d", program_.c_str(), error);
  }
  return true;
}
