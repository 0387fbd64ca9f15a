// Frees a program whose change waits for a silent server: when it is being ended, or when others
// would wait behind it for the folder.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/linux/tsfuse/request.h"
#include "platform/tsfuse.h"

namespace platform::tsfuse {

// A delete or a rename that has been sent can't be called back, so it goes on without its program,
// which gets EINTR or ETIMEDOUT. The kernel then no longer holds other changes off in the folders
// concerned; that is done here, or a file written now could fall to the delete that is still on its
// way.
class AbandonedChanges {
 public:
  using Folders = std::vector<uint64_t>;  // By their inodes.

  AbandonedChanges(fuse_chan* channel, Operations& operations)
      : channel_(channel), operations_(operations) {}
  AbandonedChanges(const AbandonedChanges&) = delete;
  AbandonedChanges& operator=(const AbandonedChanges&) = delete;
  ~AbandonedChanges();

  // The result of `change`, which waits its turn first; -EINTR when its program has been freed.
  // The request is answered as always. `keeps_folder`: the kernel lets no other program change the
  // folder meanwhile. `after_abandoned` gets the change's own result, before other changes go on.
  int Run(Request& request, const Folders& folders, bool keeps_folder,
          const std::function<int()>& change, const std::function<void(int)>& after_abandoned = {});
  bool AnyRunning();
  // Until no abandoned change runs there: 0, or the error if it gave up first.
  int WaitForTurn(Request& request, const Folders& folders);

 private:
  struct Change;
  bool AnyIn(const Folders& folders) const;  // With the lock.
  void Abandon(Change& change, int error);   // With the lock.
  static void OnInterrupt(fuse_req_t, void* running);
  void Watch();

  fuse_chan* const channel_;
  Operations& operations_;
  std::mutex mutex_;
  std::condition_variable ended_, closing_;
  std::vector<const Change*> abandoned_;
  std::vector<Change*> keeping_folders_;
  std::thread watcher_;  // Runs Watch while any of these does.
  bool is_watching_ = false, is_closing_ = false;
};

}  // namespace platform::tsfuse
