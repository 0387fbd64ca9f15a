#include "cache/short_wait.h"

#include <atomic>
#include <thread>

namespace cache {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kLostProcessor{1};
constexpr std::chrono::milliseconds kBusyPeriod{200};

std::atomic<Clock::time_point> busy_until;

}  // namespace

void WaitAwake(std::unique_lock<std::mutex>& lock, const std::function<bool()>& arrived) {
  const Clock::time_point began = Clock::now();
  if (began < busy_until.load()) return;
  lock.unlock();
  for (Clock::time_point now = began; now - began < kShortWait;) {
    if (arrived() && lock.try_lock()) return;
    std::this_thread::yield();
    now = Clock::now();
    if (now - began > kLostProcessor) busy_until = now + kBusyPeriod;
  }
  lock.lock();
}

}  // namespace cache
