// Keeps a test from becoming unkillable.
#pragma once

#include <chrono>
#include <string>
#include <thread>

#include "common/stop_signal.h"

namespace test {

// A thread that waits for a volume of its own process can't be ended, not even by that process's
// crash. So another process aborts the volume: when the time is over, which fails the test, or when
// this one dies.
class Watchdog {
 public:
  Watchdog(const std::string& mount_point, std::chrono::seconds limit);
  ~Watchdog();

 private:
  StopSignal stop_;
  std::thread thread_;
};

}  // namespace test
