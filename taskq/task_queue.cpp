#include "taskq/task_queue.h"

#include <exception>

#include "common/log.h"

namespace taskq {
namespace {

thread_local const TaskQueue* queue_of_this_thread = nullptr;

void Call(void (IAsyncObj::*entry)(void*), IAsyncObj* job, void* context) {
  try {
    (job->*entry)(context);
  } catch (AERROR code) {
    TS_LOG(ERROR, kLogCache, "A job threw %s", GetAERRORA(code));
  } catch (const std::exception& error) {
    TS_LOG(ERROR, kLogCache, "A job threw: %s", error.what());
  } catch (...) {
    TS_LOG(ERROR, kLogCache, "A job threw an unknown exception");
  }
}

}  // namespace

TaskQueue::TaskQueue(int workers) {
  try {
    for (int i = 0; i < workers; ++i) workers_.emplace_back(&TaskQueue::Work, this);
  } catch (...) {
    Uninitialize();
    throw;
  }
}

void TaskQueue::Release() {
  Uninitialize();
  JoinWorkers();
  delete this;
}

void TaskQueue::Uninitialize() {
  std::deque<Task> waiting;
  {
    std::lock_guard lock(mutex_);
    if (stopped_) return;
    stopped_ = true;
    waiting.swap(high_);
    waiting.insert(waiting.end(), normal_.begin(), normal_.end());
    normal_.clear();
  }
  changed_.notify_all();
  // Before the join: a running job may be waiting for one of these.
  for (const Task& task : waiting) Call(&IAsyncObj::Canceled, task.job, task.context);
  // A worker can't wait for itself; Release makes up for it.
  if (queue_of_this_thread != this) JoinWorkers();
}

AERROR TaskQueue::Queue(IAsyncObj* job, void* context, ASYNCQ_PRIORITY priority) {
  if (!job) return AERROR::ASYNCQ_NULLOBJECT;
  std::lock_guard lock(mutex_);
  if (stopped_) return AERROR::ASYNCQ_STOPPED;
  (priority == ASYNCQ_PRIORITY::kHigh ? high_ : normal_).push_back({job, context});
  changed_.notify_one();
  return AERROR::SUCCESS;
}

void TaskQueue::Work() {
  queue_of_this_thread = this;
  while (const auto task = WaitForTask()) Call(&IAsyncObj::Process, task->job, task->context);
}

std::optional<TaskQueue::Task> TaskQueue::WaitForTask() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return stopped_ || !high_.empty() || !normal_.empty(); });
  if (stopped_) return std::nullopt;
  std::deque<Task>& list = high_.empty() ? normal_ : high_;
  const Task task = list.front();
  list.pop_front();
  return task;
}

void TaskQueue::JoinWorkers() {
  std::lock_guard lock(join_mutex_);
  for (std::thread& worker : workers_) worker.join();
  workers_.clear();
}

}  // namespace taskq
