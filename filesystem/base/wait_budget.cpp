#include "filesystem/base/wait_budget.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <optional>

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// The kernel keeps all others off the folder meanwhile. On a good line most uploads end in it.
constexpr unsigned long long kUsualGraceMs = 2000;

struct Request {
  Clock::time_point begun, deadline;
};
thread_local std::optional<Request> t_request;
std::atomic<unsigned long long> g_grace_ms = kUsualGraceMs;

unsigned long long MsUntil(Clock::time_point time) {
  const auto left = std::chrono::duration_cast<milliseconds>(time - Clock::now());
  return std::max<long long>(left.count(), 1);
}

}  // namespace

UploadWaitBudget::UploadWaitBudget(unsigned long long ms) : owner_(!Armed()) {
  const Clock::time_point now = Clock::now();
  if (owner_) t_request = {now, now + milliseconds(ms)};
}

UploadWaitBudget::~UploadWaitBudget() {
  if (owner_) t_request.reset();
}

bool UploadWaitBudget::Armed() { return t_request.has_value(); }

unsigned long long UploadWaitBudget::RemainingMs(unsigned long long fallback) {
  return Armed() ? MsUntil(t_request->deadline) : fallback;
}

unsigned long long UploadWaitBudget::GraceMs() {
  return Armed() ? MsUntil(t_request->begun + milliseconds(g_grace_ms)) : g_grace_ms.load();
}

void UploadWaitBudget::SetGraceForTest(unsigned long long ms) {
  g_grace_ms = ms ? ms : kUsualGraceMs;
}
