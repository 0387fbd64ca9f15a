#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>

#include "common/http/pacer.h"

// What the requests of one connector share on their way to its server: one that has waited in vain
// ends the waits of the others, and a speed limit holds for all of them together. Thread-safe.
class ServerLine {
 public:
  using Clock = std::chrono::steady_clock;

  // The server has sent something, on whichever connection.
  void NoteHeard() {
    heard_ = Clock::now();
    if (IsSilent()) back_since_ = heard_.load();
    silent_until_ = Clock::time_point();
  }

  Clock::time_point heard() const { return heard_; }

  // A request is given up that has seen no progress since `since`. For five times as long the
  // server counts as silent, unless it is heard.
  void NoteSilence(Clock::time_point since) {
    const auto now = Clock::now();
    // Not by the short waits that follow, or a server that is only slow would never be heard again.
    if (heard_.load() < since && !IsSilent()) silent_until_ = now + 5 * (now - since);
  }

  bool IsSilent() const { return Clock::now() < silent_until_.load(); }

  // The service has asked to be left alone for so long.
  void NoteBusy(Clock::duration time) { busy_until_ = Clock::now() + time; }
  bool IsBusy() const { return Clock::now() < busy_until_.load(); }

  // Bytes have moved, either way, on whichever connection.
  void NoteMoved() { moved_ = Clock::now(); }

  // Then a server that answers nothing is only busy, or its line is full.
  bool HasJustMoved() const { return Clock::now() - moved_.load() < kLongestPause; }

  // When the server was heard again after its last silence.
  Clock::time_point back_since() const { return back_since_; }

  // Nobody waits for answers any more: questions that are under way, or begin later, have only
  // moments left; so has all else once one of them stays unanswered.
  void Abandon(bool on) {
    abandoned_since_ = on ? std::min(abandoned_since_.load(), Clock::now()) : kNever;
  }
  Clock::time_point abandoned_since() const { return abandoned_since_; }

  Pacer& to_server() { return to_server_; }
  Pacer& from_server() { return from_server_; }

 private:
  static constexpr Clock::time_point kNever{std::chrono::hours(24 * 365 * 100)};
  static constexpr std::chrono::seconds kLongestPause{10};

  std::atomic<Clock::time_point> heard_{Clock::time_point()};
  std::atomic<Clock::time_point> silent_until_{Clock::time_point()};
  std::atomic<Clock::time_point> back_since_{Clock::time_point()};
  std::atomic<Clock::time_point> abandoned_since_{kNever};
  std::atomic<Clock::time_point> moved_{Clock::time_point()};
  std::atomic<Clock::time_point> busy_until_{Clock::time_point()};
  Pacer to_server_, from_server_;
};
