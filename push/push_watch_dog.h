#pragma once

#include <QThread>
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace vivovoz {

class Push;

// Waits for the answer to one ping, and raises its Push's `timeout()` when none comes.
class PushWatchDog final : public QThread {
 public:
  // It becomes a child of `push`.
  PushWatchDog(Push& push, std::chrono::seconds wait_time);

  // Starts a wait, unless one is running.
  void Watch();
  // Ends the wait, also one that its thread has not begun yet.
  void NotifyAll();

 private:
  void run() override;

  Push& push_;
  const std::chrono::seconds wait_time_;
  std::mutex mutex_;
  std::condition_variable changed_;
  bool answered_ = false;
};

}  // namespace vivovoz
