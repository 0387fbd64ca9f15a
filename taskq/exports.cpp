#include <algorithm>
#include <system_error>

#include "common/log.h"
#include "taskq/task_queue.h"
#include "taskq/taskq.h"

bool InitAsyncQ(int threads, IAsyncQ** out, int running_cap) {
  if (!out || threads <= 0) return true;
  // Threads beyond the cap would never get to run a job.
  const int workers = running_cap > 0 ? std::min(threads, running_cap) : threads;
  try {
    *out = new taskq::TaskQueue(workers);
  } catch (const std::system_error& error) {
    TS_LOG(ERROR, kLogCache, "Cannot start a task queue: %s", error.what());
  }
  return true;
}

bool AsyncQ_BindLogger(ILog* log) { return BindModuleLogger(log); }

void AsyncQ_UnbindLogger() { UnbindModuleLogger(); }
