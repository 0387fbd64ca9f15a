// The task queue library: worker threads that run jobs. Every call may come from any thread.
#pragma once

#include "common/aerror.h"
#include "common/async_obj.h"
#include "common/ref_object.h"
#include "platform/export.h"
#include "platform/logger.h"

enum class ASYNCQ_PRIORITY : int { kNormal = 0, kHigh = 1 };

// Jobs start in the order of their arrival, those of high priority before all others. An exception
// that leaves a job is logged and goes no further.
//
// Release() uninitializes the queue and ends it; a job of the queue must not call it.
struct IAsyncQ : IRefObject {
  // Gives every waiting job Canceled(context), on this thread and with no lock held, and waits for
  // the running ones: so hold no lock that a job takes. A second call does nothing.
  virtual void Uninitialize() = 0;

  // Never runs the job on this thread. ASYNCQ_NULLOBJECT without a job; ASYNCQ_STOPPED during or
  // after Uninitialize. A refused job is neither run nor cancelled: that is left to the caller.
  virtual AERROR Queue(IAsyncObj* job, void* context, ASYNCQ_PRIORITY priority) = 0;

 protected:
  ~IAsyncQ() = default;
};

// Starts a queue that runs at most `running_cap` jobs at once (0: one on each thread). Always true;
// `out` is set only when the queue could be started.
TS_EXPORT bool InitAsyncQ(int threads, IAsyncQ** out, int running_cap);

TS_EXPORT bool AsyncQ_BindLogger(ILog* log);
TS_EXPORT void AsyncQ_UnbindLogger();
