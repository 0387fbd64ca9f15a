#include "filesystem/serverops/server_return.h"

#include <algorithm>
#include <atomic>
#include <thread>
#include <utility>
#include <vector>

#include "common/async_obj.h"
#include "common/learned_features.h"
#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/base/bindings.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/serverops/server_op.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::nanoseconds;
using Clock = platform::AwakeClock;

constexpr milliseconds kClockCheck{500};
constexpr std::chrono::seconds kShortestSleep{1};

constexpr milliseconds kShortestPause{250}, kLongestPauseOfPrograms{1000}, kLongestBusyPause{8000};
constexpr milliseconds kPauseCheck{10};
constexpr std::chrono::seconds kShortWait{1}, kLateAnswer{3};
constexpr std::chrono::seconds kLongestRest{5};
constexpr int kMostFailures = 3;  // Of calls, although the server answers.
// A connector tries a sign-in that is refused for now once more after a minute.
constexpr std::chrono::seconds kLongestDoubt{70}, kPauseInDoubt{1};

std::atomic<milliseconds> g_second = milliseconds(1000);

// The pause after that many questions or calls.
nanoseconds PauseAfter(int tries, milliseconds longest) {
  constexpr int kMostDoublings = 8;
  return ServerReturn::Limit(
      std::min(kShortestPause * (1 << std::min(tries - 1, kMostDoublings)), longest));
}

bool IsOver(const Patience& patience) {
  return patience.give_up ? patience.give_up() : IsWaitInterrupted();
}

// False when it is over meanwhile.
bool Pause(nanoseconds time, const Patience& patience) {
  const Clock::time_point end = Clock::now() + time;
  do {
    if (IsOver(patience)) return false;
    std::this_thread::sleep_for(kPauseCheck);
  } while (Clock::now() < end);
  return true;
}

}  // namespace

// A job of the meta queue, for which an unmount waits: so the drive can't die under it.
class ServerReturn::Question final : public IAsyncObj {
 public:
  explicit Question(const IProtocol_V2* server) : server_(server) {}

  void Process(void*) override {
    ServerReturn::Instance().AskWaiters(server_);
    delete this;
  }
  void Canceled(void*) override {
    ServerReturn::Instance().Release(server_);
    delete this;
  }

 private:
  const IProtocol_V2* const server_;
};

ServerReturn& ServerReturn::Instance() {
  static auto* const instance = new ServerReturn;  // Its thread may still run at the exit.
  return *instance;
}

nanoseconds ServerReturn::Limit(nanoseconds time) { return time * g_second.load().count() / 1000; }

void ServerReturn::SetSecondForTest(milliseconds time) { g_second = time; }

AERROR ServerReturn::Persist(const IProtocol_V2& server, const std::function<AERROR()>& call,
                             const std::function<AERROR()>& look, const Patience& patience,
                             bool* is_unanswered) {
  Clock::time_point begun = Clock::now();
  int failures = 0;
  nanoseconds busy = Limit(patience.busy);
  for (int tries = 1;; ++tries) {
    const Clock::time_point sent = Clock::now();
    const AERROR result = call();
    const bool was_late = result == AERROR::PENDING;  // Others came first.
    const bool is_last = !was_late && !MayBeOutage(result);
    if (is_unanswered) *is_unanswered = is_last && IsNoWord(result);
    if (is_last) return result;

    const nanoseconds took = Clock::now() - sent;
    const bool is_busy = result == AERROR::RETRY;
    if (is_busy) busy = std::max(busy, (patience.busy_calls + 1) * took);
    const nanoseconds limit = is_busy ? busy : Limit(patience.away);
    if (!is_busy && !was_late) ++failures;
    // Before the look, and not after it: the call must meet what the look has found.
    const nanoseconds pause =
        failures < kMostFailures && !was_late
            ? std::min(PauseAfter(tries, kLongestBusyPause), begun + limit - Clock::now())
            : nanoseconds(0);
    const bool goes_on = pause <= nanoseconds(0) || Pause(pause, patience);
    if (const AERROR answer =
            goes_on ? AwaitAnswer(server, look, was_late ? sent + took : sent, limit, patience)
                    : AERROR::CANCEL) {
      if (is_unanswered) *is_unanswered = IsNoWord(answer) || answer == AERROR::CANCEL;
      return answer;
    }
    if (was_late) begun += Clock::now() - sent;

    // What takes long the connector has repeated itself. But one that has got nothing at all may
    // have waited on a line that the server has forgotten.
    const bool is_forgotten = result == AERROR::TIMEDOUT && failures == 1;
    const bool is_in_time = was_late || begun + limit - Clock::now() > took;
    if (failures == kMostFailures || !(is_in_time || is_forgotten))
      return is_busy ? AERROR::TIMEDOUT : result;
  }
}

AERROR ServerReturn::Ask(const IProtocol_V2& server, const std::function<AERROR()>& look,
                         const Patience& patience) {
  return AwaitAnswer(server, look, Clock::now(), Limit(patience.away), patience);
}

// While the server is away only one of those who wait asks it, in short pauses; once it has
// answered, each looks for itself.
AERROR ServerReturn::AwaitAnswer(const IProtocol_V2& server, const std::function<AERROR()>& look,
                                 Clock::time_point since, nanoseconds limit,
                                 const Patience& patience) {
  const Clock::time_point least = Clock::now() + Limit(patience.late);
  for (;;) {
    std::unique_lock lock(mutex_);
    Contact& contact = contacts_[&server];
    contact.ForgetFormerOutage(since);
    const bool is_away = contact.vain_questions > 0;
    if (is_away) since = std::min(since, contact.silent_since);
    const Clock::time_point end = std::max(since + limit, least);
    const Clock::time_point now = Clock::now();
    if (now >= end) return AERROR::TIMEDOUT;
    if (is_away && (contact.is_asked || platform::Now() < contact.next_question)) {
      lock.unlock();
      if (!Pause(kPauseCheck, patience)) return AERROR::CANCEL;
      continue;
    }
    if (is_away) {
      contact.is_asked = true;
      contact.asked = now;
    }
    lock.unlock();
    const AERROR answer = patience.give_up
                              ? look()
                              : RunInterruptibly(look, std::chrono::ceil<milliseconds>(end - now))
                                    .value_or(IsOver(patience) ? AERROR::CANCEL : AERROR::TIMEDOUT);
    EndQuestion(server, since, now, answer);
    if (!MayBeOutage(answer)) return answer;
  }
}

void ServerReturn::EndQuestion(const IProtocol_V2& server, Clock::time_point since,
                               Clock::time_point asked, AERROR answer) {
  const Clock::time_point now = Clock::now();
  std::lock_guard lock(mutex_);
  Contact& contact = contacts_[&server];
  if (contact.asked == asked) contact.is_asked = false;
  if (answer == AERROR::CANCEL) return;
  contact.hung_last =
      MayBeOutage(answer) && answer != AERROR::RETRY && now - asked >= Limit(kShortWait);
  if (!MayBeOutage(answer)) {
    contact.heard = now;
    contact.vain_questions = 0;
    return;
  }
  if (contact.vain_questions++ == 0) contact.silent_since = std::max(since, contact.heard);
  contact.next_question =
      platform::Now() + PauseAfter(contact.vain_questions, kLongestPauseOfPrograms);
}

// Of a time in which nobody has asked it isn't known whether the server was away. Nor of one in
// which the machine slept.
void ServerReturn::Contact::ForgetFormerOutage(Clock::time_point since) {
  const nanoseconds rest = platform::Now() - next_question - (Clock::now() - since);
  if (is_asked || rest < Limit(kLongestRest)) return;
  vain_questions = 0;
  hung_last = false;
}

bool ServerReturn::Contact::Hangs() const {
  return hung_last || (is_asked && Clock::now() - std::max(heard, asked) >= Limit(kShortWait));
}

bool ServerReturn::IsSilent(const IProtocol_V2& server) {
  std::lock_guard lock(mutex_);
  const Contact& contact = contacts_[&server];
  return contact.is_asked && contact.Hangs();
}

Silence ServerReturn::Listen(const std::shared_ptr<IProtocol_V2>& server,
                             const std::function<_FS_FILE_V2()>& choose, Clock::time_point since) {
  const Clock::time_point now = Clock::now();
  const bool is_busy = server->GetFeature() & kFeatureLineMoves;
  std::unique_lock lock(mutex_);
  Contact& contact = contacts_[server.get()];
  contact.ForgetFormerOutage(since);
  const bool is_away = contact.vain_questions > 0;
  const bool is_due = is_away ? platform::Now() >= contact.next_question
                              : now - std::max(contact.heard, since) >= Limit(kShortWait);
  const bool asks = is_due && !std::exchange(contact.is_asked, true);
  if (asks) contact.asked = now;
  const bool is_silent = contact.hung_last || (contact.Hangs() && !is_busy);
  const Clock::time_point silent_since =
      std::max(contact.heard, is_away ? contact.silent_since : contact.asked);
  lock.unlock();
  if (asks) {
    RunOnMetaQueue([this, server, choose, now](bool cancelled) {
      EndQuestion(*server, now, now, cancelled ? AERROR::CANCEL : AskAbout(*server, choose()));
    });
  }
  if (!is_silent) return Silence::kNone;
  const Patience patience;
  const bool is_over =
      now >= std::max(silent_since + Limit(patience.away), since + Limit(patience.late));
  return is_over ? Silence::kTooLong : Silence::kShort;
}

void ServerReturn::Await(const IProtocol_V2& server, Waiter waiter) {
  std::lock_guard lock(mutex_);
  lines_[&server].waiters.push_back(std::move(waiter));
  if (!std::exchange(is_watching_, true)) std::thread(&ServerReturn::Watch, this).detach();
}

void ServerReturn::NoteOutcome(const IProtocol_V2& server, AERROR result) {
  std::unique_lock lock(mutex_);
  Contact& contact = contacts_[&server];
  if (MayBeOutage(result)) contact.outage_end = platform::TimePoint::max();
  if (result != AERROR::SUCCESS && !IsNotFound(result)) return;
  contact.outage_end = std::min(contact.outage_end, platform::Now());
  contact.heard = Clock::now();
  contact.hung_last = false;
  const bool was_away = std::exchange(contact.vain_questions, 0) > 0;
  lock.unlock();
  Hurry(server, was_away ? std::chrono::seconds(0) : kFirstPause);
}

void ServerReturn::NoteLook(const IProtocol_V2& server, AERROR result) {
  NoteOutcome(server, result);
  if (!IsNoWord(result)) return;
  std::lock_guard lock(mutex_);
  Contact& contact = contacts_[&server];
  contact.silent_at = platform::Now();
  contact.outage_end = platform::TimePoint::max();  // Also while only the sign-in is refused.
}

bool ServerReturn::NoteAnswerTime(const IProtocol_V2& server, platform::TimePoint asked) {
  const platform::TimePoint now = platform::Now();
  std::lock_guard lock(mutex_);
  platform::TimePoint& slow_since = contacts_[&server].slow_since;
  slow_since = now - asked >= kLateAnswer ? std::min(slow_since, now) : platform::TimePoint::max();
  return asked < slow_since && slow_since <= now;
}

bool ServerReturn::WasSilentSince(const IProtocol_V2& server, platform::TimePoint time) {
  std::lock_guard lock(mutex_);
  return contacts_[&server].silent_at >= time;
}

bool ServerReturn::MayHaveMissedOthersWork(const IProtocol_V2& server, const Moment& since) {
  if (platform::TotalSleep() - since.slept_before >= kShortestSleep) return true;
  std::lock_guard lock(mutex_);
  return contacts_[&server].outage_end >= since.time;
}

void ServerReturn::AskNow(const IProtocol_V2& server) { Hurry(server, std::chrono::seconds(0)); }

void ServerReturn::AskAtLast(const IProtocol_V2& server, milliseconds limit) {
  const Clock::time_point end = Clock::now() + Limit(kLongestDoubt);
  while (AskOnce(server, limit) == AERROR::AUTH_RETRY && Clock::now() < end)
    std::this_thread::sleep_for(Limit(kPauseInDoubt));
}

AERROR ServerReturn::AskOnce(const IProtocol_V2& server, milliseconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  std::unique_lock lock(mutex_);
  const auto is_at_rest = [&] {
    const auto line = lines_.find(&server);
    return releases_ == 0 && (line == lines_.end() || !line->second.is_asked);
  };
  if (!changed_.wait_until(lock, end, is_at_rest)) return AERROR::TIMEDOUT;
  const auto line = lines_.find(&server);
  if (line == lines_.end()) return AERROR::SUCCESS;
  line->second.is_asked = true;
  lock.unlock();
  // A refusal has called Canceled.
  static_cast<void>(QueueAsyncMeta(new Question(&server), nullptr, ASYNCQ_PRIORITY::kHigh));
  lock.lock();
  if (!changed_.wait_until(lock, end, is_at_rest)) return AERROR::TIMEDOUT;
  const auto left = lines_.find(&server);
  return left == lines_.end() ? AERROR::SUCCESS : left->second.answer;
}

void ServerReturn::Hurry(const IProtocol_V2& server, std::chrono::seconds pause) {
  std::lock_guard lock(mutex_);
  const auto line = lines_.find(&server);
  if (line == lines_.end()) return;
  line->second.due = std::min(line->second.due, line->second.asked + pause);
  changed_.notify_all();
}

void ServerReturn::Forget(const IProtocol_V2& server) {
  std::lock_guard lock(mutex_);
  lines_.erase(&server);
  contacts_.erase(&server);
}

void ServerReturn::Watch() {
  std::unique_lock lock(mutex_);
  while (!lines_.empty()) {
    std::vector<const IProtocol_V2*> due;
    for (auto& [server, line] : lines_) {
      if (platform::Now() >= line.due && !std::exchange(line.is_asked, true)) due.push_back(server);
    }
    lock.unlock();
    for (const IProtocol_V2* server : due) {
      // A refusal has called Canceled.
      static_cast<void>(QueueAsyncMeta(new Question(server), nullptr, ASYNCQ_PRIORITY::kNormal));
    }
    lock.lock();
    changed_.wait_for(lock, kClockCheck);
  }
  is_watching_ = false;
}

// About each in turn: one file may make the server hang, and its neighbours may not.
void ServerReturn::AskWaiters(const IProtocol_V2* server) {
  std::unique_lock lock(mutex_);
  for (;;) {
    const auto line = lines_.find(server);
    if (line == lines_.end()) return;
    if (line->second.waiters.empty()) {
      lines_.erase(line);
      changed_.notify_all();
      return;
    }
    Waiter waiter = std::move(line->second.waiters.front());
    line->second.waiters.pop_front();
    lock.unlock();
    const AERROR answer = waiter.look();
    lock.lock();
    if (answer == AERROR::CANCEL) continue;
    Line& waiting = lines_[server];
    waiting.waiters.push_back(std::move(waiter));
    if (!IsNoWord(answer)) break;
    waiting.pause = std::min(waiting.pause * 2, kLongestPause);
    waiting.asked = platform::Now();
    waiting.answer = answer;
    // Each question with a password that is no longer right may bring the account closer to being
    // locked.
    const bool may_lock_out = answer == AERROR::AUTH_FAILED;
    waiting.due = may_lock_out ? platform::TimePoint::max() : waiting.asked + waiting.pause;
    waiting.is_asked = false;
    changed_.notify_all();
    return;
  }
  lock.unlock();
  Release(server);
}

void ServerReturn::Release(const IProtocol_V2* server) {
  std::unique_lock lock(mutex_);
  const auto line = lines_.extract(server);
  if (!line) return;
  ++releases_;
  lock.unlock();
  TS_LOG(MESSAGE, kLogFileSystem, "SERVER-RETURN waiting=%zu", line.mapped().waiters.size());
  for (const Waiter& waiter : line.mapped().waiters) waiter.go_on();
  lock.lock();
  --releases_;
  changed_.notify_all();
}
