// The threads that serve a volume's requests.
#pragma once

#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

#include "platform/linux/tsfuse/channel.h"

namespace platform::tsfuse {

// One thread always waits for the next request, however many are stuck at a server: so what is
// cached is served at once, and the kernel's word that a program was interrupted gets through.
class RequestLoop {
 public:
  RequestLoop(Channel& channel, fuse_session* session, fuse_chan* replies)
      : channel_(channel), session_(session), replies_(replies) {}
  ~RequestLoop();

  // Returns when no request runs any more and none will, as the volume has gone or is refused.
  void Run();
  // From now on each new request fails at once. For a volume that the kernel keeps though it is
  // unmounted, because somebody has a file open, or a copy of the mount.
  void Refuse();

 private:
  using Threads = std::list<std::thread>;

  void StartThread();
  void Work(Threads::iterator self);
  bool BeginRequest(const fuse_in_header& request);
  bool EndRequest(bool may_wait);
  void JoinEnded(std::unique_lock<std::mutex>& lock);

  Channel& channel_;
  fuse_session* const session_;
  fuse_chan* const replies_;

  std::mutex mutex_;
  std::condition_variable changed_;  // A thread has ended, or no request runs any more.
  Threads running_;
  Threads ended_;
  std::condition_variable called_;
  size_t running_requests_ = 0;
  size_t receiving_ = 0;  // Threads that wait for a request, or are on their way there.
  size_t resting_ = 0;
  size_t calls_ = 0;  // Resting threads that have been called and not yet woken.
  bool volume_gone_ = false;
  bool refuses_ = false;
};

}  // namespace platform::tsfuse
