// What the mount service has bound into this library. None of it is owned here.
#pragma once

#include <functional>
#include <shared_mutex>

#include "common/aerror.h"
#include "platform/export.h"
#include "taskq/taskq.h"

struct ICache_V2;

// Hold g_cache_lock shared while g_cache_system is used; only binding takes it exclusively.
extern std::shared_mutex g_cache_lock;
extern ICache_V2* g_cache_system;  // Null while no cache is bound.
bool IsCacheBound();

// Runs the job on the queue, or at once on this thread while none is bound. A job that the queue
// refuses has had its Canceled called when the error comes back.
TS_VISIBLE AERROR QueueAsyncData(IAsyncObj* job, void* context, ASYNCQ_PRIORITY priority);
TS_VISIBLE AERROR QueueAsyncMeta(IAsyncObj* job, void* context, ASYNCQ_PRIORITY priority);

// The same for a function, which is told whether the queue has cancelled it.
void RunOnDataQueue(std::function<void(bool cancelled)> work);
void RunOnMetaQueue(std::function<void(bool cancelled)> work);

void BindDataQueue(IAsyncQ* queue);
void BindMetaQueue(IAsyncQ* queue);
bool IsMetaQueueBound();
// Stops the data queue, then the meta queue, and waits for their running jobs.
void StopBoundQueues();
