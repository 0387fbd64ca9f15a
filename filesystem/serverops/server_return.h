// The one place that waits for a server's word, and then goes on.
//
// Programs wait in Persist. What they were told is done waits in Await: then the server is asked
// about that, in growing pauses, and soon after it has answered something else.
//
// So it is also the one memory of when a server has answered, fed by all deletes, moves and
// uploads, and by the look-ups before them. Thread-safe: the lock is a leaf, and nothing is called
// under it.
#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "common/aerror.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/serverops/outages.h"
#include "platform/clock.h"

struct IProtocol_V2;
struct _FS_FILE_V2;

// How long a program waits for a server that is away, from the first question without an answer,
// or that is busy. Who comes later than that gives it `late` all the same. A time in which the
// machine sleeps doesn't count.
struct Patience {
  std::chrono::seconds away{20};
  std::chrono::seconds busy{20};
  std::chrono::seconds late{3};
  // For so many calls `busy` is always long enough. Each may last as long as the pause that the
  // service asks for, which the connector makes.
  int busy_calls = 0;
  // For what must not end halfway, or whose program was told that it is done: only this ends the
  // wait, and not the program's end. The looks then run on the same thread, and may use its data.
  std::function<bool()> give_up = {};
};
// Where what is known here will do.
inline const Patience kForWhatIsKnown{.away = std::chrono::seconds(3),
                                      .busy = std::chrono::seconds(3),
                                      .late = std::chrono::seconds(0)};
// Where what gets no answer now is done later.
inline const Patience kOnce{.away = {}, .busy = {}, .late = {}};
// What was promised outlasts a restart at once. In a longer outage it is left to Await.
inline Patience ForPromise(std::function<bool()> give_up) {
  return {.away = std::chrono::seconds(30),
          .busy = std::chrono::seconds(60),
          .late = std::chrono::seconds(0),
          .give_up = std::move(give_up)};
}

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

  // Makes `call` until it has the server's word, or patience or the program has ended. After each
  // call without one, `look` asks about the item: somebody may have changed it, or the call have
  // been carried out. It answers SUCCESS when the call may be made again; any other word ends this
  // as its result. The calls run on this thread, and none is cut short. The looks may go on alone,
  // so they own all that they touch, and wait for nothing themselves. TIMEDOUT: no word has come;
  // `is_unanswered`, unless null, tells whether that is for want of any answer.
  AERROR Persist(const IProtocol_V2& server, const std::function<AERROR()>& call,
                 const std::function<AERROR()>& look, const Patience& patience = {},
                 bool* is_unanswered = nullptr);
  // What the server says to `look`, for which this waits while it is away.
  AERROR Ask(const IProtocol_V2& server, const std::function<AERROR()>& look,
             const Patience& patience = {});
  // For who waits for the server in another way, since then, and has the usual Patience. One that
  // refuses all calls is not silent. When nothing has been heard for a second this has the item
  // looked at that `choose` gives: it may be only one file that makes the server hang.
  Silence Listen(const std::shared_ptr<IProtocol_V2>& server,
                 const std::function<_FS_FILE_V2()>& choose,
                 platform::AwakeClock::time_point since);
  // Whether a question has had no answer for a second: programs are being shown what is known here.
  bool IsSilent(const IProtocol_V2& server);
  // How long that part of a Patience lasts.
  static std::chrono::nanoseconds Limit(std::chrono::nanoseconds time);
  // Makes the seconds of all Patience so long.
  static void SetSecondForTest(std::chrono::milliseconds time);

  void Await(const IProtocol_V2& server, Waiter waiter);
  // How a delete, a move, an upload or a listing has ended.
  void NoteOutcome(const IProtocol_V2& server, AERROR result);
  // The same for a look, which any server that is there answers. Each one is noted (RefreshItem).
  void NoteLook(const IProtocol_V2& server, AERROR result);
  // Of each look, at its answer. True when that has come late, and none had when it was asked for:
  // a server may always be that slow.
  bool NoteAnswerTime(const IProtocol_V2& server, platform::TimePoint asked);
  // Whether a look has got no answer since then.
  bool WasSilentSince(const IProtocol_V2& server, platform::TimePoint time);
  // Whether somebody else may have worked there since then while the server was out of reach from
  // here, or while this machine slept: what was asked for before that looks at the server's copy
  // first. An outage lasts from the first failure until the server has answered again.
  bool MayHaveMissedOthersWork(const IProtocol_V2& server, const Moment& since);
  // Something else needs what waits.
  void AskNow(const IProtocol_V2& server);
  // Before the drive goes: asks about what waits, and gives the answer that time, or a minute while
  // the sign-in is refused for now. Whatever can go on has begun to when this returns.
  void AskAtLast(const IProtocol_V2& server, std::chrono::milliseconds limit);
  // A new connector may have the address of one that is gone.
  void Forget(const IProtocol_V2& server);

 private:
  using Clock = platform::AwakeClock;
  class Question;
  struct Line {
    std::list<Waiter> waiters;
    std::chrono::seconds pause = kFirstPause;
    platform::TimePoint asked = platform::Now(), due = asked + pause;
    bool is_asked = false;            // A Question is on its way.
    AERROR answer = AERROR::SUCCESS;  // To the last.
  };

  // What is known of a server.
  struct Contact {
    bool Hangs() const;
    // Before who has asked in vain `since` then is told of an outage: it must be the same.
    void ForgetFormerOutage(Clock::time_point since);

    Clock::time_point heard, asked;
    platform::TimePoint next_question;
    Clock::time_point silent_since;  // When the first question without an answer was asked.
    int vain_questions = 0;          // Since then.
    bool is_asked = false;           // One is on its way, since `asked`.
    bool hung_last = false;          // The last one got no answer for a second, and no refusal.
    platform::TimePoint slow_since = platform::TimePoint::max();  // All answers since came late.
    platform::TimePoint silent_at = platform::TimePoint::min();   // When a look last got none.
    platform::TimePoint outage_end =
        platform::TimePoint::min();  // Of the last; max() while it lasts.
  };

  AERROR AwaitAnswer(const IProtocol_V2& server, const std::function<AERROR()>& look,
                     Clock::time_point since, std::chrono::nanoseconds limit,
                     const Patience& patience);
  void EndQuestion(const IProtocol_V2& server, Clock::time_point since, Clock::time_point asked,
                   AERROR answer);
  void Hurry(const IProtocol_V2& server, std::chrono::seconds pause);
  void Watch();
  AERROR AskOnce(const IProtocol_V2& server, std::chrono::milliseconds limit);
  void AskWaiters(const IProtocol_V2* server);
  void Release(const IProtocol_V2* server);

  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<const IProtocol_V2*, Line> lines_;
  std::map<const IProtocol_V2*, Contact> contacts_;
  bool is_watching_ = false;  // A thread runs Watch.
  int releases_ = 0;          // That are under way.
};
