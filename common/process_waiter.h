#pragma once

#include "common/stop_signal.h"

// What a program's main thread blocks on until it is told to end. Any thread.
class ProcessWaiter {
 public:
  // The process's waiter; it is never destroyed.
  static ProcessWaiter& GetInstance();

  // From now on SIGTERM notifies that waiter and no longer ends the process. Call it once.
  static void NotifyOnSigterm();

  // Returns once `Notify()` has been called, also when that was earlier.
  void Wait() const;
  // The same with a limit; true when notified.
  bool WaitFor(std::chrono::nanoseconds time) const { return notified_.WaitFor(time); }
  void Notify() { notified_.Stop(); }
  // True until the first `Notify()`.
  bool GetRunning() const { return !notified_.IsStopped(); }

 private:
  StopSignal notified_;
};
