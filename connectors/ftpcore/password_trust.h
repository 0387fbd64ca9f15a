#pragma once

#include <chrono>

namespace _FTP {

// What an FTP server has told by refusing a sign-in.
enum class Refusal { kNone, kNoRoom, kWrongPassword, kUnclear };

// What a server's refusals say of a password. Many FTP servers have the same words for a wrong one
// and for want of room, and lock out who keeps trying. So one that has been taken before is tried
// again, ever more seldom. It counts as wrong when nobody is signed in with it any more, and the
// server says so twice, or has had no clear words for five minutes.
class PasswordTrust {
 public:
  using Time = std::chrono::steady_clock::time_point;

  // Then nothing is sent.
  bool IsLost() const { return state_ == State::kLost; }
  // Before that no sign-in may begin.
  Time next_try() const { return next_try_; }

  void NoteBegin(Time now) {
    if (vain_tries_ > 0) NoteVainTry(now);  // The next waits for what comes of this one.
  }
  void NoteSuccess();
  // False when the password is wrong. A session that `had_place` has signed in before; `is_last`:
  // nobody else is signed in.
  bool Survives(Refusal refusal, Time now, bool had_place, bool is_last);
  // As when the last session has ended, whose place is free now.
  void ForgetTries() { vain_tries_ = 0, next_try_ = {}; }

 private:
  enum class State { kUntried, kTaken, kLost };

  void NoteVainTry(Time now);

  State state_ = State::kUntried;
  int vain_tries_ = 0;
  Time next_try_;
};

}  // namespace _FTP
