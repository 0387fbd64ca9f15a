#pragma once

// A job for a task queue. Exactly one of the two is called for each time it was queued. The queue
// does not own the job and never touches it afterwards, so a job may delete itself there.
struct IAsyncObj {
  virtual void Process(void* context) = 0;
  virtual void Canceled(void* context) = 0;

 protected:
  ~IAsyncObj() = default;
};
