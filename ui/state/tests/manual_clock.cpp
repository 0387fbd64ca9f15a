#include "ui/state/tests/manual_clock.h"

#include <algorithm>

#include "ui/state/tests/loop.h"

namespace test {

void ManualClock::advance(Duration time) {
  const Duration end = elapsed_ + time;
  settle();
  while (!due_.empty() && due_.begin()->first <= end) {
    const auto next = due_.extract(due_.begin());
    elapsed_ = std::max(elapsed_, next.key());
    if (const auto fire = next.mapped().lock()) {
      (*fire)();
      settle();
    }
  }
  elapsed_ = end;
}

int ManualClock::pending() const {
  return static_cast<int>(
      std::ranges::count_if(due_, [](const auto& entry) { return !entry.second.expired(); }));
}

std::shared_ptr<void> ManualClock::schedule(Duration delay, std::function<void()> fire) {
  auto shared = std::make_shared<std::function<void()>>(std::move(fire));
  due_.emplace(elapsed_ + delay, shared);
  return shared;
}

}  // namespace test
