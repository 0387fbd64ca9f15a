#pragma once

#include <chrono>

// What a server has told by refusing a sign-in.
enum class SignInRefusal { kNone, kNoRoom, kWrongPassword, kUnclear };

// What a server's refusals say of a password, or of a key. Many have the same words for a wrong
// one, for want of room and while their accounts are away, and lock out who keeps trying. So one
// that has been taken before is tried again: after a second, after a minute and, where an FTP
// server has no clear words, after five. It counts as wrong when none of that has helped, and
// nobody is signed in with it any more.
class PasswordTrust {
 public:
  using Time = std::chrono::steady_clock::time_point;

  // Then nothing is sent.
  bool IsLost() const { return state_ == State::kLost; }
  // Whether it has been refused since it was taken last.
  bool IsInDoubt() const { return vain_tries_ > 0; }
  // Before that no sign-in may begin.
  Time next_try() const { return next_try_; }

  void NoteBegin(Time now) {
    if (!IsInDoubt()) return;
    NoteVainTry(now);  // The next waits for what comes of this one.
    is_trying_ = true;
  }
  // What has begun has ended without an answer. That says nothing of the password, unless it
  // `was_sent`: some servers refuse a wrong one only after a minute, and count it all the same.
  void NoteUnanswered(Time now, bool was_sent, bool is_last);
  void NoteSuccess();
  // False when the password is wrong. A session that `had_place` has signed in before; `is_last`:
  // nobody else is signed in.
  bool Survives(SignInRefusal refusal, Time now, bool had_place, bool is_last);
  // As when the last session has ended, whose place is free now.
  void ForgetTries() { vain_tries_ = 0, next_try_ = {}, is_trying_ = false; }

 private:
  enum class State { kUntried, kTaken, kLost };

  void NoteVainTry(Time now);

  State state_ = State::kUntried;
  int vain_tries_ = 0;
  Time next_try_;
  bool is_trying_ = false;  // while in doubt
};
