#include "platform/linux/tsfuse/abandoned_changes.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/linux/tsfuse/channel.h"

namespace platform::tsfuse {
namespace {

// Long enough for a change to end by itself, unless it is stuck.
constexpr std::chrono::milliseconds kPatience{250};
constexpr std::chrono::seconds kSilenceCheck{1};

}  // namespace

struct AbandonedChanges::Change {
  AbandonedChanges& owner;
  const uint64_t request;
  const pid_t program;
  const Folders& folders;
  const AwakeClock::time_point begun = AwakeClock::now();
  bool is_vain = false;
  bool ended = false;
  bool abandoned = false;
};

AbandonedChanges::~AbandonedChanges() {
  {
    std::lock_guard lock(mutex_);
    is_closing_ = true;
    closing_.notify_all();
  }
  if (watcher_.joinable()) watcher_.join();
}

int AbandonedChanges::Run(Request& request, const Folders& folders, bool keeps_folder,
                          const std::function<int()>& change,
                          const std::function<void(int)>& after_abandoned) {
  if (const int error = WaitForTurn(request, folders)) return error;
  Change running = {*this, Channel::LastReceived(), fuse_req_ctx(request.handle())->pid, folders};
  if (keeps_folder) {
    std::lock_guard lock(mutex_);
    keeping_folders_.push_back(&running);
    if (!std::exchange(is_watching_, true)) {
      if (watcher_.joinable()) watcher_.join();  // It has ended.
      watcher_ = std::thread(&AbandonedChanges::Watch, this);
    }
  }
  fuse_req_interrupt_func(request.handle(), OnInterrupt, &running);
  const int result = change();
  {
    std::lock_guard lock(mutex_);
    running.ended = true;
    std::erase(keeping_folders_, &running);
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

bool AbandonedChanges::AnyIn(const Folders& folders) const {
  return std::ranges::any_of(abandoned_, [&](const Change* change) {
    return std::ranges::any_of(change->folders, [&](uint64_t inode) {
      return inode != 0 && std::ranges::count(folders, inode) > 0;
    });
  });
}

int AbandonedChanges::WaitForTurn(Request& request, const Folders& folders) {
  const AwakeClock::time_point begun = AwakeClock::now();
  std::unique_lock lock(mutex_);
  while (!ended_.wait_for(lock, kPatience, [&] { return !AnyIn(folders); })) {
    lock.unlock();
    if (request.Interrupted()) return -EINTR;
    if (operations_.IsSilent(begun)) return -ETIMEDOUT;
    lock.lock();
  }
  return 0;
}

void AbandonedChanges::Abandon(Change& change, int error) {
  change.abandoned = true;
  abandoned_.push_back(&change);
  Channel::AnswerEarly(channel_, change.request, error);
}

// What the server hasn't been sent yet ends by itself when that is silent.
void AbandonedChanges::Watch() {
  std::unique_lock lock(mutex_);
  while (!keeping_folders_.empty()) {
    if (closing_.wait_for(lock, kSilenceCheck, [this] { return is_closing_; })) return;
    for (Change* const change : keeping_folders_) {
      if (change->abandoned) continue;
      const bool was_vain = std::exchange(change->is_vain, operations_.IsSilent(change->begun));
      if (was_vain && change->is_vain) Abandon(*change, ETIMEDOUT);
    }
  }
  is_watching_ = false;
}

// On the thread that received the kernel's word, which comes only for the program's first signal.
void AbandonedChanges::OnInterrupt(fuse_req_t, void* running) {
  if (Request::Current()) return;  // The word came first, and this is the change's own thread.
  Change& change = *static_cast<Change*>(running);
  AbandonedChanges& owner = change.owner;
  std::unique_lock lock(owner.mutex_);
  while (!owner.ended_.wait_for(lock, kPatience, [&] { return change.ended; })) {
    if (change.abandoned) return;
    if (IsBeingEnded(change.program)) return owner.Abandon(change, EINTR);
  }
}

}  // namespace platform::tsfuse
