// Frees a program that is being ended while its change waits for a silent server.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

#include "platform/linux/tsfuse/request.h"

namespace platform::tsfuse {

// A delete or a rename that has been sent can't be called back, so it goes on without its program,
// which gets EINTR. The kernel then no longer holds other changes off in the folders concerned;
// that is done here, or a file written now could fall to the delete that is still on its way.
class AbandonedChanges {
 public:
  using Folders = std::vector<uint64_t>;  // By their inodes.

  explicit AbandonedChanges(fuse_chan* channel) : channel_(channel) {}

  // The result of `change`, which waits its turn first; -EINTR when its program has been freed.
  // The request is answered as always. `after_abandoned` gets the change's own result, before other
  // changes go on.
  int Run(Request& request, const Folders& folders, const std::function<int()>& change,
          const std::function<void(int)>& after_abandoned = {});
  bool AnyRunning();
  bool AnyRunningIn(const Folders& folders);
  // Until no abandoned change runs there; false when the request was interrupted first.
  bool WaitForTurn(Request& request, const Folders& folders);

 private:
  struct Change;
  bool AnyIn(const Folders& folders) const;  // With the lock.
  static void OnInterrupt(fuse_req_t, void* running);

  fuse_chan* const channel_;
  std::mutex mutex_;
  std::condition_variable ended_;
  std::vector<const Change*> abandoned_;
};

}  // namespace platform::tsfuse
