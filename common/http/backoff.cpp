#include "common/http/backoff.h"

#include <algorithm>
#include <cstdlib>
#include <thread>
#include <utility>

#include "common/http/host_call.h"
#include "common/http/http_status.h"

namespace {

constexpr int kFewestAttempts = 4;
constexpr int kMostAttempts = 16;

// Closing a handle only sets a flag, so there is no event to wait for.
constexpr std::chrono::milliseconds kCancelCheckPeriod(100);

}  // namespace

ExponentialBackoff::ExponentialBackoff() : ExponentialBackoff({http::kTooManyRequests}) {}

ExponentialBackoff::ExponentialBackoff(std::initializer_list<int> codes, int attempts)
    : codes_(codes), attempts_(std::clamp(attempts, kFewestAttempts, kMostAttempts)) {}

bool ExponentialBackoff::IsBackoffCode(int status) const {
  return std::ranges::find(codes_, status) != codes_.end();
}

AERROR ExponentialBackoff::Backoff(const std::function<bool()>& cancelled,
                                   std::chrono::seconds told, bool caller_repeats) {
  if (!IsAvaliable()) return AERROR::FAILED;
  const auto time = std::max(caller_repeats ? std::chrono::seconds(0) : NextPause(), Granted(told));
  ++used_;
  const auto is_cancelled = [&] { return cancelled && cancelled(); };
  const bool waited = WaitBeforeRetry(time, [&] { return is_cancelled() || hurried_(); });
  return waited || is_cancelled() ? AERROR::RETRY : AERROR::FAILED;
}

std::chrono::milliseconds RetryPause(std::chrono::seconds seconds) {
  const char* second = std::getenv("TS_RETRY_SECOND_MS");
  if (!second) return seconds;
  return std::chrono::milliseconds(seconds.count() * std::atoi(second));
}

bool WaitBeforeRetry(std::chrono::seconds seconds, const std::function<bool()>& cancelled) {
  return WaitUntil(std::chrono::steady_clock::now() + RetryPause(seconds), cancelled);
}

bool BusyPauses::Wait(const std::function<bool()>& cancelled) {
  constexpr std::chrono::seconds kLongest{8};
  const std::chrono::seconds pause = std::exchange(next_, 2 * next_);
  return pause <= kLongest && WaitBeforeRetry(pause, cancelled);
}

bool WaitUntil(std::chrono::steady_clock::time_point end, const std::function<bool()>& cancelled) {
  using Clock = std::chrono::steady_clock;
  while (!HostCall::Current().ArePausesOver() && (!cancelled || !cancelled())) {
    if (Clock::now() >= end) return true;
    std::this_thread::sleep_until(std::min(end, Clock::now() + kCancelCheckPeriod));
  }
  return false;
}
