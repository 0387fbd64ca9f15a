#include "agent/base/job_queue.h"

#include <deque>
#include <mutex>

#include "agent/base/log.h"
#include "common/guarded.h"

namespace agent {

struct JobQueue::State {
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

  const char* name;
  int width;
  std::mutex mutex;
  std::deque<std::function<void()>> jobs;
  int threads = 0;
};

JobQueue::JobQueue(const char* name, int width) : state_(new State{name, width}) {}

void JobQueue::Post(std::function<void()> job) {
  const std::lock_guard lock(state_->mutex);
  if (state_->threads < state_->width) {
    std::thread([state = state_] {
      while (const auto next = state->TakeJob()) RunGuarded(kLogAgent, state->name, next);
    }).detach();
    ++state_->threads;
  }
  state_->jobs.push_back(std::move(job));
}

}  // namespace agent
