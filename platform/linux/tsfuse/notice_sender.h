// Tells the kernel what it must drop.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/linux/tsfuse/inode_table.h"
#include "platform/linux/tsfuse/libfuse.h"

namespace platform::tsfuse {

// The kernel holds a notice back while a request about the same file or folder is being served,
// so only a thread that serves none, and holds none of our locks, may send it.
class NoticeSender {
 public:
  explicit NoticeSender(fuse_chan* channel);
  // Drops what is still queued. The volume must have gone, or this may wait for a request.
  ~NoticeSender();

  // Never waits.
  void Send(std::vector<Notice> notices);

 private:
  void Run();
  void Deliver(const Notice& notice) const;

  fuse_chan* const channel_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Notice> queue_;
  bool stopped_ = false;
  std::thread thread_;
};

// The one notice that never waits, so that any thread may send it.
void InvalidateAttributes(fuse_chan* channel, InodeId inode);

}  // namespace platform::tsfuse
