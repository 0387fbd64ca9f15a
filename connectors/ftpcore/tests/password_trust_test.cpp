#include "connectors/ftpcore/password_trust.h"

#include <gtest/gtest.h>

namespace _FTP {
namespace {

using namespace std::chrono_literals;

// Asked for all the time, as by programs that try again at once.
TEST(PasswordTrust, IsLostAfterFewTriesAndOnlyWhenNobodyIsSignedIn) {
  const auto start = std::chrono::steady_clock::now();
  for (const bool is_last : {true, false}) {
    PasswordTrust trust;
    trust.NoteSuccess();
    int tries = 0;
    auto now = start;
    for (; !trust.IsLost() && now < start + 10min; now += 1s) {
      if (now < trust.next_try()) continue;
      trust.NoteBegin(now);
      trust.Survives(now, true, is_last);
      ++tries;
    }
    EXPECT_EQ(trust.IsLost(), is_last);
    EXPECT_LE(tries, 4);
    EXPECT_GT(now, start + 5min) << "so long a server may count sessions that an outage has ended";
    trust.NoteSuccess();
    EXPECT_FALSE(trust.IsLost());
  }
}

TEST(PasswordTrust, APasswordThatHasNeverBeenTakenHasNone) {
  PasswordTrust trust;
  EXPECT_FALSE(trust.Survives(std::chrono::steady_clock::now(), false, false));
}

}  // namespace
}  // namespace _FTP
