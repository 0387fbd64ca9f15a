#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

// A counting semaphore.
class Semaphore {
 public:
  explicit Semaphore(unsigned long count) : count_(count) {}
  virtual ~Semaphore() = default;

  void Post();
  // Sets the count to the number of waiters: all go on, and units posted before are discarded.
  void PostAll();
  void Wait();

 private:
  std::mutex mutex_;
  std::condition_variable posted_;
  unsigned long count_;
  unsigned long waiters_ = 0;
};

// Waits until a condition holds. Who changes what the condition reads posts afterwards; the
// condition runs under the object's mutex and must not post itself.
class SemaphoreWithFn {
 public:
  explicit SemaphoreWithFn(std::function<bool()> condition) : condition_(std::move(condition)) {}
  virtual ~SemaphoreWithFn() = default;

  void Post();
  void PostAll();
  void Wait();

 private:
  std::mutex mutex_;
  std::condition_variable posted_;
  const std::function<bool()> condition_;
};
