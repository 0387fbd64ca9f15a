#pragma once

#include <chrono>

#include "common/log.h"
#include "common/text.h"

// Logs how long a step has taken since this was made; as an error when it was slow.
class StepTimer {
 public:
  explicit StepTimer(std::chrono::milliseconds slow, const char* remark = " (SLOW)")
      : slow_(slow), remark_(remark) {}

  template <class... Values>
  void Log(const char* format, Values... values) const {
    const auto elapsed = std::chrono::floor<std::chrono::milliseconds>(Clock::now() - start_);
    const bool is_slow = elapsed > slow_;
    TS_LOG_AT(is_slow ? LOGLEVEL::ERROR : LOGLEVEL::DEBUG, kLogService, "%s elapsed=%lldms%s",
              string_format(format, values...).c_str(), static_cast<long long>(elapsed.count()),
              is_slow ? remark_ : "");
  }

 private:
  using Clock = std::chrono::steady_clock;

  const Clock::time_point start_ = Clock::now();
  const std::chrono::milliseconds slow_;
  const char* const remark_;
};
