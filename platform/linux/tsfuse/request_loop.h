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
  bool EndRequest();

  Channel& channel_;
  fuse_session* const session_;
  fuse_chan* const replies_;

  std::mutex mutex_;
  std::condition_variable thread_ended_;
  Threads running_;
  Threads ended_;
  size_t idle_ = 0;
};

}  // namespace platform::tsfuse
