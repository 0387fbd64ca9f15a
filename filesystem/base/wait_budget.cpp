#include "filesystem/base/wait_budget.h"

#include <algorithm>
#include <chrono>
#include <optional>

namespace {

using Clock = std::chrono::steady_clock;

thread_local std::optional<Clock::time_point> t_deadline;

}  // namespace

UploadWaitBudget::UploadWaitBudget(unsigned long long ms) : owner_(!Armed()) {
  if (owner_) t_deadline = Clock::now() + std::chrono::milliseconds(ms);
}

UploadWaitBudget::~UploadWaitBudget() {
  if (owner_) t_deadline.reset();
}

bool UploadWaitBudget::Armed() { return t_deadline.has_value(); }

unsigned long long UploadWaitBudget::RemainingMs(unsigned long long fallback) {
  if (!Armed()) return fallback;
  const auto left =
      std::chrono::duration_cast<std::chrono::milliseconds>(*t_deadline - Clock::now());
  return std::max<long long>(left.count(), 1);
}
