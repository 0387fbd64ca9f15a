#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace cache {

// Gives each download that somebody waits for a thread to itself, so that none waits behind another
// file's. The reader's own thread would not do: inside a connector it could neither give up on a
// silent server nor return with the first piece of a long range.
class FetchThreads {
 public:
  ~FetchThreads() { Stop(); }

  // Starts `work` at once, on an idle thread or a new one. False when there is neither.
  [[nodiscard]] bool Start(std::function<void()> work);

  void Stop();  // Waits for all work.

 private:
  void Serve();

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::function<void()>> starting_;
  std::atomic<unsigned> started_ = 0;
  size_t idle_ = 0;
  size_t awake_ = 0;  // Idle threads that need no waking.
  bool stopped_ = false;
  std::vector<std::thread> threads_;
};

}  // namespace cache
