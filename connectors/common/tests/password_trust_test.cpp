#include "connectors/common/password_trust.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <tuple>

namespace {

using namespace std::chrono_literals;

// Asked for all the time, as by programs that try again at once.
TEST(PasswordTrust, IsLostAfterFewTriesAndOnlyWhenNobodyIsSignedIn) {
  unsetenv("TS_RETRY_SECOND_MS");  // Other tests of this program set it.
  const auto start = std::chrono::steady_clock::now();
  for (const auto& [refusal, is_last, most_tries] : {std::tuple{SignInRefusal::kUnclear, true, 4},
                                                     {SignInRefusal::kUnclear, false, 4},
                                                     {SignInRefusal::kWrongPassword, true, 3},
                                                     {SignInRefusal::kWrongPassword, false, 4}}) {
    PasswordTrust trust;
    trust.NoteSuccess();
    int tries = 0;
    auto now = start;
    for (; !trust.IsLost() && now < start + 10min; now += 1s) {
      if (now < trust.next_try()) continue;
      trust.NoteBegin(now);
      trust.Survives(refusal, now, true, is_last);
      ++tries;
    }
    EXPECT_EQ(trust.IsLost(), is_last);
    EXPECT_EQ(tries, most_tries);
    // So long a server may count sessions that an outage has ended.
    EXPECT_EQ(now > start + 5min, refusal == SignInRefusal::kUnclear || !is_last);
    trust.NoteSuccess();
    EXPECT_FALSE(trust.IsLost());
  }
}

TEST(PasswordTrust, ATryWithoutAnAnswerCountsAsNone) {
  const auto now = std::chrono::steady_clock::now();
  PasswordTrust trust;
  trust.NoteSuccess();
  EXPECT_TRUE(trust.Survives(SignInRefusal::kWrongPassword, now, true, true));
  for (int i = 0; i < 10; ++i) {
    trust.NoteBegin(now);
    EXPECT_GT(trust.next_try(), now) << "the next waits for this one";
    trust.NoteUnanswered(now, false, true);
    EXPECT_LE(trust.next_try(), now);
  }
  trust.NoteBegin(now);
  EXPECT_TRUE(trust.Survives(SignInRefusal::kWrongPassword, now, true, true));
  trust.NoteUnanswered(now, false, true);
  EXPECT_GT(trust.next_try(), now) << "as when another session was only lost";
}

TEST(PasswordTrust, APasswordThatHasNeverBeenTakenHasNone) {
  PasswordTrust trust;
  EXPECT_FALSE(trust.Survives(SignInRefusal::kUnclear, {}, false, false));
}

}  // namespace
