// Frees a program that is being ended while its change waits for a silent server.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

#include "platform/linux/tsfuse/request.h"

namespace platform::tsfuse {

// A delete or a rename that has been sent can't be called back, so it goes on without its program,
// which gets EINTR. The kernel then no longer holds other changes off; that is done here, or a file
// written now could fall to the delete that is still on its way.
class AbandonedChanges {
 public:
  explicit AbandonedChanges(fuse_chan* channel) : channel_(channel) {}

  // The result of `change`, which waits its turn first; -EINTR when its program has been freed.
  // The request is answered as always. `after_abandoned` gets the change's own result, before other
  // changes go on.
  int Run(Request& request, const std::function<int()>& change,
          const std::function<void(int)>& after_abandoned = {});
  bool AnyRunning();
  // Until no abandoned change runs; false when the request was interrupted first.
  bool WaitForTurn(Request& request);

 private:
  struct Change;
  static void OnInterrupt(fuse_req_t, void* running);

  fuse_chan* const channel_;
  std::mutex mutex_;
  std::condition_variable ended_;
  int abandoned_ = 0;
};

}  // namespace platform::tsfuse
