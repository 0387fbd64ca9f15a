#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "taskq/taskq.h"

namespace taskq {

class TaskQueue final : public IAsyncQ {
 public:
  // Throws std::system_error when a thread can't be started.
  explicit TaskQueue(int workers);

  void Release() override;
  void Uninitialize() override;
  AERROR Queue(IAsyncObj* job, void* context, ASYNCQ_PRIORITY priority) override;

 private:
  struct Task {
    IAsyncObj* job;
    void* context;
  };

  ~TaskQueue() = default;

  void Work();
  std::optional<Task> WaitForTask();  // Nothing once the queue is stopped.
  void JoinWorkers();

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Task> high_;
  std::deque<Task> normal_;
  bool stopped_ = false;

  std::mutex join_mutex_;
  std::vector<std::thread> workers_;
};

}  // namespace taskq
