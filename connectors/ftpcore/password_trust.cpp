#include "connectors/ftpcore/password_trust.h"

#include <algorithm>
#include <array>

namespace _FTP {
namespace {

using namespace std::chrono_literals;

constexpr int kMostVainTries = 4;
constexpr std::array<std::chrono::seconds, kMostVainTries> kPauses = {1s, 1min, 4min, 10min};

}  // namespace

void PasswordTrust::NoteSuccess() {
  state_ = State::kTaken;
  ForgetTries();
}

bool PasswordTrust::Survives(Refusal refusal, Time now, bool had_place, bool is_last) {
  if (refusal == Refusal::kNoRoom) return true;
  if (state_ != State::kTaken) return false;
  // Else only one session more than the server allows was wanted.
  if (vain_tries_ == 0 && (had_place || is_last)) NoteVainTry(now);
  const int most_tries = refusal == Refusal::kWrongPassword ? 2 : kMostVainTries;
  if (is_last && vain_tries_ >= most_tries) state_ = State::kLost;
  return !IsLost();
}

void PasswordTrust::NoteVainTry(Time now) {
  next_try_ = now + kPauses[std::min(vain_tries_, kMostVainTries - 1)];
  ++vain_tries_;
}

}  // namespace _FTP
