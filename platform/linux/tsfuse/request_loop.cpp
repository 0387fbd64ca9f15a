#include "platform/linux/tsfuse/request_loop.h"

#include <memory>
#include <system_error>

namespace platform::tsfuse {
namespace {

constexpr size_t kMaxThreads = 1024;
constexpr size_t kMaxIdleThreads = 8;

}  // namespace

void RequestLoop::Run() {
  std::unique_lock lock(mutex_);
  StartThread();
  while (!running_.empty() || !ended_.empty()) {
    thread_ended_.wait(lock, [this] { return !ended_.empty(); });
    Threads ended;
    ended.swap(ended_);
    lock.unlock();
    for (std::thread& thread : ended) thread.join();
    lock.lock();
  }
}

void RequestLoop::StartThread() {
  const auto slot = running_.emplace(running_.end());
  try {
    *slot = std::thread(&RequestLoop::Work, this, slot);
    ++idle_;
  } catch (const std::system_error&) {
    running_.erase(slot);  // Requests then wait for a thread that exists.
  }
}

void RequestLoop::Work(Threads::iterator self) {
  const auto buffer = std::make_unique_for_overwrite<char[]>(Channel::kBufferSize);
  while (const size_t length = channel_.Receive({buffer.get(), Channel::kBufferSize})) {
    BeginRequest();
    fuse_session_process(session_, buffer.get(), length, replies_);
    if (!EndRequest()) break;
  }
  std::lock_guard lock(mutex_);
  ended_.splice(ended_.end(), running_, self);
  thread_ended_.notify_one();
}

void RequestLoop::BeginRequest() {
  std::lock_guard lock(mutex_);
  if (--idle_ == 0 && running_.size() < kMaxThreads) StartThread();
}

// Whether the thread is still needed.
bool RequestLoop::EndRequest() {
  std::lock_guard lock(mutex_);
  if (idle_ >= kMaxIdleThreads) return false;
  ++idle_;
  return true;
}

}  // namespace platform::tsfuse
