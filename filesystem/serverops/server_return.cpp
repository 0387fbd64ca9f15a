#include "filesystem/serverops/server_return.h"

#include <algorithm>
#include <thread>
#include <utility>
#include <vector>

#include "common/async_obj.h"
#include "common/log.h"
#include "filesystem/base/bindings.h"
#include "filesystem/serverops/outages.h"

namespace {

constexpr std::chrono::milliseconds kClockCheck{500};

}  // namespace

// A job of the meta queue, for which an unmount waits: so the drive can't die under it.
class ServerReturn::Question final : public IAsyncObj {
 public:
  explicit Question(const IProtocol_V2* server) : server_(server) {}

  void Process(void*) override {
    ServerReturn::Instance().Ask(server_);
    delete this;
  }
  void Canceled(void*) override {
    ServerReturn::Instance().Release(server_);
    delete this;
  }

 private:
  const IProtocol_V2* const server_;
};

ServerReturn& ServerReturn::Instance() {
  static auto* const instance = new ServerReturn;  // Its thread may still run at the exit.
  return *instance;
}

void ServerReturn::Await(const IProtocol_V2& server, Waiter waiter) {
  std::lock_guard lock(mutex_);
  lines_[&server].waiters.push_back(std::move(waiter));
  if (!std::exchange(is_watching_, true)) std::thread(&ServerReturn::Watch, this).detach();
}

void ServerReturn::NoteAnswer(const IProtocol_V2& server) { Hurry(server, kFirstPause); }

void ServerReturn::AskNow(const IProtocol_V2& server) { Hurry(server, std::chrono::seconds(0)); }

void ServerReturn::Hurry(const IProtocol_V2& server, std::chrono::seconds pause) {
  std::lock_guard lock(mutex_);
  const auto line = lines_.find(&server);
  if (line == lines_.end()) return;
  line->second.due = std::min(line->second.due, line->second.asked + pause);
  changed_.notify_all();
}

void ServerReturn::Forget(const IProtocol_V2& server) {
  std::lock_guard lock(mutex_);
  lines_.erase(&server);
}

void ServerReturn::Watch() {
  std::unique_lock lock(mutex_);
  while (!lines_.empty()) {
    std::vector<const IProtocol_V2*> due;
    for (auto& [server, line] : lines_) {
      if (platform::Now() >= line.due && !std::exchange(line.is_asked, true)) due.push_back(server);
    }
    lock.unlock();
    for (const IProtocol_V2* server : due) {
      // A refusal has called Canceled.
      static_cast<void>(QueueAsyncMeta(new Question(server), nullptr, ASYNCQ_PRIORITY::kNormal));
    }
    lock.lock();
    changed_.wait_for(lock, kClockCheck);
  }
  is_watching_ = false;
}

// About each in turn: one file may make the server hang, and its neighbours may not.
void ServerReturn::Ask(const IProtocol_V2* server) {
  std::unique_lock lock(mutex_);
  for (;;) {
    const auto line = lines_.find(server);
    if (line == lines_.end()) return;
    if (line->second.waiters.empty()) {
      lines_.erase(line);
      return;
    }
    Waiter waiter = std::move(line->second.waiters.front());
    line->second.waiters.pop_front();
    lock.unlock();
    const AERROR answer = waiter.look();
    lock.lock();
    if (answer == AERROR::CANCEL) continue;
    Line& waiting = lines_[server];
    waiting.waiters.push_back(std::move(waiter));
    if (!IsNoWord(answer)) break;
    waiting.pause = std::min(waiting.pause * 2, kLongestPause);
    waiting.asked = platform::Now();
    // Each question with a password that is no longer right may bring the account closer to being
    // locked.
    const bool may_lock_out = answer == AERROR::AUTH_FAILED;
    waiting.due = may_lock_out ? platform::TimePoint::max() : waiting.asked + waiting.pause;
    waiting.is_asked = false;
    return;
  }
  lock.unlock();
  Release(server);
}

void ServerReturn::Release(const IProtocol_V2* server) {
  std::unique_lock lock(mutex_);
  const auto line = lines_.extract(server);
  lock.unlock();
  if (!line) return;
  TS_LOG(MESSAGE, kLogFileSystem, "SERVER-RETURN waiting=%zu", line.mapped().waiters.size());
  for (const Waiter& waiter : line.mapped().waiters) waiter.go_on();
}
