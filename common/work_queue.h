#pragma once

#include <functional>
#include <future>
#include <memory>

// Runs jobs in the order of their arrival, at most `width` at a time. It has threads only while it
// has jobs, and those that were posted still run when it is gone. Any thread.
class WorkQueue {
 public:
  WorkQueue(const char* log_tag, const char* name, int width = 1);

  // What the job throws is logged under the queue's name.
  void Post(std::function<void()> job);

  // The future gives the job's result, or throws what it threw. Dropping it does not wait.
  template <class Job>
  auto Submit(Job job) {
    const auto task = std::make_shared<std::packaged_task<decltype(job())()>>(std::move(job));
    auto result = task->get_future();
    Post([task] { (*task)(); });
    return result;
  }

  // Waits for the job's turn and its end. Not from a job of the same queue.
  template <class Job>
  auto Run(Job job) {
    return Submit(std::move(job)).get();
  }

 private:
  struct State;
  const std::shared_ptr<State> state_;
};
