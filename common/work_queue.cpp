#include "common/work_queue.h"

#include <deque>
#include <mutex>

#include "common/guarded.h"

struct WorkQueue::State {
  // Empty when there is none; the calling thread no longer counts then.
  std::function<void()> TakeJob() {
    const std::lock_guard lock(mutex);
    if (jobs.empty()) {
      --threads;
      return {};
    }
    std::function<void()> job = std::move(jobs.front());
    jobs.pop_front();
    return job;
  }

  const char* log_tag;
  const char* name;
  int width;
  std::mutex mutex;
  std::deque<std::function<void()>> jobs;
  int threads = 0;
};

WorkQueue::WorkQueue(const char* log_tag, const char* name, int width)
    : state_(new State{log_tag, name, width}) {}

void WorkQueue::Post(std::function<void()> job) {
  const std::lock_guard lock(state_->mutex);
  if (state_->threads < state_->width) {
    std::thread([state = state_] {
      while (const auto next = state->TakeJob()) RunGuarded(state->log_tag, state->name, next);
    }).detach();
    ++state_->threads;
  }
  state_->jobs.push_back(std::move(job));
}
