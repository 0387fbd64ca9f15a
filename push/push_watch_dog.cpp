#include "push/push_watch_dog.h"

#include "push/push.h"

namespace vivovoz {

PushWatchDog::PushWatchDog(Push& push, std::chrono::seconds wait_time)
    : QThread(&push), push_(push), wait_time_(wait_time) {}

void PushWatchDog::Watch() {
  if (isRunning()) return;
  answered_ = false;
  start();
}

void PushWatchDog::NotifyAll() {
  const std::lock_guard lock(mutex_);
  answered_ = true;
  changed_.notify_all();
}

void PushWatchDog::run() {
  std::unique_lock lock(mutex_);
  if (!changed_.wait_for(lock, wait_time_, [this] { return answered_; })) Q_EMIT push_.timeout();
}

}  // namespace vivovoz
