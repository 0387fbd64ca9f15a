#include "platform/linux/tsfuse/abandoned_changes.h"

#include <cerrno>
#include <chrono>

#include "platform/linux/tsfuse/channel.h"

namespace platform::tsfuse {
namespace {

// Long enough for a change to end by itself, unless it is stuck.
constexpr std::chrono::milliseconds kPatience{250};

}  // namespace

struct AbandonedChanges::Change {
  AbandonedChanges& owner;
  const uint64_t request;
  const pid_t program;
  bool ended = false;
  bool abandoned = false;
};

int AbandonedChanges::Run(Request& request, const std::function<int()>& change,
                          const std::function<void(int)>& after_abandoned) {
  if (!WaitForTurn(request)) return -EINTR;
  Change running = {*this, Channel::LastReceived(), fuse_req_ctx(request.handle())->pid};
  fuse_req_interrupt_func(request.handle(), OnInterrupt, &running);
  const int result = change();
  {
    std::lock_guard lock(mutex_);
    running.ended = true;
    ended_.notify_all();
  }
  fuse_req_interrupt_func(request.handle(), nullptr, nullptr);  // Waits for OnInterrupt.
  if (!running.abandoned) return result;
  if (after_abandoned) after_abandoned(result);
  std::lock_guard lock(mutex_);
  --abandoned_;
  ended_.notify_all();
  return -EINTR;
}

bool AbandonedChanges::AnyRunning() {
  std::lock_guard lock(mutex_);
  return abandoned_ > 0;
}

bool AbandonedChanges::WaitForTurn(Request& request) {
  std::unique_lock lock(mutex_);
  while (!ended_.wait_for(lock, kPatience, [this] { return abandoned_ == 0; })) {
    if (request.Interrupted()) return false;
  }
  return true;
}

// On the thread that received the kernel's word, which comes only for the program's first signal.
void AbandonedChanges::OnInterrupt(fuse_req_t, void* running) {
  if (Request::Current()) return;  // The word came first, and this is the change's own thread.
  Change& change = *static_cast<Change*>(running);
  AbandonedChanges& owner = change.owner;
  std::unique_lock lock(owner.mutex_);
  while (!owner.ended_.wait_for(lock, kPatience, [&] { return change.ended; })) {
    if (!IsBeingEnded(change.program)) continue;
    change.abandoned = true;
    ++owner.abandoned_;
    return Channel::AnswerEarly(owner.channel_, change.request, EINTR);
  }
}

}  // namespace platform::tsfuse
