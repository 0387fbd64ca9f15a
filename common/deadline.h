#pragma once

#include <algorithm>
#include <chrono>
#include <climits>

// The moment at which a wait made of several steps gives up.
class Deadline {
 public:
  using Clock = std::chrono::steady_clock;

  explicit Deadline(Clock::duration time) : end_(Clock::now() + time) {}
  static Deadline Never() { return Deadline(std::chrono::years(100)); }

  bool HasPassed() const { return Clock::now() >= end_; }
  Clock::duration Left() const { return std::max(end_ - Clock::now(), Clock::duration::zero()); }

  // What is left, as a time-out for `poll`.
  int LeftMs() const {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(Left()).count();
    return static_cast<int>(std::min<long long>(left, INT_MAX));
  }

 private:
  Clock::time_point end_;
};
