#include "platform/linux/tsfuse/request_loop.h"

#include <chrono>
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
    ++receiving_;
  } catch (const std::system_error&) {
    running_.erase(slot);  // Requests then wait for a thread that exists.
  }
}

void RequestLoop::Work(Threads::iterator self) {
  const auto buffer = std::make_unique_for_overwrite<char[]>(Channel::kBufferSize);
  size_t length = 0;
  while ((length = channel_.Receive({buffer.get(), Channel::kBufferSize})) > 0) {
    const bool may_wait = MayWait(*reinterpret_cast<const fuse_in_header*>(buffer.get()));
    if (may_wait) BeginRequest();
    fuse_session_process(session_, buffer.get(), length, replies_);
    if (may_wait && !AwaitTurn()) break;
  }
  std::lock_guard lock(mutex_);
  if (length == 0) {
    volume_gone_ = true;
    called_.notify_all();
  }
  ended_.splice(ended_.end(), running_, self);
  thread_ended_.notify_one();
}

void RequestLoop::BeginRequest() {
  std::lock_guard lock(mutex_);
  if (--receiving_ > 0) return;
  if (resting_ > calls_) {
    ++calls_;
    ++receiving_;
    called_.notify_one();
  } else if (running_.size() < kMaxThreads) {
    StartThread();
  }
}

// False when the thread is no longer needed.
bool RequestLoop::AwaitTurn() {
  std::unique_lock lock(mutex_);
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
