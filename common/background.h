// Work that may hang, and a caller that must not.
#pragma once

#include <future>
#include <optional>
#include <thread>

#include "common/deadline.h"

// Runs `job` on a thread of its own. Unlike std::async, dropping the future does not wait for it:
// so the job must own all that it uses.
template <class Job>
auto RunInBackground(Job job) {
  std::packaged_task<decltype(job())()> task(std::move(job));
  auto result = task.get_future();
  std::thread(std::move(task)).detach();
  return result;
}

// The job's result; nothing when it is not there in time. Throws what the job threw.
template <class Result>
std::optional<Result> AwaitResult(std::future<Result> result, Deadline deadline) {
  if (result.wait_for(deadline.Left()) != std::future_status::ready) return std::nullopt;
  return result.get();
}
