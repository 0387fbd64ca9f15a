#include "filesystem/base/bindings.h"

#include <memory>
#include <mutex>

std::shared_mutex g_cache_lock;
ICache_V2* g_cache_system = nullptr;

namespace {

std::mutex g_asyncq_lock;
IAsyncQ* g_data_queue = nullptr;
IAsyncQ* g_meta_queue = nullptr;

IAsyncQ* Bound(IAsyncQ* const& binding) {
  std::lock_guard lock(g_asyncq_lock);
  return binding;
}

AERROR QueueOn(IAsyncQ* const& binding, IAsyncObj* job, void* context, ASYNCQ_PRIORITY priority) {
  if (!job) return AERROR::ASYNCQ_NULLOBJECT;
  std::unique_lock lock(g_asyncq_lock);
  if (!binding) {
    lock.unlock();
    job->Process(context);
    return AERROR::SUCCESS;
  }
  const AERROR result = binding->Queue(job, context, priority);
  lock.unlock();
  if (result != AERROR::SUCCESS) job->Canceled(context);
  return result;
}

// Deletes itself.
class FunctionJob final : public IAsyncObj {
 public:
  explicit FunctionJob(std::function<void(bool)> work) : work_(std::move(work)) {}
  void Process(void*) override { End(false); }
  void Canceled(void*) override { End(true); }

 private:
  void End(bool cancelled) {
    const std::unique_ptr<FunctionJob> self(this);
    work_(cancelled);
  }

  const std::function<void(bool)> work_;
};

}  // namespace

AERROR QueueAsyncData(IAsyncObj* job, void* context, ASYNCQ_PRIORITY priority) {
  return QueueOn(g_data_queue, job, context, priority);
}

AERROR QueueAsyncMeta(IAsyncObj* job, void* context, ASYNCQ_PRIORITY priority) {
  return QueueOn(g_meta_queue, job, context, priority);
}

void RunOnDataQueue(std::function<void(bool cancelled)> work) {
  // A refusal has called it as cancelled.
  static_cast<void>(
      QueueAsyncData(new FunctionJob(std::move(work)), nullptr, ASYNCQ_PRIORITY::kHigh));
}

void RunOnMetaQueue(std::function<void(bool cancelled)> work) {
  static_cast<void>(
      QueueAsyncMeta(new FunctionJob(std::move(work)), nullptr, ASYNCQ_PRIORITY::kHigh));
}

void BindDataQueue(IAsyncQ* queue) {
  std::lock_guard lock(g_asyncq_lock);
  g_data_queue = queue;
}

void BindMetaQueue(IAsyncQ* queue) {
  std::lock_guard lock(g_asyncq_lock);
  g_meta_queue = queue;
}

bool IsMetaQueueBound() { return Bound(g_meta_queue) != nullptr; }

void StopBoundQueues() {
  // Not under the lock: the running jobs that are waited for queue others.
  if (IAsyncQ* data = Bound(g_data_queue)) data->Uninitialize();
  if (IAsyncQ* meta = Bound(g_meta_queue)) meta->Uninitialize();
}

bool IsCacheBound() {
  std::shared_lock lock(g_cache_lock);
  return g_cache_system != nullptr;
}
