#include "platform/linux/tsfuse/request_loop.h"

#include <cerrno>
#include <chrono>
#include <csignal>
#include <memory>
#include <system_error>

namespace platform::tsfuse {
namespace {

constexpr size_t kMaxThreads = 1024;
// The kernel hands requests to its waiting threads in turn, and each has buffers of its own: the
// fewer take turns, the warmer these stay. The others rest, and end when they are not needed.
constexpr size_t kMaxReceiving = 2;
constexpr std::chrono::seconds kLongestRest{2};

// Each delete is followed by a "forget", beside the next delete: not worth waking a thread for.
bool MayWait(const fuse_in_header& request) { return request.opcode != FUSE_FORGET; }

// Ends the system call that the thread is in.
void Interrupt(std::thread& thread) {
  struct sigaction action = {};
  action.sa_handler = [](int) {};
  sigaction(SIGRTMAX, &action, nullptr);
  pthread_kill(thread.native_handle(), SIGRTMAX);
}

}  // namespace

RequestLoop::~RequestLoop() {
  std::unique_lock lock(mutex_);
  channel_.StopReceiving();
  volume_gone_ = true;
  called_.notify_all();
  while (!running_.empty()) {
    // One that is only about to wait for a request needs another one.
    for (std::thread& thread : running_) Interrupt(thread);
    changed_.wait_for(lock, std::chrono::milliseconds(10));
  }
  JoinEnded(lock);
}

void RequestLoop::Run() {
  std::unique_lock lock(mutex_);
  StartThread();
  const auto is_refused = [this] { return refuses_ && running_requests_ == 0; };
  while (!is_refused() && !(running_.empty() && ended_.empty())) {
    changed_.wait(lock, [&] { return !ended_.empty() || is_refused(); });
    JoinEnded(lock);
  }
}

void RequestLoop::Refuse() {
  std::lock_guard lock(mutex_);
  refuses_ = true;
  changed_.notify_one();
}

void RequestLoop::JoinEnded(std::unique_lock<std::mutex>& lock) {
  Threads ended;
  ended.swap(ended_);
  lock.unlock();
  for (std::thread& thread : ended) thread.join();
  lock.lock();
}

void RequestLoop::StartThread() {
  const auto slot = running_.emplace(running_.end());
  try {
    *slot = std::thread(&RequestLoop::Work, this, slot);
    ++receiving_;
  } catch (const std::system_error&) {
    running_.erase(slot);  // Requests then wait for a thread that exists.
  }
}

void RequestLoop::Work(Threads::iterator self) {
  const auto buffer = std::make_unique_for_overwrite<char[]>(Channel::kBufferSize);
  size_t length = 0;
  while ((length = channel_.Receive({buffer.get(), Channel::kBufferSize})) > 0) {
    const auto& request = *reinterpret_cast<const fuse_in_header*>(buffer.get());
    const bool may_wait = MayWait(request);
    if (!BeginRequest(request)) {
      Channel::AnswerEarly(replies_, request.unique, ENOTCONN);
      continue;
    }
    fuse_session_process(session_, buffer.get(), length, replies_);
    if (!EndRequest(may_wait)) break;
  }
  std::lock_guard lock(mutex_);
  if (length == 0) {
    volume_gone_ = true;
    called_.notify_all();
  }
  ended_.splice(ended_.end(), running_, self);
  changed_.notify_one();
}

// False when the request is refused.
bool RequestLoop::BeginRequest(const fuse_in_header& request) {
  std::lock_guard lock(mutex_);
  const bool frees_running_one = request.opcode == FUSE_INTERRUPT && running_requests_ > 0;
  if (refuses_ && !frees_running_one) return false;
  ++running_requests_;
  if (!MayWait(request) || --receiving_ > 0) return true;
  if (resting_ > calls_) {
    ++calls_;
    ++receiving_;
    called_.notify_one();
  } else if (running_.size() < kMaxThreads) {
    StartThread();
  }
  return true;
}

// Waits until the thread's turn comes to receive; false when it is no longer needed.
bool RequestLoop::EndRequest(bool may_wait) {
  std::unique_lock lock(mutex_);
  if (--running_requests_ == 0 && refuses_) changed_.notify_one();
  if (!may_wait) return true;
  if (receiving_ < kMaxReceiving) {
    ++receiving_;
    return true;
  }
  ++resting_;
  called_.wait_for(lock, kLongestRest, [this] { return calls_ > 0 || volume_gone_; });
  --resting_;
  if (calls_ == 0) return false;
  --calls_;
  return true;
}

}  // namespace platform::tsfuse
