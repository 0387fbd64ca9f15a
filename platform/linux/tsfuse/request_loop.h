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

  // Returns when the volume has gone and every thread has ended.
  void Run();

 private:
  using Threads = std::list<std::thread>;

  void StartThread();
  void Work(Threads::iterator self);
  void BeginRequest();
  bool AwaitTurn();

  Channel& channel_;
  fuse_session* const session_;
  fuse_chan* const replies_;

  std::mutex mutex_;
  std::condition_variable thread_ended_;
  Threads running_;
  Threads ended_;
  std::condition_variable called_;
  size_t receiving_ = 0;  // Threads that wait for a request, or are on their way there.
  size_t resting_ = 0;
  size_t calls_ = 0;  // Resting threads that have been called and not yet woken.
  bool volume_gone_ = false;
};

}  // namespace platform::tsfuse
