#include "platform/linux/tsfuse/request.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fstream>

#include "platform/process.h"
#include "platform/tsfuse.h"

namespace platform::tsfuse {
namespace {

using Clock = std::chrono::steady_clock;

// Finding a name takes longer than most requests do; but an exec changes it under the same number.
constexpr std::chrono::seconds kProcessNameLife{1};

struct KnownProcess {
  pid_t pid = -1;
  Clock::time_point expiry;
  std::string name;
};

thread_local Request* t_current = nullptr;
thread_local KnownProcess t_process;

std::string LowerCaseProcessName(pid_t pid) {
  std::string name = ProcessName(pid);
  std::ranges::transform(name, name.begin(), [](char c) -> char {
    return c == '\\' ? '/' : c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c;
  });
  return name;
}

constexpr unsigned long long SignalBit(int signal) { return 1ULL << (signal - 1); }

}  // namespace

bool IsBeingEnded(pid_t thread) {
  // A signal that the program doesn't handle shows as SIGKILL.
  constexpr unsigned long long kEnding = SignalBit(SIGKILL) | SignalBit(SIGINT) |
                                         SignalBit(SIGTERM) | SignalBit(SIGQUIT) |
                                         SignalBit(SIGHUP) | SignalBit(SIGABRT);
  std::ifstream status("/proc/" + std::to_string(thread) + "/status");
  if (!status) return true;
  unsigned long long pending = 0, blocked = 0;
  for (std::string line; std::getline(status, line);) {
    const bool lists_pending = line.starts_with("SigPnd:") || line.starts_with("ShdPnd:");
    if (!lists_pending && !line.starts_with("SigBlk:")) continue;
    (lists_pending ? pending : blocked) |= std::strtoull(&line[line.find(':') + 1], nullptr, 16);
  }
  return pending & ~blocked & kEnding;  // A blocked one waits until the program's work is done.
}

Request::Request(fuse_req_t handle, Kind kind, const std::atomic<bool>& volume_gone)
    : handle_(handle), kind_(kind), volume_gone_(volume_gone) {
  t_current = this;
}

Request::~Request() { t_current = nullptr; }

Request* Request::Current() { return t_current; }

const std::string& Request::Process() {
  if (process_known_) return t_process.name;
  const pid_t pid = fuse_req_ctx(handle_)->pid;
  const auto now = Clock::now();
  const bool may_be_old = kind_ != kOpens && kind_ != kChanges;
  const bool is_known = may_be_old && pid == t_process.pid && now <= t_process.expiry;
  if (pid == 0 || (kind_ == kCloses && !is_known)) {  // 0 stands for the kernel itself.
    t_process = {pid, now, std::to_string(pid)};
  } else if (!is_known) {
    t_process = {pid, now + kProcessNameLife, LowerCaseProcessName(pid)};
  }
  process_known_ = true;
  return t_process.name;
}

bool Request::Interrupted() {
  interrupted_ = interrupted_ || volume_gone_ ||
                 (fuse_req_interrupted(handle_) && IsBeingEnded(fuse_req_ctx(handle_)->pid));
  return interrupted_;
}

void Request::Finish(int result) {
  fuse_reply_err(handle_, result < 0 && interrupted_ ? EINTR : -result);
}

const std::string& RequestingProcess() {
  static const std::string kNobody;
  return t_current ? t_current->Process() : kNobody;
}

pid_t RequestingPid() {
  return t_current ? ProcessOfThread(fuse_req_ctx(t_current->handle())->pid) : 0;
}

bool RequestInterrupted() { return t_current && t_current->Interrupted(); }

}  // namespace platform::tsfuse
