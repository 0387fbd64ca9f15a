// Calls that may block, made without the event loop's waiting for them.
#pragma once

#include <future>
#include <thread>

#include "ui/state/event_loop.h"
#include "ui/state/task.h"

namespace ui {

namespace detail {

template <class Result>
struct WorkerAwaiter {
  std::packaged_task<Result()>* job;

  bool await_ready() const { return false; }
  void await_suspend(std::coroutine_handle<> flow) {
    std::thread([job = job, flow] {
      (*job)();
      postToLoop([flow] { flow.resume(); });
    }).detach();
  }
  void await_resume() const {}
};

}  // namespace detail

// Runs `job` on a thread made for it, so that one that hangs holds up no other. Gives its result on
// the event loop, or throws there what it threw. The job must own all that it uses: its caller may
// be gone before it ends. It is destroyed on the loop.
template <class Job, class Result = std::invoke_result_t<Job&>>
Task<Result> runOnWorker(Job job) {
  std::packaged_task<Result()> task(std::move(job));
  std::future<Result> result = task.get_future();
  detail::WorkerAwaiter<Result> awaiter{&task};
  co_await awaiter;
  co_return result.get();
}

}  // namespace ui
