#include "common/semaphore.h"

void Semaphore::Post() {
  std::lock_guard lock(mutex_);
  ++count_;
  posted_.notify_one();
}

void Semaphore::PostAll() {
  std::lock_guard lock(mutex_);
  count_ = waiters_;
  posted_.notify_all();
}

void Semaphore::Wait() {
  std::unique_lock lock(mutex_);
  ++waiters_;
  posted_.wait(lock, [this] { return count_ > 0; });
  --waiters_;
  --count_;
}

void SemaphoreWithFn::Post() {
  std::lock_guard lock(mutex_);
  posted_.notify_one();
}

void SemaphoreWithFn::PostAll() {
  std::lock_guard lock(mutex_);
  posted_.notify_all();
}

void SemaphoreWithFn::Wait() {
  std::unique_lock lock(mutex_);
  posted_.wait(lock, condition_);
}
