#include "cache/data_queue.h"

#include <mutex>

namespace cache {
namespace {

std::mutex queue_mutex;
IAsyncQ* data_queue = nullptr;

}  // namespace

void SetDataQueue(IAsyncQ* queue) {
  std::lock_guard lock(queue_mutex);
  data_queue = queue;
}

bool QueueDataJob(IAsyncObj* job) {
  std::lock_guard lock(queue_mutex);
  return data_queue && data_queue->Queue(job, nullptr, ASYNCQ_PRIORITY::kNormal) == AERROR::SUCCESS;
}

}  // namespace cache
