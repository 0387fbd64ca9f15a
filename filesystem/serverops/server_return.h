// What waits for a server that doesn't answer, and goes on when it does.
//
// While anything waits, the server is asked about that, in growing pauses; and soon after it has
// answered something else. Thread-safe: the lock is a leaf, and nothing is called under it.
#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <mutex>

#include "common/aerror.h"
#include "platform/clock.h"

struct IProtocol_V2;

class ServerReturn {
 public:
  static constexpr std::chrono::seconds kFirstPause{15}, kLongestPause{300};

  struct Waiter {
    // Asks the server about what waits, on the meta queue. CANCEL: it waits no longer.
    std::function<AERROR()> look;
    // Called once, when the server has answered, or when the queue is stopped.
    std::function<void()> go_on;
  };

  static ServerReturn& Instance();

  void Await(const IProtocol_V2& server, Waiter waiter);
  // The server has answered something, so it is worth asking.
  void NoteAnswer(const IProtocol_V2& server);
  // Something else needs what waits.
  void AskNow(const IProtocol_V2& server);
  // A new connector may have the address of one that is gone.
  void Forget(const IProtocol_V2& server);

 private:
  class Question;
  struct Line {
    std::list<Waiter> waiters;
    std::chrono::seconds pause = kFirstPause;
    platform::TimePoint asked = platform::Now(), due = asked + pause;
    bool is_asked = false;  // A Question is on its way.
  };

  void Hurry(const IProtocol_V2& server, std::chrono::seconds pause);
  void Watch();
  void Ask(const IProtocol_V2* server);
  void Release(const IProtocol_V2* server);

  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<const IProtocol_V2*, Line> lines_;
  bool is_watching_ = false;  // A thread runs Watch.
};
