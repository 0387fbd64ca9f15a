// The task queue that the host lends to this library for read-ahead.
#pragma once

#include "taskq/taskq.h"

namespace cache {

// Null unbinds; no thread is inside the old queue's Queue afterwards.
void SetDataQueue(IAsyncQ* queue);

// False, and the job is not called, when no queue is bound or it has stopped.
[[nodiscard]] bool QueueDataJob(IAsyncObj* job);

}  // namespace cache
