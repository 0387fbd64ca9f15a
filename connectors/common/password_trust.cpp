#include "connectors/common/password_trust.h"

#include <algorithm>
#include <array>
#include <utility>

#include "common/http/backoff.h"

namespace {

using namespace std::chrono_literals;

constexpr int kMostTries = 3, kMostUnclearTries = 4;
constexpr std::array<std::chrono::seconds, kMostUnclearTries> kPauses = {1s, 1min, 4min, 10min};

}  // namespace

void PasswordTrust::NoteSuccess() {
  state_ = State::kTaken;
  ForgetTries();
}

void PasswordTrust::NoteUnanswered(Time now, bool was_sent, bool is_last) {
  const bool is_counted = std::exchange(is_trying_, false);
  // On a full line the answer may only be late.
  if (was_sent && is_last && state_ == State::kTaken && !IsInDoubt()) NoteVainTry(now);
  if (!was_sent && is_counted) --vain_tries_, next_try_ = {};
}

bool PasswordTrust::Survives(SignInRefusal refusal, Time now, bool had_place, bool is_last) {
  if (refusal == SignInRefusal::kNoRoom) return true;
  is_trying_ = false;
  if (state_ != State::kTaken) return false;
  // Else only one session more than the server allows was wanted.
  if (!IsInDoubt() && (had_place || is_last)) NoteVainTry(now);
  const int most_tries = refusal == SignInRefusal::kWrongPassword ? kMostTries : kMostUnclearTries;
  if (is_last && vain_tries_ >= most_tries) state_ = State::kLost;
  return !IsLost();
}

void PasswordTrust::NoteVainTry(Time now) {
  next_try_ = now + RetryPause(kPauses[std::min<size_t>(vain_tries_, kPauses.size() - 1)]);
  ++vain_tries_;
}
