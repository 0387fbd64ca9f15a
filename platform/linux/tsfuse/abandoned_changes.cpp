#include "platform/linux/tsfuse/abandoned_changes.h"

#include <algorithm>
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
  const Folders& folders;
  bool ended = false;
  bool abandoned = false;
};

int AbandonedChanges::Run(Request& request, const Folders& folders,
                          const std::function<int()>& change,
                          const std::function<void(int)>& after_abandoned) {
  if (!WaitForTurn(request, folders)) return -EINTR;
  Change running = {*this, Channel::LastReceived(), fuse_req_ctx(request.handle())->pid, folders};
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
  std::erase(abandoned_, &running);
  ended_.notify_all();
  return -EINTR;
}

bool AbandonedChanges::AnyRunning() {
  std::lock_guard lock(mutex_);
  return !abandoned_.empty();
}

bool AbandonedChanges::AnyRunningIn(const Folders& folders) {
  std::lock_guard lock(mutex_);
  return AnyIn(folders);
}

bool AbandonedChanges::AnyIn(const Folders& folders) const {
  return std::ranges::any_of(abandoned_, [&](const Change* change) {
    return std::ranges::any_of(change->folders, [&](uint64_t inode) {
      return inode != 0 && std::ranges::count(folders, inode) > 0;
    });
  });
}

bool AbandonedChanges::WaitForTurn(Request& request, const Folders& folders) {
  std::unique_lock lock(mutex_);
  while (!ended_.wait_for(lock, kPatience, [&] { return !AnyIn(folders); })) {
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
    owner.abandoned_.push_back(&change);
    return Channel::AnswerEarly(owner.channel_, change.request, EINTR);
  }
}

}  // namespace platform::tsfuse
