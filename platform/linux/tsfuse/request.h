// The request that this thread is serving.
#pragma once

#include <atomic>
#include <string>

#include "platform/linux/tsfuse/libfuse.h"

namespace platform::tsfuse {

// Lives on the handler's stack; operations must not be called once it has been answered.
class Request {
 public:
  enum Kind {
    kInspects,  // These come by the thousand, and little depends on who asks.
    kOpens,
    kWrites,  // The kernel knows what this and the next one change, and needs no notice.
    kChanges,
    kCloses,  // Often in the midst of an exec, which keeps its program's name locked until it ends.
  };

  Request(fuse_req_t handle, Kind kind, const std::atomic<bool>& volume_gone);
  Request(const Request&) = delete;
  Request& operator=(const Request&) = delete;
  ~Request();

  static Request* Current();  // Null on any other thread.

  fuse_req_t handle() const { return handle_; }
  bool KernelKnowsTheChange() const { return kind_ == kWrites || kind_ == kChanges; }
  const std::string& Process();
  bool Interrupted();

  // Answers with `result`, which is 0 or a negative errno.
  void Finish(int result);

 private:
  const fuse_req_t handle_;
  const Kind kind_;
  const std::atomic<bool>& volume_gone_;
  bool interrupted_ = false;
  bool process_known_ = false;
};

// Whether a signal is pending that is meant to end the program. The kernel reports every signal,
// also a timer's or a child's; a disk never answers those with EINTR, and programs are not written
// for it.
bool IsBeingEnded(pid_t thread);

}  // namespace platform::tsfuse
